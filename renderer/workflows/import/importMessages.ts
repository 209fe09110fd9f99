/*
 * Holds the texts for importing a recipe: the button that opens the form, the form itself and its
 * toasts. Each entry pairs an id with an English default text. The ids have two prefixes, one for
 * the outcome of reading or importing and one for what the form shows. The label of the file
 * button is not among them, as the form takes it from the subrecipe messages.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * failedReason needs a value named reason, which the form fills with the error's message.
 * importRecipeButton is shared by the opening button and the form's submit button, so changing it
 * alters both.
 */
export const importMessages = defineMessages({
  failed: { id: 'recipeImport.failed', defaultMessage: 'Import Failed' },
  failedReason: {
    id: 'recipeImport.failedReason',
    defaultMessage: 'Failed to import recipe: {reason}',
  },
  invalidFile: { id: 'recipeImport.invalidFile', defaultMessage: 'Invalid Recipe File' },
  importRecipeTitle: { id: 'importRecipeForm.importRecipeTitle', defaultMessage: 'Import Recipe' },
  recipeDeeplinkLabel: {
    id: 'importRecipeForm.recipeDeeplinkLabel',
    defaultMessage: 'Recipe Deeplink',
  },
  deeplinkPlaceholder: {
    id: 'importRecipeForm.deeplinkPlaceholder',
    defaultMessage: 'Paste your orvane://recipe?config=... deeplink here',
  },
  deeplinkHint: {
    id: 'importRecipeForm.deeplinkHint',
    defaultMessage: 'Paste a recipe deeplink starting with "orvane://recipe?config="',
  },
  or: { id: 'importRecipeForm.or', defaultMessage: 'OR' },
  recipeFileLabel: { id: 'importRecipeForm.recipeFileLabel', defaultMessage: 'Recipe File' },
  recipeFileHint: {
    id: 'importRecipeForm.recipeFileHint',
    defaultMessage: 'Upload a YAML or JSON file containing the recipe structure',
  },
  example: { id: 'importRecipeForm.example', defaultMessage: 'example' },
  reviewWarning: {
    id: 'importRecipeForm.reviewWarning',
    defaultMessage:
      'Ensure you review contents of recipe files before adding them to your nimbrel interface.',
  },
  cancel: { id: 'importRecipeForm.cancel', defaultMessage: 'Cancel' },
  importing: { id: 'importRecipeForm.importing', defaultMessage: 'Importing...' },
  importRecipeButton: {
    id: 'importRecipeForm.importRecipeButton',
    defaultMessage: 'Import Recipe',
  },
  expectedRecipeStructure: {
    id: 'importRecipeForm.expectedRecipeStructure',
    defaultMessage: 'Expected Recipe Structure',
  },
  schemaDescription: {
    id: 'importRecipeForm.schemaDescription',
    defaultMessage:
      'Your YAML or JSON file should follow this structure. Required fields are: title, description, and either instructions or prompt.',
  },
});
