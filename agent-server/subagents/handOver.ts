import { isObject } from '../../shared/jsonObject.ts';
import type { Message } from '../sessions/messages.ts';
import type { ToolTurn } from '../turn/toolCalls.ts';
import type { SubagentTask } from './startSubagent.ts';

const ASK_CONTEXT = '_nimbrel/unstable/session/hand-over';

/** The pictures of the latest message of the user that has any. */
export function lastPictures(messages: readonly Message[]): NonNullable<SubagentTask['pictures']> {
  const pictures = messages
    .filter(({ role }) => role === 'user')
    .map(({ parts }) => parts.filter((part) => part.type === 'image'));
  return pictures.findLast(({ length }) => length > 0) ?? [];
}

/** The task with what the windows know for whoever gets it. Nobody is asked while none is open. */
export async function withContext({ session, run }: ToolTurn, task: string): Promise<string> {
  if (!session.isWatched) return task;
  const answer = await session.ask(ASK_CONTEXT, { task }, run.signal);
  const context = isObject(answer) ? answer['context'] : undefined;
  return typeof context === 'string' && context ? `${task}${context}` : task;
}
