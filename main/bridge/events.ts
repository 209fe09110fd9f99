import { BrowserWindow, type WebContents } from 'electron';
import type { BridgeEvent, BridgeEvents } from '../../shared/bridge.ts';

/** Tells a page something; false when it is gone. A page without its bridge hears nothing. */
export function sendEvent<Event extends BridgeEvent>(
  page: WebContents,
  event: Event,
  ...payload: BridgeEvents[Event]
): boolean {
  if (page.isDestroyed()) return false;
  try {
    page.send(event, ...payload);
    return true;
  } catch (error) {
    console.warn(`Could not send ${event}:`, error);
    return false;
  }
}

/** Tells every window, but not the one that the news came from. */
export function broadcastEvent<Event extends BridgeEvent>(
  event: Event,
  payload: BridgeEvents[Event],
  except?: WebContents,
): void {
  for (const window of BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed() && window.webContents !== except) {
      sendEvent(window.webContents, event, ...payload);
    }
  }
}
