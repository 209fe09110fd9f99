/*
 * Holds the texts of two editors, one for instructions and one for a JSON schema of the response.
 * Each entry pairs an id with its English default. The two groups have their own id prefixes, so
 * that both can have a title or a save text without their ids meeting.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * The syntax help contains {code}, so whoever formats it has to supply a value under exactly that
 * name.
 */
export const instructionsMessages = defineMessages({
  title: { id: 'instructionsEditor.title', defaultMessage: 'Instructions Editor' },
  label: { id: 'instructionsEditor.label', defaultMessage: 'Instructions' },
  insertExample: { id: 'instructionsEditor.insertExample', defaultMessage: 'Insert Example' },
  syntaxHelp: {
    id: 'instructionsEditor.syntaxHelp',
    defaultMessage: 'Use {code} syntax to define parameters that users can fill in',
  },
  placeholder: {
    id: 'instructionsEditor.placeholder',
    defaultMessage: 'Detailed instructions for the AI, hidden from the user',
  },
  cancel: { id: 'instructionsEditor.cancel', defaultMessage: 'Cancel' },
  save: { id: 'instructionsEditor.save', defaultMessage: 'Save Instructions' },
});

/**
 * None of these texts has a placeholder, so they are formatted without values.
 */
export const schemaMessages = defineMessages({
  title: { id: 'jsonSchemaEditor.title', defaultMessage: 'JSON Schema Editor' },
  label: { id: 'jsonSchemaEditor.label', defaultMessage: 'Response JSON Schema' },
  insertExample: { id: 'jsonSchemaEditor.insertExample', defaultMessage: 'Insert Example' },
  description: {
    id: 'jsonSchemaEditor.description',
    defaultMessage: "Define the expected structure of the AI's response using JSON Schema format",
  },
  invalidJson: { id: 'jsonSchemaEditor.invalidJson', defaultMessage: 'Invalid JSON format' },
  cancel: { id: 'jsonSchemaEditor.cancel', defaultMessage: 'Cancel' },
  save: { id: 'jsonSchemaEditor.save', defaultMessage: 'Save Schema' },
});
