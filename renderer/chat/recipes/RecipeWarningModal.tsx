/*
 * Puts a recipe before the user and waits for a yes or a no. Title, description and instructions
 * get places of their own, while the other fields are turned into lines by outline and labelled
 * through fieldLabels. The extensions live in state that starts from the recipe's list. The
 * switched-off notice, the selector and the final answer read that same state, so the notice
 * follows each change of the selection. On confirmation, allow cuts each extension down to the few
 * fields that the caller gets.
 */
import { useRef, useState } from 'react';
import { showHiddenInText } from '../../../shared/hiddenCharacters.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import type { Recipe, RecipeExtension, SubRecipeFile } from '../../agent/records/recipes.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { getExtensionDisplayName } from '../../shell/config/extensionNames.ts';
import { defineMessages, type MessageDescriptor, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { activityMessages } from '../../workflows/form/activityMessages.ts';
import { formMessages } from '../../workflows/form/formMessages.ts';
import {
  extensionPickerMessages,
  modelPickerMessages,
} from '../../workflows/form/pickerMessages.ts';
import { findSwitchedOff } from '../../workflows/form/recipeExtensions.ts';
import { RecipeExtensionSelector } from '../../workflows/form/RecipeExtensionSelector.tsx';
import { subRecipeListMessages } from '../../workflows/form/subRecipes/subRecipeMessages.ts';
import { isEmpty, outline } from './recipeOutline.ts';

/**
 * The id is the key of a message, and defaultMessage is its English text. The retry entry has an
 * id from the settings namespace, so a change to that id has to be made with the settings in mind.
 * firstTimeDescription ends in a space, which the component trims and puts back itself.
 */
const recipeWarningModalMessages = defineMessages({
  securityWarningTitle: {
    id: 'recipeWarningModal.securityWarningTitle',
    defaultMessage: '⚠️ Security Warning',
  },
  newRecipeWarningTitle: {
    id: 'recipeWarningModal.newRecipeWarningTitle',
    defaultMessage: '⚠️ New Recipe Warning',
  },
  firstTimeDescription: {
    id: 'recipeWarningModal.firstTimeDescription',
    defaultMessage: "You are about to execute a recipe that you haven't run before. ",
  },
  trustSource: {
    id: 'recipeWarningModal.trustSource',
    defaultMessage: 'Only proceed if you trust the source of this recipe.',
  },
  hiddenCharsWarning: {
    id: 'recipeWarningModal.hiddenCharsWarning',
    defaultMessage:
      'This recipe contains hidden characters that will be ignored for your safety, as they could be used for malicious purposes.',
  },
  unattended: {
    id: 'recipeWarningModal.unattended',
    defaultMessage:
      'This recipe will run by itself, and nobody will confirm its steps. It gets only the extensions chosen below.',
  },
  switchedOff: {
    id: 'recipeWarningModal.switchedOff',
    defaultMessage: 'Switched off now, and on for this recipe only:',
  },
  retry: {
    id: 'settings.agentLoop.operations.recipeRetry.title',
    defaultMessage: 'Recipe retry',
  },
  recipePreview: { id: 'recipeWarningModal.recipePreview', defaultMessage: 'Recipe Preview:' },
  titleLabel: { id: 'recipeWarningModal.titleLabel', defaultMessage: 'Title:' },
  descriptionLabel: { id: 'recipeWarningModal.descriptionLabel', defaultMessage: 'Description:' },
  instructionsLabel: {
    id: 'recipeWarningModal.instructionsLabel',
    defaultMessage: 'Instructions:',
  },
  cancel: { id: 'recipeWarningModal.cancel', defaultMessage: 'Cancel' },
  trustAndExecute: {
    id: 'recipeWarningModal.trustAndExecute',
    defaultMessage: 'Trust and Execute',
  },
});

/**
 * The extension's address and keys stay with the configured one. Later runs have an extension that
 * is off only when the answer says so.
 */
function allow(
  { type, name, available_tools }: RecipeExtension,
  configured: readonly ConfiguredExtension[],
): RecipeExtension {
  // findSwitchedOff takes a list, so the extension goes in as a list of one, and a hit means that
  // it is off. An extension 'notes' that is off comes out with its type, its name and enabled:
  // false. For one that is on, the enabled key is absent, because spreading false adds nothing. In
  // the same way available_tools is left out when undefined, but an empty list is kept.
  const isOff = findSwitchedOff(configured, [{ type, name }]).length > 0;
  return {
    type,
    name,
    ...(available_tools !== undefined && { available_tools }),
    ...(isOff && { enabled: false }),
  };
}

/** What the fields of a recipe are called in its form. Others go by their own names. */
const fieldLabels: Readonly<Record<string, MessageDescriptor>> = {
  prompt: formMessages.initialPrompt,
  settings: modelPickerMessages.modelLabel,
  activities: activityMessages.activitiesLabel,
  parameters: formMessages.parametersLabel,
  response: formMessages.responseJsonSchema,
  extensions: extensionPickerMessages.label,
  sub_recipes: subRecipeListMessages.label,
  retry: recipeWarningModalMessages.retry,
};

/**
 * The caller owns the question: the dialog has no open flag of its own and stays up until the
 * caller stops rendering it.
 */
interface RecipeWarningModalProps {
  /**
   * Its extensions are read once, as the first selection. The other fields are read again on each
   * render.
   */
  recipe: Recipe;
  /**
   * A sub-recipe with an error shows that text in place of its outline. The names serve as React
   * keys, so they have to differ from each other.
   */
  subRecipes: readonly SubRecipeFile[];
  /** The recipe holds characters that nobody sees. */
  hasSecurityWarnings: boolean;
  /** It will run by itself, so the user also chooses its extensions. */
  isUnattended: boolean;
  /**
   * Gets the selection as it stands at the click, already passed through allow. When the run is
   * attended no selector is drawn, so this is the recipe's own list, or an empty one if it has
   * none.
   */
  onConfirm: (extensions: RecipeExtension[]) => void;
  /**
   * Called by the cancel button, and also when the dialog closes for a reason other than Escape or
   * a press outside.
   */
  onCancel: () => void;
}

/**
 * Asks whether a recipe is to be trusted, and shows all of it: what the agent reads of it, what runs,
 * and also what only a later version of the agent may know.
 */
export function RecipeWarningModal({
  recipe,
  subRecipes,
  hasSecurityWarnings,
  isUnattended,
  onConfirm,
  onCancel,
}: RecipeWarningModalProps) {
  // Labels and warnings go through formatMessage, but the recipe's own texts are never translated.
  const { formatMessage } = useIntl();
  // Takes the first focus, so that pressing Enter as soon as the dialog appears cancels and does
  // not start the recipe.
  const cancelButton = useRef<HTMLButtonElement>(null);
  // What is taken out here does not reach the generic list below. The first three are drawn
  // separately, and version is the one field that is dropped from the preview. A field that this
  // code does not know stays in rest and is shown under its own name.
  const { title, description, instructions, version: _unused, ...rest } = recipe;
  // The initial value counts only at mount. A different recipe given to the same mounted dialog
  // would keep the earlier selection, so each question needs a fresh mount.
  const [extensions, setExtensions] = useState<readonly RecipeExtension[]>(recipe.extensions ?? []);
  const { extensionsList } = useConfig();
  // Worked out anew on each render from the current selection, so adding a switched-off extension
  // in the selector makes it appear in the notice at once.
  const switchedOff = findSwitchedOff(extensionsList, extensions);
  // Empty fields would only add bare labels. An unattended run leaves out the extensions here
  // because the selector below shows them and lets the user change them. With a prompt, an empty
  // activities list and two extensions, an attended run lists prompt and extensions, an unattended
  // one only prompt. The values 0 and false are not empty and stay.
  const fields = Object.entries(rest).filter(
    ([name, value]) => !isEmpty(value) && !(isUnattended && name === 'extensions'),
  );
  // Trimmed so that the last character can be tested and the space does not depend on how a
  // translation ends. The gap found from this sentence also follows the unattended text, as both
  // are in the same language. With hidden characters in an attended run, this sentence is left out
  // and only the call to trust the source remains.
  const firstTime = formatMessage(recipeWarningModalMessages.firstTimeDescription).trim();
  // A full-width stop brings its own space.
  const gap = firstTime.endsWith('。') ? '' : ' ';
  // The recipe's texts pass through showHiddenInText before they are drawn, here or in RecipeText,
  // so that characters without a visible shape can be noticed. A new place for recipe text needs
  // the same call. The middle part scrolls by itself, which keeps the title and both buttons in
  // view however long the recipe is.
  return (
    <Dialog
      open
      disablePointerDismissal
      onOpenChange={(_, { reason }) => {
        // Escape or a press outside is easily made by accident, so neither counts as an answer and
        // the question stays open. Other reasons to close count as a refusal.
        if (reason !== 'escape-key' && reason !== 'outside-press') onCancel();
      }}
    >
      <DialogContent
        showCloseButton={false}
        initialFocus={cancelButton}
        className="flex max-h-[80vh] w-auto max-w-[80vw] min-w-[min(440px,80vw)] flex-col overflow-hidden sm:max-w-[50vw]"
      >
        <DialogTitle>
          {formatMessage(
            hasSecurityWarnings
              ? recipeWarningModalMessages.securityWarningTitle
              : recipeWarningModalMessages.newRecipeWarningTitle,
          )}
        </DialogTitle>
        <DialogDescription>
          {isUnattended
            ? formatMessage(recipeWarningModalMessages.unattended) + gap
            : !hasSecurityWarnings && firstTime + gap}
          {formatMessage(recipeWarningModalMessages.trustSource)}
        </DialogDescription>
        {hasSecurityWarnings && (
          <p className="rounded-md border border-border-warning/55 bg-attention px-3 py-2 text-sm text-text-warning">
            {formatMessage(recipeWarningModalMessages.hiddenCharsWarning)}
          </p>
        )}
        <div className="grid min-h-0 gap-2 overflow-y-auto rounded-lg border bg-background-secondary px-4 py-3 text-sm">
          {switchedOff.length > 0 && (
            <RecipeText
              label={formatMessage(recipeWarningModalMessages.switchedOff)}
              text={switchedOff.map(getExtensionDisplayName).join('\n')}
            />
          )}
          <b>{formatMessage(recipeWarningModalMessages.recipePreview)}</b>
          {title && (
            <p>
              <b>{formatMessage(recipeWarningModalMessages.titleLabel)}</b>{' '}
              {showHiddenInText(title)}
            </p>
          )}
          {description && (
            <p>
              <b>{formatMessage(recipeWarningModalMessages.descriptionLabel)}</b>{' '}
              {showHiddenInText(description)}
            </p>
          )}
          {instructions && (
            <RecipeText
              label={formatMessage(recipeWarningModalMessages.instructionsLabel)}
              text={instructions}
            />
          )}
          {fields.map(([name, value]) => {
            const label = fieldLabels[name];
            return (
              <RecipeText
                key={name}
                label={label ? formatMessage(label) : name}
                text={outline(value).join('\n')}
              />
            );
          })}
          {subRecipes.map(({ name, path, recipe: part, error }) => (
            <RecipeText
              key={name}
              label={`${name}: ${path}`}
              text={error ?? outline(part).join('\n')}
            />
          ))}
          {isUnattended && (
            <RecipeExtensionSelector
              hasDefault={false}
              selectedExtensions={extensions}
              onExtensionsChange={setExtensions}
            />
          )}
        </div>
        <div className="flex justify-end gap-2">
          <Button ref={cancelButton} variant="outline" onClick={onCancel}>
            {formatMessage(recipeWarningModalMessages.cancel)}
          </Button>
          <Button
            onClick={() =>
              onConfirm(extensions.map((extension) => allow(extension, extensionsList)))
            }
          >
            {formatMessage(recipeWarningModalMessages.trustAndExecute)}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}

/** Shows a text as the agent reads it: formatted, it would lose comments and the like. */
function RecipeText({ label, text }: { label: string; text: string }) {
  // The line breaks and indents made by outline carry the structure, so whitespace-pre-wrap has to
  // keep them. Long words without spaces may break anywhere and so can't run out of the dialog.
  return (
    <div>
      <b>{label}</b>
      <p className="text-xs leading-5 wrap-anywhere whitespace-pre-wrap">
        {showHiddenInText(text)}
      </p>
    </div>
  );
}
