/*
 * Switches extensions on and off, either in the stored defaults or in one session, and reports the
 * outcome by toast or in the console. The functions for the defaults receive the writer of the
 * config as a callback and wait for it before they announce success. The two session functions
 * only describe their change and leave the running of it to `changeWithToast`. Errors are thrown
 * again after they are reported, so a caller still has to handle the rejection.
 */
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { extensionErrorRecoverHint } from '../../agent/extensions/extensionErrorTexts.ts';
import {
  addSessionExtension,
  type ExtensionConfig,
  removeSessionExtension,
} from '../../agent/extensions/extensions.ts';
import { defineMessages, formatText } from '../i18n.ts';
import { toastService } from '../toasts/toasts.ts';
import type { AddExtension } from './builtinExtensions.ts';
import { formatExtensionName, getExtensionDisplayName } from './extensionNames.ts';

const messages = defineMessages({
  added: { id: 'extensionChanges.added', defaultMessage: 'Extension added as default' },
  enabled: { id: 'extensionChanges.enabled', defaultMessage: 'Extension enabled in defaults' },
  removed: { id: 'extensionChanges.removed', defaultMessage: 'Extension removed from defaults' },
  addFailed: { id: 'extensionChanges.addFailed', defaultMessage: 'Failed to add extension' },
  updateFailed: {
    id: 'extensionChanges.updateFailed',
    defaultMessage: 'Failed to update extension default',
  },
});

interface ToggleDefault {
  toggle: 'toggleOn' | 'toggleOff';
  extensionConfig: ExtensionConfig;
  setEnabled: (enabled: boolean) => Promise<void>;
}

export async function toggleExtensionDefault(options: ToggleDefault): Promise<void> {
  const { toggle, extensionConfig, setEnabled } = options;
  const on = toggle === 'toggleOn';
  const title = getExtensionDisplayName(extensionConfig);
  try {
    await setEnabled(on);
  } catch (error) {
    console.error('Failed to update extension default in config:', error);
    toastService.error({ title, msg: formatText(messages.updateFailed) });
    throw error;
  }
  // Stands after the `try`, so an error raised while showing this toast is not reported as a
  // failed update.
  toastService.success({ title, msg: formatText(on ? messages.enabled : messages.removed) });
}

export async function addExtensionAsDefault(options: {
  addToConfig: AddExtension;
  extensionConfig: ExtensionConfig;
}): Promise<void> {
  const { addToConfig, extensionConfig } = options;
  const title = getExtensionDisplayName(extensionConfig);
  try {
    await addToConfig(extensionConfig.name, extensionConfig, true);
  } catch (error) {
    console.error('Failed to add extension to config:', error);
    toastService.error({ title, msg: formatText(messages.addFailed) });
    throw error;
  }
  toastService.success({ title, msg: formatText(messages.added) });
}

export async function removeExtensionFromConfig(options: {
  name: string;
  removeFromConfig: (name: string) => Promise<void>;
}): Promise<void> {
  // Nothing is shown to the user here, neither on success nor on failure; a caller that wants a
  // toast shows its own.
  try {
    await options.removeFromConfig(options.name);
  } catch (error) {
    console.error('Failed to remove extension from config:', error);
    throw error;
  }
}

export const COMPONENT_MISSING = '组件未安装或启动命令不可用，请先在技能市场安装后重试';

const missingComponent =
  /ENOENT|not found|not recognized|找不到|未安装|executable|command failed to start/i;

/**
 * Sorts by the raw error text, ignoring case: "spawn tool ENOENT" gives `COMPONENT_MISSING`, while
 * "timeout" with the verb 启用 gives 启用失败，请检查组件配置后重试.
 */
export function extensionToggleErrorMessage(error: string, verb: string): string {
  return missingComponent.test(error) ? COMPONENT_MISSING : `${verb}失败，请检查组件配置后重试`;
}

interface SessionToggle {
  name: string;
  verb: string;
  showToast: boolean;
  change: () => Promise<void>;
  recoverHint?: (error: string) => string;
}

/**
 * `change` is a function, not a running promise, so the loading toast is up before the request
 * starts. With `showToast` false the rejection is the only sign of a failure, as nothing is logged
 * here.
 */
async function changeWithToast(toggle: SessionToggle): Promise<void> {
  const { name, verb, showToast, change, recoverHint } = toggle;
  const title = formatExtensionName(name);
  const loading = showToast
    ? toastService.loading({ title, msg: `正在${verb} ${title}…` })
    : undefined;
  try {
    await change();
    if (showToast) toastService.success({ title, msg: `已${verb}` });
  } catch (error) {
    const traceback = getErrorMessage(error);
    if (showToast) {
      const msg = extensionToggleErrorMessage(traceback, verb);
      toastService.error({ title, msg, traceback, recoverHints: recoverHint?.(traceback) });
    }
    throw error;
  } finally {
    // Runs after success and after the rethrow alike, so the loading toast never outlives the
    // change. `loading` is undefined when no toast was asked for.
    toastService.dismiss(loading);
  }
}

export function enableExtensionWithToast(
  extension: ExtensionConfig,
  sessionId: string,
  showToast: boolean,
): Promise<void> {
  return changeWithToast({
    name: extension.name,
    verb: '启用',
    showToast,
    change: () => addSessionExtension(sessionId, extension),
    recoverHint: extensionErrorRecoverHint,
  });
}

export function disableExtensionWithToast(
  extensionKey: string,
  name: string,
  sessionId: string,
  showToast: boolean,
): Promise<void> {
  return changeWithToast({
    name,
    verb: '停用',
    showToast,
    // The session is addressed by `extensionKey`; `name` only makes the title of the toast.
    // Without a `recoverHint` the error toast gets undefined for its hints.
    change: () => removeSessionExtension(sessionId, extensionKey),
  });
}
