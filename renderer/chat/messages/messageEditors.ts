import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { createOffers } from '../../lib/offers.ts';

const editors = createOffers();
const keyOf = (sessionId: string, messageId = '') => `${sessionId} ${messageId}`;

/** Lets others open the editor of a message of the user; nothing for one that cannot be edited. */
export function useOfferedEditor(
  sessionId: string,
  messageId: string | undefined,
  open: () => void,
): void {
  editors.useOffer(messageId && keyOf(sessionId, messageId), open);
}

export function editLatestMessage(sessionId: string): void {
  const { messages = [] } = acpChatSessionStore.getSnapshot(sessionId) ?? {};
  // Only the user's own messages on the screen have an editor.
  for (const { id } of messages.toReversed()) if (editors.ask(keyOf(sessionId, id))) return;
}
