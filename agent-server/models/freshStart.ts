import type { ModelMessage, ModelPart, Thinking } from '../contracts.ts';

/**
 * Marks an answer that was given without the thinking, or the signatures, before it. Those stay away
 * from then on: they would be refused again, and the new thinking is signed for the conversation
 * without them.
 */
export const FRESH_START: Thinking = { type: 'thinking', text: '', extras: { freshStart: true } };

const isFreshStart = (part: ModelPart) => part.type === 'thinking' && part.extras?.['freshStart'];

/** The message from which on they are valid; `isNow`: only what comes next will be. */
export const findFreshStart = (messages: readonly ModelMessage[], isNow = false): number =>
  isNow ? messages.length : messages.findLastIndex(({ parts }) => parts.some(isFreshStart));

export function withValidThinking(
  messages: readonly ModelMessage[],
  withoutOldThinking = false,
): ModelMessage[] {
  const start = findFreshStart(messages, withoutOldThinking);
  return messages.map(({ role, parts }, index) => ({
    role,
    parts: index < start ? parts.filter(({ type }) => type !== 'thinking') : parts,
  }));
}
