/*
 * Builds menus from Electron's templates, has a page draw them as popups and runs the item that
 * was chosen. A template entry becomes a MenuItem, which fills what its options leave out from the
 * table of roles; clicking it runs the role or else the given handler. Clicks come from two sides:
 * a popup gets a command id back from the page and looks up its item, while a pressed key is
 * matched against the items of the application menu. That menu and the counter of command ids are
 * shared by the whole module.
 */
import { EventEmitter } from 'node:events';
import type { MenuItemConstructorOptions } from 'electron';
import { isAcceleratorPressed } from './accelerators.ts';
import { appEvents } from '../events.ts';
import { type DrawnItem, drawMenu } from '../in-page/draw-menu.ts';
import type { KeyNotice } from '../in-page/page-events.ts';
import { focusedWindow, openWindows } from './open-windows.ts';
import type { EditCommand } from './web-contents.ts';
import type { BrowserWindow } from './windows.ts';

interface PopupOptions {
  window?: unknown;
  x?: number;
  y?: number;
  callback?: () => void;
}

interface Role {
  label: string;
  accelerator?: string;
  /** The browser does the same by itself when the key is pressed. */
  isNativeKey?: boolean;
  /**
   * Gets null when there is no window to act on; the roles that need one then do nothing.
   */
  run: (window: BrowserWindow | null) => void;
}

/**
 * Without an accelerator the spread adds nothing, so an item such as Delete shows no shortcut.
 */
const edit = (label: string, command: EditCommand, accelerator?: string): Role => ({
  label,
  isNativeKey: true,
  run: (window) => window?.webContents[command](),
  ...(accelerator && { accelerator: `CommandOrControl+${accelerator}` }),
});

/** The browser zooms by its own keys and by the mouse wheel, so the menu uses the same zoom. */
const zoom = (label: string, key: string, keyCode: number): Role => ({
  label,
  accelerator: `CommandOrControl+${key}`,
  isNativeKey: true,
  run: (window) => window?.webContents.pressBrowserKey(key, keyCode),
});

/**
 * The keys are in lower case because MenuItem lowers a role before it looks here: `forceReload`
 * finds `forcereload`. A new role with a capital in its key would never be found.
 */
const roles: Record<string, Role> = {
  undo: edit('Undo', 'undo', 'Z'),
  redo: edit('Redo', 'redo', 'Shift+Z'),
  cut: edit('Cut', 'cut', 'X'),
  copy: edit('Copy', 'copy', 'C'),
  paste: edit('Paste', 'paste', 'V'),
  pasteandmatchstyle: edit('Paste and Match Style', 'pasteAndMatchStyle', 'Shift+V'),
  delete: edit('Delete', 'delete'),
  selectall: edit('Select All', 'selectAll', 'A'),
  reload: {
    label: 'Reload',
    accelerator: 'CommandOrControl+R',
    run: (window) => window?.reload(),
  },
  forcereload: {
    label: 'Force Reload',
    accelerator: 'Shift+CommandOrControl+R',
    run: (window) => window?.webContents.reloadIgnoringCache(),
  },
  toggledevtools: {
    label: 'Toggle Developer Tools',
    accelerator: 'Ctrl+Shift+I',
    isNativeKey: true,
    run: (window) => window?.webContents.openDevTools(),
  },
  resetzoom: zoom('Actual Size', '0', 48),
  zoomin: zoom('Zoom In', '=', 187),
  zoomout: zoom('Zoom Out', '-', 189),
  togglefullscreen: {
    label: 'Toggle Full Screen',
    accelerator: 'F11',
    run: (window) => window?.setFullScreen(!window.isFullScreen()),
  },
  minimize: {
    label: 'Minimize',
    accelerator: 'CommandOrControl+M',
    run: (window) => window?.minimize(),
  },
  /** Electron leaves this one to macOS. */
  zoom: { label: 'Zoom', run: () => {} },
  close: {
    label: 'Close',
    accelerator: 'CommandOrControl+W',
    run: (window) => window?.close(),
  },
  quit: {
    label: 'Quit',
    accelerator: 'CommandOrControl+Q',
    run: () => appEvents.emit('quit-requested'),
  },
};

/**
 * One object serves several places in the template; each use still becomes a MenuItem with its own
 * command id.
 */
const separator = { type: 'separator' } as const;
/** The menus that Electron gives to an application without one of its own. */
const defaultTemplate: MenuItemConstructorOptions[] = [
  { label: 'File', submenu: [{ role: 'quit' }] },
  {
    label: 'Edit',
    submenu: [
      { role: 'undo' },
      { role: 'redo' },
      separator,
      { role: 'cut' },
      { role: 'copy' },
      { role: 'paste' },
      { role: 'delete' },
      separator,
      { role: 'selectAll' },
    ],
  },
  {
    label: 'View',
    submenu: [
      { role: 'reload' },
      { role: 'forceReload' },
      { role: 'toggleDevTools' },
      separator,
      { role: 'resetZoom' },
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      separator,
      { role: 'togglefullscreen' },
    ],
  },
  { label: 'Window', submenu: [{ role: 'minimize' }, { role: 'zoom' }, { role: 'close' }] },
  { label: 'Help', submenu: [] },
];

/**
 * Undefined means that nobody has set or asked for a menu yet, and the default one is built on
 * demand. Null means that the application wants none, so the two must stay distinct.
 */
let applicationMenu: Menu | null | undefined;
/**
 * Counts over all menus, so an id names one item wherever it sits. The first item gets 1.
 */
let lastCommandId = 0;

export class MenuItem {
  readonly commandId = ++lastCommandId;
  readonly id: string;
  readonly type: string;
  readonly role: string | undefined;
  readonly accelerator: string | null;
  readonly submenu: Menu | undefined;
  label: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  click: (window?: BrowserWindow | null, event?: object) => void;
  readonly #role: Role | undefined;

  constructor(options: MenuItemConstructorOptions) {
    const { submenu, click } = options;
    this.role = options.role;
    this.#role = roles[options.role?.toLowerCase() ?? ''];
    // Thrown while the template is being built, so one unknown role fails the whole menu at once
    // and not later on a click.
    if (this.role && !this.#role) throw new Error(`Menu role ${this.role} is not served`);
    this.id = options.id ?? '';
    this.type = options.type ?? (submenu ? 'submenu' : 'normal');
    this.label = options.label ?? this.#role?.label ?? '';
    // The item's own option wins over the role's, and the role's over the default; the label is
    // chosen the same way.
    this.accelerator = options.accelerator ?? this.#role?.accelerator ?? null;
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    // A submenu may be given as a template, which is built here recursively, or as a finished
    // Menu, which is used as it is.
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : toMenu(submenu);
    // The default applies to undefined only: a caller that passes null gets no focused window in
    // its place, and the handler then sees undefined.
    this.click = (window = focusedWindow(), event = {}) => {
      // Flipped before the handler runs, so the handler reads the new state from the item.
      if (this.type === 'checkbox') this.checked = !this.checked;
      // A role takes precedence: the `click` option of an item that has one is not called.
      if (this.#role) this.#role.run(window);
      else if (click) Reflect.apply(click, undefined, [this, window ?? undefined, event]);
    };
  }

  /** Whether the key belongs to this item and the browser does not answer it as well. */
  isPressed(key: KeyNotice): boolean {
    // Native keys are left out because the browser acts on them too: Ctrl+V would otherwise paste
    // twice.
    if (!this.enabled || !this.visible || !this.accelerator || this.#role?.isNativeKey)
      return false;
    return isAcceleratorPressed(this.accelerator, key);
  }
}

function toMenu(value: unknown): Menu | undefined {
  return value instanceof Menu ? value : undefined;
}

export class Menu extends EventEmitter {
  readonly items: MenuItem[] = [];

  static buildFromTemplate(template: (MenuItemConstructorOptions | MenuItem)[]): Menu {
    const menu = new Menu();
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item));
    return menu;
  }

  static getApplicationMenu(): Menu | null {
    if (applicationMenu === undefined) applicationMenu = Menu.buildFromTemplate(defaultTemplate);
    return applicationMenu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    applicationMenu = menu;
  }

  append(item: MenuItem): void {
    this.items.push(item);
  }

  /**
   * Position 0 puts the item first, and a position past the end appends it.
   */
  insert(position: number, item: MenuItem): void {
    this.items.splice(position, 0, item);
  }

  /** Without a position the menu opens where the pointer was pressed last. */
  popup(options: PopupOptions = {}): void {
    void this.#showOver(options);
  }

  /**
   * The order is fixed: `menu-will-show`, the user's choice, the click of the chosen item,
   * `menu-will-close`, then the callback.
   */
  async #showOver({ window, x, y, callback }: PopupOptions): Promise<void> {
    // Compared by identity. Anything that is not an open window, also a missing option, falls back
    // to the focused one; with neither, no event is emitted and the callback is not called.
    const owner = [...openWindows].find((open: unknown) => open === window) ?? focusedWindow();
    if (!owner) return;
    this.emit('menu-will-show');
    // Both coordinates are needed, and 0 is a valid one, hence the comparison with undefined.
    const place = x === undefined || y === undefined ? null : { x, y };
    const { webContents } = owner;
    // A failed call counts as no choice. Null matches no command id, so nothing is clicked, but
    // the closing event and the callback still follow.
    const id = await webContents.callInPage(drawMenu, drawnItems(this), place).catch(() => null);
    const chosen = allItems(this).find(({ commandId }) => commandId === id);
    chosen?.click(owner);
    this.emit('menu-will-close');
    callback?.();
  }
}

/**
 * Depth first, each item before those of its submenu. Hidden and disabled items are included.
 */
function allItems(menu: Menu): MenuItem[] {
  return menu.items.flatMap((item) => [item, ...(item.submenu ? allItems(item.submenu) : [])]);
}

/**
 * Plain data for the page, without handlers. Single ampersands are dropped from labels and double
 * ones become one: `&File` turns into `File`, `Save && Exit` into `Save & Exit`. A hidden item
 * takes its submenu with it.
 */
function drawnItems(menu: Menu): DrawnItem[] {
  return menu.items
    .filter(({ visible }) => visible)
    .map((item) => ({
      id: item.commandId,
      label: item.label.replaceAll(/&(?!&)/g, ''),
      shortcut: (item.accelerator ?? '').replace(/CommandOrControl|CmdOrCtrl/i, 'Ctrl'),
      isSeparator: item.type === 'separator',
      isEnabled: item.enabled,
      isChecked: ['checkbox', 'radio'].includes(item.type) ? item.checked : null,
      items: item.submenu ? drawnItems(item.submenu) : [],
    }));
}

/** Answers whether a key pressed in the window belongs to the application menu, and runs its item. */
export function runShortcut(key: KeyNotice, window: BrowserWindow): boolean {
  const menu = Menu.getApplicationMenu();
  // If two items share a key, the first in depth-first order gets it. Without an application menu
  // the answer is false.
  const item = menu && allItems(menu).find((candidate) => candidate.isPressed(key));
  // The page waits for this answer, and the item may need the page.
  if (item) setImmediate(() => item.click(window));
  return Boolean(item);
}
