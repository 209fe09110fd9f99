import { isIP } from 'node:net';
import { wechatAppOperations } from '../../../shared/channelOperations.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { keepLongIds } from '../../lib/longIds.ts';
import { readWithin, requestOutside } from '../outsideRequests.ts';
import { checkCoverImage } from './weChatTexts.ts';

const API_ORIGIN = 'https://api.weixin.qq.com';
const TIMEOUT_MS = 15_000;
const LONGEST_ANSWER = 32 * 1024 * 1024;

/** WeChat has refused: nothing was done. */
export class WeChatApiError extends Error {
  readonly code: number;
  constructor(
    code: number,
    message = `微信接口返回错误码 ${code}。请检查公众号权限和 IP 白名单。`,
  ) {
    super(message);
    this.name = 'WeChatApiError';
    this.code = code;
  }
}

const ONLY_A_FILE =
  '这是图片或语音素材，微信返回的是文件本身，这里没有可读的文字。请在公众号后台查看。';
const UNKNOWN_RELEASE = '微信提交结果待核实，请先在公众号后台查看记录。';
const unansweredTexts: Record<string, string> = {
  '/cgi-bin/draft/add': '未收到微信草稿箱的确认。请先到公众号草稿箱核对是否已创建，再重试。',
  '/cgi-bin/freepublish/submit': UNKNOWN_RELEASE,
  '/cgi-bin/message/mass/sendall': UNKNOWN_RELEASE,
  '/cgi-bin/message/mass/send': UNKNOWN_RELEASE,
};

function describeEndpoint(endpoint: string): { path: string; mode: string } {
  if (endpoint.startsWith('app:')) {
    const name = endpoint.slice('app:'.length);
    const operation = Object.hasOwn(wechatAppOperations, name) && wechatAppOperations[name];
    if (!operation) throw new Error('未知公众号操作。');
    return operation;
  }
  const path = endpoint.startsWith('datacube/') ? `/${endpoint}` : `/cgi-bin/${endpoint}`;
  if (endpoint === 'draft/count') return { path, mode: 'R' };
  return { path, mode: endpoint === 'material/add_material' ? 'F' : 'Q' };
}

/** What to say of a request to this endpoint that has left without an answer. */
export function unansweredText(endpoint: string): string {
  const { path } = describeEndpoint(endpoint);
  return unansweredTexts[path] ?? '未能获取微信接口响应，请检查网络后重试。';
}

function uploadQuery(endpoint: string, { kf_account: account }: JsonObject): object {
  if (endpoint === 'app:service_avatar') return { kf_account: account };
  return endpoint === 'app:article_image' ? {} : { type: 'image' };
}

function mediaForm(payload: JsonObject): FormData {
  const { bytes, type, name } = checkCoverImage(payload);
  const form = new FormData();
  form.set('media', new Blob([bytes], { type }), name);
  return form;
}

function buildRequest(endpoint: string, payload: JsonObject, token: string | undefined) {
  const { path, mode } = describeEndpoint(endpoint);
  const isInQuery = mode === 'R' || mode === 'D';
  const isUpload = mode === 'F';
  const query = isInQuery ? payload : isUpload ? uploadQuery(endpoint, payload) : {};
  const address = new URL(API_ORIGIN + path);
  for (const [name, value] of Object.entries(query)) {
    address.searchParams.set(name, String(value));
  }
  if (token !== undefined) address.searchParams.set('access_token', token);
  if (isInQuery) return { address, request: { method: 'GET' } };
  if (isUpload) return { address, request: { method: 'POST', body: mediaForm(payload) } };
  const headers = { 'Content-Type': 'application/json' };
  return { address, request: { method: 'POST', headers, body: JSON.stringify(payload) } };
}

/** Pictures and sounds come themselves, not their description. */
const isFile = (endpoint: string, bytes: Buffer) =>
  endpoint === 'app:material_get' && !/^\s*[{<]/.test(bytes.toString('latin1', 0, 20));

/** Null for anything but a successful answer that holds an object. */
async function readAnswer(endpoint: string, reply: Response): Promise<JsonObject | 'file' | null> {
  const bytes = reply.ok && (await readWithin(reply, LONGEST_ANSWER));
  if (bytes && isFile(endpoint, bytes)) return 'file';
  const answer: unknown = bytes ? JSON.parse(bytes.toString(), keepLongIds) : null;
  return isObject(answer) ? answer : null;
}

function refusal(endpoint: string, code: number, text: unknown): WeChatApiError {
  const address = /invalid ip\s+([\d.:a-f]+)/i.exec(typeof text === 'string' ? text : '')?.[1];
  if (endpoint !== 'stable_token' || code !== 40164 || !address || !isIP(address)) {
    return new WeChatApiError(code);
  }
  return new WeChatApiError(
    code,
    `请将本机出口 IP ${address} 添加到公众号的 API IP 白名单，再重新验证。`,
  );
}

/**
 * Asks the official-account API. `endpoint` is a path below `/cgi-bin/`, one that begins with
 * `datacube/`, or `app:` and a name of `wechatAppOperations`.
 */
export async function callWeChatApi(
  endpoint: string,
  payload: JsonObject,
  token?: string,
): Promise<JsonObject> {
  const { address, request } = buildRequest(endpoint, payload, token);
  // The cause stays here: it could name the address, and with it the token.
  const answer = await requestOutside(address, { ...request, timeoutMs: TIMEOUT_MS })
    .then((reply) => readAnswer(endpoint, reply))
    .catch(() => null);
  if (!answer) throw new Error(unansweredText(endpoint));
  if (answer === 'file') throw new Error(ONLY_A_FILE);
  const { errcode, errmsg } = answer;
  const isCodeText = typeof errcode === 'string' && /^-?\d+$/.test(errcode);
  const code = isCodeText ? Number(errcode) : errcode;
  if (typeof code === 'number' && code !== 0) throw refusal(endpoint, code, errmsg);
  return isCodeText ? { ...answer, errcode: code } : answer;
}

export async function fetchStableToken(appId: string, secret: string): Promise<string> {
  const { access_token: token } = await callWeChatApi('stable_token', {
    grant_type: 'client_credential',
    appid: appId,
    secret,
    force_refresh: false,
  });
  if (typeof token !== 'string' || !token) throw new Error('微信未返回有效授权。');
  return token;
}
