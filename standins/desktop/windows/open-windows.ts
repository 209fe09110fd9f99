import { appEvents, createEvent } from '../events.ts';
import type { BrowserWindow } from './windows.ts';

/** The windows stand in the order in which they were opened. */
export const openWindows = new Set<BrowserWindow>();

let focused: BrowserWindow | null = null;
/** The window that had the focus last stands last. */
export const focusedWindows = new Set<BrowserWindow>();

export function focusedWindow(): BrowserWindow | null {
  return focused;
}

export function moveFocus(to: BrowserWindow | null): void {
  const from = focused;
  if (from === to) return;
  focused = to;
  if (from) {
    from.emit('blur');
    appEvents.emit('browser-window-blur', createEvent({}), from);
  }
  if (to) {
    focusedWindows.delete(to);
    focusedWindows.add(to);
    to.emit('focus');
    appEvents.emit('browser-window-focus', createEvent({}), to);
  }
}
