import { stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { app, BrowserWindow } from 'electron';
import type { StartRecipePayload } from '../../shared/bridge.ts';
import { bringForward } from '../app/appWindows.ts';
import { chatWindows, isChatWindow } from '../app/chatWindowRegistry.ts';
import { openChatWindow, openFirstWindow } from '../app/chatWindows.ts';
import { addRecentDirectory, lastChosenDirectory } from '../app/recentDirectories.ts';
import { deliverExtensionLink, deliverRecipe } from '../app/windowDeliveries.ts';
import { isWindowOpening } from '../app/windowOpenings.ts';
import { rememberChosenFolder } from '../files/project/chosenFolders.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { describeLink } from '../lib/masking.ts';
import { showNotification } from '../lib/notifications.ts';
import { findLinkArgument, readLink } from './links.ts';

let launchedByDeepLink = false;

/** A link has opened the first window, or is about to. */
export const isLaunchedByDeepLink = () => launchedByDeepLink;

function focusWindow(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore();
  window.focus();
}

async function openRecipe(payload: StartRecipePayload | undefined): Promise<void> {
  const focused = BrowserWindow.getFocusedWindow();
  const target = focused && isChatWindow(focused) ? focused : chatWindows()[0];
  if (target) {
    focusWindow(target);
    if (payload) deliverRecipe(target.id, payload);
    return;
  }
  launchedByDeepLink = true;
  await openChatWindow({ dir: await lastChosenDirectory(), ...payload });
}

/** Everything that is no chat of its own: the first chat window comes forward. */
async function openInFirstWindow(link: string, isExtension: boolean): Promise<void> {
  const existing = chatWindows()[0];
  if (existing) focusWindow(existing);
  else launchedByDeepLink = true;
  const window = existing ?? (await openChatWindow({ dir: await lastChosenDirectory() }));
  if (window && isExtension) deliverExtensionLink(window.id, link);
}

/** False for a text that is no link and for one that names nothing to open. */
async function handleDeepLink(link: string): Promise<boolean> {
  const request = readLink(link);
  if (!request) return false;
  await app.whenReady();
  if (request.kind === 'new session') {
    launchedByDeepLink = true;
    const { prompt } = request;
    await openChatWindow({
      dir: await lastChosenDirectory(),
      initialMessage: prompt,
      isMessageOfLink: true,
    });
  } else if (request.kind === 'resume') {
    if (!request.sessionId) {
      mainLog.warn('[Main] Ignoring orvane://resume URL without a session id');
      return false;
    }
    launchedByDeepLink = true;
    await openChatWindow({ dir: await lastChosenDirectory(), resumeSessionId: request.sessionId });
  } else if (request.kind === 'recipe') {
    await openRecipe(request.payload);
  } else {
    await openInFirstWindow(link, request.kind === 'extension');
  }
  return true;
}

/** When the link opens no window, the first one opens as if there had been no link. */
export async function openStartupLink(link: string, directory: string | undefined): Promise<void> {
  if (!URL.canParse(link)) {
    mainLog.warn('[Main] Ignoring invalid startup protocol URL:', describeLink(link));
    return;
  }
  launchedByDeepLink = true;
  await app.whenReady();
  try {
    // By now the user may have closed what the link has opened.
    if (await handleDeepLink(link)) return;
  } catch (error) {
    mainLog.error('[Main] Failed to handle startup protocol URL:', errorMessage(error));
  }
  if (BrowserWindow.getAllWindows().length === 0) await openFirstWindow(directory);
}

/** The program runs already: a link that fails leaves its windows as they are. */
async function followLink(link: string): Promise<void> {
  try {
    await handleDeepLink(link);
  } catch (error) {
    mainLog.error('[Main] Failed to open link:', errorMessage(error));
  }
}

/** Another start of the program has handed over its arguments and ended. */
export async function handleSecondStart(args: readonly string[]): Promise<void> {
  const link = findLinkArgument(args);
  if (link !== undefined) return followLink(link);
  const [first] = chatWindows();
  if (first) {
    bringForward(first);
  } else if (!isWindowOpening()) {
    await app.whenReady();
    await openChatWindow({ dir: await lastChosenDirectory() });
  }
}

/** The system hands over a link; on Windows it comes as an argument of a start instead. */
export async function handleOpenedUrl(link: string): Promise<void> {
  if (process.platform === 'win32' || !URL.canParse(link)) return;
  mainLog.info('[Main] Received open-url event:', describeLink(link));
  await followLink(link);
}

/** Opens a chat in the folder that the system hands over, or in a file's folder. */
export async function openFromPath(path: unknown): Promise<void> {
  if (typeof path !== 'string' || !path) return;
  launchedByDeepLink = true;
  await app.whenReady();
  try {
    const folder = (await stat(path)).isFile() ? dirname(path) : path;
    void rememberChosenFolder(folder);
    await addRecentDirectory(folder);
    const window = await openChatWindow({ dir: folder });
    if (!window) return;
    bringForward(window);
    window.moveTop();
  } catch (error) {
    mainLog.error('Failed to handle file open:', errorMessage(error));
    showNotification('Orvane', `Could not open directory: ${basename(path)}`);
    if (BrowserWindow.getAllWindows().length === 0) await openFirstWindow();
  }
}
