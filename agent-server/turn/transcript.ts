import type { ModelMessage, ModelPart } from '../contracts.ts';
import { callNamer } from '../models/toolNames.ts';
import { cutMiddle, estimateTokens } from './modelMessages.ts';

/** What one text keeps at least, when all have to give way to it: the task, say. */
const FAVOURITE_SHARE = 1 / 3;
/** What the calls of tools and their results keep at least, beside what was said. */
const WORK_SHARE = 1 / 2;

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

/** The length to which the longest texts must be cut, so that all together have `tokens`. */
function fairLength(lengths: readonly number[], tokens: number): number {
  let left = tokens;
  for (const [index, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const each = left / (lengths.length - index);
    if (length > each) return each;
    left -= length;
  }
  return Infinity;
}

/** Cuts the middle out of the longest texts until all together have about `tokens`. */
export function fitTexts(texts: readonly string[], tokens: number, favourite: number): string[] {
  const lengths = texts.map(estimateTokens);
  if (sum(lengths) <= tokens) return [...texts];
  const share = Math.max(tokens * FAVOURITE_SHARE, fairLength(lengths, tokens));
  const kept = Math.min(lengths[favourite] ?? 0, share);
  const each = fairLength(lengths.toSpliced(favourite, 1), tokens - kept);
  return texts.map((text, index) => cutMiddle(text, index === favourite ? kept : each));
}

function writePart(part: ModelPart, nameCall: (callId: string) => string): string {
  switch (part.type) {
    case 'text':
      return part.text;
    case 'tool_call':
      return `[${part.name} ${JSON.stringify(part.input)}]`;
    case 'tool_result': {
      const said = part.parts.map((inner) => writePart(inner, nameCall)).filter(Boolean);
      const end = part.failed ? 'failed' : 'answered';
      return `[${nameCall(part.callId)} ${end}:\n${said.join('\n')}]`;
    }
    case 'image':
      return '[A picture]';
    case 'thinking':
      return '';
  }
}

/**
 * A conversation as one text of about `tokens` at most. The longest calls and results lose their
 * middle first. The first text keeps more: it is the task, or the summary of all before.
 */
export function writeTranscript(messages: readonly ModelMessage[], tokens: number): string {
  const nameCall = callNamer(messages);
  const entries = messages.flatMap(({ role, parts }) =>
    parts.flatMap((part) => {
      const text = writePart(part, nameCall);
      return text
        ? [{ isSaid: part.type === 'text', text: `${role}: ${text}`.toWellFormed() }]
        : [];
    }),
  );
  const said = entries.filter(({ isSaid }) => isSaid).map(({ text }) => text);
  const work = entries.filter(({ isSaid }) => !isSaid).map(({ text }) => text);
  const left = tokens - sum(said.map(estimateTokens));
  const forWork = Math.min(sum(work.map(estimateTokens)), Math.max(tokens * WORK_SHARE, left));
  const shortSaid = fitTexts(said, tokens - forWork, 0).values();
  const shortWork = fitTexts(work, forWork, work.length - 1).values();
  const texts = entries.map(({ isSaid }) => (isSaid ? shortSaid : shortWork).next().value);
  return cutMiddle(texts.join('\n\n'), tokens);
}
