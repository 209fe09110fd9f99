/*
 * Opens chat windows and ties everything that a window needs to its lifetime. openChatWindow
 * prepares an agent backend while the window is created and its page loads, and whichever ends
 * first, the preparation or the user closing the window, decides the outcome. The window is bound
 * to its folder and registered as a chat window before its page is loaded, because requests from
 * the page are accepted only from registered windows. Clean-up is handed to releaseWithWindow next
 * to the step it undoes. Frame colours are shared state: a set of open windows is repainted when
 * the theme changes.
 */
import { BrowserWindow, nativeTheme, type BrowserWindowConstructorOptions } from 'electron';
import type { RendererConfig } from '../../shared/rendererConfig.ts';
import type { AppSettings } from '../../shared/settings.ts';
import { themeGrounds } from '../../shared/themeGrounds.ts';
import {
  type BackendPlace,
  placeOfOwnServer,
  prepareWindowBackend,
  type PreparedBackend,
} from '../agent-host/chatWindowBackends.ts';
import { backendLeases } from '../agent-host/leases.ts';
import { sendEvent } from '../bridge/events.ts';
import { resetMessageBoxes } from '../bridge/messageBoxes.ts';
import { workingDirectories } from '../files/workingDirectories.ts';
import { mainLog } from '../lib/log.ts';
import { releaseWithWindow } from '../lib/windowResources.ts';
import { onSettingWritten, readSettings } from '../settings/settings.ts';
import { createBridgeWindow } from './bridgeWindow.ts';
import { attachContextMenu } from './chatContextMenu.ts';
import {
  announcePageReset,
  isChatWindow,
  isSamePage,
  registerChatWindow,
  rendererIndexUrl,
  unregisterChatWindow,
} from './chatWindowRegistry.ts';
import { reloadAfterCrash } from './crashedPages.ts';
import { guardUnsavedEdits } from './unsavedEdits.ts';
import { lastChosenDirectory } from './recentDirectories.ts';
import { fromEnvironment, rendererConfigBase } from './rendererConfigBase.ts';
import {
  deliverInitialMessage,
  forgetWindowDeliveries,
  markWindowLoading,
} from './windowDeliveries.ts';
import { whileOpening } from './windowOpenings.ts';
import { keepPlace, storedPlace } from './windowState.ts';

export interface ChatWindowOptions {
  /** Handed to the window once it is ready. */
  initialMessage?: string | undefined;
  /** A link brought the initial message: the user sends it, not the window. */
  isMessageOfLink?: boolean | undefined;
  /**
   * Reaches the page as REQUEST_DIR. The folder that the window is bound to comes from the
   * backend's place instead.
   */
  dir?: string | undefined;
  resumeSessionId?: string | undefined;
  /** Names the first screen. */
  viewType?: string | undefined;
  recipeDeeplink?: string | undefined;
  recipeId?: string | undefined;
  scheduledJobId?: string | undefined;
  recipeParameters?: Record<string, string> | undefined;
}

const routes = new Map([
  ['chat', '/'],
  ['pair', '/pair'],
  ['settings', '/settings'],
  ['sessions', '/sessions'],
  ['schedules', '/schedules'],
  ['recipes', '/recipes'],
  ['skills', '/skills'],
  ['permission', '/permission'],
  ['ConfigureProviders', '/configure-providers'],
]);

/** The page's address with the route that its router reads. */
export function chatWindowUrl(options: ChatWindowOptions): string {
  const { viewType, recipeDeeplink, recipeId, initialMessage, resumeSessionId } = options;
  // Recipe fields count as soon as they are given, even as an empty string, while an empty message
  // or session id does not. So a recipeId of '' opens /pair, and an initialMessage of '' stays on
  // /.
  const startsChat =
    recipeDeeplink !== undefined || recipeId !== undefined || initialMessage || resumeSessionId;
  // A view that is not in the table falls back to '/', and from there can still become /pair when
  // a chat starts.
  const route = routes.get(viewType ?? '') ?? '/';
  const query = new URLSearchParams(resumeSessionId ? { resumeSessionId } : {});
  // Route and query both stand after the hash, so isSamePage, which compares protocol, host and
  // path, still takes this for the application's page.
  return `${rendererIndexUrl}#${route === '/' && startsChat ? '/pair' : route}?${query}`;
}

function configFor(options: ChatWindowOptions, place: BackendPlace): RendererConfig {
  const { external, workingDir } = place;
  const { dir, recipeDeeplink, recipeId, recipeParameters, scheduledJobId } = options;
  // Optional values are spread in only when defined, so their keys are absent otherwise. Without
  // an external backend, its address and source are empty strings.
  return {
    ...rendererConfigBase(),
    ...fromEnvironment(
      'SECURITY_ML_MODEL_MAPPING',
      'SECURITY_PROMPT_ENABLED_OVERRIDE',
      'SECURITY_COMMAND_CLASSIFIER_ENABLED_OVERRIDE',
    ),
    NIMBREL_WORKING_DIR: workingDir,
    NIMBREL_EXTERNAL_BACKEND: external !== null,
    NIMBREL_EXTERNAL_BACKEND_URL: external?.url ?? '',
    NIMBREL_EXTERNAL_BACKEND_SOURCE: external?.source ?? '',
    ...(dir !== undefined && { REQUEST_DIR: dir }),
    ...(recipeDeeplink !== undefined && { recipeDeeplink }),
    ...(recipeId !== undefined && { recipeId }),
    ...(recipeParameters !== undefined && { recipeParameters }),
    ...(scheduledJobId !== undefined && { scheduledJobId }),
  };
}

function themeOf({ theme, useSystemTheme }: AppSettings): string {
  if (!useSystemTheme) return theme;
  return nativeTheme.shouldUseDarkColors ? 'dark' : 'light';
}

/** What shows while the page loads, and where the window grows faster than its page. */
export function groundOf(settings: AppSettings): string {
  // A theme without a colour of its own gets the dark ground. The Map finds only the listed names,
  // not properties that every object inherits.
  return (
    new Map<string, string>(Object.entries(themeGrounds)).get(themeOf(settings)) ??
    themeGrounds.dark
  );
}

/** Colours of the window buttons that Windows draws over the page. */
function titleBarOverlay(settings: AppSettings) {
  const symbolColor = themeOf(settings) === 'light' ? '#262626' : '#e5e5e5';
  return { color: '#00000000', symbolColor, height: 48 };
}

const frameOptions = (settings: AppSettings): BrowserWindowConstructorOptions => {
  if (process.platform === 'darwin') {
    return {
      titleBarStyle: 'hidden',
      frame: false,
      trafficLightPosition: { x: 20, y: 16 },
      vibrancy: 'window',
    };
  }
  const hiddenTitle = {
    titleBarStyle: 'hidden',
    titleBarOverlay: titleBarOverlay(settings),
  } as const;
  return {
    autoHideMenuBar: true,
    backgroundColor: groundOf(settings),
    ...(process.platform === 'win32' && hiddenTitle),
  };
};

const themedWindows = new Set<BrowserWindow>();

/** What the platform draws of a window follows the theme, whoever changes it. */
function refreshFrames(): void {
  // Settings are read afresh on each call, as a change of either theme setting or of the system's
  // appearance can lead here.
  const settings = readSettings();
  for (const window of themedWindows) {
    window.setBackgroundColor(groundOf(settings));
    if (process.platform === 'win32') window.setTitleBarOverlay(titleBarOverlay(settings));
  }
}

/** On macOS the frame needs no help: the system itself draws what is under the page. */
function followTheme(window: BrowserWindow): void {
  if (process.platform === 'darwin') return;
  // One listener serves all windows. It is added before the first window enters the set and
  // removed when the last one leaves.
  if (themedWindows.size === 0) nativeTheme.on('updated', refreshFrames);
  themedWindows.add(window);
  releaseWithWindow(window, () => {
    // A closed window has to leave the set, since Electron throws when a method of a destroyed
    // window is called.
    themedWindows.delete(window);
    if (themedWindows.size === 0) nativeTheme.off('updated', refreshFrames);
  });
}
// A new theme in the settings need not change the system's appearance, so nativeTheme alone would
// not report it.
onSettingWritten('theme', refreshFrames);
onSettingWritten('useSystemTheme', refreshFrames);

/** The small box over everything else closes, with its text, as soon as it loses the focus. */
function isTypingInLauncher(): boolean {
  const focused = BrowserWindow.getFocusedWindow();
  // A chat window can also be kept on top through the menu, so being on top is not enough to tell
  // the two apart.
  return focused !== null && focused.isAlwaysOnTop() && !isChatWindow(focused);
}

/** Answers nothing when the program quits or the window was closed before it could be used. */
export function openChatWindow(
  options: ChatWindowOptions = {},
): Promise<BrowserWindow | undefined> {
  return whileOpening(() => openWithAgent(options));
}

async function openWithAgent(options: ChatWindowOptions): Promise<BrowserWindow | undefined> {
  const settings = readSettings();
  let window: BrowserWindow | undefined;
  let next: PreparedBackend['next'];
  // Resolves in the same shape as the end of the preparation, so that the race below can read
  // `next` from either.
  const closedByUser = Promise.withResolvers<{ next: 'quit' }>();
  let isAsking = false;
  // The preparation calls this before it goes on without the window. False means that the user has
  // already closed it; true means that it is gone now or was never created.
  const preparing = prepareWindowBackend(options, settings, () => {
    if (window?.isDestroyed()) return false;
    // Set before destroy, because destroying emits 'closed', and that handler would otherwise take
    // it for the user closing the window.
    isAsking = true;
    window?.destroy();
    return true;
  });
  try {
    // The page loads while its own agent server starts; another one is checked before that.
    const place = (await placeOfOwnServer(options, settings)) ?? (await preparing);
    // The place may be the result of a finished preparation that has no folder, and the callback
    // above may have run during the wait. In both cases no window is made.
    if ('workingDir' in place && !isAsking) {
      window = createWindow(options, settings, place);
      window.once('closed', () => isAsking || closedByUser.resolve({ next: 'quit' }));
      // The lease is announced before the page starts to load, while the agent server may still be
      // starting.
      leaseWithWindow(window, preparing);
      await showPage(window, options, place.workingDir);
    }
    ({ next } = await Promise.race([preparing, closedByUser.promise]));
  } catch (error) {
    window?.destroy();
    // The server may still come up after the window has failed, so its lease is awaited and given
    // back. If the preparation itself failed, this line throws that same error.
    const backend = await preparing;
    if (backend.next === 'open window') await backendLeases.cleanupLease(backend.lease);
    throw error;
  }
  // Starts over with the same options, which also reads the settings again.
  if (next === 'run again') return await openChatWindow(options);
  if (next === 'quit') window?.destroy();
  // The user may have closed the window during the last wait, so callers never get a destroyed
  // one.
  return window?.isDestroyed() ? undefined : window;
}

function createWindow(
  options: ChatWindowOptions,
  settings: AppSettings,
  place: BackendPlace,
): BrowserWindow {
  const { bounds, isMaximized } = storedPlace();
  const window = createBridgeWindow(configFor(options, place), {
    ...frameOptions(settings),
    ...bounds,
    minWidth: 480,
    minHeight: 400,
    resizable: true,
    webPreferences: { spellcheck: settings.spellcheckEnabled },
  });
  followTheme(window);
  keepPlace(window);
  if (process.platform !== 'darwin') {
    // On macOS the system's spell checker picks the language itself, so languages are set only
    // elsewhere.
    window.webContents.session.setSpellCheckerLanguages(['en-US', 'en-GB']);
  }
  attachContextMenu(window);
  // Windows are created hidden, and this is where they appear, once the first paint is ready. A
  // maximized window is maximized before it is shown.
  window.once('ready-to-show', () => {
    if (window.isDestroyed()) return;
    if (isMaximized) window.maximize();
    // Showing without activating leaves the focus in the launcher, which would otherwise close
    // while the user types.
    if (isTypingInLauncher()) window.showInactive();
    else window.show();
  });
  return window;
}

/** The agent server belongs to the window as soon as it runs, and ends with it. */
function leaseWithWindow(window: BrowserWindow, preparing: Promise<PreparedBackend>): void {
  // Read now, because the properties of a destroyed window can no longer be used.
  const { id } = window;
  const leased = preparing.then(async (backend) => {
    if (backend.next !== 'open window') return;
    // If the window closed while the server was starting, there is nothing to attach to, so the
    // lease is ended at once.
    if (window.isDestroyed()) await backendLeases.cleanupLease(backend.lease);
    else backendLeases.attachWindow(id, backend.lease);
  });
  backendLeases.expectLease(id, leased);
  releaseWithWindow(window, () => void backendLeases.releaseWindow(id));
}

async function showPage(
  window: BrowserWindow,
  options: ChatWindowOptions,
  workingDir: string,
): Promise<void> {
  const { id } = window;
  await workingDirectories.bindWindow(id, workingDir);
  releaseWithWindow(window, () => workingDirectories.unbindWindow(id));
  // The user can close the window while the folder is being bound. Registering it or loading a
  // page after that would act on a destroyed window.
  if (window.isDestroyed()) return;
  // Has to come before loadURL: the registry refuses file access to a page whose window it does
  // not know.
  registerChatWindow(window);
  followPage(window);
  reloadAfterCrash(window);
  guardUnsavedEdits(window);
  followKeys(window);
  releaseWithWindow(window, () => forgetChatWindow(id));

  const { initialMessage, isMessageOfLink } = options;
  if (initialMessage) {
    deliverInitialMessage(
      id,
      initialMessage,
      isMessageOfLink ? { noAutoSubmit: true, foreign: true } : {},
    );
  }
  const url = chatWindowUrl(options);
  mainLog.info('Opening URL:', url);
  // Not awaited, so a page that fails to load is logged but does not make opening the window fail.
  window.loadURL(url).catch((error: unknown) => {
    mainLog.error('The page of a window could not be loaded:', error);
  });
}

/** Without `dir` the window begins in the folder that was chosen last. */
export async function openFirstWindow(dir?: string): Promise<BrowserWindow | undefined> {
  // Only a missing folder is replaced; an empty string is passed on as given.
  return await openChatWindow({ dir: dir ?? (await lastChosenDirectory()) });
}

function followPage(window: BrowserWindow): void {
  // The page is kept in a variable because it is still needed in the 'destroyed' handler, when the
  // window may no longer give it.
  const { id, webContents: page } = window;
  const forgetPage = () => {
    announcePageReset(id);
    markWindowLoading(id);
    resetMessageBoxes(page);
  };
  page.on('did-start-navigation', ({ isMainFrame, isSameDocument, url }) => {
    // The way to any other page is refused after it has begun, and this page stays.
    if (isMainFrame && !isSameDocument && isSamePage(url)) forgetPage();
  });
  // This catches a navigation that did reach another page. A reload is handled above when it
  // starts, and a change of the hash alone stays in the same document and resets nothing.
  page.on('did-navigate', (_event, url) => {
    if (!isSamePage(url)) forgetPage();
  });
  page.on('render-process-gone', forgetPage);
  // Only the message boxes are cleared here; the other state of the page is dropped by
  // forgetChatWindow when the window closes.
  page.on('destroyed', () => resetMessageBoxes(page));
  const tellFullScreen = () => sendEvent(page, 'fullscreen-change', window.isFullScreen());
  window.on('enter-full-screen', tellFullScreen);
  window.on('leave-full-screen', tellFullScreen);
}

function followKeys(window: BrowserWindow): void {
  const page = window.webContents;
  page.on('before-input-event', (event, { type, meta, alt, key, code }) => {
    if (type !== 'keyDown' || !meta) return;
    if (!alt && key === 'r') window.reload();
    else if (alt && code === 'KeyI') page.openDevTools();
    else return;
    // Reached only for the two handled shortcuts; all other keys go on to the page.
    event.preventDefault();
  });
  window.on('app-command', (event, command) => {
    if (command !== 'browser-backward') return;
    event.preventDefault();
    sendEvent(page, 'mouse-back-button-clicked');
  });
}

function forgetChatWindow(id: number): void {
  // Listeners are told before the window's entry and its deliveries are removed.
  announcePageReset(id);
  unregisterChatWindow(id);
  forgetWindowDeliveries(id);
}
