/**
 * What a desktop shows and hears outside the windows: the tray and the global shortcuts. An ordinary
 * program on Linux gets neither. With `DESKTOP_EXTRAS` set both are kept, and whoever has started
 * this program over a channel presses and reads them by its messages.
 */
import { EventEmitter } from 'node:events';
import { hasStarted } from '../chromium/browsers.ts';
import { Menu, type MenuItem } from '../windows/menus.ts';

const hasExtras = Boolean(process.env['DESKTOP_EXTRAS']) && process.send !== undefined;

const shortcuts = new Map<string, () => void>();

function assertReady(): void {
  if (!hasStarted()) throw new Error('globalShortcut cannot be used before the app is ready');
}

export const globalShortcut = {
  register(accelerator: string, callback: () => void): boolean {
    assertReady();
    if (hasExtras) shortcuts.set(accelerator, callback);
    return hasExtras;
  },
  isRegistered: (accelerator: string) => shortcuts.has(accelerator),
  unregister: (accelerator: string) => void shortcuts.delete(accelerator),
  unregisterAll(): void {
    assertReady();
    shortcuts.clear();
  },
};

let shownTray: Tray | undefined;

export class Tray extends EventEmitter {
  menu: Menu | null = null;
  toolTip = '';
  image: unknown;

  constructor(image: unknown) {
    super();
    if (!hasExtras) throw new Error('This desktop has no tray');
    this.image = image;
    // oxlint-disable-next-line typescript/no-this-alias -- the desktop shows this one
    shownTray = this;
  }

  setImage(image: unknown): void {
    this.image = image;
  }

  setToolTip(text: string): void {
    this.toolTip = text;
  }

  setContextMenu(menu: Menu | null): void {
    this.menu = menu;
  }

  isDestroyed(): boolean {
    return shownTray !== this;
  }

  destroy(): void {
    if (shownTray === this) shownTray = undefined;
  }
}

interface DrawnEntry {
  label: string;
  key?: string;
  entries?: DrawnEntry[];
}

function describe(menu: Menu | null | undefined): DrawnEntry[] {
  const visible = menu?.items.filter((item) => item.visible) ?? [];
  return visible.map(({ type, label, accelerator, submenu }) => ({
    label: type === 'separator' ? '-' : label,
    ...(accelerator && { key: accelerator }),
    ...(submenu && { entries: describe(submenu) }),
  }));
}

function findItem(menu: Menu | null | undefined, [label, ...rest]: string[]): MenuItem | undefined {
  const item = menu?.items.find((candidate) => candidate.label === label);
  return rest.length > 0 ? findItem(item?.submenu, rest) : item;
}

const menus: Record<string, () => Menu | null | undefined> = {
  application: () => Menu.getApplicationMenu(),
  tray: () => shownTray?.menu,
};

/** `press`: a shortcut. `choose`: the way to an entry, after the name of the menu. */
interface Wish {
  press?: string;
  choose?: [menu: string, ...labels: string[]];
  describe?: true;
}

function fulfil({ press, choose, describe: wantsAll }: Wish): void {
  if (press !== undefined) shortcuts.get(press)?.();
  if (choose) {
    const [name, ...labels] = choose;
    findItem(menus[name]?.(), labels)?.click();
  }
  if (!wantsAll) return;
  process.send?.({
    desktop: {
      application: describe(menus['application']?.()),
      tray: shownTray ? { toolTip: shownTray.toolTip, entries: describe(shownTray.menu) } : null,
      shortcuts: [...shortcuts.keys()],
    },
  });
}

if (hasExtras) {
  process.on('message', (message: { desktop?: Wish }) => {
    if (message.desktop) fulfil(message.desktop);
  });
  // Listening must not keep the program from ending.
  process.channel?.unref();
}
