import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, screen, type BrowserWindow, type Rectangle } from 'electron';
import { writeFileAtomicallySync } from '../lib/atomicWrite.ts';

const DEFAULT_SIZE = { width: 940, height: 800 };
/** Moving and resizing come in long rows of events. */
const SAVE_DELAY_MS = 500;

const statePath = () => join(app.getPath('userData'), 'window-state.json');

function isRectangle(value: unknown): value is Rectangle {
  if (typeof value !== 'object' || value === null) return false;
  return ['x', 'y', 'width', 'height'].every((key) => Number.isInteger(Reflect.get(value, key)));
}

/** At least the title bar's middle must lie on a screen that is still there. */
function isReachable({ x, y, width }: Rectangle, screens: readonly Rectangle[]): boolean {
  const middle = x + width / 2;
  return screens.some(
    (area) =>
      middle >= area.x && middle <= area.x + area.width && y >= area.y && y < area.y + area.height,
  );
}

interface WindowPlace {
  bounds: Partial<Rectangle>;
  isMaximized: boolean;
}

/** Where a new chat window goes: to the place of the last one. */
export function storedPlace(): WindowPlace {
  try {
    const stored: unknown = JSON.parse(readFileSync(statePath(), 'utf8'));
    const screens = screen.getAllDisplays().map(({ workArea }) => workArea);
    if (isRectangle(stored) && isReachable(stored, screens)) {
      const { x, y, width, height } = stored;
      const isMaximized = Reflect.get(stored, 'isMaximized') === true;
      return { bounds: { x, y, width, height }, isMaximized };
    }
  } catch {
    // Nothing stored yet, or nothing that can be used.
  }
  return { bounds: DEFAULT_SIZE, isMaximized: false };
}

export function keepPlace(window: BrowserWindow): void {
  let timer: NodeJS.Timeout | undefined;
  const save = () => {
    clearTimeout(timer);
    if (window.isDestroyed() || window.isMinimized()) return;
    try {
      const place = { ...window.getNormalBounds(), isMaximized: window.isMaximized() };
      writeFileAtomicallySync(statePath(), JSON.stringify(place));
    } catch (error) {
      console.warn('The window position could not be stored:', error);
    }
  };
  const saveSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_DELAY_MS);
  };
  window.on('resize', saveSoon);
  window.on('move', saveSoon);
  window.on('maximize', save);
  window.on('unmaximize', save);
  window.on('close', save);
  window.on('closed', () => clearTimeout(timer));
}
