import {
  app,
  Menu,
  type MenuItemConstructorOptions,
  type NativeImage,
  nativeImage,
  Tray,
} from 'electron';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { findResource } from '../lib/resources.ts';
import { onSettingWritten, readSettings, updateSettings } from '../settings/settings.ts';
import { bringForward } from './appWindows.ts';
import { userWindows } from './chatWindowRegistry.ts';
import { openChatWindow, openFirstWindow } from './chatWindows.ts';
import { showAllWindows } from './globalShortcuts.ts';
import { tellChat } from './tellChat.ts';
import { translateMenuLabel } from './menuLabels.ts';

/** How far each window lies from the one before it, so that all of them can be seen. */
const CASCADE_PX = 30;
const DOCK_DELAY_MS = 50;

let tray: Tray | undefined;
let isUpdateKnown = false;

/** An icon of the system tray; nothing in a build without pictures. */
function findTrayIcon(name: string): NativeImage | undefined {
  const image = nativeImage.createFromPath(findResource('images', name));
  if (image.isEmpty()) return undefined;
  // The system draws such a picture in the colour of its menu bar.
  if (process.platform === 'darwin') image.setTemplateImage(true);
  return image;
}

function showWindows(): void {
  const windows = userWindows();
  if (windows.length === 0) return void openFirstWindow();
  for (const [index, window] of windows.entries()) {
    bringForward(window);
    if (index === 0 || window.isMaximized() || window.isFullScreen()) continue;
    const { x, y, width, height } = window.getBounds();
    const offset = index * CASCADE_PX;
    window.setBounds({ x: x + offset, y: y + offset, width, height });
  }
}

const openUpdateSettings = () =>
  tellChat('set-view', ['settings', 'update'], () => openChatWindow({ viewType: 'settings' }));

function trayMenu(isMarked: boolean): Menu {
  const update: MenuItemConstructorOptions[] = [
    {
      label: translateMenuLabel('Update Available...'),
      click: openUpdateSettings,
    },
    { type: 'separator' },
  ];
  return Menu.buildFromTemplate([
    ...(isMarked ? update : []),
    { label: translateMenuLabel('Show Window'), click: showWindows },
    { type: 'separator' },
    { label: translateMenuLabel('Quit'), click: () => app.quit() },
  ]);
}

function drawTray(): void {
  if (!tray) return;
  const isMarked = isUpdateKnown && !process.env['NIMBREL_VERSION'];
  const icon = isMarked ? findTrayIcon('iconTemplateUpdate.png') : undefined;
  const image = icon ?? findTrayIcon('iconTemplate.png');
  if (image) tray.setImage(image);
  tray.setToolTip(isMarked ? `Orvane - ${translateMenuLabel('Update Available')}` : 'Orvane');
  tray.setContextMenu(trayMenu(isMarked));
}

/** Marks the icon, and offers the update in its menu. */
export function showUpdateInTray(isKnown: boolean): void {
  isUpdateKnown = isKnown;
  drawTray();
}

function destroyTray(): void {
  tray?.destroy();
  tray = undefined;
}

/** Without an icon the application goes on, and the settings say so. */
function createTray(): void {
  destroyTray();
  const icon = findTrayIcon('iconTemplate.png');
  try {
    if (!icon) throw new Error('There is no picture for it');
    tray = new Tray(icon);
    drawTray();
    if (process.platform === 'win32') tray.on('click', showWindows);
  } catch (error) {
    mainLog.warn('The application goes on without a tray icon:', errorMessage(error));
    destroyTray();
    updateSettings((settings) => (settings.showMenuBarIcon = false));
  }
}

/** True while the application can be reached without a window or a dock icon. */
export const hasTray = (): boolean => tray !== undefined;

export function showTray(show: boolean): void {
  updateSettings((settings) => (settings.showMenuBarIcon = show));
  if (show) createTray();
  else destroyTray();
}
onSettingWritten('showMenuBarIcon', (show) => (show === true ? createTray() : destroyTray()));

/** Only macOS has a dock. One of the two icons always stays. */
export function showDockIcon(show: boolean): boolean {
  if (process.platform !== 'darwin') return false;
  const { showMenuBarIcon } = readSettings();
  updateSettings((settings) => (settings.showDockIcon = show));
  if (show) {
    void app.dock?.show();
  } else if (showMenuBarIcon) {
    app.dock?.hide();
    // The system hides the windows along with the icon.
    setTimeout(showAllWindows, DOCK_DELAY_MS);
  }
  return true;
}

export function showIconsAtStart(): void {
  const { showMenuBarIcon, showDockIcon: hasDockIcon } = readSettings();
  if (showMenuBarIcon) createTray();
  if (process.platform === 'darwin' && !hasDockIcon && showMenuBarIcon) app.dock?.hide();
}
