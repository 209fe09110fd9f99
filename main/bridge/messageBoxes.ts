import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import {
  dialog,
  type BrowserWindow,
  type MessageBoxOptions,
  type WebContents,
  type WebFrameMain,
} from 'electron';
import { showHiddenInText } from '../../shared/hiddenCharacters.ts';
import type { MessageBoxReply, MessageBoxRequest } from '../../shared/messageBox.ts';
import { sendEvent } from './events.ts';

/** A box that nobody answers counts as cancelled after this time. */
const MESSAGE_BOX_TIMEOUT_MS = 120_000;
/** A system's own box does not scroll: what is longer ends outside the screen, or is cut. */
const SYSTEM_BOX = { letters: 1_000, lines: 20 };

interface CoreRequest extends MessageBoxRequest {
  /** Withdraws the box. */
  signal?: AbortSignal;
}

interface PendingBox {
  frame: WebFrameMain;
  answer: (value: unknown) => void;
  cancel: () => void;
}

interface PageState {
  /** The frame that draws boxes, once it has said so. */
  host: WebFrameMain | undefined;
  /** Counts how often the page stopped drawing boxes, for instance by loading again. */
  revision: number;
  pending: Map<string, PendingBox>;
}

const pages = new WeakMap<WebContents, PageState>();

function stateOf(page: WebContents): PageState {
  const state = pages.get(page) ?? { host: undefined, revision: 0, pending: new Map() };
  pages.set(page, state);
  return state;
}

const scope = new AsyncLocalStorage<{ window: BrowserWindow; revision: number }>();

/** Boxes that the operation asks for without naming a window appear in this one. */
export function withMessageBoxWindow<Answer>(window: BrowserWindow, work: () => Answer): Answer {
  return scope.run({ window, revision: stateOf(window.webContents).revision }, work);
}

let findFallbackWindow: () => BrowserWindow | undefined = () => undefined;

export function setMessageBoxFallback(find: () => BrowserWindow | undefined): void {
  findFallbackWindow = find;
}

const cancelLabels = new Set(['取消', 'cancel', 'no', '否']);

/** The button that stands for closing the box. */
function effectiveCancelIndex({ buttons = [], cancelId }: MessageBoxRequest): number {
  const count = Math.max(buttons.length, 1);
  if (isIndex(cancelId, count)) return cancelId;
  const named = buttons.findIndex((label) => cancelLabels.has(label.trim().toLowerCase()));
  return named >= 0 ? named : count - 1;
}

function isIndex(value: unknown, count: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < count;
}

/** The page says that it draws boxes, or that it stops. */
export function setMessageBoxHost(page: WebContents, frame: WebFrameMain, hosting: unknown): void {
  const state = stateOf(page);
  if (hosting === true) state.host = frame;
  else if (hosting === false && state.host === frame) resetMessageBoxes(page);
}

export function answerMessageBox(
  page: WebContents,
  frame: WebFrameMain,
  id: unknown,
  answer: unknown,
): void {
  const { host, pending } = stateOf(page);
  const box = typeof id === 'string' ? pending.get(id) : undefined;
  if (box && box.frame === frame && host === frame) box.answer(answer);
}

/** The page draws no boxes any more: the open ones are cancelled. */
export function resetMessageBoxes(page: WebContents): void {
  const state = stateOf(page);
  state.revision += 1;
  state.host = undefined;
  for (const box of state.pending.values()) box.cancel();
}

/**
 * Asks the user inside a window, in the application's own look, or with the system's box where no
 * window can draw it. Always answers: what gets no valid answer counts as cancelled.
 */
export async function showRendererMessageBox(
  request: CoreRequest,
  window?: BrowserWindow,
): Promise<MessageBoxReply> {
  const { signal, ...shown } = request;
  const cancelId = effectiveCancelIndex(shown);
  const cancelled = { response: cancelId, checkboxChecked: false };
  const current = scope.getStore();
  const target = window ?? current?.window ?? findFallbackWindow();
  if (signal?.aborted || target?.isDestroyed()) return cancelled;
  if (!target) return await askSystem(undefined, nativeOptions(request, cancelId), cancelled);
  const page = target.webContents;
  const state = stateOf(page);
  const isStale = target === current?.window && state.revision !== current.revision;
  if (page.isDestroyed() || isStale) return cancelled;
  if (!state.host || state.host !== page.mainFrame) {
    return await askSystem(target, nativeOptions(request, cancelId), cancelled);
  }
  return (await askPage(page, state.host, { ...shown, cancelId }, signal)) ?? cancelled;
}

function fitsSystemBox({ message, detail = '' }: MessageBoxOptions): boolean {
  const text = `${message}\n${detail}`;
  return text.length <= SYSTEM_BOX.letters && text.split('\n').length <= SYSTEM_BOX.lines;
}

/** Nobody agrees to what the system would not show whole; the user is told instead. */
async function askSystem(
  window: BrowserWindow | undefined,
  options: MessageBoxOptions,
  cancelled: MessageBoxReply,
): Promise<MessageBoxReply> {
  const show = (shown: MessageBoxOptions) =>
    window ? dialog.showMessageBox(window, shown) : dialog.showMessageBox(shown);
  const isQuestion = (options.buttons?.length ?? 0) > 1;
  if (!isQuestion || fitsSystemBox(options)) return await show(options);
  const { title = 'Orvane' } = options;
  const detail = '需要确认的内容较长，系统对话框无法完整显示。请打开聊天窗口后重试。';
  await show({ type: 'warning', title, message: '未执行此操作', detail });
  return cancelled;
}

function nativeOptions({ buttons, ...request }: CoreRequest, cancelId: number): MessageBoxOptions {
  const given = Object.entries(request).filter(([, value]) => value !== undefined);
  const options: Partial<MessageBoxOptions> = Object.fromEntries(given);
  return {
    ...options,
    // A window shows what is hidden when it draws a box.
    message: showHiddenInText(request.message),
    ...(request.detail !== undefined && { detail: showHiddenInText(request.detail) }),
    cancelId,
    ...(buttons?.length && { buttons: [...buttons] }),
  };
}

/** The page's valid answer, or undefined when the box was cancelled in one way or another. */
function askPage(
  page: WebContents,
  frame: WebFrameMain,
  { buttons, ...request }: MessageBoxRequest,
  signal: AbortSignal | undefined,
): Promise<MessageBoxReply | undefined> {
  const { pending } = stateOf(page);
  const id = randomUUID();
  return new Promise((resolve) => {
    const finish = (reply?: MessageBoxReply) => {
      if (!pending.delete(id)) return;
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      if (!reply) sendEvent(page, 'orvane-message-box:cancel', id);
      resolve(reply);
    };
    const cancel = () => finish();
    const answer = (value: unknown) => finish(checkReply(value, buttons?.length || 1));
    const timer = setTimeout(cancel, MESSAGE_BOX_TIMEOUT_MS);
    pending.set(id, { frame, answer, cancel });
    signal?.addEventListener('abort', cancel, { once: true });
    const sent = { ...request, ...(buttons?.length && { buttons: [...buttons] }) };
    if (!sendEvent(page, 'orvane-message-box:open', id, sent)) cancel();
  });
}

function checkReply(value: unknown, buttonCount: number): MessageBoxReply | undefined {
  if (typeof value !== 'object' || value === null || !('response' in value)) return undefined;
  if (!isIndex(value.response, buttonCount)) return undefined;
  const checkboxChecked = 'checkboxChecked' in value && value.checkboxChecked === true;
  return { response: value.response, checkboxChecked };
}
