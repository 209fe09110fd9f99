/*
 * Holds the wording of the prompt settings as message descriptors, each with an id and an English
 * default. `PromptList` formats them for its labels, and `usePromptActions` for its confirm
 * dialogs and toasts. As descriptors they can stand in a constant table such as `outcomes`,
 * outside any component; the text comes about when `formatMessage` is called.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * A name in braces is a value the caller hands over: `editPromptTitle` with the name 'a' reads
 * "Edit: a". In `templateTip` the two names in braces have the same form, so they are placeholders
 * too and not literal sample text. Several messages come in pairs that differ in scope:
 * `confirmResetAll` and `failedToResetPrompts` speak of all templates, `confirmResetOne` and
 * `failedToResetPrompt` of one. `confirmReplaceWithDefault` is asked before the editor's text
 * alone is replaced, while the two reset questions come before a change at the agent, hence their
 * warning that it cannot be undone.
 */
export const promptsMessages = defineMessages({
  failedToLoadPrompts: {
    id: 'promptsSettings.failedToLoadPrompts',
    defaultMessage: 'Failed to load prompts',
  },
  failedToLoadPrompt: {
    id: 'promptsSettings.failedToLoadPrompt',
    defaultMessage: 'Failed to load prompt',
  },
  confirmResetAll: {
    id: 'promptsSettings.confirmResetAll',
    defaultMessage:
      'Are you sure you want to reset all prompts to their defaults? This cannot be undone.',
  },
  allPromptsReset: {
    id: 'promptsSettings.allPromptsReset',
    defaultMessage: 'All prompts reset to defaults',
  },
  failedToResetPrompts: {
    id: 'promptsSettings.failedToResetPrompts',
    defaultMessage: 'Failed to reset prompts',
  },
  promptSaved: { id: 'promptsSettings.promptSaved', defaultMessage: 'Prompt saved' },
  failedToSavePrompt: {
    id: 'promptsSettings.failedToSavePrompt',
    defaultMessage: 'Failed to save prompt',
  },
  confirmResetOne: {
    id: 'promptsSettings.confirmResetOne',
    defaultMessage:
      'Are you sure you want to reset this prompt to its default? This cannot be undone.',
  },
  promptResetToDefault: {
    id: 'promptsSettings.promptResetToDefault',
    defaultMessage: 'Prompt reset to default',
  },
  failedToResetPrompt: {
    id: 'promptsSettings.failedToResetPrompt',
    defaultMessage: 'Failed to reset prompt',
  },
  confirmReplaceWithDefault: {
    id: 'promptsSettings.confirmReplaceWithDefault',
    defaultMessage: 'Replace current content with default? Your changes will be lost.',
  },
  confirmUnsavedBack: {
    id: 'promptsSettings.confirmUnsavedBack',
    defaultMessage: 'You have unsaved changes. Are you sure you want to go back?',
  },
  backToList: { id: 'promptsSettings.backToList', defaultMessage: 'Back to List' },
  resetToDefault: { id: 'promptsSettings.resetToDefault', defaultMessage: 'Reset to Default' },
  save: { id: 'promptsSettings.save', defaultMessage: 'Save' },
  editPromptTitle: { id: 'promptsSettings.editPromptTitle', defaultMessage: 'Edit: {name}' },
  customized: { id: 'promptsSettings.customized', defaultMessage: 'Customized' },
  templateTip: {
    id: 'promptsSettings.templateTip',
    defaultMessage:
      'Template variables like {extensionsExample} or {forExample} are replaced with actual values at runtime. Be careful not to remove required variables.',
  },
  editingLabel: { id: 'promptsSettings.editingLabel', defaultMessage: 'Editing: {name}' },
  restoreDefault: { id: 'promptsSettings.restoreDefault', defaultMessage: 'Restore Default' },
  enterPromptContent: {
    id: 'promptsSettings.enterPromptContent',
    defaultMessage: 'Enter prompt content...',
  },
  unsavedChanges: {
    id: 'promptsSettings.unsavedChanges',
    defaultMessage: 'You have unsaved changes',
  },
  promptEditingTitle: {
    id: 'promptsSettings.promptEditingTitle',
    defaultMessage: 'Prompt Editing',
  },
  promptEditingDescription: {
    id: 'promptsSettings.promptEditingDescription',
    defaultMessage:
      "Customize the prompts that define nimbrel's behavior in different contexts. These prompts use Jinja2 templating syntax. Be careful when modifying template variables, as incorrect changes can break functionality. Please share any improvements with the community.",
  },
  resetAll: { id: 'promptsSettings.resetAll', defaultMessage: 'Reset All' },
  edit: { id: 'promptsSettings.edit', defaultMessage: 'Edit' },
});
