import type { ModelMessage, Thinking } from '../contracts.ts';

const isMarked =
  (mark: 'freshStart' | 'notThinking') =>
  ({ parts }: ModelMessage) =>
    parts.some((part) => part.type === 'thinking' && part.extras?.[mark]);

/**
 * Marks an answer that was given without the thinking, or the signatures, before it. Those stay away
 * from then on: they would be refused again, and the new thinking is signed for the conversation
 * without them.
 */
export const FRESH_START: Thinking = { type: 'thinking', text: '', extras: { freshStart: true } };

/** Thinking and signatures count from this message on; `isNow`: only in what comes next. */
export const findFreshStart = (messages: readonly ModelMessage[], isNow = false): number =>
  isNow ? messages.length : messages.findLastIndex(isMarked('freshStart'));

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

/** Marks an answer in a turn that was begun without thinking, and so has to end without it. */
export const NOT_THINKING: Thinking = { type: 'thinking', text: '', extras: { notThinking: true } };

/** The user has not spoken since an answer with that mark. */
export function runsWithoutThinking(messages: readonly ModelMessage[]): boolean {
  const start = messages.findLastIndex(
    ({ role, parts }) => role === 'user' && parts.some(({ type }) => type !== 'tool_result'),
  );
  return messages.slice(start + 1).some(isMarked('notThinking'));
}
