import { FOREIGN_MESSAGE, isAddressWritten } from '../../shared/ownAddresses.ts';
import type { CallInspection } from '../contracts.ts';
import { contentsOf, textOf } from '../sessions/messages.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import { readUserText } from '../sessions/visibleText.ts';

/**
 * What the user has sent in a chat. An imported chat, what an app says and a workflow's first message
 * may be a stranger's.
 */
function ownTexts(store: SessionStore, sessionId: string): string[] {
  const said = store
    .messages(sessionId)
    .filter(
      ({ role, parts, metadata }) =>
        role === 'user' && metadata.userVisible && parts.some(({ type }) => type === 'text'),
    );
  return said
    .slice(store.get(sessionId)?.recipe?.prompt ? 1 : 0)
    .filter(({ id }) => !id.startsWith(FOREIGN_MESSAGE))
    .map(textOf);
}

const SEARCH = 'orvane-search__search_web';

/** The search itself forgets its results with the program, but the chat goes on. */
function isSearchResult(store: SessionStore, sessionId: string, address: string): boolean {
  const listed = `"url":${JSON.stringify(address)}`;
  return store
    .messages(sessionId)
    .filter(({ id }) => !id.startsWith(FOREIGN_MESSAGE))
    .flatMap(({ parts }) => parts)
    .some(
      (part) =>
        part.type === 'tool_result' &&
        part.name === SEARCH &&
        contentsOf(part.content).some(({ text }) => String(text).includes(listed)),
    );
}

const typedIn = (text: string) => readUserText(text).typed;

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
      ownTexts(store, sessionId).some((text) => isAddressWritten(text, address, typedIn))
    );
  }
  if (!file || reachesKeys) return false;
  return ownTexts(store, sessionId).some((text) =>
    readUserText(text).files.some(({ path }) => path === file),
  );
}
