/**
 * Serves the module `electron` where Electron's program is absent: on plain Node, with the installed
 * Chromium for the windows. What it does not serve is absent, so that a new use fails at once.
 */
export { app } from './app.ts';
export { dialog } from './windows/dialogs.ts';
export { nativeImage } from './system/images.ts';
export { Menu, MenuItem } from './windows/menus.ts';
export { ipcMain } from './windows/messages.ts';
export { net } from './network/net.ts';
export { Notification } from './system/notifications.ts';
export { protocol, session } from './network/partitions.ts';
export { safeStorage } from './system/safe-storage.ts';
export { screen } from './system/screens.ts';
export { globalShortcut, Tray } from './system/desktop-extras.ts';
export {
  nativeTheme,
  powerMonitor,
  powerSaveBlocker,
  shell,
  systemPreferences,
} from './system/system-services.ts';
export { desktopCapturer } from './windows/screen-picture.ts';
export { WebContentsView } from './windows/views.ts';
export { webContents } from './windows/web-contents.ts';
export { BrowserWindow } from './windows/windows.ts';
