/*
 * Answers the account requests of the demonstration cloud: signing in by password or WeChat code,
 * renewing and ending a session, and handling API keys. A password login first needs a captcha, a
 * WeChat login a ticket that is polled until it is confirmed; both end in the same answer, an
 * access token in the body and a refresh cookie. Open captchas and tickets live in two maps in
 * memory, while accounts, sessions and keys are kept by the service's state. The control routes
 * reach into the same maps, so that a test can read a captcha or move the phone.
 */
import { randomBytes, randomInt } from 'node:crypto';
import { captchaPicture, qrPicture } from './pictures.ts';
import { type CloudRequest, ok, Refusal, type Route, type Service, textOf } from './contract.ts';
import { billingOf, billingRecord, quotaOf } from './enterprise/billing.ts';
import { DEMO_WECHAT, DEMO_WECHAT_USER } from './profile/details.ts';
import type { Account, ApiToken } from './state.ts';

const CAPTCHA_S = 300;
/**
 * In seconds, as the client is told in `expiresIn`; comparisons with `now()` multiply it by 1,000.
 */
const QR_TICKET_S = 300;
/** How long after the code is shown the phone played here scans it, and confirms. */
const SCANNED_AFTER_MS = 4_000;
/**
 * Counted from when the code is shown, not from the scan, so confirming follows scanning after
 * three seconds.
 */
const CONFIRMED_AFTER_MS = 7_000;

interface QrAttempt {
  shownAt: number;
  device: string;
  /**
   * Written by the control route only; the played phone's progress is computed at each poll and
   * not stored here.
   */
  status: 'pending' | 'scanned' | 'confirmed';
}

/**
 * Each call makes its own maps, so a captcha or ticket is known only to the routes that were built
 * with it.
 */
export function accountRoutes(service: Service): Route[] {
  const { state, now } = service;
  const captchas = new Map<string, { answer: string; until: number }>();
  const attempts = new Map<string, QrAttempt>();

  // The refresh token travels only in the cookie and is not repeated in the JSON.
  function loginAnswer(account: Account, device: string) {
    const { accessToken, refreshCookie } = state.login(account, device);
    const user = { username: account.username, storageId: account.storageId, group: 'default' };
    return {
      json: { success: true, data: { access_token: accessToken, user } },
      headers: { 'Set-Cookie': cookieHeader(refreshCookie) },
    };
  }

  // A captcha is good for one try. It is deleted before it is checked, so a wrong answer uses it
  // up too, and the client must fetch a new picture.
  function takeCaptcha(headers: CloudRequest['headers']): void {
    const id = String(headers['x-challenge'] ?? '');
    const captcha = captchas.get(id);
    captchas.delete(id);
    if (!captcha || captcha.until < now()) throw new Refusal(400, '验证码已过期，请重新输入。');
    if (captcha.answer !== headers['x-answer']) throw new Refusal(400, '验证码不正确。');
  }

  function ownToken({ path, account }: CloudRequest): ApiToken {
    // The id is the last part but one: '/api/token/12/key' gives 12. It is sought among the
    // account's own keys, so the id of another account's key gets the same 404 as an unknown one.
    const id = Number(path.split('/').at(-2));
    const token = state.tokensOf(account, '').find((known) => known.id === id);
    if (!token) throw new Refusal(404, '没有这个密钥。');
    return token;
  }

  return [
    {
      method: 'GET',
      path: /^\/orvane\/account\/captcha$/,
      credential: 'none',
      answer: () => {
        const id = randomBytes(24).toString('base64url');
        // Kept as text of four digits, since it is compared as text: 42 becomes '0042'.
        const answer = String(randomInt(10_000)).padStart(4, '0');
        captchas.set(id, { answer, until: now() + CAPTCHA_S * 1_000 });
        return { json: { id, image: captchaPicture(answer).toString('base64') } };
      },
    },
    {
      method: 'POST',
      path: /^\/orvane\/account\/login$/,
      credential: 'none',
      answer: ({ headers, body }) => {
        // Comes before the password check, so a wrong password costs the captcha as well.
        takeCaptcha(headers);
        const account = state.findAccount(textOf(body['username']));
        // An unknown name and a wrong password get the same answer, which does not tell whether
        // the account exists.
        if (!account || !state.passwordFits(account, textOf(body['password']))) {
          throw new Refusal(401, '账号或密码不正确。');
        }
        return loginAnswer(account, deviceOf(headers));
      },
    },
    {
      method: 'POST',
      path: /^\/orvane\/account\/wechat\/start$/,
      credential: 'none',
      answer: ({ headers }) => {
        const { ticket, qrUrl } = newQrCode(service);
        attempts.set(ticket, { shownAt: now(), device: deviceOf(headers), status: 'pending' });
        return ok({ ticket, qrUrl, expiresIn: QR_TICKET_S });
      },
    },
    {
      method: 'POST',
      path: /^\/orvane\/account\/wechat\/poll$/,
      credential: 'none',
      answer: ({ headers, body }) => {
        const ticket = textOf(body['ticket']);
        const attempt = attempts.get(ticket);
        // A ticket works only for the device that started it; another device is answered as if the
        // ticket did not exist.
        if (!attempt || attempt.device !== deviceOf(headers))
          throw new Refusal(400, '扫码已失效。');
        if (now() > attempt.shownAt + QR_TICKET_S * 1_000) return ok({ status: 'expired' });
        // The played phone goes first, and the stored status counts only while it has nothing to
        // report.
        const status = playedScan(service, attempt.shownAt) ?? attempt.status;
        if (status !== 'confirmed') return ok({ status });
        const known = state.accountOfWechat(DEMO_WECHAT);
        // The ticket stays valid here, so the client can ask the user and poll again with
        // `register`.
        if (!known && body['register'] !== true) return ok({ status: 'unlinked' });
        // Removed before the login, so one confirmation opens one session.
        attempts.delete(ticket);
        // Used only for a new account and not sent to anyone, so its owner gets in by WeChat.
        const password = randomBytes(24).toString('base64url');
        return loginAnswer(
          known ?? state.createAccount(DEMO_WECHAT_USER, password, { wechat: DEMO_WECHAT }),
          attempt.device,
        );
      },
    },
    {
      method: 'GET',
      path: /^\/cgi-bin\/showqrcode$/,
      credential: 'none',
      answer: ({ query }) => {
        // The code is not looked up: any ticket that is not empty gets the same picture.
        if (!query.get('ticket')) throw new Refusal(404, '二维码不存在。');
        return { bytes: qrPicture('ORVANE DEMO 微信登录演示'), type: 'image/png' };
      },
    },
    {
      method: 'POST',
      path: /^\/api\/user\/auth\/refresh$/,
      credential: 'none',
      answer: ({ headers }) => {
        // The name must begin the header or follow "; ", so a cookie whose name merely ends in it
        // does not match.
        const cookie = /(?:^|; )new_api_refresh=([^;, ]+)/.exec(headers.cookie ?? '')?.[1] ?? '';
        // With a foreign or missing Origin, `renew` is not even called, and the answer is the same
        // 401 as for a bad cookie.
        const renewed =
          headers.origin === service.origin() ? state.renew(cookie, deviceOf(headers)) : null;
        if (!renewed) throw new Refusal(401, '登录已失效，请重新登录。');
        return {
          json: { success: true, data: { access_token: renewed.accessToken } },
          headers: { 'Set-Cookie': cookieHeader(renewed.refreshCookie) },
        };
      },
    },
    {
      method: 'GET',
      path: /^\/api\/user\/self$/,
      credential: 'access',
      answer: ({ account }) => {
        const { username, storageId } = account;
        const billing = billingOf(service, account);
        const quota = quotaOf(billing);
        return ok({ username, storageId, quota, billing: billingRecord(billing) });
      },
    },
    {
      method: 'POST',
      path: /^\/orvane\/account\/logout$/,
      credential: 'access',
      answer: ({ bearer }) => {
        state.logout(bearer);
        return ok(null);
      },
    },
    {
      method: 'GET',
      path: /^\/api\/token\/search$/,
      credential: 'access',
      answer: ({ account, query }) => {
        const found = state.tokensOf(account, query.get('keyword') ?? '');
        // A missing, zero or unreadable number falls back to 50, and the page to 1. Pages count
        // from 1: page 2 of 50 takes the entries 50 to 99.
        const size = Number(query.get('size')) || 50;
        const page = Number(query.get('p')) || 1;
        const items = found.slice((page - 1) * size, page * size);
        // The key itself is left out; the client asks for it by id.
        return ok({ items: items.map(({ id, name, status }) => ({ id, name, status })) });
      },
    },
    {
      method: 'POST',
      path: /^\/api\/token\/$/,
      credential: 'access',
      answer: ({ account, body }) => {
        if (typeof body['name'] !== 'string' || !body['name']) {
          throw new Refusal(400, '密钥需要名称。');
        }
        // The answer carries no id, so the client finds the new key through the search.
        state.createToken(account, body['name']);
        return ok(null);
      },
    },
    {
      method: 'POST',
      path: /^\/api\/token\/\d+\/key$/,
      credential: 'access',
      answer: (request) => ok({ key: state.keyOfToken(ownToken(request)) }),
    },
    {
      method: 'GET',
      path: /^\/__control\/captcha$/,
      credential: 'control',
      // The newest picture: there is one window under test.
      answer: () => ok({ answer: [...captchas.values()].at(-1)?.answer ?? null }),
    },
    {
      method: 'POST',
      path: /^\/__control\/wechat$/,
      credential: 'control',
      answer: ({ body }) => {
        // Anything but 'scanned' counts as confirmed, also a missing status.
        const status = body['status'] === 'scanned' ? 'scanned' : 'confirmed';
        for (const attempt of attempts.values()) attempt.status = status;
        return ok(null);
      },
    },
  ];
}

/** The ticket stays with the caller; the picture's address has a code of its own. */
export function newQrCode(service: Service) {
  const code = randomBytes(16).toString('base64url');
  const qrUrl = `${service.origin()}/cgi-bin/showqrcode?ticket=${code}`;
  return { ticket: randomBytes(32).toString('base64url'), qrUrl };
}

/** The phone of the demonstration scans and confirms by itself; tests move it by hand. */
export function playedScan({ playPhone, now }: Service, shownAt: number) {
  // Without the played phone the time stays 0, so the result is undefined and the caller's own
  // status holds.
  const shownFor = playPhone ? now() - shownAt : 0;
  // The longer time is tested first, as after 7 seconds the shorter one has passed too.
  if (shownFor >= CONFIRMED_AFTER_MS) return 'confirmed';
  return shownFor >= SCANNED_AFTER_MS ? 'scanned' : undefined;
}

/**
 * Requires 64 hexadecimal digits in small letters. A missing header becomes an empty text and is
 * refused like a malformed one.
 */
export function deviceOf(headers: CloudRequest['headers']): string {
  const device = String(headers['x-orvane-device'] ?? '');
  if (!/^[0-9a-f]{64}$/.test(device)) throw new Refusal(400, '设备标识无效。');
  return device;
}

function cookieHeader(value: string): string {
  // Max-Age is in seconds: 30 days. HttpOnly keeps the value from scripts in a page.
  return `new_api_refresh=${value}; Path=/; HttpOnly; SameSite=Strict; Max-Age=2592000`;
}
