import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BrowserWindow, type WebContents, type WebFrameMain } from 'electron';

/** The address that a page from this file has: Chromium writes the letter of a drive as a capital. */
export function pageUrl(path: string, options?: { windows: boolean }): string {
  const drive = /^[a-z]:/.exec(path)?.[0] ?? '';
  return pathToFileURL(drive.toUpperCase() + path.slice(drive.length), options).href;
}

export const rendererIndexUrl = pageUrl(join(import.meta.dirname, '..', 'renderer', 'index.html'));

const chatWindowRegistry = new Map<number, BrowserWindow>();

/** From now on the window counts as a chat window, until it closes. */
export function registerChatWindow(window: BrowserWindow): void {
  chatWindowRegistry.set(window.id, window);
}

export function unregisterChatWindow(windowId: number): void {
  chatWindowRegistry.delete(windowId);
}

/** The windows in the order in which they were opened. */
export function chatWindows(): BrowserWindow[] {
  return [...chatWindowRegistry.values()].filter((window) => !window.isDestroyed());
}

export function isChatWindow(window: BrowserWindow): boolean {
  return !window.isDestroyed() && chatWindowRegistry.get(window.id) === window;
}

/** The chat window that the user most likely looks at. */
export function visibleChatWindow(): BrowserWindow | undefined {
  const focused = BrowserWindow.getFocusedWindow();
  if (focused && isChatWindow(focused)) return focused;
  return chatWindows().find((window) => window.isVisible() && !window.isMinimized());
}

/** Some windows work unseen: the user does not know them. */
export function userWindows(): BrowserWindow[] {
  return BrowserWindow.getAllWindows().filter(
    (window) => isChatWindow(window) || window.isVisible(),
  );
}

export function isSamePage(address: string, page = rendererIndexUrl): boolean {
  const url = URL.parse(address);
  const expected = new URL(page);
  if (!url || url.protocol !== expected.protocol) return false;
  return url.host === expected.host && url.pathname === expected.pathname;
}

export interface BridgeRequest {
  sender: WebContents;
  senderFrame: WebFrameMain | null;
}

export function isFromMainFrame({ sender, senderFrame }: BridgeRequest): boolean {
  return senderFrame !== null && senderFrame === sender.mainFrame;
}

/** The chat window a request comes from, or undefined for every other sender. */
export function findAuthorizedWindow(request: BridgeRequest): BrowserWindow | undefined {
  const window = BrowserWindow.fromWebContents(request.sender);
  if (!window || !isChatWindow(window) || !isFromMainFrame(request)) return undefined;
  return isSamePage(request.senderFrame?.url ?? '') ? window : undefined;
}

/** The chat window a request comes from; ask again after every wait. */
export function authorizeRenderer(request: BridgeRequest): BrowserWindow {
  const window = findAuthorizedWindow(request);
  if (!window) throw new Error('This renderer is not authorized for local file access');
  return window;
}

type PageResetListener = (windowId: number) => void;
const pageResetListeners = new Set<PageResetListener>();

/** Called when a chat window's page goes away: it loads anew, crashes or closes. */
export function onPageReset(listener: PageResetListener): void {
  pageResetListeners.add(listener);
}

export function announcePageReset(windowId: number): void {
  for (const listener of pageResetListeners) listener(windowId);
}
