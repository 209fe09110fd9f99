/*
 * Connects the known browsers with the extensions that control them, and turns a switch into a
 * change of the configuration. Switching on asks the desktop bridge for the browser and builds the
 * configuration from the path it returns; switching off keeps the entry and merely disables it.
 * Detection and the state texts start from the same table.
 */
import type { BrowserId } from '../../../../shared/bridge.ts';
import { desktopBridge } from '../../../agent/bridge.ts';
import type { ConfiguredExtension, ExtensionConfig } from '../../../agent/extensions/extensions.ts';
import {
  bundledExtensionCommand,
  configKeyOf,
  getPlatform,
  isExtensionSupportedOnPlatform,
} from '../../../shell/config/builtinExtensions.ts';
import type { ExtensionStore } from '../extensionChanges.ts';

/**
 * The constant assertion keeps the ids as literal types, so the argument table in
 * browserControllerConfig must have an entry for each id added here.
 */
const browserControllers = [
  { id: 'edge', name: 'Microsoft Edge', extension: 'orvane-browser' },
  { id: 'chrome', name: 'Google Chrome', extension: 'orvane-browser-chrome' },
  { id: 'qq', name: 'QQ 浏览器', extension: 'orvane-browser-qq' },
] as const;
export type BrowserController = (typeof browserControllers)[number];

export const isBrowserController = (name: string): boolean =>
  browserControllers.some(({ extension }) => extension === name);

export const supportedControllers = (): BrowserController[] =>
  browserControllers.filter(({ extension }) => isExtensionSupportedOnPlatform(extension));

function browserControllerConfig(
  { id, extension }: BrowserController,
  path: string,
): ExtensionConfig {
  const cmd = bundledExtensionCommand(extension);
  // Runs after the browser was ensured but before anything is added, so the configuration is
  // untouched when this throws.
  if (!cmd) throw new Error('当前平台不支持该浏览器控制器');
  // Just 'qq' is started by its path; for 'edge' and 'chrome' the path is not used and the browser
  // is chosen by name.
  const args = {
    edge: ['--browser', 'msedge'],
    chrome: ['--browser', 'chrome'],
    qq: ['--executable-path', path],
  }[id];
  const description = `${id} browser control`;
  return { type: 'stdio', name: extension, description, cmd, args, timeout: 300, bundled: true };
}

/** The browser comes first: without it nothing changes in the configuration. */
export async function switchController(
  store: ExtensionStore & { extensionsList: readonly ConfiguredExtension[] },
  controller: BrowserController,
  on: boolean,
): Promise<void> {
  if (on) {
    const path = await desktopBridge.orvaneEnsureBrowser(controller.id);
    return store.addExtension(
      controller.extension,
      browserControllerConfig(controller, path),
      true,
    );
  }
  // A controller that was never added has nothing to switch off, and the call ends without a
  // write.
  const configured = store.extensionsList.find(({ name }) => name === controller.extension);
  if (configured) await store.setExtensionEnabled(configKeyOf(configured), false);
}

export async function findInstalledBrowsers(): Promise<BrowserId[]> {
  const ids = supportedControllers().map(({ id }) => id);
  // The results keep the order of the ids, which the filter below relies on. One failed query
  // rejects the whole detection.
  const paths = await Promise.all(ids.map((id) => desktopBridge.orvaneBrowserStatus(id)));
  // With edge, chrome and qq asked and a path for the second alone, the result is ['chrome'].
  return ids.filter((_, index) => paths[index]);
}

/** `isInstalled` is undefined while it is not known. */
export function describeController(isInstalled: boolean | undefined, isBusy: boolean): string {
  const isMac = getPlatform() === 'darwin';
  // The busy cases come before the unknown one, so a running change is named even if nothing is
  // known about the browser.
  if (isBusy && isInstalled) return '正在启用控制器…';
  if (isBusy) return isMac ? '正在检查浏览器…' : '正在下载安装浏览器…';
  if (isInstalled === undefined) return '正在检测…';
  if (isInstalled) return '浏览器已安装';
  return isMac ? '请先安装到 Mac 的「应用程序」' : '启用时自动下载安装';
}
