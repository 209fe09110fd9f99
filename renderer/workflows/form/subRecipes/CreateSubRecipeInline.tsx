/*
 * Shows a dialog that makes a small recipe and, in the same step, the entry that calls it. The
 * typed text is not held here: a change goes up through onDraftChange and comes back as the draft
 * prop, so closing the dialog does not lose it. Saving first refuses a name that is already taken,
 * then stores the recipe, and then hands an entry with the new file's path to onSubRecipeSaved.
 * Only after that is the draft emptied and the dialog closed. A failure leaves both as they were,
 * so that saving can be tried again.
 */
import { useState } from 'react';
import { getErrorMessage } from '../../../agent/connection/agentErrors.ts';
import { saveOwnRecipe } from '../../../agent/recipes/ownRecipes.ts';
import type { SubRecipe } from '../../../agent/records/recipes.ts';
import { useIntl } from '../../../shell/i18n.ts';
import { showErrorToast, showSuccessToast } from '../../../shell/toasts/toasts.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { DialogFooter } from '../../../shell/ui/Dialog.tsx';
import { DialogFrame } from '../../../shell/ui/DialogFrame.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { TextField } from '../TextField.tsx';
import { CallFields } from './CallFields.tsx';
import { createSubRecipe, type SubRecipeCall } from './subRecipe.ts';
import { newSubRecipeMessages as texts } from './subRecipeMessages.ts';

/**
 * Holds two descriptions: recipeDescription goes into the saved recipe, while the inherited
 * description goes into the entry that calls it.
 */
interface NewSubRecipe extends SubRecipeCall {
  readonly name: string;
  readonly title: string;
  readonly recipeDescription: string;
  readonly instructions: string;
}

/**
 * Serves both as the first draft and as the value that clears it after a save. It is shared, so
 * changes have to be made on copies, as change does.
 */
export const emptySubRecipe: NewSubRecipe = {
  name: '',
  title: '',
  recipeDescription: '',
  instructions: '',
  description: '',
  isSequential: false,
  values: {},
};

interface CreateSubRecipeInlineProps {
  /** What was typed outlives the dialog, until the recipe is made. */
  draft: NewSubRecipe;
  /**
   * Takes the whole draft, not just the changed part.
   */
  onDraftChange: (draft: NewSubRecipe) => void;
  existingSubRecipes: readonly SubRecipe[];
  /**
   * Called once the recipe is stored, with the entry that points to its file.
   */
  onSubRecipeSaved: (subRecipe: SubRecipe) => void;
  onClose: () => void;
}

/** Writes a small recipe into the library and names it as a subrecipe. */
export function CreateSubRecipeInline({
  draft,
  onDraftChange,
  existingSubRecipes,
  onSubRecipeSaved,
  onClose,
}: CreateSubRecipeInlineProps) {
  const { formatMessage } = useIntl();
  const [isSaving, setSaving] = useState(false);
  // Merges into the draft of the current render, so a caller passes only the fields that differ.
  const change = (changes: Partial<NewSubRecipe>) => onDraftChange({ ...draft, ...changes });
  // The trimmed name is used for the checks, while the text field keeps showing the blanks that
  // were typed.
  const name = draft.name.trim();
  const recipe = {
    version: '1.0.0',
    title: draft.title.trim(),
    description: draft.recipeDescription.trim(),
    instructions: draft.instructions.trim(),
  };
  // Four texts must hold more than blanks. The tool description and the values may stay empty,
  // since the entry then leaves them unset.
  const isComplete = Boolean(name && recipe.title && recipe.description && recipe.instructions);

  const save = async () => {
    // Checked before anything is stored, because a refusal afterwards would leave a recipe in the
    // library that no entry names. With “search” in the list, “ search ” is refused, but “Search”
    // is not, as the comparison minds case.
    if (existingSubRecipes.some((other) => other.name === name)) {
      showErrorToast({
        title: formatMessage(texts.duplicateName),
        msg: formatMessage(texts.duplicateNameMsg, { name }),
      });
      return;
    }
    setSaving(true);
    try {
      // The path is known only once the recipe is stored, so the entry cannot be built earlier.
      const { filePath } = await saveOwnRecipe(recipe);
      showSuccessToast({ title: recipe.title, msg: formatMessage(texts.createdSuccess) });
      // createSubRecipe picks out the fields of a call, so the title and instructions in the draft
      // do not reach the entry.
      onSubRecipeSaved(createSubRecipe({ ...draft, path: filePath }));
      onDraftChange(emptySubRecipe);
      onClose();
    } catch (error) {
      const reason = getErrorMessage(error, 'Unknown error');
      showErrorToast({
        title: formatMessage(texts.saveFailed),
        msg: formatMessage(texts.saveFailedMsg, { error: reason }),
      });
      // Reset only on failure, where the dialog stays open and its buttons must work again. On
      // success the dialog is closed instead.
      setSaving(false);
    }
  };

  return (
    <DialogFrame
      title={formatMessage(texts.title)}
      description={formatMessage(texts.subtitle)}
      closeLabel={formatMessage(texts.closeModal)}
      busy={isSaving}
      holdsInput
      className="sm:max-w-2xl"
      onClose={onClose}
    >
      <TextField
        label={formatMessage(texts.nameLabel)}
        hint={formatMessage(texts.nameHint)}
        placeholder={formatMessage(texts.namePlaceholder)}
        required
        value={draft.name}
        onChange={(text) => change({ name: text })}
      />
      <TextField
        label={formatMessage(texts.recipeTitleLabel)}
        placeholder={formatMessage(texts.recipeTitlePlaceholder)}
        required
        value={draft.title}
        onChange={(title) => change({ title })}
      />
      <TextField
        label={formatMessage(texts.recipeDescriptionLabel)}
        placeholder={formatMessage(texts.recipeDescriptionPlaceholder)}
        required
        value={draft.recipeDescription}
        onChange={(recipeDescription) => change({ recipeDescription })}
      />
      <TextField
        label={formatMessage(texts.instructionsLabel)}
        placeholder={formatMessage(texts.instructionsPlaceholder)}
        required
        rows={8}
        isCode
        value={draft.instructions}
        onChange={(instructions) => change({ instructions })}
      />
      <TextField
        label={formatMessage(texts.toolDescriptionLabel)}
        placeholder={formatMessage(texts.toolDescriptionPlaceholder)}
        rows={2}
        value={draft.description}
        onChange={(description) => change({ description })}
      />
      <CallFields texts={texts} call={draft} onChange={change} />
      <DialogFooter className="sticky -bottom-6 -mb-6 bg-background-primary pt-2 pb-6">
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          {formatMessage(texts.cancel)}
        </Button>
        <Button disabled={!isComplete || isSaving} onClick={() => void save()}>
          {isSaving && <Spinner />}
          {formatMessage(isSaving ? texts.creating : texts.createAndAdd)}
        </Button>
      </DialogFooter>
    </DialogFrame>
  );
}
