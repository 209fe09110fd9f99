import { showHiddenInText } from '../../../shared/hiddenCharacters.ts';
import type { MessageBoxRequest } from '../../../shared/messageBox.ts';
import { createStore } from '../../lib/store.ts';

type Tone = 'default' | 'warning' | 'danger';
type PromptIcon = 'phone' | 'shield' | 'trash' | 'edit';

export interface MessageBoxPrompt {
  title: string;
  message?: string | undefined;
  detail?: string | undefined;
  tone: Tone;
  /** The tone decides when there is none. */
  icon?: PromptIcon | undefined;
  /** The labels of the buttons; the indexes below point into it. */
  actions: readonly string[];
  /** This is also the answer when the box is closed or given up. */
  cancelIndex: number;
  /** The emphasised action, drawn last. */
  primaryIndex: number;
  /** The action that has the focus at first, when there is no input. */
  focusIndex: number;
  checkboxLabel?: string | undefined;
  checkboxChecked?: boolean | undefined;
  input?: { label: string; initialValue: string } | undefined;
}

export interface MessageBoxAnswer {
  response: number;
  checkboxChecked: boolean;
  /** The trimmed text, when the box has an input and its primary action was chosen. */
  value?: string;
}

export interface QueuedMessageBox extends MessageBoxPrompt {
  id: number;
  /** Gets the focus back when the last box has gone. */
  opener: HTMLElement | undefined;
  finish: (answer: MessageBoxAnswer) => void;
}

/** They stand in the order asked; only the first is shown. */
export const messageBoxes = createStore<readonly QueuedMessageBox[]>([]);

let lastId = 0;

/** A menu entry is gone when the box closes: then the menu's button counts as the opener. */
function findOpener(): HTMLElement | undefined {
  const active = document.activeElement;
  if (!(active instanceof HTMLElement) || active === document.body) return undefined;
  const shown = messageBoxes.get()[0];
  if (shown && active.closest('[data-message-box]')) return shown.opener;
  const trigger = active.closest('[role="menu"]')?.getAttribute('aria-labelledby');
  return (trigger && document.getElementById(trigger)) || active;
}

/** A box may quote what a stranger has written. */
function shownTexts({ title, message = '', detail = '' }: MessageBoxPrompt) {
  return {
    title: showHiddenInText(title),
    message: showHiddenInText(message),
    detail: showHiddenInText(detail),
  };
}

/** Asks the user inside the window. An abort counts as a cancel; the promise never rejects. */
export function queueMessageBox(
  prompt: MessageBoxPrompt,
  signal?: AbortSignal,
): Promise<MessageBoxAnswer> {
  const cancelled: MessageBoxAnswer = {
    response: prompt.cancelIndex,
    checkboxChecked: prompt.checkboxChecked ?? false,
  };
  if (signal?.aborted) return Promise.resolve(cancelled);
  return new Promise((resolve) => {
    const id = ++lastId;
    const cancel = () => finish(cancelled);
    const finish = (answer: MessageBoxAnswer) => {
      const boxes = messageBoxes.get();
      if (!boxes.some((box) => box.id === id)) return;
      signal?.removeEventListener('abort', cancel);
      messageBoxes.set(boxes.filter((box) => box.id !== id));
      resolve(answer);
    };
    signal?.addEventListener('abort', cancel);
    const box = { ...prompt, ...shownTexts(prompt), id, opener: findOpener(), finish };
    messageBoxes.set([...messageBoxes.get(), box]);
  });
}

/** Gives up every question that is open or waits for its turn. */
export function cancelMessageBoxes(): void {
  for (const { finish, cancelIndex } of messageBoxes.get()) {
    finish({ response: cancelIndex, checkboxChecked: false });
  }
}

const cancelLabels = ['取消', 'cancel', 'no', '否'];

function findCancelIndex(actions: readonly string[], wanted: number | undefined): number {
  if (wanted !== undefined && Object.hasOwn(actions, wanted)) return wanted;
  const named = actions.findIndex((label) => cancelLabels.includes(label.trim().toLowerCase()));
  return named < 0 ? actions.length - 1 : named;
}

/** Turns a question of the core into a prompt of the window. */
function promptFromRequest(request: MessageBoxRequest): MessageBoxPrompt {
  const actions = request.buttons?.length ? request.buttons : ['确定'];
  const cancelIndex = findCancelIndex(actions, request.cancelId);
  const { defaultId } = request;
  const hasDefault =
    defaultId !== undefined && defaultId !== cancelIndex && Object.hasOwn(actions, defaultId);
  const other = actions.findIndex((_, index) => index !== cancelIndex);
  return {
    title: request.title || 'Orvane',
    message: request.message,
    detail: request.detail,
    tone: request.type === 'error' ? 'danger' : request.type === 'warning' ? 'warning' : 'default',
    actions,
    cancelIndex,
    primaryIndex: hasDefault ? defaultId : Math.max(other, 0),
    focusIndex: cancelIndex,
    checkboxLabel: request.checkboxLabel,
    checkboxChecked: request.checkboxChecked,
  };
}

export function showMainMessageBox(
  request: MessageBoxRequest,
  signal?: AbortSignal,
): Promise<MessageBoxAnswer> {
  return queueMessageBox(promptFromRequest(request), signal);
}

interface DialogOptions {
  title: string;
  message?: string;
  detail?: string;
  tone?: Tone;
  icon?: PromptIcon;
  confirmLabel?: string;
  cancelLabel?: string;
}

function twoActions(options: DialogOptions, confirmLabel: string): MessageBoxPrompt {
  return {
    title: options.title,
    message: options.message,
    detail: options.detail,
    icon: options.icon,
    tone: options.tone ?? 'default',
    actions: [options.cancelLabel ?? '取消', options.confirmLabel ?? confirmLabel],
    cancelIndex: 0,
    primaryIndex: 1,
    focusIndex: 0,
  };
}

export async function showConfirmDialog(
  options: DialogOptions,
  signal?: AbortSignal,
): Promise<boolean> {
  const { response } = await queueMessageBox(twoActions(options, '确定'), signal);
  return response === 1;
}

/** Asks before edits are lost; true when they may go. */
export const confirmDiscarding = (message?: string): Promise<boolean> =>
  showConfirmDialog({
    title: '放弃未保存的修改？',
    ...(message ? { message } : {}),
    confirmLabel: '放弃修改',
    cancelLabel: '继续编辑',
    tone: 'warning',
    icon: 'edit',
  });

/** The trimmed text, or nothing when the user cancelled. */
export async function showInputDialog(
  options: DialogOptions & { inputLabel: string; initialValue: string },
  signal?: AbortSignal,
): Promise<string | undefined> {
  const input = { label: options.inputLabel, initialValue: options.initialValue };
  const answer = await queueMessageBox({ ...twoActions(options, '保存'), input }, signal);
  return answer.value;
}
