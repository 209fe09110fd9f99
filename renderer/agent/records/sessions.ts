import { anyMap, count, optionalCount, optionalText, textList, z } from './zod.ts';

export const sessionInfo = z.object({
  sessionId: z.string(),
  cwd: z.string(),
  additionalDirectories: textList.optional(),
  title: optionalText,
  updatedAt: optionalText,
  _meta: anyMap.nullish(),
});
export type SessionInfo = z.infer<typeof sessionInfo>;

export const scheduledJob = z.object({
  id: z.string(),
  source: z.string(),
  cron: z.string(),
  lastRun: optionalText,
  currentlyRunning: z.boolean(),
  paused: z.boolean(),
  /** A sub-recipe says what the user has not allowed yet, so no run begins. */
  hasChanged: z.boolean().optional(),
  /** The account that pays for its timed runs; without one, whoever is signed in does, or nobody. */
  payer: optionalText,
  /** Its last run was refused or broke off, as the payer was not signed in. */
  isUnpaid: z.boolean().optional(),
  currentSessionId: optionalText,
  jobStartTime: optionalText,
});
export type ScheduledJob = z.infer<typeof scheduledJob>;

const contextPart = z.object({
  label: z.string(),
  source: optionalText,
  tokenCount: count,
  contentPreview: optionalText,
});

const contextSegment = contextPart.extend({
  category: z.enum([
    'extension_instructions',
    'turn_context',
    'tool_definitions',
    'compaction_summary',
    'messages',
    'system_prompt',
    'additional_instructions',
  ]),
  parts: z.array(contextPart).optional(),
});
export type ContextSegment = z.infer<typeof contextSegment>;

/** What fills the model's context in the next request of a session. */
export const contextReport = z.object({
  model: z.object({ provider: optionalText, modelName: z.string(), contextLimit: count }),
  totalTokens: count,
  segments: z.array(contextSegment),
  providerManagesContext: z.boolean(),
  autoCompactionPending: z.boolean(),
});
export type ContextReport = z.infer<typeof contextReport>;

export const promptTemplate = z.object({
  name: z.string(),
  description: z.string(),
  defaultContent: z.string(),
  userContent: optionalText,
  isCustomized: z.boolean(),
});

const integer = z.int().nullish();

export const messageUsage = z.object({
  requestId: optionalText,
  inputTokens: integer,
  outputTokens: integer,
  totalTokens: integer,
  cacheReadTokens: integer,
  cacheWriteTokens: integer,
  cost: z.number().nullish(),
  costSource: z.enum(['provider_reported', 'estimated']).nullish(),
  elapsedMs: optionalCount,
  timeToFirstTokenMs: optionalCount,
  isCompaction: z.boolean().default(false),
});
export type MessageUsage = z.infer<typeof messageUsage>;
