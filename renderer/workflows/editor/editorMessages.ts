/*
 * Holds the English texts of the recipe editor and its share box, each with the id that names it
 * for the message formatter. The dialog and the box take them from here by key and pass them to
 * formatMessage. Several come in pairs, one for a new recipe or a plain save and one for an edit
 * or a save with a run, and the component picks between them.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * A name in braces is filled from the values given to formatMessage, so renaming it here means
 * renaming it in the caller too. With error set to "disk full", saveFailedMsg reads "Failed to
 * save recipe: disk full". The ids share one prefix and must stay distinct, since two messages
 * with one id could not be told apart.
 */
export const editorMessages = defineMessages({
  createRecipeTitle: { id: 'createEditRecipe.createRecipeTitle', defaultMessage: 'Create Recipe' },
  viewEditRecipeTitle: {
    id: 'createEditRecipe.viewEditRecipeTitle',
    defaultMessage: 'View/edit recipe',
  },
  createSubtitle: {
    id: 'createEditRecipe.createSubtitle',
    defaultMessage:
      'Create a new recipe to define agent behavior and capabilities for reusable chat sessions.',
  },
  editSubtitle: {
    id: 'createEditRecipe.editSubtitle',
    defaultMessage:
      "You can edit the recipe below to change the agent's behavior in a new session.",
  },
  learnMore: { id: 'createEditRecipe.learnMore', defaultMessage: 'Learn more' },
  copyLinkDescription: {
    id: 'createEditRecipe.copyLinkDescription',
    defaultMessage: 'Copy this link to share with friends or paste directly in Chrome to open',
  },
  copied: { id: 'createEditRecipe.copied', defaultMessage: 'Copied!' },
  copy: { id: 'createEditRecipe.copy', defaultMessage: 'Copy' },
  generatingDeeplink: {
    id: 'createEditRecipe.generatingDeeplink',
    defaultMessage: 'Generating deeplink...',
  },
  clickToGenerateDeeplink: {
    id: 'createEditRecipe.clickToGenerateDeeplink',
    defaultMessage: 'Click to generate deeplink',
  },
  close: { id: 'createEditRecipe.close', defaultMessage: 'Close' },
  saving: { id: 'createEditRecipe.saving', defaultMessage: 'Saving...' },
  saveRecipe: { id: 'createEditRecipe.saveRecipe', defaultMessage: 'Save Recipe' },
  saveAndRunRecipe: {
    id: 'createEditRecipe.saveAndRunRecipe',
    defaultMessage: 'Save & Run Recipe',
  },
  validationFailed: {
    id: 'createEditRecipe.validationFailed',
    defaultMessage: 'Validation Failed',
  },
  validationMsg: {
    id: 'createEditRecipe.validationMsg',
    defaultMessage: 'Please fill in all required fields and ensure JSON schema is valid.',
  },
  recipeSavedMsg: {
    id: 'createEditRecipe.recipeSavedMsg',
    defaultMessage: 'Recipe saved successfully',
  },
  saveFailed: { id: 'createEditRecipe.saveFailed', defaultMessage: 'Save Failed' },
  saveFailedMsg: {
    id: 'createEditRecipe.saveFailedMsg',
    defaultMessage: 'Failed to save recipe: {error}',
  },
  recipeSavedAndLaunchedMsg: {
    id: 'createEditRecipe.recipeSavedAndLaunchedMsg',
    defaultMessage: 'Recipe saved and launched successfully',
  },
  saveAndRunFailed: {
    id: 'createEditRecipe.saveAndRunFailed',
    defaultMessage: 'Save and Run Failed',
  },
  saveAndRunFailedMsg: {
    id: 'createEditRecipe.saveAndRunFailedMsg',
    defaultMessage: 'Failed to save and run recipe: {error}',
  },
});
