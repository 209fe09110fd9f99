import { randomUUID } from 'node:crypto';
import type { ModelMessage, ModelRequest } from '../contracts.ts';
import { summaryTask } from '../prompts/templates.ts';
import { type Message, nowInSeconds, textOf } from '../sessions/messages.ts';
import { type SessionStore, mustGet } from '../sessions/sessionStore.ts';
import { sessionUsage, type Update } from '../sessions/updates.ts';
import { type Answer, requestAnswer } from './answer.ts';
import { askWithinContext, chooseModel } from './contextLimit.ts';
import { withRequests } from './keptRequests.ts';
import {
  conversationTokens,
  fromSummaryOn,
  requestTokens,
  toModelMessages,
} from './modelMessages.ts';
import { type NextRequest, buildNextRequest, readInstructions } from './nextRequest.ts';
import type { TurnServices } from './services.ts';
import { SUMMARY_START, isSummary } from './summaryMark.ts';
import type { ToolTurn } from './toolCalls.ts';
import { writeTranscript } from './transcript.ts';
import { countUsage } from './usage.ts';

const DEFAULT_THRESHOLD = 0.8;
const DEFAULT_TOKEN_LIMIT = 225_000;
/** The part of the context window for what is to be summarised; the rest is for the summary. */
const TRANSCRIPT_SHARE = 0.7;
/** How much longer a conversation may be than that: its longest results then lose some of their middle. */
const BEARABLE = 1.2;
/** A conversation that was cut to its room is a little longer by the marks of the cuts. */
const OVERFULL = 1.05;

/** The number of tokens beyond which the conversation is summarised. */
async function readCompactionLimit(
  { store, config }: TurnServices,
  sessionId: string,
): Promise<number> {
  const [threshold, tokenLimit] = await Promise.all([
    config.read('NIMBREL_AUTO_COMPACT_THRESHOLD'),
    config.read('NIMBREL_AUTO_COMPACT_TOKEN_LIMIT'),
  ]);
  const share = typeof threshold === 'number' ? threshold : DEFAULT_THRESHOLD;
  const most = typeof tokenLimit === 'number' ? tokenLimit : DEFAULT_TOKEN_LIMIT;
  const contextLimit = store.get(sessionId)?.contextLimit ?? 0;
  return contextLimit > 0 ? Math.min(most, contextLimit * share) : most;
}

/** Whether the last request was so long that the conversation is summarised before the next. */
export async function isPastCompactionLimit(
  services: TurnServices,
  sessionId: string,
): Promise<boolean> {
  const limit = await readCompactionLimit(services, sessionId);
  return (services.store.get(sessionId)?.usedTokens ?? 0) > limit;
}

/**
 * The same for a turn that is running. A summary must be able to save much: instructions and tools
 * alone may be past a low limit, and every step would ask for one.
 */
async function hasOutgrownLimit(
  services: TurnServices,
  sessionId: string,
  { messages }: ModelRequest,
): Promise<boolean> {
  const limit = await readCompactionLimit(services, sessionId);
  if ((services.store.get(sessionId)?.usedTokens ?? 0) <= limit) return false;
  const lastStep = messages.findLastIndex(({ role }) => role === 'assistant');
  const earlier = messages.slice(0, lastStep).filter(({ parts }) => !parts.some(isSummary));
  return conversationTokens(earlier) > limit / 2;
}

/**
 * The message from which on the conversation stays as it is when the rest has to be summarised to
 * let the next request fit, or to keep it within the user's limit. Nothing when neither is needed,
 * or when the prompt alone is too long.
 */
export async function findCompactionEnd(
  services: TurnServices,
  sessionId: string,
  { model, request, room, isForgetful }: NextRequest,
  prompt: Message,
): Promise<Message | undefined> {
  const isOverfull = conversationTokens(request.messages) > room * OVERFULL;
  const isDue = isForgetful || isOverfull || (await hasOutgrownLimit(services, sessionId, request));
  if (!isDue) return undefined;
  if (conversationTokens(toModelMessages([prompt], false)) > room) return undefined;
  const messages = services.store.messages(sessionId);
  const start = messages.findIndex(({ id }) => id === prompt.id);
  const turn = messages.slice(start);
  const isTurnLong = conversationTokens(toModelMessages(turn, model.seesImages)) > room;
  const isSummedUp = toSummarise(messages, prompt).length === 0;
  if (!isTurnLong && !isSummedUp) return prompt;
  return turn.findLast(({ role, metadata }) => role === 'assistant' && metadata.agentVisible);
}

/** What was said before `end`, from the latest summary on. */
function saidBefore(messages: readonly Message[], end: Message): readonly Message[] {
  const at = messages.findIndex(({ id }) => id === end.id);
  const summary = messages.findLast(({ metadata }) => metadata.summaryUpTo);
  if (messages.findIndex(({ id }) => id === summary?.metadata.summaryUpTo) >= at) return [];
  // A summary is stored when it is made, which may be behind `end`.
  return fromSummaryOn(messages.filter((message, index) => index < at || message === summary));
}

/** What the model knows of the conversation before `end`; nothing when it has no answer. */
function toSummarise(messages: readonly Message[], end: Message): ModelMessage[] {
  const known = toModelMessages(saidBefore(messages, end), false);
  return known.some(({ role }) => role === 'assistant') ? known : [];
}

export const findSummary = (store: SessionStore, sessionId: string): Message | undefined =>
  store.messages(sessionId).findLast(({ metadata }) => metadata.summaryUpTo);

/** The model reads again what the summary stood for. */
export function forgetSummary(store: SessionStore, sessionId: string, summary: Message): void {
  const { usage } = summary.metadata;
  const metadata = { userVisible: false, agentVisible: false, ...(usage && { usage }) };
  store.saveMessage(sessionId, { ...summary, metadata });
}

/** Asks for the summary beside the conversation: no window shows the answer. */
function summarise(
  turn: ToolTurn,
  messages: readonly ModelMessage[],
  wish: string,
): Promise<Answer> {
  const { session, run, life } = turn;
  const prepare = async () => {
    const model = await chooseModel(turn, session);
    const taken = model.withoutRefused?.(messages) ?? messages;
    const text = writeTranscript(taken, model.contextLimit * TRANSCRIPT_SHARE || Infinity);
    const request: ModelRequest = {
      model: model.model,
      system: await summaryTask(turn.config, 'compaction.md', wish),
      messages: [{ role: 'user', parts: [{ type: 'text', text }] }],
      tools: [],
    };
    return { model, request };
  };
  // The rest is about a message that no window knows.
  const tellProgress = (update: Update) => {
    if (update.update['sessionUpdate'] === 'status_message') life.send(update);
  };
  return askWithinContext(session, prepare, ({ model, request }) =>
    requestAnswer(
      model,
      request,
      { send: tellProgress, save: () => {}, writing: () => {}, isHidden: true },
      run.signal,
    ),
  );
}

async function compactOnce(turn: ToolTurn, end: Message, wish: string): Promise<boolean> {
  const { store, session, run, life } = turn;
  const stored = store.messages(session.id);
  const messages = toSummarise(stored, end);
  const known = stored.slice(
    0,
    stored.findIndex(({ id }) => id === end.id),
  );
  const last = known.at(-1);
  if (!last || messages.length === 0) return false;
  life.tellWaitingFor('正在整理较早的对话');
  const { message, usage, reason } = await summarise(turn, messages, wish);
  const hasFailed = reason === 'refusal' || message.metadata.fallbackContent;
  const summary = hasFailed ? '' : textOf(message).trim();
  const { contextLimit } = await chooseModel(turn, session);
  const limit = await readCompactionLimit(turn, session.id);
  if (!summary) throw new Error('没有得到摘要，对话保持原样。');

  store.saveMessage(session.id, {
    id: `msg_${randomUUID()}`,
    role: 'user',
    created: nowInSeconds(),
    parts: withRequests(SUMMARY_START + summary, known, Math.min(limit, contextLimit || Infinity)),
    metadata: {
      userVisible: false,
      agentVisible: true,
      summaryUpTo: last.id,
      usage: { ...usage, isCompaction: true },
    },
  });
  const instructions = await run.unlessStopped(readInstructions(turn, session));
  const next = await buildNextRequest(turn, session, instructions);
  countUsage(store, session.id, usage, requestTokens(next.request));
  life.send(sessionUsage(mustGet(store, session.id)));
  return true;
}

/** Where to part what was said before `end` if it takes two requests; nothing if it takes more. */
function findParting(messages: readonly Message[], end: Message, room: number) {
  let tokens = 0;
  let parting: Message | undefined;
  let isAnswered = false;
  for (const message of saidBefore(messages, end)) {
    const isAnswer = message.role === 'assistant' && message.metadata.agentVisible;
    if (isAnswer && isAnswered && tokens <= room) parting = message;
    isAnswered ||= isAnswer;
    tokens += conversationTokens(toModelMessages([message], false));
  }
  const isForTwo = tokens > room * BEARABLE && tokens <= 2 * room * BEARABLE;
  return isForTwo ? parting : undefined;
}

/**
 * Puts a summary in the place of what was said before `end`. The user keeps seeing all of it,
 * the model no longer does. `wish` is what the user wants of the summary. False when there is
 * nothing to summarise.
 */
export async function compact(turn: ToolTurn, end: Message, wish = ''): Promise<boolean> {
  const { store, session } = turn;
  const { contextLimit } = await chooseModel(turn, session);
  const room = contextLimit * TRANSCRIPT_SHARE || Infinity;
  const parting = findParting(store.messages(session.id), end, room);
  if (parting) await compactOnce(turn, parting, wish);
  return compactOnce(turn, end, wish);
}
