import { BrowserWindow } from 'electron';
import type { InitialMessageOptions, StartRecipePayload } from '../../shared/bridge.ts';
import { sendEvent } from '../bridge/events.ts';
import { Deliveries } from '../lib/deliveries.ts';

type WindowDelivery =
  | { kind: 'initial message'; text: string; options: InitialMessageOptions }
  | { kind: 'extension link'; link: string }
  | { kind: 'recipe'; payload: StartRecipePayload };

const order: WindowDelivery['kind'][] = ['initial message', 'extension link', 'recipe'];

/** What waits until a window's page has reported ready. A page that loads anew is not ready. */
const deliveries = new Deliveries<WindowDelivery>(
  (windowId, delivery) => {
    const page = BrowserWindow.fromId(windowId)?.webContents;
    if (!page) return;
    if (delivery.kind === 'initial message') {
      sendEvent(page, 'set-initial-message', delivery.text, delivery.options);
    } else if (delivery.kind === 'extension link') {
      sendEvent(page, 'add-extension', delivery.link);
    } else {
      sendEvent(page, 'start-recipe', delivery.payload);
    }
  },
  ({ kind }) => order.indexOf(kind),
);

export const isWindowReady = (windowId: number) => deliveries.isReady(windowId);
export const markWindowReady = (windowId: number) => deliveries.markReady(windowId);
export const markWindowLoading = (windowId: number) => deliveries.markAway(windowId);
export const forgetWindowDeliveries = (windowId: number) => deliveries.forget(windowId);

export const awaitsMessage = (windowId: number) =>
  deliveries.holds(windowId, ({ kind }) => kind === 'initial message');

/** Puts a text into the window's chat, which sends it unless told otherwise. */
export function deliverInitialMessage(
  windowId: number,
  text: string,
  options: InitialMessageOptions = {},
): void {
  deliveries.withdraw(windowId, ({ kind }) => kind === 'initial message');
  deliveries.send(windowId, { kind: 'initial message', text, options });
}

/** Only the last link waits for a window that is not ready. */
export function deliverExtensionLink(windowId: number, link: string): void {
  deliveries.withdraw(windowId, ({ kind }) => kind === 'extension link');
  deliveries.send(windowId, { kind: 'extension link', link });
}

export function deliverRecipe(windowId: number, payload: StartRecipePayload): void {
  deliveries.send(windowId, { kind: 'recipe', payload });
}
