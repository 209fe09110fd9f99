import type { CloudDocProvider } from './embeddedViews.ts';

export interface CloudDocRef {
  readonly provider: CloudDocProvider;
  readonly url: string;
  /** Origin and path without a slash at its end: equal for all links to one document. */
  readonly key: string;
}

export const tencentDocsOrigin = 'https://docs.qq.com';

export const cloudDocServices = {
  tencent: { name: '腾讯文档', hint: '微信或 QQ 登录', home: `${tencentDocsOrigin}/desktop/` },
  feishu: { name: '飞书文档', hint: '飞书扫码登录', home: 'https://www.feishu.cn/drive/home/' },
  wps: { name: 'WPS 云文档', hint: '微信扫码或 WPS 登录', home: 'https://www.kdocs.cn/latest' },
} as const satisfies Record<CloudDocProvider, object>;

export const isCloudDocProvider = (value: unknown): value is CloudDocProvider =>
  typeof value === 'string' && Object.hasOwn(cloudDocServices, value);

const documentPath = (kinds: string) => new RegExp(`^/(?:${kinds})/[\\w-]+/?$`, 'i');

interface LinkRule {
  readonly hosts: readonly string[];
  /** Documents also lie on subdomains of `hosts`. */
  readonly hasTenants: boolean;
  readonly path: RegExp;
  readonly signInHosts?: readonly string[];
}

const linkRules: Record<CloudDocProvider, LinkRule> = {
  tencent: {
    hosts: ['docs.qq.com', 'doc.qq.com', 'doc.weixin.qq.com'],
    hasTenants: false,
    path: documentPath(
      'aio|doc|sheet|slide|form|smartsheet|smartcanvas|pdf|mind|flowchart|file|scenario|s',
    ),
  },
  feishu: {
    hosts: ['feishu.cn', 'larksuite.com'],
    hasTenants: true,
    path: documentPath(
      'doc|docx|wiki|sheets|base|slides|mindnotes|file|minutes|drive/folder|' +
        'share/(?:base|doc|docx|sheets|folder|file)',
    ),
    signInHosts: ['accounts.larkoffice.com', 'passport.larkoffice.com'],
  },
  wps: {
    hosts: ['kdocs.cn', 'wps.cn', 'wps.com'],
    hasTenants: true,
    path: documentPath('l|d|s|p|doc|sheet|file|office|share|view|online|wo/sl'),
  },
};

/** Where every service lets its users sign in by WeChat, WeCom or QQ. */
const sharedSignInHosts = new Set([
  'open.weixin.qq.com',
  'open.work.weixin.qq.com',
  'login.work.weixin.qq.com',
  'graph.qq.com',
  'ptlogin2.qq.com',
  'ssl.ptlogin2.qq.com',
  'ui.ptlogin2.qq.com',
  'xui.ptlogin2.qq.com',
]);

const LONGEST_LINK = 8_192;

/** Refuses an address with a name, a password or a port of its own. */
export function parsePlainHttps(text: string): URL | null {
  const url = URL.parse(text);
  return url?.protocol === 'https:' && !url.username && !url.password && !url.port ? url : null;
}

export const isWithin = (host: string, domains: readonly string[]): boolean =>
  domains.some((domain) => host === domain || host.endsWith(`.${domain}`));

export function classifyCloudDocLink(text: unknown): CloudDocRef | undefined {
  const isLink =
    typeof text === 'string' && text.length <= LONGEST_LINK && /^https:\/\//i.test(text);
  const url = isLink ? parsePlainHttps(text) : null;
  if (!url) return undefined;
  const { href, origin, hostname, pathname } = url;
  const provider = (Object.keys(linkRules) as CloudDocProvider[]).find((name) => {
    const { hosts, hasTenants, path } = linkRules[name];
    return (
      (hasTenants ? isWithin(hostname, hosts) : hosts.includes(hostname)) && path.test(pathname)
    );
  });
  return provider && { provider, url: href, key: origin + pathname.replace(/\/$/, '') };
}

/** The host of an address that the view of this service may show, else an empty text. */
export function cloudDocAllowedHost(provider: CloudDocProvider, address: string): string {
  const host = parsePlainHttps(address)?.hostname ?? '';
  const { hosts, signInHosts = [] } = linkRules[provider];
  return isWithin(host, [...hosts, ...signInHosts]) || sharedSignInHosts.has(host) ? host : '';
}

/** The address under which the Tencent Docs connector knows the document that a page shows. */
export function tencentDocumentUrl(address: string): string | undefined {
  const url = parsePlainHttps(address);
  const path = /^\/(?:aio|doc|sheet|slide|form|smartsheet|smartcanvas|pdf)\/[\w-]{1,256}\/?$/;
  const isDocument = url?.origin === tencentDocsOrigin && path.test(url.pathname);
  return isDocument ? url.origin + url.pathname : undefined;
}
