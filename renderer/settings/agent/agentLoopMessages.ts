/*
 * Holds the default texts of the agent loop settings as plain data, each under an id of its own.
 * The table in agentLoopSettings.ts picks operation titles, descriptions and number labels from
 * here by property name, so renaming a property means changing that table too. The browser tests
 * find their controls by the default texts, for example "Save key" or "Token limit", and a
 * reworded label therefore has to be changed there as well.
 */
import { defineMessages } from '../../shell/i18n.ts';

/**
 * Translations are matched by id, while the code uses the property names, so the two can differ:
 * `saveKey` has an id that ends in `apiKey.save`. `enable` is a pattern whose `{operation}` must
 * be filled in when it is formatted; with the title "Slash commands" it gives "Enable Slash
 * commands", the label the tests look for. A name with a `Description` twin is the title of an
 * operation, whereas `turns`, `threshold` and their like label single number fields. "Threshold %"
 * carries its unit because a stored 0.8 is shown as 80.
 */
export const settingsAgentLoopMessages = defineMessages({
  title: { id: 'settings.agentLoop.title', defaultMessage: 'Agent Loop' },
  heading: {
    id: 'settings.agentLoop.operations.heading',
    defaultMessage: 'Configurable operations',
  },
  enable: { id: 'settings.agentLoop.operations.enable', defaultMessage: 'Enable {operation}' },
  slashCommands: {
    id: 'settings.agentLoop.operations.slashCommands.title',
    defaultMessage: 'Slash commands',
  },
  slashCommandsDescription: {
    id: 'settings.agentLoop.operations.slashCommands.description',
    defaultMessage: 'Recognizes commands such as /compact, /skills, and recipe shortcuts.',
  },
  autoEffort: {
    id: 'settings.agentLoop.operations.autoEffort.title',
    defaultMessage: 'Automatic thinking effort',
  },
  autoEffortDescription: {
    id: 'settings.agentLoop.operations.autoEffort.description',
    defaultMessage:
      'Uses Jev to choose the thinking effort for each request. Request text is sent to TypeSafe AI; skill and recipe slash commands include their expanded local instructions.',
  },
  apiKey: {
    id: 'settings.agentLoop.operations.autoEffort.apiKey.label',
    defaultMessage: 'TypeSafe API key',
  },
  apiKeyPlaceholder: {
    id: 'settings.agentLoop.operations.autoEffort.apiKey.placeholder',
    defaultMessage: 'Enter API key',
  },
  apiKeyConfigured: {
    id: 'settings.agentLoop.operations.autoEffort.apiKey.configured',
    defaultMessage: 'Configured',
  },
  saveKey: {
    id: 'settings.agentLoop.operations.autoEffort.apiKey.save',
    defaultMessage: 'Save key',
  },
  removeKey: {
    id: 'settings.agentLoop.operations.autoEffort.apiKey.remove',
    defaultMessage: 'Remove key',
  },
  maxTurns: { id: 'settings.agentLoop.operations.maxTurns.title', defaultMessage: 'Max turns' },
  maxTurnsDescription: {
    id: 'settings.agentLoop.operations.maxTurns.description',
    defaultMessage: 'Stops autonomous work and asks the user before continuing.',
  },
  contextCompaction: {
    id: 'settings.agentLoop.operations.contextCompaction.title',
    defaultMessage: 'Context compaction',
  },
  contextCompactionDescription: {
    id: 'settings.agentLoop.operations.contextCompaction.description',
    defaultMessage: 'Summarizes conversation history before the context window fills.',
  },
  toolPairCompaction: {
    id: 'settings.agentLoop.operations.toolPairCompaction.title',
    defaultMessage: 'Tool pair compaction',
  },
  toolPairCompactionDescription: {
    id: 'settings.agentLoop.operations.toolPairCompaction.description',
    defaultMessage:
      'Summarizes older tool requests and responses to save context. The cutoff is automatic when blank.',
  },
  recipeRetry: {
    id: 'settings.agentLoop.operations.recipeRetry.title',
    defaultMessage: 'Recipe retry',
  },
  recipeRetryDescription: {
    id: 'settings.agentLoop.operations.recipeRetry.description',
    defaultMessage: 'Runs recipe checks again when a configured success check fails.',
  },
  stopHooks: { id: 'settings.agentLoop.operations.stopHooks.title', defaultMessage: 'Stop hooks' },
  stopHooksDescription: {
    id: 'settings.agentLoop.operations.stopHooks.description',
    defaultMessage: 'Lets hooks block completion while preventing endless stop cycles.',
  },
  turns: { id: 'settings.agentLoop.operations.turns.label', defaultMessage: 'Turns' },
  threshold: { id: 'settings.agentLoop.operations.threshold.label', defaultMessage: 'Threshold %' },
  tokenLimit: {
    id: 'settings.agentLoop.operations.tokenLimit.label',
    defaultMessage: 'Token limit',
  },
  cutoff: { id: 'settings.agentLoop.operations.cutoff.label', defaultMessage: 'Cutoff' },
  retryTimeout: {
    id: 'settings.agentLoop.operations.retryTimeout.label',
    defaultMessage: 'Retry timeout',
  },
  failureTimeout: {
    id: 'settings.agentLoop.operations.failureTimeout.label',
    defaultMessage: 'Failure timeout',
  },
  blockLimit: {
    id: 'settings.agentLoop.operations.blockLimit.label',
    defaultMessage: 'Block limit',
  },
  auto: { id: 'settings.agentLoop.operations.auto.placeholder', defaultMessage: 'Auto' },
});
