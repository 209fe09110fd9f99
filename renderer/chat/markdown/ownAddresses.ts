import { withoutQuotes } from '../../../shared/quotes.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { getTextAndImages, FOREIGN_MESSAGE, startsTurn } from '../../agent/message.ts';
import { visibleMessageText } from '../../team/messageSections.ts';

/** What can follow an address: a blank, a bracket, the end of a sentence, or Chinese without a blank. */
const AFTER_ADDRESS = /^(?:[.,;:!?]*(?:\s|$)|[)\]}>"'`*|]|[^\0-\u007F])/;

/** Whether the text holds this address, and not only the beginning of one. */
function holdsAddress(text: string, address: string): boolean {
  for (let at = text.indexOf(address); at >= 0; at = text.indexOf(address, at + 1)) {
    if (AFTER_ADDRESS.test(text.slice(at + address.length, at + address.length + 80))) return true;
  }
  return false;
}

/** Whether the user wrote this address in a message of the chat, rather than quoted it. */
export function isWrittenByUser(sessionId: string, address: string): boolean {
  const { session, messages = [] } = acpChatSessionStore.getSnapshot(sessionId) ?? {};
  // What a sub-agent is told comes from the model that started it.
  if (!session || session.session_type === 'sub_agent') return false;
  // A workflow's first message may be a stranger's.
  if (session.recipe?.prompt?.includes(address)) return false;
  return messages.some((message) => {
    if (!startsTurn(message) || message.id?.startsWith(FOREIGN_MESSAGE)) return false;
    const { textContent } = getTextAndImages(message);
    // Most messages need no closer look.
    if (!textContent.includes(address)) return false;
    return holdsAddress(withoutQuotes(visibleMessageText(textContent)), address);
  });
}
