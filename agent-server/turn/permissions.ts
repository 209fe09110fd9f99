import { z } from 'zod';
import type { CallInspection, JsonObject, ToolDefinition } from '../contracts.ts';
import type { LiveSession } from '../sessions/liveSession.ts';
import type { SessionMode, SessionStore } from '../sessions/sessionStore.ts';

export type ToolLevel = 'always_allow' | 'ask_before' | 'never_allow';

const options = [
  { optionId: 'allow_once', kind: 'allow_once', name: '允许一次' },
  { optionId: 'allow_always', kind: 'allow_always', name: '始终允许' },
  { optionId: 'reject_once', kind: 'reject_once', name: '拒绝' },
  { optionId: 'reject_always', kind: 'reject_always', name: '始终拒绝' },
];

const storedLevels: Record<string, ToolLevel> = {
  allow_always: 'always_allow',
  reject_always: 'never_allow',
};

const answerRecord = z.object({
  outcome: z.discriminatedUnion('outcome', [
    z.object({ outcome: z.literal('selected'), optionId: z.string() }),
    z.object({ outcome: z.literal('cancelled') }),
  ]),
});

export function stricterMode(mode: SessionMode, other = mode): SessionMode {
  return mode === 'auto' || other === 'approve' ? other : mode;
}

/** A stored level counts before the session's mode. */
export function decide(
  tool: Pick<ToolDefinition, 'readOnly' | 'onlySpeaks'>,
  mode: SessionMode,
  level: string | undefined,
  { isSensitive, isSuspect, asksItself, reachesKeys, onlyReads }: CallInspection,
): 'run' | 'ask' | 'refuse' {
  if (level === 'never_allow') return 'refuse';
  if (isSuspect) return 'ask';
  if (level === 'always_allow' && !reachesKeys) return 'run';
  if (level === 'ask_before') return 'ask';
  if (mode === 'auto' || tool.onlySpeaks || asksItself) return 'run';
  const changesNothing = tool.readOnly || onlyReads;
  return mode === 'smart_approve' && changesNothing && !isSensitive ? 'run' : 'ask';
}

/** Time for a window to send the stop that follows when it gives up all its questions. */
const STOP_FOLLOWS_MS = 100;

/**
 * Asks the user whether `call` may run, and remembers an answer meant for always. Nobody may be there
 * to answer, or the question ends with the turn.
 */
export async function askPermission(
  session: LiveSession,
  store: SessionStore,
  toolName: string,
  call: object,
  { warning }: CallInspection,
  signal: AbortSignal,
): Promise<'allowed' | 'refused' | 'unanswered'> {
  const content = warning && [{ type: 'content', content: { type: 'text', text: warning } }];
  const toolCall = { ...call, ...(content && { content }) };
  const reply = await session.ask('session/request_permission', { toolCall, options }, signal);
  const answer = answerRecord.safeParse(reply);
  if (!answer.success || answer.data.outcome.outcome === 'cancelled') {
    await new Promise((resolve) => setTimeout(resolve, signal.aborted ? 0 : STOP_FOLLOWS_MS));
    return 'unanswered';
  }
  const { optionId } = answer.data.outcome;
  const level = storedLevels[optionId];
  if (level) store.setToolPermission(toolName, level);
  return optionId.startsWith('allow_') ? 'allowed' : 'refused';
}

const formAnswer = z.object({
  action: z.literal('accept'),
  content: z.record(z.string(), z.unknown()).default({}),
});

/** Shows an extension's form to the user; null when it was given up or no window can show it. */
export async function askForm(
  session: LiveSession,
  message: string,
  requestedSchema: JsonObject,
  elicitationRequester: string,
  signal: AbortSignal,
): Promise<JsonObject | null> {
  const form = { mode: 'form', message, requestedSchema };
  const _meta = { nimbrel: { elicitationRequester } };
  const answer = await session.ask('elicitation/create', { ...form, _meta }, signal);
  return formAnswer.safeParse(answer).data?.content ?? null;
}
