/*
 * Describes the operations of the agent loop as a table and converts their numbers between the
 * stored and the shown form. `numberText` makes the text of a field from what is stored, and
 * `numberValue` turns typed text back into a value within the limits. Both take the same
 * `NumberSetting`, so a share survives the round trip: 0.755 is shown as 75.5 and stored as 0.755
 * again.
 */
import type { MessageDescriptor } from '../../shell/i18n.ts';
import { settingsAgentLoopMessages as texts } from './agentLoopMessages.ts';

export interface NumberSetting {
  key: string;
  label: MessageDescriptor;
  /** Shown while nothing is stored. The empty text leaves the choice to the agent. */
  fallback: string;
  /**
   * Both limits are allowed values in the unit that is shown: 1 to 99 percent is stored as 0.01 to
   * 0.99.
   */
  min: number;
  max: number;
  /**
   * `numberValue` does not apply it: 1500 tokens are stored as typed despite a step of 1000.
   */
  step?: number;
  /** Shown in percent and stored as a fraction. */
  isShare?: true;
}

export interface AgentOperation {
  title: MessageDescriptor;
  description: MessageDescriptor;
  /** Without it the operation is always on. */
  flag?: { key: string; fallback: boolean };
  numbers?: readonly NumberSetting[];
  /** The secret under which the key of its outside service is stored. */
  apiKey?: string;
  /** The setting is only stored: our own agent has nothing that would follow it. */
  isUnused?: true;
}

/**
 * The cutoff alone has an empty fallback, so it is the one number that a blank field removes.
 */
export const agentOperations: readonly AgentOperation[] = [
  {
    title: texts.slashCommands,
    description: texts.slashCommandsDescription,
    flag: { key: 'NIMBREL_SLASH_COMMANDS_ENABLED', fallback: true },
  },
  {
    title: texts.autoEffort,
    description: texts.autoEffortDescription,
    flag: { key: 'NIMBREL_AUTO_EFFORT_ENABLED', fallback: false },
    apiKey: 'TYPESAFE_API_KEY',
    isUnused: true,
  },
  {
    title: texts.maxTurns,
    description: texts.maxTurnsDescription,
    numbers: [
      { key: 'NIMBREL_MAX_TURNS', label: texts.turns, fallback: '1000', min: 1, max: 10_000 },
    ],
  },
  {
    title: texts.contextCompaction,
    description: texts.contextCompactionDescription,
    numbers: [
      {
        key: 'NIMBREL_AUTO_COMPACT_THRESHOLD',
        label: texts.threshold,
        fallback: '80',
        min: 1,
        max: 99,
        step: 0.1,
        isShare: true,
      },
      {
        key: 'NIMBREL_AUTO_COMPACT_TOKEN_LIMIT',
        label: texts.tokenLimit,
        fallback: '225000',
        min: 1_000,
        max: 10_000_000,
        step: 1_000,
      },
    ],
  },
  {
    title: texts.toolPairCompaction,
    description: texts.toolPairCompactionDescription,
    flag: { key: 'NIMBREL_TOOL_PAIR_SUMMARIZATION', fallback: false },
    numbers: [
      { key: 'NIMBREL_TOOL_CALL_CUTOFF', label: texts.cutoff, fallback: '', min: 1, max: 100_000 },
    ],
  },
  {
    title: texts.recipeRetry,
    description: texts.recipeRetryDescription,
    numbers: [
      {
        key: 'NIMBREL_RECIPE_RETRY_TIMEOUT_SECONDS',
        label: texts.retryTimeout,
        fallback: '300',
        min: 1,
        max: 3_600,
      },
      {
        key: 'NIMBREL_RECIPE_ON_FAILURE_TIMEOUT_SECONDS',
        label: texts.failureTimeout,
        fallback: '600',
        min: 1,
        max: 3_600,
      },
    ],
  },
  {
    title: texts.stopHooks,
    description: texts.stopHooksDescription,
    numbers: [
      {
        key: 'NIMBREL_STOP_HOOK_BLOCK_CAP',
        label: texts.blockLimit,
        fallback: '8',
        min: 1,
        max: 100,
      },
    ],
    isUnused: true,
  },
];

export function numberText({ fallback, isShare }: NumberSetting, stored: unknown): string {
  if (typeof stored !== 'number' || !Number.isFinite(stored)) return fallback;
  // The rounding hides floating-point noise: 0.07 * 100 is 7.000000000000001 and is shown as 7.
  return String(isShare ? Number((stored * 100).toFixed(2)) : stored);
}

/** What is stored for a typed text; undefined removes the setting. */
export function numberValue(setting: NumberSetting, text: string): number | undefined {
  const { min, max, isShare, fallback } = setting;
  // With any other fallback a blank text goes on as 0 and ends at `min`.
  if (fallback === '' && text.trim() === '') return undefined;
  const typed = Number(text);
  // For turns, 0 becomes 1 and 20000 becomes 10000; text that is no number gives `min`.
  const within = Number.isFinite(typed) ? Math.min(max, Math.max(min, typed)) : min;
  // Only shares keep decimals: 12.6 turns are stored as 13.
  return isShare ? Number((within / 100).toPrecision(12)) : Math.round(within);
}
