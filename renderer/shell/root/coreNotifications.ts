/*
 * Turns notifications of the core into actions on this window: a change of route, a new session,
 * an error, a move of the focus. followCore registers the listeners and returns the function that
 * removes them; sendReady then tells the core that the window can receive. A plain message travels
 * as route state to /pair, where its session is created, whereas a recipe gets its session here
 * before the route changes. Both reach the window through WindowActions, which keeps this code
 * free of React.
 */
import {
  getErrorMessage,
  isRecipeDeclinedError,
  isRecipeParameterScopesUnsupportedError,
  isRecipeParamsCancelledError,
} from '../../agent/connection/agentErrors.ts';
import { appEvents, type InitialMessage, sendAppEvent } from '../../agent/appEvents.ts';
import { reconnectUnlessAnswered } from '../../agent/connection/acpConnection.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { createSession } from '../../agent/session/sessionCreation.ts';
import { acpGetSessionInfo } from '../../agent/session/sessions.ts';
import { pairSessionPath } from '../../agent/views.ts';
import type { InitialMessageOptions, StartRecipePayload } from '../../../shared/bridge.ts';
import { keepAsWords } from '../../../shared/skillSections.ts';
import { resolveSessionInitialMessage } from '../navigation/activeSessions.ts';
import { toastService } from '../toasts/toasts.ts';
import { resolveWorkingDir } from '../config/workingDir.ts';
import { afterDialogs, unlessInDialog } from '../ui/openDialogs.ts';

const HAND_OVER_PAUSE_MS = 1000;

/** What the address of the chat route carries along. */
export interface PairState {
  initialMessage?: InitialMessage | undefined;
  noAutoSubmit?: boolean | undefined;
  /** The core waits to hear whether this draft became a session. */
  draftId?: string | undefined;
}

/** What a notification of the core needs of the window. */
export interface WindowActions {
  navigate: (route: string, options?: { state?: PairState }) => void;
  currentRoute: () => { pathname: string; search: string };
  extensions: () => Promise<readonly ConfiguredExtension[]>;
  showFatalError: (error: string) => void;
}

/**
 * Null on every other route, and also on a chat route whose session does not exist yet.
 */
function shownSessionId({ pathname, search }: { pathname: string; search: string }): string | null {
  return pathname === '/pair' ? new URLSearchParams(search).get('resumeSessionId') : null;
}

/**
 * A recipe starts in the folder of the chat on screen: from the store if that chat is loaded, else
 * by asking for its session info. Only without such a chat is the window's own folder resolved. A
 * failed lookup rejects into the catch of startRecipe and is reported there.
 */
async function workingDirForRecipe(actions: WindowActions): Promise<string> {
  const shown = shownSessionId(actions.currentRoute());
  if (!shown) return resolveWorkingDir();
  const loaded = acpChatSessionStore.getSnapshot(shown)?.session?.working_dir;
  return loaded ?? (await acpGetSessionInfo(shown)).workingDir;
}

async function startRecipe(payload: StartRecipePayload, actions: WindowActions): Promise<void> {
  try {
    const session = await createSession(await workingDirForRecipe(actions), {
      ...payload,
      allExtensions: await actions.extensions(),
    });
    // Comes before the navigation: a chat missing from the list would be added by the chat route
    // itself, without the recipe's first message.
    sendAppEvent(appEvents.ADD_ACTIVE_SESSION, {
      sessionId: session.id,
      initialMessage: resolveSessionInitialMessage(session),
    });
    actions.navigate(pairSessionPath(session.id));
  } catch (error) {
    // Neither cancelling nor declining is reported as a failure. Cancelling the parameters leads
    // home, declining leaves the screen as it is.
    if (isRecipeParamsCancelledError(error)) actions.navigate('/');
    else if (isRecipeDeclinedError(error)) return;
    else if (isRecipeParameterScopesUnsupportedError(error)) {
      toastService.error({ msg: getErrorMessage(error) });
    } else {
      console.error('Failed to start recipe from deep link:', error);
      toastService.error({ title: '无法启动工作流', msg: getErrorMessage(error) });
    }
  }
}

/** Two messages within a second are taken for one that arrived twice. */
function createHandOver({ navigate }: WindowActions) {
  // Lets the first message through even when the window is less than a second old.
  let lastAt = -Infinity;
  const waiting: string[] = [];
  /** What holds for one of them holds for all. */
  let held: InitialMessageOptions = {};
  // The foreign mark moves onto the message itself; the remaining options, such as draftId, lie
  // beside it in the route state.
  const open = (text: string, { foreign, ...state }: InitialMessageOptions) => {
    const initialMessage = { msg: keepAsWords(text), images: [], ...(foreign && { foreign }) };
    navigate('/pair', { state: { ...state, initialMessage } });
  };
  return (text: string, options: InitialMessageOptions = {}) => {
    const { draftId } = options;
    const now = performance.now();
    // Only time counts, not the text, and a dropped message does not restart the pause: of
    // messages at 0, 600 and 1100 ms, the second is dropped and the third passes.
    const isRepeated = now - lastAt < HAND_OVER_PAUSE_MS;
    // A dropped draft never reaches the chat route, which sends the receipts for the others, so it
    // is answered here.
    if (isRepeated && draftId) desktopBridge.orvaneDraftReceipt(draftId, false);
    if (isRepeated || !text) return;
    lastAt = now;
    // The sender of a draft does not wait as long as a dialog may be open.
    if (draftId) return open(text, options);
    // Options of a later message override those of an earlier one and leave the rest standing.
    held = { ...held, ...options };
    // Only the first waiting text schedules the opening. If 'a' and then, two seconds later, 'b'
    // arrive behind a dialog, one chat opens with both, parted by an empty line.
    if (waiting.push(text) > 1) return;
    afterDialogs(() => {
      // Taking all texts out empties the list, so the next message counts as the first again and
      // schedules its own opening.
      open(waiting.splice(0).join('\n\n'), held);
      held = {};
    });
  };
}

function focusFirstInput(): void {
  // An input without a type attribute is a text field too, hence the second selector.
  const inputs = document.querySelectorAll<HTMLElement>(
    'input[type="text"], input:not([type]), textarea',
  );
  // Chats that are not shown keep their composers.
  [...inputs].find((input) => input.checkVisibility())?.focus();
}

/** Follows what the core tells this window. Returns the function that ends that. */
export function followCore(actions: WindowActions): () => void {
  const { navigate } = actions;
  const handOver = createHandOver(actions);
  const stops = [
    desktopBridge.on('set-view', (_event, view, section) => {
      // Only the settings take a section; with any other view it is left out of the address.
      const query = section && view === 'settings' ? `?${new URLSearchParams({ section })}` : '';
      unlessInDialog(() => navigate(`/${view}${query}`));
    }),
    desktopBridge.on('new-chat', () => unlessInDialog(() => navigate('/'))),
    desktopBridge.on('set-initial-message', (_event, text, options) => handOver(text, options)),
    desktopBridge.on('fatal-error', (_event, text) => {
      // Does not wait for a dialog or give way to one, unlike the route changes and the focus.
      console.error('Encountered a fatal error:', text);
      actions.showFatalError(text);
    }),
    desktopBridge.on('focus-input', () => unlessInDialog(focusFirstInput)),
    desktopBridge.on('system-resume', () => void reconnectUnlessAnswered()),
    desktopBridge.onStartRecipe((payload) => void startRecipe(payload, actions)),
  ];
  return () => stops.forEach((stop) => stop());
}

/** The core answers at once with what waits for this window, so everything must listen before. */
export function sendReady({ showFatalError }: WindowActions): void {
  try {
    window.desktopBridge.reactReady();
  } catch (error) {
    console.error('Error sending reactReady:', error);
    // Something other than an Error can be thrown, and it need not have a message.
    const message = error instanceof Error ? error.message : 'Unknown error';
    showFatalError(`React ready notification failed: ${message}`);
  }
}
