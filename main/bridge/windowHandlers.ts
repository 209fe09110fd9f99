/*
 * Serves what a page asks of its window and of the app around it, as `windowHandlers` for requests
 * with an answer and `windowMessages` for one-way messages. Most entries only pick the window or
 * page from the caller and delegate; the functions above them check untyped input first. Because
 * some callers have no window, several entries have a fallback for that case. `reactReady` matters
 * to the rest: it marks a window as ready for deliveries.
 */
import { acknowledgeStartup } from '../updates/updateHandlers.ts';
import { readFile } from 'node:fs/promises';
import { BrowserWindow } from 'electron';
import type { CreateChatWindowRequest } from '../../shared/bridge.ts';
import { backendLeases } from '../agent-host/leases.ts';
import { agentRootFolder } from '../agent-host/localAgentServer.ts';
import { markVisionModels } from '../agent-host/providerFiles.ts';
import { bringForward, closeApp, launchApp, refreshApp } from '../app/appWindows.ts';
import { chatWindows } from '../app/chatWindowRegistry.ts';
import { openChatWindow } from '../app/chatWindows.ts';
import { comeForwardFromLauncher } from '../app/launcherWindow.ts';
import { openExternalUrl } from '../app/linkPolicy.ts';
import { lastChosenDirectory } from '../app/recentDirectories.ts';
import { captureScreenRegion } from '../app/screenRegion.ts';
import { setWindowWorking } from '../app/wakelock.ts';
import { discardEditsOf, noteUnsavedEdits } from '../app/unsavedEdits.ts';
import { awaitsMessage, deliverInitialMessage, markWindowReady } from '../app/windowDeliveries.ts';
import { authorizedRoot } from '../files/project/roots.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { runProcess } from '../lib/childProcesses.ts';
import { describeError } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { showNotification } from '../lib/notifications.ts';
import { effectiveLocale } from '../settings/settings.ts';
import { showChatMenu } from './chatMenu.ts';
import { broadcastEvent } from './events.ts';
import { answerMessageBox, setMessageBoxHost, showRendererMessageBox } from './messageBoxes.ts';
import type { SomeMessages, SomeOperations } from './serve.ts';

const MAX_LOG_LENGTH = 10_000;
const MAX_NOTIFICATION_LENGTH = 1_000;

/** A bare text goes to a chat that is already open; everything else opens a window. */
async function createChatWindow(
  request: CreateChatWindowRequest,
  sender?: BrowserWindow,
): Promise<void> {
  comeForwardFromLauncher(sender);
  const { query, dir, resumeSessionId, viewType, recipeId } = request;
  // A session, view or recipe needs a window of its own, so a text that comes with one of them
  // skips this branch.
  if (query && !resumeSessionId && !viewType && !recipeId) {
    const other = chatWindows().find(
      // A text that still waits would give way to this one.
      (window) => window !== sender && !awaitsMessage(window.id),
    );
    // If every other chat still has a text waiting, or there is none, control falls through and
    // the text becomes the new window's initial message.
    if (other) {
      bringForward(other);
      deliverInitialMessage(other.id, query);
      return;
    }
  }
  // The new window may use its folder: no page gets at one by naming it.
  const isAllowed = dir && sender && (await authorizedRoot(sender.id, dir)) !== null;
  // A folder that the sender has no right to is replaced by the last chosen one instead of failing
  // the request; the same happens when no folder or no sender is given.
  await openChatWindow({
    initialMessage: query,
    dir: isAllowed ? dir : await lastChosenDirectory(),
    resumeSessionId,
    viewType,
    recipeId,
  });
}

/**
 * Command prefixes of the extensions that may be added; null means any. The variable holds the
 * list, or the `file:` address of one. A file that cannot be read fails, and so allows nothing.
 */
async function allowedExtensionPrefixes(): Promise<string[] | null> {
  // Only an unset variable lifts the restriction. One that is set but blank yields an empty list,
  // which allows nothing.
  const value = process.env['NIMBREL_ALLOWLIST'];
  if (value === undefined) return null;
  const list = value.startsWith('file:') ? await readFile(new URL(value), 'utf8') : value;
  // Commas and line breaks both separate, and blank entries fall away: `npx a, uvx b` followed by
  // an empty line gives `npx a` and `uvx b`. A blank entry left in would be a prefix of every
  // command.
  return list
    .split(/[\n,]/)
    .map((prefix) => prefix.trim())
    .filter(Boolean);
}

async function isOllamaRunning(): Promise<boolean> {
  try {
    // Where `ps` is missing or fails, the catch below answers false, so the page cannot tell that
    // from Ollama not running.
    const { stdout } = await runProcess('ps', ['aux']);
    // The name must stand between non-word characters: `/usr/bin/ollama serve` matches,
    // `ollama_helper` does not, as the underscore counts as part of a word.
    return /(^|\W)ollama(\W|$)/im.test(stdout);
  } catch (error) {
    console.error('Error executing ps command:', error);
    return false;
  }
}

function logFromRenderer(text: unknown): void {
  if (text === undefined || text === null) {
    mainLog.error('Invalid log info: undefined or null');
    return;
  }
  // A value that is not a string is described first, so the length limit below applies to the
  // described text. A line of more than 10,000 characters is replaced by an error entry, not cut.
  const line = typeof text === 'string' ? text : describeError(text);
  if (line.length > MAX_LOG_LENGTH) mainLog.error('Log message too long');
  else mainLog.info('from renderer:', line);
}

/**
 * Removes whatever stands between `<` and the next `>`: `<b>Hi</b>` becomes `Hi`, while `a < b`
 * stays whole because nothing closes it.
 */
const withoutTags = (text: string) => text.replaceAll(/<[^>]*>/g, '');

function notify(data: unknown, window: BrowserWindow | undefined): void {
  if (!isObject(data)) {
    console.error('Invalid notification data');
    return;
  }
  const { title, body } = data;
  if (typeof title !== 'string' || typeof body !== 'string') {
    console.error('Invalid notification title or body');
    return;
  }
  // The limit is checked before tags are removed, so markup counts towards it; exactly 1,000
  // characters still pass.
  if (title.length > MAX_NOTIFICATION_LENGTH || body.length > MAX_NOTIFICATION_LENGTH) {
    console.error('Notification title or body too long');
    return;
  }
  try {
    showNotification(withoutTags(title), withoutTags(body), () => {
      // The click can come long after the request, when the window may already be closed.
      if (window && !window.isDestroyed()) bringForward(window);
    });
  } catch (error) {
    console.error('Error showing notification:', error);
  }
}

export const windowHandlers = {
  composerScreenshot: ({ window }) => captureScreenRegion(window),
  // A page without a window gets false.
  getIsFullScreen: ({ window }) => window?.isFullScreen() ?? false,
  isAnyWindowFocused: () => BrowserWindow.getFocusedWindow() !== null,
  mayDiscardEdits: ({ window }) => discardEditsOf(window),
  launchApp: ({ window }, app) => launchApp(app, window),
  refreshApp: (_caller, app) => refreshApp(app),
  closeApp: (_caller, name) => closeApp(name),
  openExternal: ({ window }, url) => openExternalUrl(url, window, effectiveLocale()),
  chatMenu: ({ window }, keys, x, y) => showChatMenu(window, keys, x, y),
  showMessageBox: ({ window }, request) => showRendererMessageBox(request, window),

  getAcpConnectionInfo: ({ window }) =>
    window ? backendLeases.ensureAcpConnectionInfo(window.id) : null,
  // Null covers both a page without a window and a backend that gives no connection.
  getAcpUrl: async ({ window }) =>
    (window && (await backendLeases.ensureAcpConnectionInfo(window.id))?.acpUrl) ?? null,
  getSecretKey: ({ window }) => (window ? backendLeases.ensureSecretKey(window.id) : null),
  getAllowedExtensions: allowedExtensionPrefixes,
  // A provider name that is not a string gives false before any provider file is touched.
  declareCloudVision: (_caller, providerName) =>
    typeof providerName === 'string' && markVisionModels(agentRootFolder(), providerName),
  checkForOllama: isOllamaRunning,
} satisfies SomeOperations;

export const windowMessages = {
  reactReady: ({ window }) => {
    mainLog.info('[Main] A window reported ready');
    // Only a page with a window can be marked ready, but the startup is acknowledged either way.
    if (window) markWindowReady(window.id);
    acknowledgeStartup();
  },
  // A page may send no request at all; the empty object then opens a plain chat in the last chosen
  // folder.
  createChatWindow: ({ window }, request) => createChatWindow(request ?? {}, window),
  closeWindow: ({ window }) => window?.close(),
  reloadApp: ({ window }) => window?.reload(),
  reportWorking: ({ window }, isWorking) => setWindowWorking(window.id, isWorking),
  reportUnsavedEdits: ({ window }, hasEdits, names) => noteUnsavedEdits(window, hasEdits, names),
  logInfo: (_caller, text) => logFromRenderer(text),
  broadcastThemeChange: ({ page }, change) => broadcastEvent('theme-changed', [change], page),
  showNotification: ({ window }, notification) => notify(notification, window),
  messageBoxReady: ({ page, frame }, hosting) => setMessageBoxHost(page, frame, hosting),
  messageBoxReply: ({ page, frame }, id, answer) => answerMessageBox(page, frame, id, answer),
} satisfies SomeMessages;
