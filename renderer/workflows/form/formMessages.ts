/*
 * Holds the texts for the main fields of the recipe form, its advanced part, and the parameters
 * and response schema in it. Some of them state rules that recipeForm.ts carries out, so a change
 * there calls for a look here: instructions or a prompt must be filled in, and placeholders in
 * instructions, prompt and activities become parameters.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Braces have a meaning in ICU message syntax. {key} in enterValueFor is an argument that the
 * caller must supply, so for the key city the text reads 'Enter value for city'. The double braces
 * in templateVarHint and parametersDescription are to be shown as they are, which is why
 * apostrophes stand around them: they quote the braces and are not shown themselves. Without them
 * the text would not parse.
 */
export const formMessages = defineMessages({
  titleLabel: { id: 'recipeFormFields.titleLabel', defaultMessage: 'Title' },
  titlePlaceholder: { id: 'recipeFormFields.titlePlaceholder', defaultMessage: 'Recipe title' },
  descriptionLabel: { id: 'recipeFormFields.descriptionLabel', defaultMessage: 'Description' },
  descriptionPlaceholder: {
    id: 'recipeFormFields.descriptionPlaceholder',
    defaultMessage: 'Brief description of what this recipe does',
  },
  instructionsLabel: { id: 'recipeFormFields.instructionsLabel', defaultMessage: 'Instructions' },
  openEditor: { id: 'recipeFormFields.openEditor', defaultMessage: 'Open Editor' },
  instructionsPlaceholder: {
    id: 'recipeFormFields.instructionsPlaceholder',
    defaultMessage: 'Detailed instructions for the AI, hidden from the user',
  },
  templateVarHint: {
    id: 'recipeFormFields.templateVarHint',
    defaultMessage:
      "Use '{{parameter_name}}' to define parameters that can be filled in when running the recipe.",
  },
  initialPrompt: { id: 'recipeFormFields.initialPrompt', defaultMessage: 'Initial Prompt' },
  promptOptionalHint: {
    id: 'recipeFormFields.promptOptionalHint',
    defaultMessage: '(Optional - Instructions or Prompt are required)',
  },
  promptPlaceholder: {
    id: 'recipeFormFields.promptPlaceholder',
    defaultMessage: 'Pre-filled prompt when the recipe starts',
  },
  advancedOptions: { id: 'recipeFormFields.advancedOptions', defaultMessage: 'Advanced Options' },
  advancedOptionsHint: {
    id: 'recipeFormFields.advancedOptionsHint',
    defaultMessage: 'Activities, parameters, model, extensions, response schema, subrecipes',
  },
  parametersLabel: { id: 'recipeFormFields.parametersLabel', defaultMessage: 'Parameters' },
  parametersDescription: {
    id: 'recipeFormFields.parametersDescription',
    defaultMessage:
      "Parameters will be automatically detected from '{{parameter_name}}' syntax in instructions/prompt/activities or you can manually add them below.",
  },
  parameterNamePlaceholder: {
    id: 'recipeFormFields.parameterNamePlaceholder',
    defaultMessage: 'Enter parameter name...',
  },
  addParameter: { id: 'recipeFormFields.addParameter', defaultMessage: 'Add parameter' },
  enterValueFor: { id: 'recipeFormFields.enterValueFor', defaultMessage: 'Enter value for {key}' },
  responseJsonSchema: {
    id: 'recipeFormFields.responseJsonSchema',
    defaultMessage: 'Response JSON Schema',
  },
  responseJsonSchemaDescription: {
    id: 'recipeFormFields.responseJsonSchemaDescription',
    defaultMessage: "Define the expected structure of the AI's response using JSON Schema format",
  },
});
