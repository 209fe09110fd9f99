/*
 * Sends requests to the WeCom API and lets through only answers that report success.
 * `callWeComApi` puts the query into the address, reads a bounded JSON answer and sorts failures
 * into two kinds: no usable answer, or an error code from WeCom. `fetchWeComToken` is built on it
 * and gets the access token that other calls then pass in their query.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { readWithin, requestOutside } from '../outsideRequests.ts';

const API_ORIGIN = 'https://qyapi.weixin.qq.com';
const TIMEOUT_MS = 15_000;
const LONGEST_ANSWER = 32 * 1024 * 1024;

export class WeComApiError extends Error {
  readonly code: number;
  constructor(code: number) {
    super(`企业微信返回错误码 ${code}，请检查应用凭据和可信 IP。`);
    this.name = 'WeComApiError';
    this.code = code;
  }
}

async function readAnswer(reply: Response): Promise<unknown> {
  // A failed status or an empty body ends as null, which the caller reports like a lost
  // connection.
  const bytes = reply.ok && (await readWithin(reply, LONGEST_ANSWER));
  return bytes ? JSON.parse(bytes.toString()) : null;
}

export async function callWeComApi(
  path: string,
  query: Record<string, string>,
  body?: JsonObject,
): Promise<JsonObject> {
  const address = new URL(`${API_ORIGIN}/cgi-bin/${path}?${new URLSearchParams(query)}`);
  const headers = { 'Content-Type': 'application/json' };
  // Without a body this is undefined, and spreading it below adds no method, headers or body.
  const request = body && { method: 'POST', headers, body: JSON.stringify(body) };
  // The cause stays here: it could name the address, and with it the credentials.
  const answer = await requestOutside(address, { ...request, timeoutMs: TIMEOUT_MS })
    .then(readAnswer)
    .catch(() => null);
  if (!isObject(answer) || typeof answer['errcode'] !== 'number') {
    throw new Error('未能取得企业微信接口响应，请检查网络。');
  }
  // Only this error carries a code, so callers can tell a refusal by WeCom from a network failure.
  if (answer['errcode'] !== 0) throw new WeComApiError(answer['errcode']);
  return answer;
}

export async function fetchWeComToken(corpId: string, secret: string): Promise<string> {
  const { access_token: token } = await callWeComApi('gettoken', {
    corpid: corpId,
    corpsecret: secret,
  });
  if (typeof token !== 'string' || !token) throw new Error('企业微信未返回访问令牌。');
  return token;
}
