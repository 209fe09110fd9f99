import { randomUUID } from 'node:crypto';
import { type Message, nowInSeconds, VISIBLE } from '../sessions/messages.ts';
import type { ToolCall } from './answer.ts';

/** The tool by which a sub-agent hands in its result. No extension lists it. */
export const FINAL_OUTPUT = 'recipe__final_output';

/**
 * The result that the calls hand in, as the last answer of the turn. None when one of them failed:
 * the model wrote it without knowing so.
 */
export function findFinalOutput(calls: readonly ToolCall[], results: Message): Message | undefined {
  const text = calls.findLast(({ name }) => name === FINAL_OUTPUT)?.input['summary'];
  const hasFailed = results.parts.some((part) => part.type === 'tool_result' && part.failed);
  if (typeof text !== 'string' || hasFailed) return undefined;
  return {
    id: `msg_${randomUUID()}`,
    role: 'assistant',
    created: nowInSeconds(),
    parts: [{ type: 'text', text }],
    metadata: { ...VISIBLE },
  };
}
