import { getTextAndImages } from '../../agent/message.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { createStore } from '../../lib/store.ts';
import { showHiddenInText } from '../../../shared/hiddenCharacters.ts';
import { keepAsWords } from '../../../shared/skillSections.ts';
import { canSubmit, submitToSession } from '../chatActions.ts';
import type { AppUse } from './appUse.ts';

/** What an app wants to say in its chat, though the user has not just asked it for anything. */
export interface AppMessageRequest {
  readonly sessionId: string;
  readonly extensionName: string;
  readonly text: string;
  readonly answer: (isAllowed: boolean) => void;
}

export const appMessageRequests = createStore<readonly AppMessageRequest[]>([]);

/** Chats in which a message of an app is being decided: each takes one at a time. */
const deciding = new Set<string>();
/** Apps that were told no stay silent until the user turns to them. */
const refused = new Set<string>();

/** Whether a text says no more than people see. */
const isHarmless = (text: string) => showHiddenInText(text) === text;

const isInChat = (sessionId: string, text: string) =>
  acpChatSessionStore
    .getSnapshot(sessionId)
    ?.messages.some((message) => getTextAndImages(message).textContent.trim() === text.trim());

async function askUser(given: Omit<AppMessageRequest, 'answer'>, closed: AbortSignal) {
  const { promise, resolve: answer } = Promise.withResolvers<boolean>();
  const request = { ...given, answer };
  appMessageRequests.set([...appMessageRequests.get(), request]);
  closed.addEventListener('abort', () => answer(false));
  const isAllowed = await promise;
  appMessageRequests.set(appMessageRequests.get().filter((open) => open !== request));
  return isAllowed;
}

async function isWanted(
  sessionId: string,
  extensionName: string,
  text: string,
  use: AppUse,
): Promise<boolean> {
  const app = `${sessionId} ${extensionName}`;
  const isAsked = await use.takeRecent();
  if (isAsked) refused.delete(app);
  if (isAsked && isHarmless(text)) return true;
  // A page that is loaded again begins from the start.
  if (refused.has(app) || (!isAsked && isInChat(sessionId, text))) return false;
  const isAllowed = await askUser({ sessionId, extensionName, text }, use.closed);
  if (!isAllowed && !use.closed.aborted) refused.add(app);
  return isAllowed;
}

/** Sends a text of an app as the user's message: after a click or key in the app, or a question. */
export async function sendForApp(
  sessionId: string,
  extensionName: string,
  said: string,
  use: AppUse,
): Promise<void> {
  const text = keepAsWords(said);
  const busy = new Error('The chat cannot take a message now');
  if (deciding.has(sessionId) || !canSubmit(sessionId)) throw busy;
  deciding.add(sessionId);
  try {
    if (!(await isWanted(sessionId, extensionName, text, use)))
      throw new Error('The user has not asked for the message');
    if (!submitToSession(sessionId, { msg: text, images: [], foreign: true })) throw busy;
  } finally {
    deciding.delete(sessionId);
  }
}
