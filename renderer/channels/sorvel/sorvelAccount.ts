import { SORVEL_SECRET_KEY, sorvelStorageMessage } from '../../../shared/sorvel.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import {
  configKeyOf,
  isExtensionSupportedOnPlatform,
} from '../../shell/config/builtinExtensions.ts';
import { notifyChannelAccountsChanged } from '../connectors/connectors.ts';

/** The window's way to the agent's configuration. */
interface Config {
  upsert: (key: string, value: unknown, isSecret?: boolean) => Promise<void>;
  remove: (key: string, isSecret: boolean) => Promise<void>;
  setExtensionEnabled: (configKey: string, enabled: boolean) => Promise<void>;
  getExtensions: (force?: boolean) => Promise<unknown>;
}

/** The extension through which the agent reaches the connection, as the application ships it. */
export function findSorvelExtension(
  extensions: readonly ConfiguredExtension[],
): ConfiguredExtension | undefined {
  return extensions.find(
    (extension) =>
      extension.name === 'orvane-sorvel' &&
      extension.type === 'stdio' &&
      extension.bundled === true &&
      // Only Windows needs the ending.
      /^orvane-sorvel(?:\.cmd)?$/.test(extension.cmd),
  );
}

/** Connects a site and hands its tools to the agent; a connection that fails half-way is ended. */
export async function connectSorvelAccount(
  { upsert, remove, setExtensionEnabled, getExtensions }: Config,
  extension: ConfiguredExtension | undefined,
  apiKey: string,
  site?: string,
): Promise<void> {
  if (!isExtensionSupportedOnPlatform('orvane-sorvel')) throw new Error(sorvelStorageMessage);
  if (!extension) throw new Error('连接器未初始化，请更新并重启 Orvane。');
  const failure = '未能连接，请检查 Orvane 登录状态、所选站点的密钥与网络。';
  const secret = await desktopBridge.sorvelConnect(apiKey, site).catch((error: unknown) => {
    // No check of key or network would help there.
    const isImpossible = coreErrorText(error) === sorvelStorageMessage;
    throw new Error(isImpossible ? sorvelStorageMessage : failure);
  });
  try {
    await upsert(SORVEL_SECRET_KEY, secret, true);
    await setExtensionEnabled(configKeyOf(extension), true);
    await getExtensions(true);
  } catch (error) {
    await Promise.allSettled([desktopBridge.sorvelDisconnect(), remove(SORVEL_SECRET_KEY, true)]);
    throw new HalfConnectedError(failure, { cause: error });
  } finally {
    notifyChannelAccountsChanged();
  }
}

/** The site had accepted the key, so that a former connection has ended, too. */
export class HalfConnectedError extends Error {
  override readonly name = 'HalfConnectedError';
}

/** Calls `ended` as soon as there is no connection any more; what is left of it may still fail to go. */
export async function disconnectSorvelAccount(
  { remove, setExtensionEnabled, getExtensions }: Config,
  extension: ConfiguredExtension | undefined,
  ended: () => void,
): Promise<void> {
  try {
    await desktopBridge.sorvelDisconnect();
    ended();
    notifyChannelAccountsChanged();
    if (extension?.enabled) await setExtensionEnabled(configKeyOf(extension), false);
    await remove(SORVEL_SECRET_KEY, true);
    await getExtensions(true);
  } catch (error) {
    throw new Error('未能完成清理，请重试断开连接。', { cause: error });
  }
}
