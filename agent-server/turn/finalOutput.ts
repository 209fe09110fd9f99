import { randomUUID } from 'node:crypto';
import { type Message, nowInSeconds, VISIBLE } from '../sessions/messages.ts';
import type { ToolCall } from './answer.ts';

/** The tool by which a sub-agent, or a recipe with a form for its result, hands that in. */
export const FINAL_OUTPUT = 'recipe__final_output';

/**
 * The result that the calls hand in, as the last answer of the turn. None when one of them failed:
 * the model wrote it without knowing so.
 */
export function findFinalOutput(calls: readonly ToolCall[], results: Message): Message | undefined {
  const output = calls.findLast(({ name }) => name === FINAL_OUTPUT)?.input;
  const hasFailed = results.parts.some((part) => part.type === 'tool_result' && part.failed);
  if (!output || hasFailed) return undefined;
  const { summary, ...more } = output;
  const isText = typeof summary === 'string' && Object.keys(more).length === 0;
  const text = isText ? summary : `\`\`\`json\n${JSON.stringify(output, undefined, 2)}\n\`\`\``;
  return {
    id: `msg_${randomUUID()}`,
    role: 'assistant',
    created: nowInSeconds(),
    parts: [{ type: 'text', text }],
    metadata: { ...VISIBLE },
  };
}
