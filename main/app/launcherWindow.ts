import { app, type BrowserWindow, screen } from 'electron';
import { mainLog } from '../lib/log.ts';
import { readSettings } from '../settings/settings.ts';
import { createBridgeWindow } from './bridgeWindow.ts';
import { rendererIndexUrl } from './chatWindowRegistry.ts';
import { groundOf } from './chatWindows.ts';
import { rendererConfigBase } from './rendererConfigBase.ts';
import { forgetWindowDeliveries } from './windowDeliveries.ts';

const WIDTH = 600;
const HEIGHT = 80;

let launcher: BrowserWindow | undefined;

/** The launcher lies in the middle, a third of the way down. */
function launcherPlace(): { x: number; y: number } {
  const { x, y, width, height } = screen.getPrimaryDisplay().workArea;
  return {
    x: Math.round(x + (width - WIDTH) / 2),
    y: Math.round(y + height / 3 - HEIGHT / 2),
  };
}

export function closeLauncherWindow(): void {
  if (launcher && !launcher.isDestroyed()) launcher.destroy();
}

/** What the launcher has asked for shows in front, although another program was active all along. */
export function comeForwardFromLauncher(sender: BrowserWindow | undefined): void {
  if (process.platform === 'darwin' && sender && sender === launcher) app.focus({ steal: true });
}

/** The small box over everything else, from which a chat can be begun. There is never more than one. */
export function openLauncherWindow(): BrowserWindow {
  if (launcher && !launcher.isDestroyed()) {
    launcher.focus();
    return launcher;
  }
  const isMac = process.platform === 'darwin';
  const window = createBridgeWindow(rendererConfigBase(), {
    width: WIDTH,
    height: HEIGHT,
    ...launcherPlace(),
    frame: false,
    transparent: isMac,
    backgroundColor: isMac ? '#00000000' : groundOf(readSettings()),
    // A panel floats over programs in full screen and leaves the one in front active.
    ...(isMac && { vibrancy: 'window' as const, type: 'panel' }),
    hasShadow: true,
    skipTaskbar: true,
    alwaysOnTop: true,
    resizable: false,
    movable: true,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
  });
  const { id } = window;
  launcher = window;
  window.once('ready-to-show', () => window.show());
  window.on('blur', () => window.destroy());
  window.once('closed', () => {
    forgetWindowDeliveries(id);
    if (launcher === window) launcher = undefined;
  });
  window.webContents.on('before-input-event', (event, { type, key, isComposing }) => {
    if (type !== 'keyDown' || key !== 'Escape' || isComposing) return;
    event.preventDefault();
    window.destroy();
  });
  window.loadURL(`${rendererIndexUrl}#/launcher`).catch((error: unknown) => {
    mainLog.error('The quick launcher could not be loaded:', error);
  });
  return window;
}
