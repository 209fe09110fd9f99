/*
 * Holds the texts of the model settings panel, each an id with its English default. The panel
 * derives its type of allowed keys from this object, and its row tables name labels, descriptions
 * and placeholders by these keys. Removing or renaming a key therefore breaks the compilation of
 * the rows that use it, while a changed default text is noticed by no type. The panel's test finds
 * the chat template select and its options by their English texts, so a new wording there can make
 * it fail.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Some entries serve in more than one place: temperature names both a strategy and a number field,
 * samplingStrategy both a group and its select, and auto is the placeholder of number rows that
 * name none as well as a choice for flash attention. Tool calling has its own entry for "Auto", so
 * the two can be worded apart. The values that mean "off" differ: 1.0 for the repeat penalty, 0.0
 * for the frequency and presence penalties. The texts readFailed and saveFailed expect an {error}
 * value.
 */
export const panelMessages = defineMessages({
  loadingSettings: {
    id: 'modelSettingsPanel.loadingSettings',
    defaultMessage: 'Loading settings...',
  },
  readFailed: {
    id: 'modelSettingsPanel.readFailed',
    defaultMessage: 'Could not read the model settings: {error}',
  },
  saving: { id: 'modelSettingsPanel.saving', defaultMessage: 'Saving...' },
  saveFailed: {
    id: 'modelSettingsPanel.saveFailed',
    defaultMessage: 'The settings were not saved: {error}',
  },
  auto: { id: 'modelSettingsPanel.auto', defaultMessage: 'Auto' },
  noLimit: { id: 'modelSettingsPanel.noLimit', defaultMessage: 'No limit' },
  random: { id: 'modelSettingsPanel.random', defaultMessage: 'Random' },
  all: { id: 'modelSettingsPanel.all', defaultMessage: 'All' },
  on: { id: 'modelSettingsPanel.on', defaultMessage: 'On' },
  off: { id: 'modelSettingsPanel.off', defaultMessage: 'Off' },
  reset: { id: 'modelSettingsPanel.reset', defaultMessage: 'Reset' },
  resetToDefaults: {
    id: 'modelSettingsPanel.resetToDefaults',
    defaultMessage: 'Reset to defaults',
  },
  contextAndGeneration: {
    id: 'modelSettingsPanel.contextAndGeneration',
    defaultMessage: 'Context & Generation',
  },
  contextSize: { id: 'modelSettingsPanel.contextSize', defaultMessage: 'Context size' },
  contextSizeDescription: {
    id: 'modelSettingsPanel.contextSizeDescription',
    defaultMessage: 'Max context window (0 = model default)',
  },
  maxOutputTokens: {
    id: 'modelSettingsPanel.maxOutputTokens',
    defaultMessage: 'Max output tokens',
  },
  maxOutputTokensDescription: {
    id: 'modelSettingsPanel.maxOutputTokensDescription',
    defaultMessage: 'Cap on generated tokens',
  },
  samplingStrategy: {
    id: 'modelSettingsPanel.samplingStrategy',
    defaultMessage: 'Sampling Strategy',
  },
  greedy: { id: 'modelSettingsPanel.greedy', defaultMessage: 'Greedy' },
  mirostatUnsupported: {
    id: 'modelSettingsPanel.mirostatUnsupported',
    defaultMessage:
      'The local engine has no Mirostat: it uses the default temperature and keeps these values.',
  },
  temperature: { id: 'modelSettingsPanel.temperature', defaultMessage: 'Temperature' },
  topK: { id: 'modelSettingsPanel.topK', defaultMessage: 'Top K' },
  topP: { id: 'modelSettingsPanel.topP', defaultMessage: 'Top P' },
  minP: { id: 'modelSettingsPanel.minP', defaultMessage: 'Min P' },
  seed: { id: 'modelSettingsPanel.seed', defaultMessage: 'Seed' },
  tauTargetEntropy: {
    id: 'modelSettingsPanel.tauTargetEntropy',
    defaultMessage: 'Tau (target entropy)',
  },
  etaLearningRate: {
    id: 'modelSettingsPanel.etaLearningRate',
    defaultMessage: 'Eta (learning rate)',
  },
  repetitionPenalty: {
    id: 'modelSettingsPanel.repetitionPenalty',
    defaultMessage: 'Repetition Penalty',
  },
  repeatPenalty: { id: 'modelSettingsPanel.repeatPenalty', defaultMessage: 'Repeat penalty' },
  repeatPenaltyDescription: {
    id: 'modelSettingsPanel.repeatPenaltyDescription',
    defaultMessage: '1.0 = off',
  },
  repeatWindow: { id: 'modelSettingsPanel.repeatWindow', defaultMessage: 'Repeat window' },
  repeatWindowDescription: {
    id: 'modelSettingsPanel.repeatWindowDescription',
    defaultMessage: 'Tokens to look back',
  },
  frequencyPenalty: {
    id: 'modelSettingsPanel.frequencyPenalty',
    defaultMessage: 'Frequency penalty',
  },
  frequencyPenaltyDescription: {
    id: 'modelSettingsPanel.frequencyPenaltyDescription',
    defaultMessage: '0.0 = off',
  },
  presencePenalty: { id: 'modelSettingsPanel.presencePenalty', defaultMessage: 'Presence penalty' },
  presencePenaltyDescription: {
    id: 'modelSettingsPanel.presencePenaltyDescription',
    defaultMessage: '0.0 = off',
  },
  performance: { id: 'modelSettingsPanel.performance', defaultMessage: 'Performance' },
  batchSize: { id: 'modelSettingsPanel.batchSize', defaultMessage: 'Batch size' },
  batchSizeDescription: {
    id: 'modelSettingsPanel.batchSizeDescription',
    defaultMessage: 'Prompt processing batch',
  },
  gpuLayers: { id: 'modelSettingsPanel.gpuLayers', defaultMessage: 'GPU layers' },
  gpuLayersDescription: {
    id: 'modelSettingsPanel.gpuLayersDescription',
    defaultMessage: 'Layers to offload to GPU',
  },
  threads: { id: 'modelSettingsPanel.threads', defaultMessage: 'Threads' },
  threadsDescription: {
    id: 'modelSettingsPanel.threadsDescription',
    defaultMessage: 'CPU threads for generation',
  },
  lockModelInRam: {
    id: 'modelSettingsPanel.lockModelInRam',
    defaultMessage: 'Lock model in RAM (mlock)',
  },
  lockModelInRamDescription: {
    id: 'modelSettingsPanel.lockModelInRamDescription',
    defaultMessage: 'Prevent model from being swapped to disk',
  },
  flashAttention: { id: 'modelSettingsPanel.flashAttention', defaultMessage: 'Flash attention' },
  flashAttentionDescription: {
    id: 'modelSettingsPanel.flashAttentionDescription',
    defaultMessage: 'Enable flash attention optimization',
  },
  toolCalling: { id: 'modelSettingsPanel.toolCalling', defaultMessage: 'Tool calling' },
  toolCallingDescription: {
    id: 'modelSettingsPanel.toolCallingDescription',
    defaultMessage: 'Choose how local models select native or emulated tool calling',
  },
  toolCallingAuto: { id: 'modelSettingsPanel.toolCallingAuto', defaultMessage: 'Auto' },
  toolCallingForceNative: {
    id: 'modelSettingsPanel.toolCallingForceNative',
    defaultMessage: 'Force native',
  },
  toolCallingForceEmulated: {
    id: 'modelSettingsPanel.toolCallingForceEmulated',
    defaultMessage: 'Force emulated',
  },
  chatTemplate: { id: 'modelSettingsPanel.chatTemplate', defaultMessage: 'Chat template' },
  chatTemplateDescription: {
    id: 'modelSettingsPanel.chatTemplateDescription',
    defaultMessage: 'Use embedded GGUF metadata, a llama.cpp built-in template, or inline Jinja',
  },
  chatTemplateEmbedded: {
    id: 'modelSettingsPanel.chatTemplateEmbedded',
    defaultMessage: 'Embedded',
  },
  chatTemplateBuiltin: { id: 'modelSettingsPanel.chatTemplateBuiltin', defaultMessage: 'Built-in' },
  chatTemplateCustomInline: {
    id: 'modelSettingsPanel.chatTemplateCustomInline',
    defaultMessage: 'Custom inline',
  },
  builtinChatTemplate: {
    id: 'modelSettingsPanel.builtinChatTemplate',
    defaultMessage: 'Built-in template',
  },
  builtinChatTemplateDescription: {
    id: 'modelSettingsPanel.builtinChatTemplateDescription',
    defaultMessage: 'Select a llama.cpp built-in template name',
  },
  customChatTemplate: {
    id: 'modelSettingsPanel.customChatTemplate',
    defaultMessage: 'Custom chat template',
  },
  customChatTemplateDescription: {
    id: 'modelSettingsPanel.customChatTemplateDescription',
    defaultMessage: 'Paste the full Jinja chat template source',
  },
});
