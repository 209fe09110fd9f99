/*
 * Binds a WeChat account to the signed-in one by means of a QR code. Each window's attempt lives
 * in a shared map: a start replaces it and shows the code, and later operations send its ticket. A
 * final status, the timer, a cancel or an error other than a 401 refusal ends it. Ending also
 * aborts whatever request is still running for it.
 */
import type { WeChatAttempt, WeChatBindingState } from '../../shared/account.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { bearer, ServiceError } from './serviceClient.ts';
import { serviceOrigin } from './serviceOrigin.ts';
import { fetchWeChatQrImage } from './signIn.ts';

const LONGEST_ATTEMPT_S = 180;
const REQUEST_TIMEOUT_MS = 16_000;
const NICKNAME_LIMIT = 60;

/**
 * Other statuses get the general text in `post`.
 */
const refusals: { [status: number]: string } = {
  409: '账号或微信已绑定，请重新打开个人资料核对。',
  401: '会话已过期，请重新登录。',
};

interface Attempt {
  account: string;
  /** The account is bound already; the scan only brings its avatar and nickname anew. */
  sync: boolean;
  /**
   * One controller serves the whole attempt, including the loading of the picture.
   */
  abort: AbortController;
  /** The ticket never leaves the core: whoever has it can finish the binding. */
  ticket?: string;
  /**
   * In milliseconds of the system clock; unset until `showCode` has accepted a ticket.
   */
  expiresAt?: number;
  timer?: NodeJS.Timeout;
}

interface BindingCredentials {
  accessToken: string;
  deviceId: string;
}

/** Each window has one at most. */
const attempts = new Map<number, Attempt>();

/**
 * May run twice for one attempt, for example by the timer and then by a failing request; the
 * second run changes nothing.
 */
function end(windowId: number, attempt: Attempt): void {
  clearTimeout(attempt.timer);
  attempt.abort.abort();
  // A newer attempt of the same window stays.
  if (attempts.get(windowId) === attempt) attempts.delete(windowId);
}

function cancel(windowId: number): void {
  const attempt = attempts.get(windowId);
  if (attempt) end(windowId, attempt);
}

async function post(
  operation: string,
  { account, ticket, sync, abort }: Attempt,
  { accessToken, deviceId }: BindingCredentials,
): Promise<JsonObject> {
  // At the start there is no ticket yet, and `JSON.stringify` leaves out the undefined field.
  const reply = await fetch(`${serviceOrigin}/orvane/account/wechat/${operation}`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      'X-Orvane-Device': deviceId,
      ...bearer(accessToken),
    },
    body: JSON.stringify({ account, ticket, ...(sync && { sync }) }),
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.any([abort.signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
  });
  // A body that is no JSON becomes null, so the status still picks the message. This also swallows
  // an abort during reading, which the next line raises again.
  const body: unknown = await reply.json().catch(() => null);
  abort.signal.throwIfAborted();
  const data = reply.ok && isObject(body) && body['success'] === true && body['data'];
  if (isObject(data)) return data;
  throw new ServiceError(refusals[reply.status] ?? '微信绑定未完成，请刷新二维码。', reply.status);
}

async function showCode(
  windowId: number,
  attempt: Attempt,
  { qrUrl, ticket, expiresIn }: JsonObject,
): Promise<WeChatAttempt> {
  const isTicket = typeof ticket === 'string' && /^[\w-]{43}$/.test(ticket);
  const isLifetime = typeof expiresIn === 'number' && expiresIn > 0;
  if (typeof qrUrl !== 'string' || !isTicket || !isLifetime) {
    throw new ServiceError('无效二维码', 400);
  }
  // The service may shorten the lifetime but not stretch it: 60 gives 60,000 ms, while 600 is cut
  // to 180,000 ms.
  const lifetimeMs = Math.min(expiresIn, LONGEST_ATTEMPT_S) * 1_000;
  const expiresAt = Date.now() + lifetimeMs;
  // Ticket and timer are set before the picture loads, so the lifetime covers the loading, and
  // running out aborts it.
  Object.assign(attempt, { ticket, expiresAt });
  attempt.timer = setTimeout(() => end(windowId, attempt), lifetimeMs);
  return { image: await fetchWeChatQrImage(qrUrl, ticket, attempt.abort.signal), expiresAt };
}

function readState(windowId: number, attempt: Attempt, data: JsonObject): WeChatBindingState {
  const { updated, nickname } = data;
  const status = String(data['status']);
  // After one of these the attempt is gone, and a further poll is told "expired". Any other status
  // keeps it for the next step.
  if (['bound', 'conflict', 'expired'].includes(status)) end(windowId, attempt);
  return {
    status,
    updated: updated === true,
    nickname: typeof nickname === 'string' ? nickname.slice(0, NICKNAME_LIMIT) : '',
  };
}

async function run(
  windowId: number,
  account: string,
  operation: string,
  credentials: BindingCredentials,
): Promise<WeChatAttempt | WeChatBindingState> {
  const sync = operation === 'bind-sync';
  // "bind-sync" is no operation of the service: it is sent as "bind-start" with the `sync` flag.
  const isStart = sync || operation === 'bind-start';
  if (isStart) {
    cancel(windowId);
    attempts.set(windowId, { account, sync, abort: new AbortController() });
  }
  const attempt = attempts.get(windowId);
  // Covers a window without an attempt as well as one whose attempt belongs to another account.
  if (attempt?.account !== account) return { status: 'expired' };
  // The timer may fire late, so the clock is asked too. An attempt whose code is not ready has no
  // expiry and counts as expired.
  if (!isStart && Date.now() >= (attempt.expiresAt ?? 0)) return { status: 'expired' };
  try {
    const data = await post(isStart ? 'bind-start' : operation, attempt, credentials);
    return isStart ? await showCode(windowId, attempt, data) : readState(windowId, attempt, data);
  } catch (error) {
    // After a 401 the session is renewed, and the same step comes again.
    if (!(error instanceof ServiceError && error.status === 401)) end(windowId, attempt);
    throw error;
  }
}

export const weChatBinding = {
  operations: new Set(['bind-start', 'bind-sync', 'bind-poll', 'bind-confirm']),
  run,
  cancel,
  // `end` deletes entries during the loop, which a Map's `forEach` allows.
  cancelAll: (): void => attempts.forEach((attempt, windowId) => end(windowId, attempt)),
};
