import { app } from 'electron';

/** Where a build without a setting of its own looks for the cloud service. */
const DEFAULT_ORIGIN = 'https://cloud.orvane.invalid';

/** An https origin, or in development also one on this machine. */
export function parseServiceOrigin(text: string, packaged: boolean): string | null {
  const url = URL.parse(text);
  if (!url || url.username || url.password) return null;
  const own = !packaged && url.protocol === 'http:' && url.hostname === '127.0.0.1';
  return url.protocol === 'https:' || own ? url.origin : null;
}

function originFromSetting(name: string, fallback: string): string {
  // A packaged application takes no address from its environment.
  const setting = app.isPackaged ? undefined : process.env[name];
  if (!setting) return fallback;
  const origin = parseServiceOrigin(setting, app.isPackaged);
  if (origin) return origin;
  throw new Error(`${name} must be an https origin, or http://127.0.0.1:<port>.`);
}

export const serviceOrigin = originFromSetting('ORVANE_SERVICE_ORIGIN', DEFAULT_ORIGIN);

/** Where the pictures of WeChat's QR codes come from. */
export const weChatOrigin = originFromSetting('ORVANE_WECHAT_ORIGIN', 'https://mp.weixin.qq.com');

/** The WeChat account at which the staff of that service answer. Like its origin, set for a release. */
export const customerServiceId = 'orvane-demo-kefu';
