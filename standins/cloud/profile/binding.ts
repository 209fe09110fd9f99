/*
 * Binds a WeChat identity to an account that is logged in, or refreshes the nickname of one
 * already bound. The client starts an attempt and gets a code, polls until the status is
 * 'confirm', then confirms, and only that last step changes the account. Attempts live in memory
 * by ticket and belong to one account on one device. A control route can set the status of the
 * open attempts, to play what the phone would do.
 */
import { randomBytes } from 'node:crypto';
import { deviceOf, newQrCode, playedScan } from '../account.ts';
import { type CloudRequest, ok, Refusal, type Route, type Service, textOf } from '../contract.ts';
import type { Account } from '../state.ts';
import { DEMO_WECHAT, profileOf } from './details.ts';

const CODE_S = 180;
const WECHAT_NICKNAME = '微信演示用户';

interface Attempt {
  account: Account;
  device: string;
  sync: boolean;
  shownAt: number;
  /** Given through the control route, which holds over the phone played here. */
  status?: string;
}

export function bindingRoutes(service: Service): Route[] {
  const { state, now } = service;
  const attempts = new Map<string, Attempt>();

  // Age comes first, so even a status set by the control route ends after 180 seconds. A confirmed
  // scan is reported as 'confirm', since the client still has to take the last step; other
  // statuses pass unchanged.
  function statusOf(attempt: Attempt): string {
    if (now() > attempt.shownAt + CODE_S * 1_000) return 'expired';
    const status = attempt.status ?? playedScan(service, attempt.shownAt) ?? 'pending';
    return status === 'confirmed' ? 'confirm' : status;
  }

  // A ticket of another account or device looks just like an unknown one, and poll reports both as
  // 'expired'.
  function findAttempt({ account, body, headers }: CloudRequest): Attempt | undefined {
    const attempt = attempts.get(textOf(body['ticket']));
    const isOwn = attempt?.account === account && attempt.device === deviceOf(headers);
    return isOwn ? attempt : undefined;
  }

  function start({ account, body, headers }: CloudRequest) {
    const sync = body['sync'] === true;
    // Syncing needs a bound account and binding an unbound one; a client with an outdated view
    // gets 409 either way.
    if (sync !== (account.wechat !== null)) throw new Refusal(409, '绑定状态已变化。');
    const code = newQrCode(service);
    attempts.set(code.ticket, { account, device: deviceOf(headers), sync, shownAt: now() });
    return { ...code, expiresIn: CODE_S };
  }

  function poll(request: CloudRequest) {
    const attempt = findAttempt(request);
    return { status: attempt ? statusOf(attempt) : 'expired' };
  }

  function confirm(request: CloudRequest) {
    const attempt = findAttempt(request);
    if (!attempt || statusOf(attempt) !== 'confirm') return poll(request);
    // Removed before the change, so a ticket works once; confirming again gives 'expired'. The
    // account is checked again below, because two attempts may have started before either was
    // confirmed.
    attempts.delete(textOf(request.body['ticket']));
    const { account, sync } = attempt;
    if (sync) profileOf(service, account).nickname = WECHAT_NICKNAME;
    else if (account.wechat !== null) throw new Refusal(409, '账号已绑定微信。');
    else account.wechat = freeIdentity();
    state.save();
    return { status: 'bound', updated: sync, nickname: sync ? WECHAT_NICKNAME : '' };
  }

  /** There is one phone; were it the only identity, a second account could never bind. */
  function freeIdentity(): string {
    if (!state.accountOfWechat(DEMO_WECHAT)) return DEMO_WECHAT;
    return `${DEMO_WECHAT}-${randomBytes(4).toString('hex')}`;
  }

  const steps = Object.entries({ start, poll, confirm }).map(([name, step]): Route => ({
    method: 'POST',
    path: new RegExp(`^/orvane/account/wechat/bind-${name}$`),
    credential: 'access',
    // The body must name the account of the login, so a page left open under another account
    // cannot bind the wrong one.
    answer: (request) => {
      if (request.body['account'] === request.account.username) return ok(step(request));
      throw new Refusal(403, '账号与登录不一致。');
    },
  }));
  return [
    ...steps,
    {
      method: 'POST',
      path: /^\/__control\/wechat-binding$/,
      credential: 'control',
      // `scanned`, `confirm`, `conflict` or `expired`, for every code that is shown.
      answer: ({ body }) => {
        // Reaches only the attempts that exist now; a later one starts without a status.
        for (const attempt of attempts.values()) attempt.status = textOf(body['status']);
        return ok(null);
      },
    },
  ];
}
