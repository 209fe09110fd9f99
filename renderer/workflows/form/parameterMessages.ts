/*
 * Holds the texts for editing one parameter of a recipe: its description, input type, requirement,
 * default value and options, and the mark for a parameter that is not used.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * deleteParameter needs the argument key; for city it reads 'Delete parameter: city'. The \n in
 * optionsPlaceholder are real line breaks, so the example shows one option per line, as
 * optionsLabel asks. Blank options are dropped when writeParameter in recipeForm.ts writes an
 * edited parameter. It also keeps a default value only for an optional parameter, so one entered
 * for a required parameter does not reach the recipe.
 */
export const parameterMessages = defineMessages({
  unusedWarningTitle: {
    id: 'parameterInput.unusedWarningTitle',
    defaultMessage:
      'This parameter is not used in the instructions or prompt. It will be available for manual input but may not be needed.',
  },
  unused: { id: 'parameterInput.unused', defaultMessage: 'Unused' },
  deleteParameter: {
    id: 'parameterInput.deleteParameter',
    defaultMessage: 'Delete parameter: {key}',
  },
  description: { id: 'parameterInput.description', defaultMessage: 'description' },
  descriptionPlaceholder: {
    id: 'parameterInput.descriptionPlaceholder',
    defaultMessage: 'E.g., "Enter the name for the new component"',
  },
  descriptionHelp: {
    id: 'parameterInput.descriptionHelp',
    defaultMessage: 'This is the message the end-user will see.',
  },
  inputType: { id: 'parameterInput.inputType', defaultMessage: 'Input Type' },
  typeString: { id: 'parameterInput.typeString', defaultMessage: 'String' },
  typeSelect: { id: 'parameterInput.typeSelect', defaultMessage: 'Select' },
  typeNumber: { id: 'parameterInput.typeNumber', defaultMessage: 'Number' },
  typeBoolean: { id: 'parameterInput.typeBoolean', defaultMessage: 'Boolean' },
  requirement: { id: 'parameterInput.requirement', defaultMessage: 'Requirement' },
  required: { id: 'parameterInput.required', defaultMessage: 'Required' },
  optional: { id: 'parameterInput.optional', defaultMessage: 'Optional' },
  defaultValue: { id: 'parameterInput.defaultValue', defaultMessage: 'Default Value' },
  defaultValuePlaceholder: {
    id: 'parameterInput.defaultValuePlaceholder',
    defaultMessage: 'Enter default value',
  },
  optionsLabel: { id: 'parameterInput.optionsLabel', defaultMessage: 'Options (one per line)' },
  optionsPlaceholder: {
    id: 'parameterInput.optionsPlaceholder',
    defaultMessage: 'Option 1\nOption 2\nOption 3',
  },
  optionsHelp: {
    id: 'parameterInput.optionsHelp',
    defaultMessage: 'Enter each option on a new line. These will be shown as dropdown choices.',
  },
});
