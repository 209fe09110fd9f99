import { randomUUID } from 'node:crypto';
import { BrowserWindow } from 'electron';
import { onAccountSwitch } from '../cloud/accountSwitch.ts';
import { serviceOrigin, weChatOrigin, weComInstallOrigin } from '../cloud/serviceOrigin.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { confinePage, foreignPagePreferences } from '../views/foreignPages.ts';

const weComHost = 'work.weixin.qq.com';

const channels = {
  wechat: { title: '微信公众号扫码授权', isOfficial: (url: URL) => url.origin === weChatOrigin },
  wecom: {
    title: '企业微信扫码安装',
    isOfficial: (url: URL) =>
      url.origin === weComInstallOrigin ||
      (url.protocol === 'https:' && `.${url.host}`.endsWith(`.${weComHost}`)),
  },
};
type ScanKind = keyof typeof channels;

/** Keyed by the parent's id and the kind. */
const scanAuthWindows = new Map<string, BrowserWindow>();

// What is confirmed there would connect to the account that began it.
onAccountSwitch(() => scanAuthWindows.forEach((window) => window.destroy()));

const hasCredentials = (url: URL) => Boolean(url.username || url.password);

function isFinishPage(url: URL, kind: ScanKind): boolean {
  const finish = `${serviceOrigin}/orvane/channel-auth/finish/${kind}`;
  return url.origin + url.pathname === finish && !hasCredentials(url);
}

function isAllowed(address: string, kind: ScanKind): boolean {
  const url = URL.parse(address);
  if (!url || hasCredentials(url)) return false;
  return isFinishPage(url, kind) || channels[kind].isOfficial(url);
}

function createScanWindow(parent: BrowserWindow, kind: ScanKind): BrowserWindow {
  const window = new BrowserWindow({
    parent,
    // On macOS it would be a sheet, which has no button to close it.
    modal: process.platform !== 'darwin',
    show: false,
    width: 680,
    height: 680,
    minWidth: 430,
    minHeight: 510,
    autoHideMenuBar: true,
    title: channels[kind].title,
    // Nothing of it is kept, so every scan starts without cookies.
    webPreferences: foreignPagePreferences(`orvane-channel-scan-${randomUUID()}`),
  });
  confinePage(window.webContents, { isAllowed: (url) => isAllowed(url, kind) });
  window.once('ready-to-show', () => window.show());
  return window;
}

/**
 * Such a page may not count as loaded before the code is scanned, and then it leads to the next one.
 * Its own load fails with that, but the scan goes on.
 */
function hasMovedOn(window: BrowserWindow, kind: ScanKind, error: unknown): boolean {
  const isReplaced = isObject(error) && error['code'] === 'ERR_ABORTED';
  return isReplaced && !window.isDestroyed() && isAllowed(window.webContents.getURL(), kind);
}

/**
 * Shows a channel's official page for authorising by scan. Once it has loaded, answers its
 * window, which tells nothing of the outcome, but the channel's status does.
 */
export async function openChannelScanWindow(
  parent: BrowserWindow,
  address: string,
  kind: ScanKind,
): Promise<BrowserWindow> {
  const returnsTo = URL.parse(URL.parse(address)?.searchParams.get('redirect_uri') ?? '');
  // The first load is no navigation of the page, so no listener would stop a foreign address.
  if (!returnsTo || !isFinishPage(returnsTo, kind) || !isAllowed(address, kind)) {
    throw new Error('官方授权回调地址无效。');
  }
  const key = `${parent.id}:${kind}`;
  scanAuthWindows.get(key)?.destroy();
  const window = createScanWindow(parent, kind);
  scanAuthWindows.set(key, window);
  window.once('closed', () => {
    if (scanAuthWindows.get(key) === window) scanAuthWindows.delete(key);
  });
  try {
    // WeChat shows its page only to visitors from a site that is registered with it.
    await window.loadURL(address, { httpReferrer: serviceOrigin }).catch((error: unknown) => {
      if (!hasMovedOn(window, kind, error)) throw error;
    });
    window.show();
    return window;
  } catch {
    if (!window.isDestroyed()) window.destroy();
    throw new Error('无法打开官方扫码窗口，请检查网络后重试。');
  }
}
