import { Toast } from '@base-ui/react/toast';
import type { ReactNode } from 'react';
import {
  extensionErrorRecoverHint,
  shortErrorText,
} from '../../agent/extensions/extensionErrorTexts.ts';

export interface ToastOptions {
  /** A toast with the id of one on screen takes its place. */
  toastId?: string;
  /** Milliseconds on screen; `false` keeps it until it is closed. */
  autoClose?: number | false;
  position?: 'top-right' | 'bottom-center';
  closeOnClick?: boolean;
}

export interface ToastText {
  title?: string | undefined;
  msg?: ReactNode;
}

export interface ErrorToast {
  title?: string | undefined;
  msg?: string | undefined;
  /** The full error, for copying. The toast then stays until it is closed. */
  traceback?: string | undefined;
  /** What the agent is asked when the user wants help. */
  recoverHints?: string | undefined;
}

export interface ExtensionLoad {
  name: string;
  status: 'loading' | 'success' | 'error';
  error?: string;
  recoverHints?: string | undefined;
}

export interface ExtensionLoadToast {
  extensions: readonly ExtensionLoad[];
  totalCount: number;
  isComplete: boolean;
}

export type ToastBody =
  | ({ kind: 'info' | 'success' | 'loading' } & ToastText)
  | ({ kind: 'error' } & ErrorToast)
  | ({ kind: 'extensions' } & ExtensionLoadToast);

export interface ShownToast {
  body: ToastBody;
  closeOnClick: boolean;
}

/** The two places where toasts stand. */
export const toastManagers = {
  'top-right': Toast.createToastManager<ShownToast>(),
  'bottom-center': Toast.createToastManager<ShownToast>(),
};

const defaultToastOptions = {
  position: 'top-right',
  closeOnClick: true,
  autoClose: 3000,
} as const;

function show(body: ToastBody, options: ToastOptions): string {
  const { position, closeOnClick, autoClose, toastId } = { ...defaultToastOptions, ...options };
  return toastManagers[position].add({
    ...(toastId === undefined ? {} : { id: toastId }),
    timeout: autoClose === false ? 0 : autoClose,
    data: { body, closeOnClick },
  });
}

/** A plain text, for notices without a title. */
export const toast = Object.assign(
  (msg: ReactNode, options: ToastOptions = {}) => show({ kind: 'info', msg }, options),
  {
    success: (msg: ReactNode, options: ToastOptions = {}) =>
      show({ kind: 'success', msg }, options),
    error: (msg: string, options: ToastOptions = {}) => show({ kind: 'error', msg }, options),
    dismiss: dismissToast,
  },
);

function dismissToast(id: string | undefined): void {
  if (!id) return;
  for (const manager of Object.values(toastManagers)) manager.close(id);
}

export function showSuccessToast(input: ToastText & { toastOptions?: ToastOptions }): string {
  const { toastOptions, ...text } = input;
  return show({ kind: 'success', ...text }, { ...toastOptions });
}

export function showErrorToast(input: ErrorToast, options: ToastOptions = {}): string {
  const autoClose = input.traceback ? false : 5000;
  return show({ kind: 'error', ...input }, { autoClose, ...options });
}

export function showLoadingToast(input: ToastText & { toastOptions?: ToastOptions }): string {
  const { toastOptions, ...text } = input;
  return show({ kind: 'loading', ...text }, { autoClose: false, ...toastOptions });
}

/** Tells about the extensions of a chat, and so is seen beside chats only. */
export const EXTENSION_TOAST = 'extension-loading';

interface ToastBehavior {
  silent: boolean;
  /** `error` also throws. */
  shouldThrow: boolean;
}

/** Toasts with a switch for silence and one that turns errors into exceptions. */
class ToastService {
  silent = false;
  shouldThrow = false;
  static #instance: ToastService | undefined;

  static getInstance(): ToastService {
    return (ToastService.#instance ??= new ToastService());
  }

  configure({ silent, shouldThrow }: Partial<ToastBehavior>): void {
    this.silent = silent ?? this.silent;
    this.shouldThrow = shouldThrow ?? this.shouldThrow;
  }

  error(input: ErrorToast, behavior: ToastBehavior = this): void {
    if (!behavior.silent) showErrorToast(input);
    if (behavior.shouldThrow) throw new Error(input.msg ?? input.title);
  }

  loading(text: ToastText): string | undefined {
    return this.silent ? undefined : showLoadingToast(text);
  }

  success(text: ToastText): void {
    if (!this.silent) showSuccessToast(text);
  }

  dismiss(id: string | undefined): void {
    dismissToast(id);
  }

  /** One toast that follows the loading of a session's extensions. */
  extensionLoading(
    extensions: readonly ExtensionLoad[],
    totalCount: number,
    isComplete = false,
  ): string {
    if (this.silent) return 'silent';
    const failed = extensions.some((extension) => extension.status === 'error');
    return show(
      { kind: 'extensions', extensions, totalCount, isComplete },
      {
        toastId: EXTENSION_TOAST,
        autoClose: isComplete && !failed ? 5000 : false,
        closeOnClick: false,
      },
    );
  }

  /** `behavior` applies to this one call. */
  handleError(title: string, message: string, behavior: Partial<ToastBehavior> = {}): void {
    const { silent, shouldThrow } = this;
    this.error({ title, msg: message, traceback: message }, { silent, shouldThrow, ...behavior });
  }
}

export const toastService = ToastService.getInstance();

export interface ExtensionLoadResult {
  name: string;
  success: boolean;
  error?: string | null | undefined;
}

function toExtensionLoad({ name, success, error }: ExtensionLoadResult): ExtensionLoad {
  if (success) return { name, status: 'success' };
  const text = error || 'Unknown error';
  return { name, status: 'error', error: text, recoverHints: extensionErrorRecoverHint(text) };
}

/** Why each extension failed when the user was last told. */
const toldCauses = new Map<string, string>();

/** Numbers differ from one try to the next, such as those of processes. */
function isNews({ name, error = '' }: ExtensionLoad): boolean {
  const cause = error.replaceAll(/\d+/g, '#');
  const isTold = toldCauses.get(name) === cause;
  toldCauses.set(name, cause);
  return !isTold;
}

/** Tells which extensions of a loaded session failed, once for each cause; all is well in silence. */
export function showExtensionLoadResults(
  results: readonly ExtensionLoadResult[] | null | undefined,
): void {
  if (!results?.length) return;
  const loads = results.map(toExtensionLoad);
  const failures = loads.filter(({ status }) => status === 'error');
  for (const { name, status } of loads) if (status === 'success') toldCauses.delete(name);
  if (failures.length === 0) return toastService.dismiss(EXTENSION_TOAST);
  if (toastService.silent || failures.filter(isNews).length === 0) return;
  const [first] = loads;
  if (loads.length > 1 || !first?.error) {
    toastService.extensionLoading(loads, loads.length, true);
    return;
  }
  const { name, error, recoverHints } = first;
  const msg = shortErrorText(error, 'Failed to load extension');
  showErrorToast(
    { title: name, msg, traceback: error, recoverHints },
    { toastId: EXTENSION_TOAST },
  );
}
