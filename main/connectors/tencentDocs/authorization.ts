/** The user approves a code on a page of Tencent Docs; the code then fetches the agent's token. */
import { randomBytes } from 'node:crypto';
import { tencentDocsOrigin } from '../../../shared/cloudDocs.ts';
import { mappedOrigin } from '../../cloud/serviceOrigin.ts';
import { isObject } from '../../../shared/jsonObject.ts';

export const tencentAuthTimeoutMs = 300_000;
export const INVALID_AUTH_LINK = '腾讯文档授权链接无效。';

const POLL_LIMIT_MS = 12_000;
/**
 * Kept as text, because `pollTencentDocsToken` turns a numeric code into text before it compares.
 */
const EXPIRED = new Set(['14151', '14152', '400006']);
const PENDING = '11510';
const MEMBERS_ONLY = '400007';

type AuthProgress = { state: 'pending' | 'expired' } | { state: 'approved'; token: string };

/**
 * Eight random bytes give 16 lower-case hex digits, just the form that `isAuthCode` accepts.
 */
export const newTencentAuthCode = (): string => randomBytes(8).toString('hex');

const isAuthCode = (code: string) => /^[0-9a-f]{16}$/.test(code);

export function tencentAuthPageUrl(code: string): string {
  if (!isAuthCode(code)) throw new Error(INVALID_AUTH_LINK);
  const query = `nlc=1&authType=1&code=${code}&mcp_source=desktop`;
  return `${tencentDocsOrigin}/scenario/open-claw.html?${query}`;
}

export function isTencentAuthPageUrl(address: string): boolean {
  const code = URL.parse(address)?.searchParams.get('code') ?? '';
  // The address must equal the one built from its own code, so an extra parameter or another order
  // fails. The code is checked first, since building the address throws on a bad one.
  return isAuthCode(code) && tencentAuthPageUrl(code) === address;
}

/**
 * Visible ASCII only, so blanks, line breaks and control characters are refused.
 */
export const isTencentDocsToken = (value: unknown): value is string =>
  typeof value === 'string' && /^[!-~]{5,4096}$/.test(value);

async function fetchAnswer(code: string, signal: AbortSignal): Promise<unknown> {
  const address = `${mappedOrigin(tencentDocsOrigin)}/oauth/v2/mcp/token/get?code=${code}`;
  const response = await fetch(address, {
    cache: 'no-store',
    redirect: 'error',
    credentials: 'omit',
    signal: AbortSignal.any([signal, AbortSignal.timeout(POLL_LIMIT_MS)]),
  });
  // An unsuccessful response has its body dropped and resolves to undefined, which the caller
  // treats like a failed request.
  return response.ok ? response.json() : response.body?.cancel();
}

export async function pollTencentDocsToken(
  code: string,
  signal: AbortSignal,
): Promise<AuthProgress> {
  if (!isAuthCode(code)) throw new Error(INVALID_AUTH_LINK);
  // The order matters: every failure becomes undefined, then the caller's own stop is thrown again
  // with its reason. The time limit of a single request does not abort the caller's signal, so it
  // ends in the message to try again.
  const answer = await fetchAnswer(code, signal).catch(() => undefined);
  signal.throwIfAborted();
  if (!isObject(answer)) throw new Error('暂时无法验证腾讯文档授权，请稍后重试。');
  const { ret: given = '', data } = answer;
  // 11510 and `"11510"` become the same text; a missing or null code becomes empty, which is
  // accepted below if a valid token comes with it.
  const ret = typeof given === 'number' ? String(given) : (given ?? '');
  const { expired, token } = isObject(data) ? data : {};
  // Tested before the token, so an answer that is marked expired never approves, even with code 0.
  if (expired === true || (typeof ret === 'string' && EXPIRED.has(ret)))
    return { state: 'expired' };
  if (ret === PENDING) return { state: 'pending' };
  if (ret === MEMBERS_ONLY) throw new Error('腾讯文档提示此授权需要会员权限。');
  if ((ret === '0' || ret === '') && isTencentDocsToken(token)) return { state: 'approved', token };
  throw new Error('腾讯文档尚未返回可用授权，请核对官方页面的提示。');
}
