/**
 * Serves the module `electron` where Electron's program is absent: on plain Node, with the installed
 * Chromium for the windows. What it does not serve is absent, so that a new use fails at once.
 */
export { app } from './app.ts';
export { dialog } from './dialogs.ts';
export { nativeImage } from './images.ts';
export { Menu, MenuItem } from './menus.ts';
export { ipcMain } from './messages.ts';
export { net } from './net.ts';
export { Notification } from './notifications.ts';
export { protocol, session } from './partitions.ts';
export { safeStorage } from './safe-storage.ts';
export { screen } from './screens.ts';
export {
  desktopCapturer,
  globalShortcut,
  nativeTheme,
  powerMonitor,
  powerSaveBlocker,
  shell,
  Tray,
} from './system-services.ts';
export { WebContentsView } from './views.ts';
export { webContents } from './web-contents.ts';
export { BrowserWindow } from './windows.ts';
