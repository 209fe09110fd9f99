import type { CallInspection } from '../contracts.ts';
import { contentsOf, type Message, textOf } from '../sessions/messages.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import { readUserText } from '../sessions/visibleText.ts';
import { isAddressWritten } from './writtenAddress.ts';

/** What the user has sent in a chat, and nobody else has written. */
const ownMessages = (store: SessionStore, sessionId: string): Message[] =>
  store
    .messages(sessionId)
    .filter(({ role, metadata }) => role === 'user' && metadata.userVisible && !metadata.foreign);

const SEARCH = 'orvane-search__search_web';

/** The search itself forgets its results with the program, but the chat goes on. */
function isSearchResult(store: SessionStore, sessionId: string, address: string): boolean {
  const listed = `"url":${JSON.stringify(address)}`;
  return store
    .messages(sessionId)
    .filter(({ metadata }) => !metadata.foreign)
    .flatMap(({ parts }) => parts)
    .some(
      (part) =>
        part.type === 'tool_result' &&
        part.name === SEARCH &&
        contentsOf(part.content).some(({ text }) => String(text).includes(listed)),
    );
}

/**
 * Whether the user has written the address or attached the file for which a call is sensitive. Pages
 * that were searched for count as well.
 */
export function isNamedByUser(
  store: SessionStore,
  sessionId: string,
  { address, file, reachesKeys }: CallInspection,
): boolean {
  if (address) {
    return (
      isSearchResult(store, sessionId, address) ||
      ownMessages(store, sessionId).some((message) => isAddressWritten(message, address))
    );
  }
  if (!file || reachesKeys) return false;
  return ownMessages(store, sessionId).some((message) =>
    readUserText(textOf(message)).files.some(({ path }) => path === file),
  );
}
