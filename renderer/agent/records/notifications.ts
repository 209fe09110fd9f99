import { recipeParameter } from './recipes.ts';
import { messageUsage } from './sessions.ts';
import { anyMap, count, optionalText, textMap, z } from './zod.ts';

/** Params of `session/update` for a piece of text and nothing else. */
export const textChunkNotification = z.strictObject({
  sessionId: z.string(),
  update: z.strictObject({
    sessionUpdate: z.enum(['user_message_chunk', 'agent_message_chunk', 'agent_thought_chunk']),
    content: z.strictObject({ type: z.literal('text'), text: z.string() }),
    messageId: z.string().nullable().exactOptional(),
    _meta: anyMap.nullable().exactOptional(),
  }),
});

const usageUpdate = z.object({
  sessionUpdate: z.literal('usage_update'),
  used: count,
  contextLimit: count,
  accumulatedInputTokens: count,
  accumulatedOutputTokens: count,
  accumulatedCost: z.number().nullish(),
});

const statusRecord = z.object({
  type: z.enum(['notice', 'progress']),
  message: z.string(),
  /** The credits of this provider are used up; `url` is where more can be bought, unless an enterprise pays. */
  creditsExhausted: z
    .object({ provider: optionalText, url: optionalText, isOfTeam: z.boolean().optional() })
    .optional()
    .catch(undefined),
  /** The turn ended without its answer; `model`: through the model or its provider. */
  failure: z.enum(['model', 'other']).optional().catch(undefined),
});
export type StatusRecord = z.infer<typeof statusRecord>;

const statusMessage = z.object({
  sessionUpdate: z.literal('status_message'),
  status: statusRecord,
});

const messageUsageUpdate = z.object({
  sessionUpdate: z.literal('message_usage'),
  messageId: optionalText,
  usage: messageUsage,
});

const liveVoiceEnded = z.object({
  sessionUpdate: z.literal('live_voice_interaction_ended'),
  interactionId: z.string(),
  outcome: z.enum(['stopped', 'failed']),
});
export type LiveVoiceEndedUpdate = z.infer<typeof liveVoiceEnded>;

/** Params of `_nimbrel/unstable/session/update`. */
export const nimbrelSessionNotification = z.object({
  sessionId: z.string(),
  update: z.discriminatedUnion('sessionUpdate', [
    usageUpdate,
    statusMessage,
    messageUsageUpdate,
    liveVoiceEnded,
  ]),
});
export type NimbrelSessionNotification = z.infer<typeof nimbrelSessionNotification>;

/** Params of `_nimbrel/unstable/providers/authentication/device-code`. */
export const providerDeviceCodeNotification = z.object({
  providerId: z.string(),
  userCode: z.string(),
  verificationUri: z.string(),
  expiresIn: count,
});
export type ProviderDeviceCodeNotification = z.infer<typeof providerDeviceCodeNotification>;

/** Params of `_nimbrel/unstable/schedules/runs`: the sessions of all scheduled runs in progress. */
export const scheduledRunsNotification = z.object({ sessionIds: z.array(z.string()) });
export type ScheduledRunsNotification = z.infer<typeof scheduledRunsNotification>;

/** Params of `_nimbrel/unstable/session/recipe/request-params`. */
export const requestRecipeParams = z.object({
  sessionId: z.string(),
  parameters: z.array(recipeParameter),
  parameterScopeId: optionalText,
});
export type RequestRecipeParams = z.infer<typeof requestRecipeParams>;

const recipeParamsResponse = z.object({
  action: z.enum(['submit', 'cancel']).default('submit'),
  values: textMap.default({}),
});
export type RecipeParamsResponse = z.input<typeof recipeParamsResponse>;

/** Params of `_nimbrel/unstable/session/hand-over`: the task that a new sub-agent is about to get. */
export const handOverRequest = z.object({ sessionId: z.string(), task: z.string() });
export type HandOverRequest = z.infer<typeof handOverRequest>;

/** What stands behind the task for whoever gets it; empty when there is nothing to add. */
export interface HandOverResponse {
  readonly context: string;
}
