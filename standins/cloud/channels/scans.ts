/** Channel accounts that were authorised by scan, and the official pages where that happens. */
import { randomBytes } from 'node:crypto';
import { type Answer, type Data, Refusal, type Route, type Service, textOf } from '../contract.ts';
import { demoPage, escape } from '../demoPage.ts';
import { newOfficialAccount, type OfficialAccount } from '../../services/weChat/officialAccount.ts';
import type { Account } from '../state.ts';

const SCAN_LIFE_MS = 600_000;

/**
 * The page path is used twice, for the link that begin hands out and for the route that answers
 * it. The accounts are those that a scan can connect, in the order in which they are offered.
 */
const platforms = {
  wechat: {
    title: '微信公众号授权',
    page: '/cgi-bin/componentloginpage',
    accounts: [
      { account: 'wx1a2b3c4d5e6f7081', name: '示例科技服务号' },
      { account: 'wx2b3c4d5e6f708192', name: '示例生活馆' },
    ],
  },
  wecom: {
    title: '企业微信应用安装',
    page: '/3rdapp/install',
    accounts: [
      { account: 'ww1a2b3c4d5e6f7081', name: '示例科技' },
      { account: 'ww2b3c4d5e6f708192', name: '示例零售' },
    ],
  },
};
export type Platform = keyof typeof platforms;

/**
 * A scan that was begun but not finished. It waits in service.scans under its code, and until is
 * in milliseconds, unlike the seconds of an authorisation.
 */
export interface PendingScan {
  owner: Account;
  platform: Platform;
  account: string;
  name: string;
  until: number;
}

export interface Authorisation {
  platform: Platform;
  account: string;
  name: string;
  state: 'connected';
  /** Seconds since 1970. */
  verified: number;
  /** Each scan leaves another number. */
  updated: number;
  /**
   * Present for WeChat only; finish creates it or carries it over.
   */
  official?: OfficialAccount;
}

const sectionOf = ({ state }: Service, owner: Account) =>
  state.section('channels', { scans: 0, authorised: [] as Authorisation[] }, owner);

export function platformOf({ platform }: Data): Platform {
  if (platform === 'wechat' || platform === 'wecom') return platform;
  throw new Refusal(400, '扫码渠道无效。');
}

/** Newest first. */
function authorisedOf(service: Service, owner: Account, platform: Platform): Authorisation[] {
  return sectionOf(service, owner).authorised.filter((known) => known.platform === platform);
}

/**
 * Gives back the stored entry itself, not a copy. scanVerify changes it in place and
 * scanDisconnect finds it again by identity, so both depend on that.
 */
export function findAuthorised(service: Service, owner: Account, data: Data): Authorisation {
  const known = authorisedOf(service, owner, platformOf(data));
  const found = known.find(({ account }) => account === data['account']);
  if (!found) throw new Refusal(404, '未找到此账号的扫码授权。');
  return found;
}

/**
 * Picks the fields by name, which keeps the official account's state out of the answers.
 */
const summaryOf = ({ account, name, state, verified }: Authorisation) => {
  return { account, name, state, verified };
};

function statusOf(service: Service, owner: Account, data: Data) {
  const known = authorisedOf(service, owner, platformOf(data));
  const wanted = textOf(data['account']);
  // Without a wanted account the latest scan is shown. A wanted one that is not authorised gives
  // configured false, though the accounts are still listed.
  const shown = wanted ? known.find(({ account }) => account === wanted) : known[0];
  return {
    available: true,
    configured: Boolean(shown),
    ...(shown && { ...summaryOf(shown), updated: shown.updated }),
    accounts: known.map(summaryOf),
  };
}

function begin(service: Service, owner: Account, data: Data) {
  const { scans, now, origin } = service;
  const platform = platformOf(data);
  // An earlier code of this owner for the platform stops working, so at most one scan is pending
  // for each pair.
  cancel(service, owner, platform);
  const known = authorisedOf(service, owner, platform).map(({ account }) => account);
  const { page, accounts } = platforms[platform];
  // Offers the first account that is not connected yet, then the one asked for, then the first.
  // With only the first WeChat account connected, the second is offered even if the first was
  // asked for; once both are connected, the request decides.
  const next =
    accounts.find(({ account }) => !known.includes(account)) ??
    accounts.find(({ account }) => account === data['account']) ??
    accounts[0]!;
  // 24 random bytes make a code of 32 characters that can stand in an address unescaped.
  const code = randomBytes(24).toString('base64url');
  const until = now() + SCAN_LIFE_MS;
  scans.set(code, { owner, platform, ...next, until });
  const url = new URL(page, origin());
  url.searchParams.set('pre_auth_code', code);
  url.searchParams.set('redirect_uri', `${origin()}/orvane/channel-auth/finish/${platform}`);
  return { url: url.href, expires: Math.floor(until / 1_000) };
}

function cancel({ scans }: Service, owner: Account, platform: Platform): void {
  // A Map may lose entries while it is being walked, so no copy of it is needed.
  for (const [code, scan] of scans) {
    if (scan.owner === owner && scan.platform === platform) scans.delete(code);
  }
}

/**
 * Turns a pending scan into an authorisation. A repeated scan replaces the entry of the same
 * platform and account instead of adding a second one.
 */
function finish(service: Service, { owner, platform, account, name }: PendingScan): void {
  const section = sectionOf(service, owner);
  const isSame = (known: Authorisation) => known.platform === platform && known.account === account;
  const former = section.authorised.find(isSame);
  // A repeated scan takes over the former official account, so what was done in it survives. For
  // WeCom this is false, and the spread below then adds nothing.
  const official = platform === 'wechat' && (former?.official ?? newOfficialAccount(service.now()));
  // One counter serves both platforms of an owner: a WeChat scan numbered 1 and a WeCom scan after
  // it numbered 2. A higher number thus shows that the same account was scanned again.
  section.scans += 1;
  const verified = Math.floor(service.now() / 1_000);
  const scan = {
    platform,
    account,
    name,
    verified,
    state: 'connected',
    updated: section.scans,
  } as const;
  const others = section.authorised.filter((known) => !isSame(known));
  // Putting the new entry in front keeps the list newest first, which statusOf relies on when it
  // shows known[0].
  section.authorised = [{ ...scan, ...(official && { official }) }, ...others];
  service.state.save();
}

export const scanActions = (service: Service) => ({
  scanStatus: (owner: Account, data: Data) => statusOf(service, owner, data),
  scanBegin: (owner: Account, data: Data) => begin(service, owner, data),
  scanCancel: (owner: Account, data: Data) => {
    cancel(service, owner, platformOf(data));
    return {};
  },
  scanVerify: (owner: Account, data: Data) => {
    findAuthorised(service, owner, data).verified = Math.floor(service.now() / 1_000);
    service.state.save();
    return {};
  },
  scanDisconnect: (owner: Account, data: Data) => {
    const removed = findAuthorised(service, owner, data);
    const section = sectionOf(service, owner);
    // The official account goes with its entry, so a later scan of the same account starts with a
    // new one.
    section.authorised = section.authorised.filter((known) => known !== removed);
    service.state.save();
    return {};
  },
});

const style = `
main { max-width: 520px; text-align: center }
h1 { margin: 0 0 12px; font-size: 20px; line-height: 1.5 }
p { margin: 0 0 24px; color: var(--quiet) }
p:last-child { margin-bottom: 0 }
.button { display: inline-block; padding: 6px 20px; border-radius: 6px; background: var(--mark); color: var(--paper); text-decoration: none }
main small { display: block; margin-top: 32px }
main small a { color: var(--quiet) }
`;

function message(title: string, heading: string, text: string, more = ''): Answer {
  // The heading and the text are escaped here, but more goes in as markup, so the caller has to
  // escape what it puts there.
  const content = `<h1>${escape(heading)}</h1>\n<p>${escape(text)}</p>\n${more}`;
  return demoPage({ title, note: '不会连接真实账号', content, style });
}

export function scanRoutes(service: Service): Route[] {
  // A code counts only on the pages of its own platform and strictly before its end; at the very
  // millisecond of until it has expired.
  const findScan = (code: string | null, platform: Platform) => {
    const scan = service.scans.get(code ?? '');
    return scan?.platform === platform && scan.until > service.now() ? scan : undefined;
  };
  // Each platform gets two pages: the entry page that shows the button, and the finishing page to
  // which the button leads.
  return (['wechat', 'wecom'] as const).flatMap((platform): Route[] => {
    const { title, page } = platforms[platform];
    const expired = () => message(title, '授权链接已失效', '请关闭此窗口，在 Orvane 中重新扫码。');
    return [
      {
        method: 'GET',
        path: new RegExp(`^${page}$`),
        credential: 'none',
        answer: ({ query, headers }) => {
          // A browser sends no referer when the address is typed in or pasted, so the page has to
          // be reached from a link on another page.
          if (platform === 'wechat' && !headers.referer) {
            return message(title, '授权入口页所在域名：空', '请从已登记域名的网页打开此页。');
          }
          const code = query.get('pre_auth_code');
          const scan = findScan(code, platform);
          // URL.parse gives null for an address it cannot read instead of throwing, so a bad
          // redirect_uri ends on the expired page.
          const address = URL.parse(query.get('redirect_uri') ?? '');
          if (!code || !scan || !address) return expired();
          // The same code travels on under another name, and the finishing page looks the scan up
          // by it again. Opening this page changes nothing yet.
          address.searchParams.set('auth_code', code);
          return message(
            title,
            `授权“${scan.name}”给 Orvane`,
            '真实环境中，管理员在这里扫码。演示中点一下按钮即可。',
            `<a class="button" href="${escape(address.href)}">完成授权</a>
<small><a href="https://example.com/">了解授权范围</a></small>`,
          );
        },
      },
      {
        method: 'GET',
        path: new RegExp(`^/orvane/channel-auth/finish/${platform}$`),
        credential: 'none',
        answer: ({ query }) => {
          const code = query.get('auth_code');
          const scan = findScan(code, platform);
          if (!code || !scan) return expired();
          // The code is used up before the account is connected, so loading the finishing page
          // again shows the expired message and adds no second scan.
          service.scans.delete(code);
          finish(service, scan);
          return message(title, '授权完成', `“${scan.name}”已连接。可以关闭此窗口，回到 Orvane。`);
        },
      },
    ];
  });
}
