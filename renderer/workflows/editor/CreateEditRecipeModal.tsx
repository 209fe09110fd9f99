/*
 * Lets the user write a new recipe or change a saved one in a dialog, then save it or save and run
 * it. A RecipeForm made at mount holds the values; the fields, the share link and the note of
 * unsaved edits all follow its store. Saving checks the values, writes the recipe, closes the
 * dialog through the parent and only then opens a chat window if asked. A failed save leaves the
 * dialog open with everything that was typed.
 */
import { ExternalLink as ExternalLinkIcon } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { saveOwnRecipe } from '../../agent/recipes/ownRecipes.ts';
import type { Recipe } from '../../agent/records/recipes.ts';
import { useStore } from '../../lib/store.ts';
import { ExternalLink } from '../../models/providers/SetupSteps.tsx';
import { allowChangedSchedule } from '../../schedules/scheduleService.ts';
import type { Art } from '../../settings/icons/featureArt.ts';
import { ArtTile } from '../../settings/icons/OrvaneFeatureIcon.tsx';
import { useIntl } from '../../shell/i18n.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { noteUnsavedEdits } from '../../shell/navigation/unsavedEdits.ts';
import { isPublished, projectLinks } from '../../shell/projectLinks.ts';
import { showErrorToast, showSuccessToast } from '../../shell/toasts/toasts.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { isComposing } from '../../shell/ui/keys.ts';
import { formMessages } from '../form/formMessages.ts';
import { isRecipeFormComplete, isRecipeFormValid, RecipeForm } from '../form/recipeForm.ts';
import { RecipeFormFields } from '../form/RecipeFormFields.tsx';
import { editorMessages as texts } from './editorMessages.ts';
import { ShareBox } from './ShareBox.tsx';
import { ShareLink } from './shareLink.ts';

const workflowArt: Art = {
  glyph: kindIcons.workflow,
  colour: 'var(--color-text-info)',
  drawn: 'inset',
};

interface CreateEditRecipeModalProps {
  /** The saved recipe to edit; nothing for a new one. */
  saved?: { readonly id: string; readonly recipe: Recipe } | undefined;
  /**
   * Called with true only after the recipe was written, and with false when the dialog is
   * dismissed.
   */
  onClose: (wasSaved: boolean) => void;
}

/** The link follows each change of the form. */
function useShareLink(form: RecipeForm): ShareLink {
  // One ShareLink for the life of the dialog, so it can drop a late answer for an earlier text.
  const [shareLink] = useState(() => new ShareLink());
  useEffect(() => {
    // A form that lacks something yields undefined, which takes the link away instead of leaving
    // that of an older text.
    const follow = () =>
      shareLink.follow(isRecipeFormComplete(form.values.get()) ? form.build() : undefined);
    // Called once by hand for the values the form starts with; the subscription takes care of
    // later changes.
    follow();
    const stop = form.values.subscribe(follow);
    // Following undefined also clears the waiting timer and makes a pending answer void, so
    // nothing reaches the store after the dialog has gone.
    return () => {
      stop();
      shareLink.follow(undefined);
    };
  }, [form, shareLink]);
  return shareLink;
}

/** The core asks before the page goes with what was typed. */
function useEditsNoted(form: RecipeForm): void {
  useEffect(() => {
    // The form is asked again at each change, so the note is taken back as soon as isEdited turns
    // false.
    const stop = form.values.subscribe(() => noteUnsavedEdits('recipe', form.isEdited));
    return () => {
      stop();
      // Without this the note would outlive the form, and leaving the page would still raise the
      // question.
      noteUnsavedEdits('recipe', false);
    };
  }, [form]);
}

export function CreateEditRecipeModal({ saved, onClose }: CreateEditRecipeModalProps) {
  const { formatMessage } = useIntl();
  // The form is built once from the recipe given at mount. A different saved prop later would not
  // reach it, so the parent has to mount the dialog anew for another recipe.
  const [form] = useState(
    () =>
      new RecipeForm(saved?.recipe, (key) => formatMessage(formMessages.enterValueFor, { key })),
  );
  // Decides whether the save buttons are enabled and the share box is drawn. Validity is a
  // separate check, made only on saving.
  const isComplete = useStore(form.values, isRecipeFormComplete);
  const shareLink = useShareLink(form);
  useEditsNoted(form);
  const [isSaving, setSaving] = useState(false);
  const closeButton = useRef<HTMLButtonElement>(null);
  const hasGuide = isPublished(projectLinks.recipes);

  // Serves both save buttons; isRun adds the chat window and picks the other wording for the
  // messages.
  const save = async (isRun: boolean) => {
    const values = form.values.get();
    // Checked before isSaving is set, so after this early return the buttons work and the user can
    // correct the form.
    if (!isRecipeFormValid(values)) {
      showErrorToast({
        title: formatMessage(texts.validationFailed),
        msg: formatMessage(texts.validationMsg),
      });
      return;
    }
    // Until the outcome is known this disables the three footer buttons and makes the dialog
    // ignore attempts to dismiss it, so a second save can't start meanwhile.
    setSaving(true);
    try {
      // With saved the existing recipe is the target; without it a new one is written. The id that
      // comes back is the one to use from here on.
      const { id } = await saveOwnRecipe(form.build(), saved);
      // On success isSaving is never reset, so the parent is expected to remove the dialog here.
      onClose(true);
      // The new window gets just the id, not the recipe, so this must come after the write.
      if (isRun) desktopBridge.createChatWindow({ recipeId: id });
      // The title comes from the values read at the start, trimmed: "  Daily report " is shown as
      // "Daily report".
      showSuccessToast({
        title: values.title.trim(),
        msg: formatMessage(isRun ? texts.recipeSavedAndLaunchedMsg : texts.recipeSavedMsg),
      });
      // Better now than at night, when its run would be refused.
      if (saved) allowChangedSchedule(id).catch(console.error);
    } catch (error) {
      const reason = getErrorMessage(error, 'Unknown error');
      showErrorToast({
        title: formatMessage(isRun ? texts.saveAndRunFailed : texts.saveFailed),
        msg: formatMessage(isRun ? texts.saveAndRunFailedMsg : texts.saveFailedMsg, {
          error: reason,
        }),
        traceback: reason,
      });
      // Only a failure gets here; it enables the buttons again for another try.
      setSaving(false);
    }
  };

  return (
    <Dialog
      open
      disablePointerDismissal
      onOpenChange={(_, { event, reason }) => {
        // Nothing closes during a save. An Escape that ends the composition of a character, as
        // with Chinese or Japanese input, belongs to the text field and not to the dialog.
        if (isSaving || (event instanceof KeyboardEvent && isComposing(event))) return;
        // A key pressed by mistake must not cost what was written.
        if (reason === 'escape-key' && form.isEdited) closeButton.current?.focus();
        else onClose(false);
      }}
    >
      <DialogContent
        closeLabel={formatMessage(texts.close)}
        className="flex h-[min(860px,calc(100vh-2rem))] flex-col gap-0 overflow-hidden p-0 text-sm sm:max-w-3xl"
      >
        <header className="flex items-start gap-3 border-b px-6 pt-5 pb-4">
          <ArtTile art={workflowArt} className="size-10" />
          <div className="min-w-0">
            <DialogTitle>
              {formatMessage(saved ? texts.viewEditRecipeTitle : texts.createRecipeTitle)}
            </DialogTitle>
            <DialogDescription className="pr-8 text-pretty">
              {formatMessage(saved ? texts.editSubtitle : texts.createSubtitle)}{' '}
              {hasGuide && (
                <ExternalLink url={projectLinks.recipes}>
                  {formatMessage(texts.learnMore)}
                  <ExternalLinkIcon className="ml-1 inline size-3.5" aria-hidden />
                </ExternalLink>
              )}
            </DialogDescription>
          </div>
        </header>
        <div className="grid min-h-0 flex-1 content-start gap-4 overflow-y-auto px-6 py-5">
          <RecipeFormFields form={form} />
          {isComplete && <ShareBox shareLink={shareLink} />}
        </div>
        <footer className="flex items-center gap-2 border-t px-6 py-4">
          <Button
            ref={closeButton}
            variant="ghost"
            className="mr-auto -ml-4"
            disabled={isSaving}
            onClick={() => onClose(false)}
          >
            {formatMessage(texts.close)}
          </Button>
          <Button
            variant="outline"
            disabled={!isComplete || isSaving}
            onClick={() => void save(false)}
          >
            {formatMessage(isSaving ? texts.saving : texts.saveRecipe)}
          </Button>
          <Button disabled={!isComplete || isSaving} onClick={() => void save(true)}>
            {formatMessage(isSaving ? texts.saving : texts.saveAndRunRecipe)}
          </Button>
        </footer>
      </DialogContent>
    </Dialog>
  );
}
