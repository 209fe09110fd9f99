import type { ModelMessage, ModelPart, Thinking } from '../contracts.ts';

/**
 * Marks an answer that was given without the thinking before it. That stays away from then on: it
 * would be refused again, and the new thinking is signed for the conversation without it.
 */
export const FRESH_START: Thinking = { type: 'thinking', text: '', extras: { freshStart: true } };

const isFreshStart = (part: ModelPart) => part.type === 'thinking' && part.extras?.['freshStart'];

export function withValidThinking(
  messages: readonly ModelMessage[],
  withoutOldThinking = false,
): ModelMessage[] {
  const start = withoutOldThinking
    ? messages.length
    : messages.findLastIndex(({ parts }) => parts.some(isFreshStart));
  return messages.map(({ role, parts }, index) => ({
    role,
    parts: index < start ? parts.filter(({ type }) => type !== 'thinking') : parts,
  }));
}
