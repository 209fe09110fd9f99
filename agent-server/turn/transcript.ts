import type { ModelMessage, ModelPart } from '../contracts.ts';
import { cutMiddle, estimateTokens } from './modelMessages.ts';

const LONGEST_RESULT = 2_000;
/** Less of a message says nothing any more. */
const FEWEST_TOKENS = 50;

function writePart(part: ModelPart, longest: number): string {
  switch (part.type) {
    case 'text':
      return part.text;
    case 'tool_call':
      return `[${part.name} ${JSON.stringify(part.input).slice(0, longest)}]`;
    case 'tool_result':
      return `[${part.parts
        .map((inner) => writePart(inner, longest))
        .join('\n')
        .slice(0, longest)}]`;
    default:
      return '';
  }
}

/**
 * A conversation as one text of about `tokens` at most. The longest messages lose their middle
 * first. The first one keeps more: it is the task, or the summary of all before.
 */
export function writeTranscript(
  messages: readonly ModelMessage[],
  tokens: number,
  longestResult = LONGEST_RESULT,
): string {
  const write = (part: ModelPart) => writePart(part, longestResult);
  const entries = messages.map(({ role, parts }) =>
    `${role}: ${parts.map(write).filter(Boolean).join('\n')}`.toWellFormed(),
  );
  let text = entries.join('\n\n');
  for (let each = tokens; estimateTokens(text) > tokens && each >= FEWEST_TOKENS; each *= 0.7) {
    const allowed = (index: number) => (index === 0 ? Math.max(each, tokens / 4) : each);
    text = entries.map((entry, index) => cutMiddle(entry, allowed(index))).join('\n\n');
  }
  return cutMiddle(text, tokens);
}
