/** What a provider refuses stays out of its requests; what is stored never changes. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import {
  ModelError,
  type ModelEngine,
  type ModelMessage,
  type ModelPart,
  type ModelRequest,
  type Refused,
} from '../contracts.ts';
import { oncePerObject } from '../oncePerObject.ts';
import { fitPictures } from '../pictures/fitPictures.ts';
import { isSummary, quotesIn, replaceQuotes } from '../turn/summaryMark.ts';
import type { Lessons } from './lessons.ts';
import { withToolsAsText } from './toolsAsText.ts';

/** Older ones have long been summed up. */
const MOST_REMEMBERED = 1_000;

const LONG_RESULT = 20_000;

const UNSEEN = '[这里有一张图片，当前模型不支持图片，未发送。]';
const PICTURE = '[A picture, left out: the provider of the model refused it.]';
const TEXT = '[An earlier message, left out: the provider of the model refused it.]';
const RESULT = '[The tool has run. Its result, left out: the provider of the model refused it.]';

/** What the user reads when such a line stands in the place of something. */
const explanations = new Map([
  [UNSEEN, '当前模型看不了图片，图片没有发给它。需要时请换用能看图片的模型。'],
  [PICTURE, '模型服务没有接受对话中的图片，已不带图片提问。'],
  [TEXT, '模型服务没有接受之前的一条消息，已不带它提问。'],
  [RESULT, '模型服务没有接受工具返回的内容，已不带它提问。'],
]);
const SEVERAL_TEXTS = '模型服务没有接受之前的几条消息，已不带它们提问。';
const TOOLS_AS_TEXT = '当前模型服务不接受工具调用，已改用文字调用工具，效果可能差一些。';

const habits = z.object({
  cannotSee: z.boolean().default(false).catch(false),
  toolsAsText: z.boolean().default(false).catch(false),
  /** Earlier calls, in requests without tools. */
  callsAsText: z.boolean().default(false).catch(false),
  /** The marks of single parts. */
  refusedParts: z.array(z.string()).default([]).catch([]),
});
type Habits = z.infer<typeof habits>;

/** Whether the model has shown that it takes no pictures. */
export const cannotSee = ({ known }: Lessons): boolean => habits.parse(known).cannotSee;

const hash = (text: string) => createHash('sha256').update(text).digest('base64').slice(0, 12);

/** A part without a mark is never left out by itself. */
const markOf = oncePerObject((part: ModelPart): string | undefined => {
  if (part.type === 'tool_result') return hash(part.callId);
  if (part.type === 'text') return hash(part.text);
  return part.type === 'image' ? hash(part.data) : undefined;
});

const picturesIn = (parts: readonly ModelPart[]): ModelPart[] =>
  parts.flatMap((part) => {
    if (part.type === 'tool_result') return picturesIn(part.parts);
    return part.type === 'image' ? [part] : [];
  });

/** Puts a line in the place of each picture that is meant. */
export function withoutPictures(
  part: ModelPart,
  line = UNSEEN,
  isMeant = (_picture: ModelPart) => true,
): ModelPart {
  if (part.type === 'image') return isMeant(part) ? { type: 'text', text: line } : part;
  if (part.type !== 'tool_result' || picturesIn(part.parts).length === 0) return part;
  return { ...part, parts: part.parts.map((inner) => withoutPictures(inner, line, isMeant)) };
}

const newestText = ({ parts }: ModelMessage) => parts.findLastIndex(({ type }) => type === 'text');

/** What is to be answered now: it always goes along. */
function textToAnswer({ messages }: ModelRequest): ModelPart | undefined {
  const last = messages.at(-1);
  return last?.parts[newestText(last)];
}

function leaveOut(
  messages: readonly ModelMessage[],
  { cannotSee: isBlind, refusedParts }: Habits,
  kept?: ModelPart,
): ModelMessage[] {
  const refused = new Set(refusedParts);
  if (!isBlind && refused.size === 0) return [...messages];
  const isRefused = (part: ModelPart) => part !== kept && refused.has(markOf(part) ?? '');
  const leaveOutPart = (part: ModelPart): ModelPart => {
    if (part.type === 'tool_result' && isRefused(part)) {
      return { ...part, parts: [{ type: 'text', text: RESULT }] };
    }
    if (part.type !== 'text') {
      return isBlind ? withoutPictures(part) : withoutPictures(part, PICTURE, isRefused);
    }
    if (!isSummary(part)) return isRefused(part) ? { type: 'text', text: TEXT } : part;
    const text = replaceQuotes(part.text, (words) => (refused.has(hash(words)) ? TEXT : words));
    return { type: 'text', text };
  };
  return messages.map(({ role, parts }) => ({ role, parts: parts.map(leaveOutPart) }));
}

/** What is known to be refused stays out of a conversation that is written down, too. */
export const withoutKnown = (messages: readonly ModelMessage[], { known }: Lessons) =>
  leaveOut(messages, habits.parse(known));

const isRequest = (message: ModelMessage) => message.role === 'user' && newestText(message) >= 0;

/** What was said and read from the user's last request on. */
function lastTurn(messages: readonly ModelMessage[]): ModelPart[] {
  const start = messages.findLastIndex(isRequest);
  const parts = messages.slice(Math.max(start, 0)).flatMap((message) => message.parts);
  return parts.filter(
    (part) => part.type === 'tool_result' || (part.type === 'text' && !isSummary(part)),
  );
}

/**
 * All that was said, shown and read, without the request that is being answered. A summary gives
 * the quotes behind its first, which is the task.
 */
function allBefore(messages: readonly ModelMessage[]): ModelPart[] {
  const parts = messages.flatMap((message) => message.parts);
  const quotes = parts.flatMap(quotesIn);
  const request = messages.findLast(isRequest);
  const newest = request?.parts[newestText(request)];
  // A turn that was summed up while it ran has its request among the quotes.
  const kept = [quotes[0], newest && isSummary(newest) ? quotes.at(-1) : newest];
  // The same words may have been said before.
  const keptMarks = new Set([undefined, ...kept.map((part) => part && markOf(part))]);
  const others = [...parts.filter((part) => !isSummary(part)), ...quotes];
  return others.filter((part) => !keptMarks.has(markOf(part)));
}

const isLeftOut = (part: ModelPart): boolean =>
  part.type === 'tool_result'
    ? part.parts.every(isLeftOut)
    : part.type === 'text' && explanations.has(part.text);

/** Groups of parts of which one may be the reason for a refusal, the likeliest first. */
function findSuspects(refused: Refused, messages: readonly ModelMessage[]): ModelPart[][] {
  const last = messages.at(-1);
  if (!last) return [];
  const pictures = messages.flatMap(({ parts }) => picturesIn(parts));
  const latest = picturesIn(last.parts);
  const earlier = pictures.slice(0, pictures.length - latest.length);
  // What was said before got no answer.
  const unanswered = last.parts
    .slice(0, Math.max(newestText(last), 0))
    .filter((part) => (part.type === 'text' && !isSummary(part)) || part.type === 'image');
  const results = last.parts.filter(({ type }) => type === 'tool_result');
  // A filter may have ended the last answer halfway: what led to it was never taken whole.
  const before = newestText(last) < 0 ? [] : lastTurn(messages.slice(0, -1));
  const isLong = JSON.stringify(results).length > LONG_RESULT;
  const groups = {
    size: [latest.length > 1 ? earlier : [], pictures.slice(0, -1), pictures],
    pictures: [latest, pictures],
    // Another model may have taken the reason long ago, or there are several.
    content: [unanswered, results, pictures, before, allBefore(messages)],
    // What is too long is better shortened.
    form: [unanswered, latest, pictures, isLong ? [] : results],
    tools: [],
  };
  const sent = groups[refused].map((group) => group.filter((part) => !isLeftOut(part)));
  // What stayed away in vain is not the reason.
  return sent.filter(
    (group, at) =>
      group.length > 0 &&
      !sent.slice(0, at).some((tried) => group.every((part) => tried.includes(part))),
  );
}

/** What the user is told of a request that went out. */
function explain(messages: readonly ModelMessage[]): string[] {
  const linesIn = (parts: readonly ModelPart[]): string[] =>
    parts.flatMap((part) => {
      if (part.type === 'tool_result') return linesIn(part.parts);
      return part.type === 'text' ? (explanations.get(part.text) ?? []) : [];
    });
  const lines = messages.flatMap(({ parts }) => linesIn(parts));
  const isText = (line: string) => line === explanations.get(TEXT);
  const hasSeveral = lines.filter(isText).length > 1;
  return [...new Set(lines.map((line) => (hasSeveral && isText(line) ? SEVERAL_TEXTS : line)))];
}

const before = new Set(['response', 'progress', 'left_out']);
const hasBegun = (type: string) => !before.has(type);

/**
 * Asks again without what was refused, as long as nothing of an answer has come. What helped is
 * kept: for the model when it never takes such a part, else for the part alone.
 */
export function withoutRefused(engine: ModelEngine, lessons: Lessons): ModelEngine {
  const asText = withToolsAsText(engine);
  return {
    async *stream(given, signal) {
      const request = await fitPictures(given, signal);
      const kept = textToAnswer(request);
      const known = habits.parse(lessons.known);
      let able = known;
      let next = known;
      let suspects: ModelPart[][] | undefined;
      let lasting: Partial<Habits> = {};
      let refusal: unknown;
      for (;;) {
        const sent = { ...request, messages: leaveOut(request.messages, next, kept) };
        const isNew = next !== known;
        let begun = false;
        let hasSaid = false;
        try {
          const isText = next.toolsAsText || (next.callsAsText && request.tools.length === 0);
          const asked = isText ? asText : engine;
          for await (const event of asked.stream(sent, signal)) {
            if (!begun && hasBegun(event.type)) {
              begun = true;
              if (isNew) await lessons.keep(lasting);
              const refusedParts = withoutTaken(next, request);
              if (refusedParts.length < next.refusedParts.length) {
                await lessons.keep({ refusedParts });
              }
              // The user hears of what stays away for good only when it is said anew.
              const changed = isNew ? sent.messages : sent.messages.slice(-1);
              for (const text of explain(changed)) yield { type: 'left_out', text };
              if (next.toolsAsText && !known.toolsAsText) {
                yield { type: 'left_out', text: TOOLS_AS_TEXT };
              }
            }
            hasSaid ||= event.type === 'text';
            yield event;
          }
          return;
        } catch (error) {
          const refused = error instanceof ModelError ? error.details.refused : undefined;
          if (begun && !hasSaid && refused === 'content')
            await lessons.keep(withoutNewest(able, request));
          if (begun || signal.aborted || !refused) throw error;
          refusal ??= error;
          const learnt = learnAbility(able, error as ModelError, request);
          if (learnt) {
            const isLasting = learnt.callsAsText ?? (error as ModelError).details.isLasting;
            if (isLasting) lasting = { ...lasting, ...learnt };
            able = { ...able, ...learnt };
            next = able;
            suspects = undefined;
            continue;
          }
          suspects ??= findSuspects(refused, sent.messages);
          const marks = suspects.shift()?.flatMap((part) => markOf(part) ?? []);
          if (!marks) throw refusal;
          const refusedParts = [...able.refusedParts, ...marks].slice(-MOST_REMEMBERED);
          lasting = { ...lasting, refusedParts };
          next = { ...able, refusedParts };
        }
      }
    },
  };
}

/** Once thoughts were shown, only the next message can go without the cause. */
function withoutNewest({ refusedParts }: Habits, { messages }: ModelRequest): Partial<Habits> {
  const parts = messages.at(-1)?.parts ?? [];
  const said = parts.filter((part) => part.type !== 'text' || !isSummary(part));
  const marks = said.flatMap((part) => markOf(part) ?? []);
  return { refusedParts: [...refusedParts, ...marks].slice(-MOST_REMEMBERED) };
}

/** Filters may take a text the second time. Its task goes on, so it must not be left out later. */
function withoutTaken({ refusedParts }: Habits, request: ModelRequest): string[] {
  const text = textToAnswer(request);
  const taken = text && markOf(text);
  return refusedParts.filter((mark) => mark !== taken);
}

const hasCalls = ({ messages }: ModelRequest) =>
  messages.some(({ parts }) => parts.some(({ type }) => type === 'tool_call'));

function learnAbility(
  able: Habits,
  { message, details }: ModelError,
  request: ModelRequest,
): Partial<Habits> | undefined {
  const { refused, isLasting } = details;
  const isText = able.toolsAsText || able.callsAsText;
  if (request.tools.length === 0 && hasCalls(request)) {
    // Some want the tools of all calls defined, and a chat may have none left.
    const isAboutCalls = refused === 'tools' || (refused === 'form' && /tool/i.test(message));
    if (isAboutCalls && !isText) return { callsAsText: true };
  } else if (refused === 'tools' && !able.toolsAsText) return { toolsAsText: true };
  const isBlind = refused === 'pictures' && isLasting && !able.cannotSee;
  const hasPictures = request.messages.some(({ parts }) => picturesIn(parts).length > 0);
  return isBlind && hasPictures ? { cannotSee: true } : undefined;
}
