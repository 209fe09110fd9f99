import type { ChosenModel, ModelRequest, Tries } from '../contracts.ts';
import { summaryTask } from '../prompts/templates.ts';
import { type Message, type MessagePart, textOf } from '../sessions/messages.ts';
import { requestAnswer } from './answer.ts';
import { chooseModel, MOST_TRIES } from './contextLimit.ts';
import { conversationTokens, fromSummaryOn, toModelMessages } from './modelMessages.ts';
import type { TurnServices } from './services.ts';
import type { ToolTurn } from './toolCalls.ts';
import { writeTranscript } from './transcript.ts';
import { countUsage } from './usage.ts';

/** Each change of the earlier conversation costs the provider's cache, so several go together. */
const BATCH = 5;
/** A summary of less would save nothing. */
const LEAST_TOKENS = 200;
const PAIR_SHARE = 0.5;

/** How many pairs stay whole when the user names no number: more in a larger context window. */
const automaticCutoff = (contextLimit: number) => Math.max(10, Math.round(contextLimit / 8_000));

interface ToolPair {
  call: MessagePart;
  result: Extract<MessagePart, { type: 'tool_result' }>;
  /** The message that holds the result. */
  message: Message;
}

function findPairs(messages: readonly Message[]): ToolPair[] {
  const calls = new Map<string, MessagePart>();
  return messages.flatMap((message) =>
    message.parts.flatMap((part) => {
      if (part.type === 'tool_call') calls.set(part.id, part);
      if (part.type !== 'tool_result') return [];
      const call = calls.get(part.callId);
      return call ? [{ call, result: part, message }] : [];
    }),
  );
}

const asConversation = ({ call, result, message }: ToolPair) =>
  toModelMessages(
    [
      { ...message, role: 'assistant', parts: [call] },
      { ...message, parts: [result] },
    ],
    false,
  );

/** The oldest pairs beyond the latest `cutoff`; results that the model has not read yet stay. */
function findDuePairs(messages: readonly Message[], cutoff: number): ToolPair[] {
  const lastAnswer = messages.findLastIndex(
    ({ role, metadata }) => role === 'assistant' && metadata.agentVisible,
  );
  const unread = new Set(messages.slice(lastAnswer));
  const due = findPairs(messages)
    .slice(0, -cutoff)
    .filter(({ result, message }) => result.summary === undefined && !unread.has(message))
    .filter((pair) => conversationTokens(asConversation(pair)) >= LEAST_TOKENS);
  return due.length >= Math.min(cutoff, BATCH) ? due.slice(0, 2 * BATCH) : [];
}

async function summarisePair(
  { store, config }: TurnServices,
  sessionId: string,
  model: ChosenModel,
  pair: ToolPair,
  tries: Tries,
  signal: AbortSignal,
): Promise<void> {
  const room = model.contextLimit * PAIR_SHARE || Infinity;
  const text = writeTranscript(asConversation(pair), room);
  const request: ModelRequest = {
    model: model.model,
    system: await summaryTask(config, 'tool_summary.md'),
    messages: [{ role: 'user', parts: [{ type: 'text', text }] }],
    tools: [],
    tries,
  };
  const unseen = { send: () => {}, save: () => {}, writing: () => {}, isHidden: true as const };
  const { message, usage, reason } = await requestAnswer(model, request, unseen, signal);
  countUsage(store, sessionId, usage);
  const summary = textOf(message).trim();
  if (!summary || reason !== 'stop') throw new Error('没有得到摘要。');
  pair.result.summary = summary;
  store.saveMessage(sessionId, pair.message);
}

/**
 * Lets the model sum up older tool calls, where the user wants that; windows go on showing them
 * whole. False when that failed: such a pair is sent as it is.
 */
export async function summariseOldToolPairs(turn: ToolTurn): Promise<boolean> {
  const { store, config, session, run, life } = turn;
  if ((await config.read('NIMBREL_TOOL_PAIR_SUMMARIZATION')) !== true) return true;
  const model = await run.unlessStopped(chooseModel(turn, session));
  const stored = await config.read('NIMBREL_TOOL_CALL_CUTOFF');
  const cutoff =
    typeof stored === 'number' && stored >= 1 ? stored : automaticCutoff(model.contextLimit);
  const due = findDuePairs(fromSummaryOn(store.messages(session.id)), cutoff);
  if (due.length === 0) return true;
  life.tellWaitingFor('正在整理较早的工具调用');
  // Each request may go out once; the refusals of all cost no more than one question's.
  const tries = { left: due.length + MOST_TRIES };
  const outcomes = await Promise.allSettled(
    due.map((pair) => summarisePair(turn, session.id, model, pair, tries, run.signal)),
  );
  life.tellWaitingFor('');
  run.signal.throwIfAborted();
  return outcomes.every(({ status }) => status === 'fulfilled');
}
