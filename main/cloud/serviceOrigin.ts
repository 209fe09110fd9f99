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

/** A packaged application takes no address from its environment. */
export const readSetting = (name: string) => (app.isPackaged ? '' : (process.env[name] ?? ''));

function checkedOrigin(name: string, setting: string): string {
  const origin = parseServiceOrigin(setting, app.isPackaged);
  if (origin) return origin;
  throw new Error(`${name} must be an https origin, or http://127.0.0.1:<port>.`);
}

function originFromSetting(name: string, fallback: string): string {
  return checkedOrigin(name, readSetting(name) || fallback);
}

export const serviceOrigin = originFromSetting('ORVANE_SERVICE_ORIGIN', DEFAULT_ORIGIN);

/** Where WeChat's QR codes and its page for authorising come from. */
export const weChatOrigin = originFromSetting('ORVANE_WECHAT_ORIGIN', 'https://mp.weixin.qq.com');

/** The WeChat account at which the staff of that service answer, and check offline payments. */
export const customerServiceId = process.env['ORVANE_SUPPORT_WECHAT'] || 'orvane-support';

/** Where WeCom's page for installing an app comes from. It leads on to others of WeCom's. */
export const weComInstallOrigin = originFromSetting(
  'ORVANE_WECOM_ORIGIN',
  'https://open.work.weixin.qq.com',
);

/** Where planned uploads may go besides the storage provider's hosts. */
export const uploadOrigins = readSetting('ORVANE_UPLOAD_ORIGINS')
  .split(',')
  .filter(Boolean)
  .map((setting) => checkedOrigin('ORVANE_UPLOAD_ORIGINS', setting));

/** Pairs like `https://docs.qq.com=http://127.0.0.1:4000`, with commas between them. */
const originMap = new Map(
  readSetting('ORVANE_ORIGIN_MAP')
    .split(',')
    .filter(Boolean)
    .map((pair) => pair.split('=').map((side) => checkedOrigin('ORVANE_ORIGIN_MAP', side)))
    .map(([origin, double]) => [origin, double]),
);

/** Where requests to an outside service go: in development a double of it may answer them. */
export const mappedOrigin = (origin: string): string => originMap.get(origin) ?? origin;

export const mappedAddress = ({ origin, pathname, search, hash }: URL): URL =>
  new URL(mappedOrigin(origin) + pathname + search + hash);

/** Doubles let connectors run on every system, though their real tools exist for only one. */
export const hasServiceDoubles = originMap.size > 0;
