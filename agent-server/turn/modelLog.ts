import type { ModelPart, ModelRequest } from '../contracts.ts';
import type { Replacer } from '../diagnostics/secretHider.ts';
import { oncePerObject } from '../oncePerObject.ts';

/** All sessions share this: the requests of a long conversation are large. */
const MOST_KEPT = 20;
const LONGEST_LINE = 1_000_000;

interface Interaction {
  sessionId: string;
  time: string;
  request: ModelRequest;
  answer?: unknown;
}

const kept: Interaction[] = [];

/** Pictures would fill the memory long after their chat was closed. */
const withoutData = oncePerObject((part: ModelPart): ModelPart => {
  if (part.type === 'tool_result') return { ...part, parts: part.parts.map(withoutData) };
  return part.type === 'image' ? { ...part, data: `(${part.data.length} characters)` } : part;
});

/** Keeps a request for those who look for a fault. Returns the function that adds its answer. */
export function logRequest(sessionId: string, request: ModelRequest): (answer: unknown) => void {
  const messages = request.messages.map(({ role, parts }) => ({
    role,
    parts: parts.map(withoutData),
  }));
  const interaction: Interaction = {
    sessionId,
    time: new Date().toISOString(),
    request: { ...request, messages },
  };
  kept.push(interaction);
  if (kept.length > MOST_KEPT) kept.shift();
  return (answer) => (interaction.answer = answer);
}

/** What a session and its models said to each other, latest first: a line for each side. */
export function modelLogs(sessionId: string, hideSecrets: Replacer) {
  const own = kept.filter((interaction) => interaction.sessionId === sessionId);
  return own.toReversed().map(({ time, request, answer }) => {
    const lines = [request, answer ?? {}].map((side) => JSON.stringify(side, hideSecrets));
    return {
      path: `${time}.jsonl`,
      truncated: lines.some((line) => line.length > LONGEST_LINE),
      content: lines.map((line) => line.slice(0, LONGEST_LINE)).join('\n'),
    };
  });
}
