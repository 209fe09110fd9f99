/*
 * Holds the default English texts for the chat settings: card titles plus the labels and
 * descriptions of the controls. ChatSettingsSection, InputSettings and ResponseStyleSection import
 * the object and pass single entries to formatMessage.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Components use the key, while the id is a separate name: hints, for example, has the id
 * 'nimbrelhintsSection.title', so a key can be renamed together with its uses while the id stays.
 * Three keys are also tied to data. ShowThinkingSetting looks up texts[value], so always,
 * collapsed and never must match the entries of showThinkingModes; the mode 'never' gets the label
 * 'Never'. No text here has a placeholder, so the descriptor alone is enough for formatMessage.
 */
export const chatSettingsMessages = defineMessages({
  modeTitle: { id: 'chatSettings.modeTitle', defaultMessage: 'Default Mode' },
  modeDescription: {
    id: 'chatSettings.modeDescription',
    defaultMessage:
      'Choose the default mode Nimbrel uses for new sessions. Existing sessions keep their current mode.',
  },
  responseStyles: { id: 'chatSettings.responseStylesTitle', defaultMessage: 'Response Styles' },
  responseStylesDescription: {
    id: 'chatSettings.responseStylesDescription',
    defaultMessage: 'Choose how Nimbrel should format and style its responses',
  },
  detailed: { id: 'responseStyle.detailedLabel', defaultMessage: 'Detailed' },
  detailedDescription: {
    id: 'responseStyle.detailedDescription',
    defaultMessage: 'Tool calls are by default shown open to expose details',
  },
  concise: { id: 'responseStyle.conciseLabel', defaultMessage: 'Concise' },
  conciseDescription: {
    id: 'responseStyle.conciseDescription',
    defaultMessage: 'Tool calls are by default closed and only show the tool used',
  },
  showThinking: { id: 'showThinkingSetting.title', defaultMessage: 'Show Thinking' },
  showThinkingDescription: {
    id: 'showThinkingSetting.description',
    defaultMessage:
      'Show the model\'s thinking in chat. "Collapsed" keeps it closed until you open it.',
  },
  always: { id: 'showThinkingSetting.always', defaultMessage: 'Always' },
  collapsed: { id: 'showThinkingSetting.collapsed', defaultMessage: 'Collapsed' },
  never: { id: 'showThinkingSetting.never', defaultMessage: 'Never' },
  hints: { id: 'nimbrelhintsSection.title', defaultMessage: 'Project Hints (.nimbrelhints)' },
  hintsDescription: {
    id: 'nimbrelhintsSection.description',
    defaultMessage:
      "Configure your project's .nimbrelhints file to provide additional context to Nimbrel",
  },
  configure: { id: 'nimbrelhintsSection.configure', defaultMessage: 'Configure' },
  liveVoice: { id: 'liveVoiceSettings.title', defaultMessage: 'Live voice' },
  liveVoiceDescription: {
    id: 'liveVoiceSettings.description',
    defaultMessage: 'Have a real-time voice conversation with Nimbrel',
  },
  spellcheck: { id: 'spellcheckToggle.title', defaultMessage: 'Enable Spellcheck' },
  spellcheckDescription: {
    id: 'spellcheckToggle.description',
    defaultMessage: 'Check spelling in the chat input. Requires restart to take effect.',
  },
});
