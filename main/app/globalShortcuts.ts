import { globalShortcut } from 'electron';
import { sendEvent } from '../bridge/events.ts';
import { mainLog } from '../lib/log.ts';
import { onSettingWritten, readSettings } from '../settings/settings.ts';
import { bringForward } from './appWindows.ts';
import { userWindows } from './chatWindowRegistry.ts';
import { openFirstWindow } from './chatWindows.ts';
import { closeLauncherWindow, openLauncherWindow } from './launcherWindow.ts';

/** Brings all windows to the front; the last one takes what is typed. */
export function showAllWindows(): void {
  // The launcher would go as soon as another window has the focus, in the middle of this.
  closeLauncherWindow();
  const windows = userWindows();
  for (const window of windows) bringForward(window);
  const last = windows.at(-1);
  if (last) sendEvent(last.webContents, 'focus-input');
  else void openFirstWindow();
}

function register(accelerator: string | null, action: () => void, name: string): void {
  if (!accelerator) return;
  try {
    if (globalShortcut.register(accelerator, action)) return;
    mainLog.warn(`The system does not grant the ${name} hotkey.`);
  } catch (error) {
    mainLog.error(`Error registering ${name} hotkey:`, error);
  }
}

export function registerGlobalShortcuts(): void {
  globalShortcut.unregisterAll();
  const { focusWindow, quickLauncher } = readSettings().keyboardShortcuts;
  register(focusWindow, showAllWindows, 'focus window');
  register(quickLauncher, () => void openLauncherWindow(), 'launcher');
}
onSettingWritten('keyboardShortcuts', registerGlobalShortcuts);
