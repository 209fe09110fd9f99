import { homedir } from 'node:os';
import type { BrowserWindow } from 'electron';
import type { AppSize, LaunchAppRequest } from '../../shared/bridge.ts';
import { backendLeases } from '../agent-host/leases.ts';
import { releaseWithWindow } from '../lib/windowResources.ts';
import { createBridgeWindow } from './bridgeWindow.ts';
import { rendererIndexUrl } from './chatWindowRegistry.ts';
import { rendererConfigBase } from './rendererConfigBase.ts';

/**
 * The window of each app, by its name. There is one: a second page would store what it has read at
 * its start over what was entered in the first.
 */
const appWindows = new Map<string, BrowserWindow>();
/** What each app asks for; the user may have given its window another size. */
const askedSizes = new WeakMap<BrowserWindow, string>();

/** A chat app that agents still list although nothing serves it any more. */
function isRetiredChatApp(app: LaunchAppRequest): boolean {
  return (
    app.mcpServers?.includes('apps') === true &&
    app.uri === 'ui://apps/chat' &&
    app.name === 'chat' &&
    app.description === 'Simple Chat UI' &&
    app.width === 400 &&
    app.height === 500 &&
    app.resizable === true
  );
}

/** "my-first_app" is called "My First App". */
function appWindowTitle(name: string): string {
  return name
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase())
    .join(' ');
}

const sizeOf = ({ width, height }: AppSize) => [width ?? 800, height ?? 600] as const;

async function workingDirectoryOf(window: BrowserWindow): Promise<string> {
  try {
    const folder: unknown = await window.webContents.executeJavaScript(
      "window.appConfig.get('NIMBREL_WORKING_DIR')",
    );
    if (typeof folder === 'string' && folder.trim()) return folder.trim();
  } catch (error) {
    console.warn('Failed to get working directory from launching window:', error);
  }
  return homedir();
}

/** Shows the app's window or opens one, which shares the agent of the launching window. */
export async function launchApp(
  app: LaunchAppRequest,
  launcher: BrowserWindow | undefined,
): Promise<void> {
  try {
    if (isRetiredChatApp(app)) {
      throw new Error('This built-in Chat app is no longer supported.');
    }
    if (!launcher) throw new Error('Could not find launching window');
    const lease = await backendLeases.whenStarted(launcher.id);
    if (!lease) throw new Error('No backend lease found for launching window');
    const workingDir = await workingDirectoryOf(launcher);
    // The launching window may have closed meanwhile, and its agent server with it.
    if (lease.cleanedUp) throw new Error('No backend lease found for launching window');
    const open = appWindows.get(app.name);
    if (open && !open.isDestroyed()) {
      if (open.webContents.isCrashed()) open.reload();
      return bringForward(open);
    }
    const [width, height] = sizeOf(app);
    const window = createBridgeWindow(
      { ...rendererConfigBase(), NIMBREL_WORKING_DIR: workingDir },
      {
        title: appWindowTitle(app.name),
        autoHideMenuBar: process.platform === 'linux',
        useContentSize: true,
        width,
        height,
        resizable: app.resizable ?? true,
        // A timer would go on only once a minute while the window is hidden.
        webPreferences: { backgroundThrottling: false },
      },
    );
    const { id } = window;
    askedSizes.set(window, String([width, height]));
    backendLeases.attachWindow(id, lease);
    appWindows.set(app.name, window);
    releaseWithWindow(window, () => {
      void backendLeases.releaseWindow(id);
      if (appWindows.get(app.name) === window) appWindows.delete(app.name);
    });
    const query = new URLSearchParams({
      resourceUri: app.uri,
      extensionName: app.mcpServers?.[0] ?? '',
      appName: app.name,
      workingDir,
    });
    await window.loadURL(`${rendererIndexUrl}#/standalone-app?${query}`);
    window.show();
  } catch (error) {
    console.error('Failed to launch app:', error);
    throw error;
  }
}

function findAppWindow(name: string, purpose: string): BrowserWindow | undefined {
  const window = appWindows.get(name);
  if (window && !window.isDestroyed()) return window;
  console.log(`App window for '${name}' not found or destroyed, skipping ${purpose}`);
  return undefined;
}

export function bringForward(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

export function refreshApp(app: AppSize & { name: string }): void {
  try {
    const window = findAppWindow(app.name, 'refresh');
    if (!window) return;
    const size = sizeOf(app);
    if (askedSizes.get(window) !== String(size)) window.setContentSize(...size);
    askedSizes.set(window, String(size));
    bringForward(window);
    window.webContents.reload();
  } catch (error) {
    console.error('Failed to refresh app:', error);
    throw error;
  }
}

export function closeApp(name: string): void {
  try {
    findAppWindow(name, 'close')?.close();
  } catch (error) {
    console.error('Failed to close app:', error);
    throw error;
  }
}
