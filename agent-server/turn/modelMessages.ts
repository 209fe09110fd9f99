import type { JsonObject, ModelMessage, ModelPart, ModelRequest } from '../contracts.ts';
import { withoutPictures } from '../models/leaveOut.ts';
import { oncePerObject } from '../oncePerObject.ts';
import {
  contentsOf,
  isAnswer,
  isMeantFor,
  type Message,
  type MessagePart,
} from '../sessions/messages.ts';
import { contentPart, picturePart, structuredPart, textPart } from './toolContent.ts';

const NO_REASON = '(It failed without a reason.)';
const NO_TEXT = '(no text)';
const LOST_RESULT = '没有收到结果：任务在这一步中断了。';

/** `isOwn`: the provider that is asked now wrote this part. */
function toModelPart(part: MessagePart, isOwn: boolean): ModelPart | undefined {
  switch (part.type) {
    case 'notice':
      return undefined;
    case 'text':
      return textPart(part.text);
    case 'image':
      return picturePart(part.data, part.mimeType);
    case 'thinking':
      return isOwn ? part : undefined;
    case 'tool_call': {
      const { id, name, input, extras } = part;
      return { type: 'tool_call', id, name, input, ...(isOwn && extras && { extras }) };
    }
    case 'tool_result': {
      const parts = contentsOf(part.content)
        .filter((content) => isMeantFor('assistant', content))
        .flatMap((content) => contentPart(content) ?? []);
      if (part.forModel !== undefined) {
        const others = parts.filter(({ type }) => type !== 'text');
        parts.splice(0, parts.length, textPart(part.forModel), ...others);
      }
      if (parts.length === 0 && part.structured) parts.push(structuredPart(part.structured));
      // Some providers refuse a failure without a word, and with it every later message.
      if (parts.every((inner) => inner.type === 'text' && inner.text.trim() === '')) {
        parts.splice(0, parts.length, textPart(part.failed ? NO_REASON : NO_TEXT));
      }
      return { type: 'tool_result', callId: part.callId, parts, failed: part.failed };
    }
  }
}

const toOwnPart = oncePerObject((part: MessagePart) => toModelPart(part, true));
const toForeignPart = oncePerObject((part: MessagePart) => toModelPart(part, false));

const LONGEST_OLD_ARGUMENT = 300;

function shortArguments(input: JsonObject): JsonObject {
  const entries = Object.entries(input).map(([name, value]) => {
    const isLong = JSON.stringify(value).length > LONGEST_OLD_ARGUMENT;
    return [name, isLong ? '[An old argument, left out.]' : value];
  });
  return Object.fromEntries(entries);
}

/** A tool call that has been summed up keeps its short arguments; the summary is its result. */
function withToolSummaries(messages: readonly Message[]): readonly Message[] {
  const summedUp = new Set<string>();
  for (const { parts } of messages) {
    for (const part of parts)
      if (part.type === 'tool_result' && part.summary) summedUp.add(part.callId);
  }
  if (summedUp.size === 0) return messages;
  const shorten = (part: MessagePart): MessagePart => {
    if (part.type === 'tool_call' && summedUp.has(part.id)) {
      return { ...part, input: shortArguments(part.input) };
    }
    if (part.type !== 'tool_result' || !part.summary) return part;
    const { forModel: _long, ...result } = part;
    const text = `[Summary of an old result] ${part.summary}`;
    return { ...result, content: [{ type: 'content', content: { type: 'text', text } }] };
  };
  return messages.map((message) => ({ ...message, parts: message.parts.map(shorten) }));
}

/** The newest summary stands for all that was said up to the message it names. */
export function fromSummaryOn(messages: readonly Message[]): readonly Message[] {
  const summary = messages.findLast(({ metadata }) => metadata.summaryUpTo);
  if (!summary) return messages;
  const last = messages.findIndex(({ id }) => id === summary.metadata.summaryUpTo);
  return [summary, ...messages.slice(last + 1).filter(({ metadata }) => !metadata.summaryUpTo)];
}

const isCall = ({ type }: ModelPart) => type === 'tool_call';

/**
 * The conversation as a model gets it: hidden messages left out, neighbours of one speaker joined,
 * and a result for each tool call, even one that a crash has cut off. Thinking and extras are
 * there only as far as they came from `provider`.
 */
export function toModelMessages(
  messages: readonly Message[],
  seesImages: boolean,
  provider?: string,
): ModelMessage[] {
  const joined: ModelMessage[] = [];
  for (const message of withToolSummaries(fromSummaryOn(messages))) {
    if (!message.metadata.agentVisible || message.metadata.fallbackContent) continue;
    // An answer that was stopped before its first word is none, and providers refuse it.
    if (message.role === 'assistant' && !isAnswer(message)) continue;
    const isOwn = provider !== undefined && message.metadata.inference?.provider === provider;
    const parts = message.parts
      .flatMap((part) => (isOwn ? toOwnPart(part) : toForeignPart(part)) ?? [])
      .map((part) => (seesImages ? part : withoutPictures(part)));
    // Only who wrote words behind a call is sure to take them there.
    if (!isOwn) parts.sort((a, b) => Number(isCall(a)) - Number(isCall(b)));
    const last = joined.at(-1);
    if (last?.role === message.role) last.parts.push(...parts);
    else if (parts.length > 0) joined.push({ role: message.role, parts });
  }
  return joined.flatMap((message, index) => {
    const calls = message.parts.filter((part) => part.type === 'tool_call');
    if (calls.length === 0) return [message];
    const next = joined[index + 1];
    const results = calls.map(({ id }) => resultOf(id, next));
    if (!next) return [message, { role: 'user' as const, parts: results }];
    // Results were stored as they ended, and some providers know them by their order alone.
    next.parts = [...results, ...next.parts.filter((part) => !results.includes(part))];
    return [message];
  });
}

function resultOf(callId: string, next: ModelMessage | undefined): ModelPart {
  const result = next?.parts.find((part) => part.type === 'tool_result' && part.callId === callId);
  const parts: ModelPart[] = [{ type: 'text', text: LOST_RESULT }];
  return result ?? { type: 'tool_result', callId, parts, failed: true };
}

export const IMAGE_TOKENS = 1_500;

/** A rough count: four Latin letters make a token, other characters about one each. */
export function estimateTokens(text: string): number {
  let other = 0;
  for (let index = 0; index < text.length; index++) if (text.charCodeAt(index) > 0x2ff) other++;
  return Math.ceil((text.length - other) / 4 + other);
}

const partTokens = oncePerObject((part: ModelPart): number => {
  switch (part.type) {
    case 'text':
    case 'thinking':
      return estimateTokens(part.text);
    case 'image':
      return IMAGE_TOKENS;
    case 'tool_call':
      return estimateTokens(JSON.stringify(part.input));
    case 'tool_result':
      return part.parts.reduce((sum, inner) => sum + partTokens(inner), 0);
  }
});

function messageTokens(message: ModelMessage): number {
  return message.parts.reduce((sum, part) => sum + partTokens(part), 0);
}

export function conversationTokens(messages: readonly ModelMessage[]): number {
  return messages.reduce((sum, message) => sum + messageTokens(message), 0);
}

export function requestTokens({ system, tools, messages }: ModelRequest): number {
  const rest = estimateTokens(system) + estimateTokens(JSON.stringify(tools));
  return rest + conversationTokens(messages);
}

/** Leaves out old turns; the first message that is kept is something the user said. */
function latestTurns(messages: readonly ModelMessage[], tokens: number): readonly ModelMessage[] {
  let start = 0;
  let used = 0;
  for (const [index, message] of [...messages.entries()].toReversed()) {
    used += messageTokens(message);
    if (used > tokens && start > 0) break;
    const isRequest = message.role === 'user' && message.parts[0]?.type !== 'tool_result';
    if (isRequest) start = index;
  }
  return messages.slice(start);
}

const LEFT_OUT_RESULT: ModelPart[] = [{ type: 'text', text: '[An old result, left out.]' }];

/** Providers refuse a result whose call is gone, as a damaged database may have lost it. */
export function withoutStrayResults(messages: readonly ModelMessage[]): ModelMessage[] {
  return messages.map((message, index) => {
    const before = messages[index - 1]?.parts ?? [];
    const isStray = (part: ModelPart) =>
      part.type === 'tool_result' &&
      !before.some((call) => call.type === 'tool_call' && call.id === part.callId);
    if (!message.parts.some(isStray)) return message;
    const parts = message.parts.flatMap((part) => (isStray(part) ? LEFT_OUT_RESULT : [part]));
    return { ...message, parts };
  });
}

const LEFT_OUT_TEXT: ModelPart = { type: 'text', text: '[An earlier message, left out.]' };

const LEFT_OUT = '\n[… left out …]\n';

export function cutMiddle(text: string, tokens: number): string {
  const whole = estimateTokens(text);
  if (whole <= tokens) return text;
  const room = Math.max(0, tokens - estimateTokens(LEFT_OUT));
  const half = Math.floor((text.length * room) / whole / 2);
  return `${text.slice(0, half)}${LEFT_OUT}${text.slice(text.length - half)}`.toWellFormed();
}

/**
 * Leaves out requests that got no answer, and the middle of long results. The largest parts go
 * first, so that a summary outlasts a paste that was too long.
 */
function shortenLatest(message: ModelMessage, tokens: number): ModelMessage {
  const parts = [...message.parts];
  const results = parts.filter(({ type }) => type === 'tool_result').length;
  const cut = (inner: ModelPart) =>
    inner.type === 'text' ? textPart(cutMiddle(inner.text, tokens / 2 / results)) : inner;
  // Pictures stand behind the question that they belong to.
  const kept = [parts.findLastIndex(({ type }) => type === 'text'), parts.length - 1];
  const sized = parts.map((part, index) => ({ part, index, size: partTokens(part) }));
  let over = messageTokens(message) - tokens;
  for (const { part, index, size } of sized.toSorted((a, b) => b.size - a.size)) {
    if (over <= 0 || (part.type !== 'tool_result' && kept.includes(index))) continue;
    const shorter =
      part.type === 'tool_result' ? { ...part, parts: part.parts.map(cut) } : LEFT_OUT_TEXT;
    parts[index] = shorter;
    over -= size - partTokens(shorter);
  }
  return { ...message, parts };
}

/** The latest part of a conversation that fits: without old turns, then without old results. */
export function latestWithin(messages: readonly ModelMessage[], tokens: number): ModelMessage[] {
  const kept = latestTurns(messages, tokens);
  let over = conversationTokens(kept) - tokens;
  return kept.map((message, index) => {
    if (over <= 0) return message;
    if (index === kept.length - 1) {
      return shortenLatest(message, Math.max(messageTokens(message) - over, tokens / 4));
    }
    const parts = message.parts.map((part) =>
      part.type === 'tool_result' ? { ...part, parts: LEFT_OUT_RESULT } : part,
    );
    const shorter = { ...message, parts };
    over -= messageTokens(message) - messageTokens(shorter);
    return shorter;
  });
}
