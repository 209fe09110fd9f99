/*
 * Extends the menu that Electron provides with the application's own items and then translates it.
 * installApplicationMenu gathers shortcuts, recent folders and platform, and extendMenu changes
 * the menu object in place. Small builders return arrays of item templates, empty when an action
 * has no key, so that callers can spread them into a list. Existing menus and items are found by
 * their English labels, so translation has to be the last step. Clicks go to a chat window, to the
 * focused page, or to the functions that open windows.
 */
import { app, BrowserWindow, Menu, MenuItem, type MenuItemConstructorOptions } from 'electron';
import type { KeyboardShortcuts } from '../../shared/settings.ts';
import { sendEvent } from '../bridge/events.ts';
import { workingDirectories } from '../files/workingDirectories.ts';
import { readSettings } from '../settings/settings.ts';
import { isChatWindow } from './chatWindowRegistry.ts';
import { openChatWindow, openFirstWindow } from './chatWindows.ts';
import { showAllWindows } from './globalShortcuts.ts';
import { openLauncherWindow } from './launcherWindow.ts';
import { translateMenuLabel } from './menuLabels.ts';
import { chooseDirectoryAndOpen } from './openDirectory.ts';
import { loadRecentDirectories } from './recentDirectories.ts';
import { findTarget, tellChat } from './tellChat.ts';

const separator: MenuItemConstructorOptions = { type: 'separator' };

/** Looks through whatever page is in front, which need not be a chat. */
function tellPage(event: 'find-command' | 'find-next' | 'find-previous' | 'use-selection-find') {
  const focused = BrowserWindow.getFocusedWindow();
  // A focused window that is not a chat gets the event itself. With a chat in focus, or no window
  // at all, findTarget decides, and without a target the command is dropped.
  const window = focused && !isChatWindow(focused) ? focused : findTarget();
  if (window) sendEvent(window.webContents, event);
}

/** Items of an action that the user has left without a key are not made. */
function withKey(
  label: string,
  accelerator: string | null,
  click: MenuItemConstructorOptions['click'],
): MenuItemConstructorOptions[] {
  // An empty string and null both mean no key. The result is an array, so spreading it adds either
  // one item or nothing.
  return accelerator && click ? [{ label, accelerator, click }] : [];
}

function insertAll(menu: Menu, position: number, items: MenuItemConstructorOptions[]): void {
  // The index is added so that the items keep their order: two items at position 3 land at 3 and
  // 4. Inserting both at 3 would reverse them.
  for (const [index, item] of items.entries()) menu.insert(position + index, new MenuItem(item));
}

const appendAll = (menu: Menu, items: MenuItemConstructorOptions[]) =>
  insertAll(menu, menu.items.length, items);

const findMenu = (menu: Menu, label: string) =>
  menu.items.find((item) => item.label === label)?.submenu;

/** The top-level menu of that name; made before the one that `place` finds when it is missing. */
function needMenu(menu: Menu, label: string, place: () => number): Menu {
  const known = findMenu(menu, label);
  if (known) return known;
  // The empty submenu makes this a submenu item, which is why the result below can be taken as
  // present. The position is worked out only here, after earlier insertions have changed the menu.
  const made = new MenuItem({ label, submenu: [] });
  menu.insert(place(), made);
  return made.submenu!;
}

function settingsItem({ settings }: KeyboardShortcuts): MenuItemConstructorOptions[] {
  const open = () =>
    tellChat('set-view', ['settings'], () => openChatWindow({ viewType: 'settings' }));
  // The separator comes along even when the settings item has no key.
  return [...withKey('Settings', settings, open), separator];
}

function findItems(
  { find, findNext, findPrevious }: KeyboardShortcuts,
  isMac: boolean,
): MenuItemConstructorOptions {
  // Unlike withKey, this keeps an item whose key is empty or null and only leaves out the
  // accelerator, so searching stays reachable by mouse.
  const item = (
    label: string,
    accelerator: string | null,
    event: Parameters<typeof tellPage>[0],
  ): MenuItemConstructorOptions => ({
    label,
    ...(accelerator && { accelerator }),
    click: () => tellPage(event),
  });
  return {
    label: 'Find',
    submenu: [
      item('Find…', find, 'find-command'),
      item('Find Next', findNext, 'find-next'),
      item('Find Previous', findPrevious, 'find-previous'),
      {
        ...item('Use Selection for Find', isMac ? 'Command+E' : '', 'use-selection-find'),
        visible: isMac,
      },
    ],
  };
}

/** The new window begins in the folder of the chat that the user looks at. */
function openWindowBeside(): void {
  const window = findTarget();
  // Without a target window this passes no folder, and openFirstWindow falls back to the one
  // chosen last.
  void openFirstWindow(window && workingDirectories.pathOfWindow(window.id));
}

function fileItems(
  { newChat, newChatWindow, openDirectory }: KeyboardShortcuts,
  recent: readonly string[],
): MenuItemConstructorOptions[] {
  const submenu = recent.map((dir) => ({ label: dir, click: () => void openChatWindow({ dir }) }));
  // The list ends with a separator because it is inserted above the items that the File menu
  // already has.
  return [
    ...withKey('New Chat', newChat, () => tellChat('new-chat', [], openFirstWindow)),
    ...withKey('New Chat Window', newChatWindow, openWindowBeside),
    ...withKey('Open Directory...', openDirectory, () => void chooseDirectoryAndOpen()),
    ...(submenu.length > 0 ? [{ label: 'Recent Directories', submenu }] : []),
    separator,
  ];
}

function keepOnTop(item: MenuItem): void {
  // Electron flips a checkbox item before it calls click, so item.checked is already the state the
  // user asked for.
  const window = BrowserWindow.getFocusedWindow() ?? findTarget();
  if (process.platform === 'darwin') window?.setAlwaysOnTop(item.checked, 'floating');
  else window?.setAlwaysOnTop(item.checked);
}

/** Elsewhere than on macOS the platform's own item does nothing. */
function replaceZoom(menu: Menu): void {
  const position = menu.items.findIndex(({ role }) => role === 'zoom');
  const own = menu.items[position];
  // Without a zoom item findIndex gives -1, the lookup gives undefined, and the menu stays as it
  // is.
  if (!own) return;
  // Electron menus offer no way to remove an item, so the platform's one is hidden and the
  // replacement takes its position and label.
  own.visible = false;
  const click = () => {
    const window = BrowserWindow.getFocusedWindow();
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  };
  insertAll(menu, position, [{ label: own.label, click }]);
}

interface MenuSetup {
  shortcuts: KeyboardShortcuts;
  recent: readonly string[];
  platform: NodeJS.Platform;
}

/** Adds the application's own items to the platform's menu, whose labels are still English. */
export function extendMenu(menu: Menu, { shortcuts, recent, platform }: MenuSetup): void {
  const isMac = platform === 'darwin';
  const file = findMenu(menu, 'File');
  const edit = findMenu(menu, 'Edit');
  const view = findMenu(menu, 'View');
  if (edit) {
    const selectAll = edit.items.findIndex(({ label }) => label === 'Select All');
    // The find menu follows Select All. If that item is missing, the index is -1 and the find menu
    // goes to position 0.
    insertAll(edit, selectAll + 1, [findItems(shortcuts, isMac)]);
  }
  if (file) {
    const items = fileItems(shortcuts, recent);
    // Settings belong to the File menu here; on macOS they go into the application's own menu
    // further down.
    if (!isMac) items.push(...settingsItem(shortcuts));
    insertAll(file, 0, items);
    appendAll(file, [
      ...withKey('Focus Orvane Window', shortcuts.focusWindow, showAllWindows),
      ...withKey('Quick Launcher', shortcuts.quickLauncher, () => void openLauncherWindow()),
    ]);
  }
  // The application's own menu stands first there, and begins with the panel about it.
  const own = isMac ? menu.items[0]?.submenu : undefined;
  if (own) insertAll(own, 1, [separator, ...settingsItem(shortcuts)]);

  const helpAt = () => menu.items.findIndex(({ label }) => label === 'Help');
  // Window goes right before Help, or to the end when there is no Help. It is settled before Help
  // is made, as the position for a new Help counts on a last menu being there.
  const windowMenu = needMenu(menu, 'Window', () => (helpAt() < 0 ? menu.items.length : helpAt()));
  if (!isMac) replaceZoom(windowMenu);
  if (shortcuts.alwaysOnTop) {
    const onTop = { label: 'Always on Top', type: 'checkbox', click: keepOnTop } as const;
    appendAll(windowMenu, [{ ...onTop, accelerator: shortcuts.alwaysOnTop }]);
  }
  // The key is checked here as well as in withKey, since otherwise the separator would be added
  // without an item after it.
  if (view && shortcuts.toggleNavigation) {
    const toggle = () => tellChat('toggle-navigation', [], openFirstWindow);
    appendAll(view, [
      separator,
      ...withKey('Toggle Navigation', shortcuts.toggleNavigation, toggle),
    ]);
  }
  if (!isMac) {
    // A new Help goes before the last menu: with File, Edit, View and Window it gets index 3 and
    // Window moves to 4.
    const help = needMenu(menu, 'Help', () => Math.max(0, menu.items.length - 1));
    const label = `Version ${process.env['NIMBREL_VERSION'] ?? app.getVersion()}`;
    appendAll(help, [
      ...(help.items.length > 0 ? [separator] : []),
      { label: 'About Orvane', submenu: [{ label, enabled: false }] },
    ]);
  }
  // Every lookup above compares English labels, so nothing that searches by label may come after
  // this.
  translateMenu(menu.items);
}

function translateMenu(items: readonly MenuItem[]): void {
  for (const item of items) {
    item.label = translateMenuLabel(item.label);
    if (item.submenu) translateMenu(item.submenu.items);
  }
}

/** Built once: later changes of keys and language hold from the next start on. */
export async function installApplicationMenu(): Promise<void> {
  const menu = Menu.getApplicationMenu();
  if (!menu) return;
  // This changes the current menu itself. A second call on the same menu would insert the items
  // again.
  extendMenu(menu, {
    shortcuts: readSettings().keyboardShortcuts,
    recent: await loadRecentDirectories(),
    platform: process.platform,
  });
  Menu.setApplicationMenu(menu);
}
