import { FOREIGN_MESSAGE, isAddressWritten } from '../../../shared/ownAddresses.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { getTextAndImages, startsTurn } from '../../agent/message.ts';
import { visibleMessageText } from '../../team/messageSections.ts';

/** Whether the user wrote this address in a message of the chat, rather than quoted it. */
export function isWrittenByUser(sessionId: string, address: string): boolean {
  const { session, messages = [] } = acpChatSessionStore.getSnapshot(sessionId) ?? {};
  // What a sub-agent is told comes from the model that started it.
  if (!session || session.session_type === 'sub_agent') return false;
  // A workflow's first message may be a stranger's.
  if (session.recipe?.prompt?.includes(address)) return false;
  return messages.some(
    (message) =>
      startsTurn(message) &&
      !message.id?.startsWith(FOREIGN_MESSAGE) &&
      isAddressWritten(getTextAndImages(message).textContent, address, visibleMessageText),
  );
}
