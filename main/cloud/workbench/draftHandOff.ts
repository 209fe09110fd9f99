import { randomUUID } from 'node:crypto';
import type { BrowserWindow } from 'electron';
import { onPageReset } from '../../app/chatWindowRegistry.ts';
import { isWindowReady } from '../../app/windowDeliveries.ts';
import { sendEvent } from '../../bridge/events.ts';
import { onAccountSwitch } from '../accountSwitch.ts';

const RECEIPT_TIMEOUT_MS = 30_000;

/** Each window waits for one receipt at most. */
const pendingDrafts = new Map<number, { id: string; done: (accepted: boolean) => void }>();
onAccountSwitch(() => pendingDrafts.forEach(({ done }) => done(false)));
onPageReset((windowId) => pendingDrafts.get(windowId)?.done(false));

/** Puts a text into the composer of a new chat, unsent, and waits until the window has it. */
export async function handOverDraft(
  window: BrowserWindow,
  text: string,
  isForeign: boolean,
): Promise<void> {
  const { id: windowId, webContents: page } = window;
  // Held for later, the text would turn up after its sender has been told that it failed.
  if (!isWindowReady(windowId) || pendingDrafts.has(windowId)) {
    throw new Error('请等待聊天窗口准备好后再试');
  }
  const id = randomUUID();
  const { promise: receipt, resolve: done } = Promise.withResolvers<boolean>();
  const timer = setTimeout(done, RECEIPT_TIMEOUT_MS, false);
  pendingDrafts.set(windowId, { id, done });
  const isSent = sendEvent(page, 'set-initial-message', text, {
    noAutoSubmit: true,
    ...(isForeign && { foreign: true }),
    draftId: id,
  });
  const accepted = isSent && (await receipt);
  clearTimeout(timer);
  pendingDrafts.delete(windowId);
  if (!accepted) throw new Error('新对话未能确认接收任务');
}

export function takeDraftReceipt(windowId: number, draftId: unknown, accepted: unknown): void {
  const draft = pendingDrafts.get(windowId);
  if (draft && draft.id === draftId && typeof accepted === 'boolean') draft.done(accepted);
}
