import type { BrowserWindow } from 'electron';
import type { BridgeEvent, BridgeEvents } from '../../shared/bridge.ts';
import { sendEvent } from '../bridge/events.ts';
import { bringForward } from './appWindows.ts';
import { chatWindows, visibleChatWindow } from './chatWindowRegistry.ts';

/** The chat window that a menu acts on, also while another program is in front. */
export function findTarget(): BrowserWindow | undefined {
  return visibleChatWindow() ?? chatWindows()[0];
}

/** Without a chat window, `openInstead` opens what was asked for. */
export function tellChat<Event extends BridgeEvent>(
  event: Event,
  payload: BridgeEvents[Event],
  openInstead: () => unknown,
): void {
  const window = findTarget();
  if (!window) return void openInstead();
  bringForward(window);
  sendEvent(window.webContents, event, ...payload);
}
