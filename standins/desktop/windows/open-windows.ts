import { appEvents, createEvent } from '../events.ts';
import type { BrowserWindow } from './windows.ts';

/** In the order in which they were opened. */
export const openWindows = new Set<BrowserWindow>();

let focused: BrowserWindow | null = null;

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
    to.emit('focus');
    appEvents.emit('browser-window-focus', createEvent({}), to);
  }
}
