import { randomUUID } from 'node:crypto';
import type { LiveSession } from '../sessions/liveSession.ts';
import type { Message, MessagePart } from '../sessions/messages.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';

/** The user goes on seeing the command that they wrote; the model gets `parts` in its place. */
export function replaceForModel(
  store: SessionStore,
  session: LiveSession,
  prompt: Message,
  parts: readonly MessagePart[],
): void {
  prompt.metadata.agentVisible = false;
  store.saveMessage(session.id, prompt);
  store.saveMessage(session.id, {
    ...prompt,
    id: `msg_${randomUUID()}`,
    parts: [...parts, ...prompt.parts.filter(({ type }) => type !== 'text')],
    metadata: { userVisible: false, agentVisible: true },
  });
}
