/*
 * Signs an account in, either by password and captcha or by a scanned WeChat code. Both ways end
 * in `completeSignIn`, which turns the access token of the answer into an API key, a list of chat
 * models and a session. The access token opens the account's own requests, the API key only the
 * model list. The WeChat way begins with a ticket and is polled with it until a sign-in comes
 * instead of a state. No state is kept here between calls, so callers pass the ticket, device id
 * and tokens each time.
 */
import { isChatModelName, isRetiredCloudModel } from '../../shared/cloudModels.ts';
import type { Captcha } from '../../shared/account.ts';
import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { type AccountSession, readRefreshCookie } from './accountSession.ts';
import { bearer, fetchServiceBody, fetchServiceJson } from './serviceClient.ts';
import { serviceOrigin, weChatOrigin } from './serviceOrigin.ts';

/** The API token that this product keeps for itself in the account. */
export const DEDICATED_TOKEN = 'Orvane Desktop';
const CATALOG_TIMEOUT_MS = 5_000;
const CAPTCHA_TIMEOUT_MS = 10_000;
const QR_TIMEOUT_MS = 10_000;
const QR_LIMIT_BYTES = 1_048_576;

export interface SignInResult {
  apiKey: string;
  models: string[];
  username: string;
  storageId: string;
  apiUrl: string;
  session: AccountSession;
}

/**
 * Guards the id both when it arrives with the picture and when it goes back as a header.
 */
const isCaptchaId = (id: unknown) => typeof id === 'string' && /^[\w-]{32}$/.test(id);
const textOr = (value: unknown, fallback: string) =>
  typeof value === 'string' && value ? value : fallback;

/**
 * A missing or malformed part becomes an empty record, so lookups can be chained without a check
 * at each level.
 */
function recordAt(body: JsonObject, key: string): JsonObject {
  const value = body[key];
  return isObject(value) ? value : {};
}

export async function fetchCaptcha(): Promise<Captcha> {
  const reply = await fetch(`${serviceOrigin}/orvane/account/captcha`, {
    signal: AbortSignal.timeout(CAPTCHA_TIMEOUT_MS),
  });
  if (!reply.ok) throw new Error('验证码暂时无法加载');
  const captcha: unknown = await reply.json();
  const image = isObject(captcha) ? captcha['image'] : null;
  // The picture is bare base64, and "iVBOR" is how the PNG signature begins in that encoding. A
  // missing image turns into the text "null" or "undefined" and fails here too.
  if (!isObject(captcha) || !isCaptchaId(captcha['id']) || !String(image).startsWith('iVBOR')) {
    throw new Error('验证码格式异常');
  }
  return { id: String(captcha['id']), image: String(image) };
}

export async function signInWithPassword(
  username: string,
  password: string,
  captcha: { id: string; answer: string },
  deviceId: string,
): Promise<SignInResult> {
  // Checked before anything is sent, so a mistyped answer costs no request.
  if (!isCaptchaId(captcha.id) || !/^\d{4}$/.test(captcha.answer)) {
    throw new Error('请输入四位验证码');
  }
  // Only the name is trimmed; spaces in a password may be part of it.
  const name = username.trim();
  if (!name || !password) throw new Error('请输入账号和密码');
  const { body, reply } = await fetchServiceJson('/orvane/account/login', {
    method: 'POST',
    headers: {
      'X-Challenge': captcha.id,
      'X-Answer': captcha.answer,
      ...deviceHeader(deviceId),
    },
    body: JSON.stringify({ username: name, password }),
  });
  return completeSignIn(body, reply, name);
}

/** Finds or makes the dedicated token of the account that just signed in, and lists its models. */
export async function completeSignIn(
  body: JsonObject,
  reply: Response,
  name: string,
): Promise<SignInResult> {
  const data = recordAt(body, 'data');
  const user = recordAt(data, 'user');
  const accessToken = textOr(data['access_token'], '');
  // The service can accept the login and still give no access token, which is told to the user as
  // a further verification to complete.
  if (!accessToken) throw new Error('该账号需要额外验证，请在管理后台完成验证后重试');

  // Only a token with status 1 is reused. Without one, a new token is made under the same name.
  let token = (await findDedicatedTokens(accessToken)).find(({ status }) => status === 1);
  if (!token) {
    await fetchServiceBody('/api/token/', {
      method: 'POST',
      headers: bearer(accessToken),
      body: JSON.stringify({
        name: DEDICATED_TOKEN,
        unlimited_quota: true,
        expired_time: -1,
        group: textOr(user['group'], 'default'),
      }),
    });
    // The answer to the creation is not read, so the search runs again to learn the token's id.
    [token] = await findDedicatedTokens(accessToken);
  }
  if (!token) throw new Error('无法创建 Orvane 专用令牌');
  const apiKey = await fetchTokenKey(accessToken, token.id);
  if (!apiKey) throw new Error('无法获取 Orvane 专用令牌');
  const models = await listChatModels(apiKey);
  if (models.length === 0) throw new Error('该账号还没有可用的对话模型');
  // The refresh token comes as a cookie and not in the body, which is why the reply is handed down
  // to here. Without one, the session has no `refreshCookie` key at all.
  const refreshCookie = readRefreshCookie(reply);
  return {
    apiKey,
    models,
    username: textOr(user['username'], name),
    storageId: textOr(user['storageId'], name),
    apiUrl: serviceOrigin,
    session: { accessToken, ...(refreshCookie ? { refreshCookie } : {}) },
  };
}

interface DedicatedToken {
  id: number | string;
  status: unknown;
}

async function findDedicatedTokens(accessToken: string): Promise<DedicatedToken[]> {
  const query = `keyword=${encodeURIComponent(DEDICATED_TOKEN)}&p=1&size=50`;
  const body = await fetchServiceBody(`/api/token/search?${query}`, {
    headers: bearer(accessToken),
  });
  const items = recordAt(body, 'data')['items'];
  if (!Array.isArray(items)) return [];
  // The search goes by keyword, so the exact name is compared here. Rows without a usable id are
  // dropped, as the key could not be asked for.
  return items.filter(isObject).flatMap(({ id, name, status }) => {
    const usable = typeof id === 'number' || typeof id === 'string';
    return usable && name === DEDICATED_TOKEN ? [{ id, status }] : [];
  });
}

/**
 * Answers an empty string when there is no key; both callers turn that into an error.
 */
async function fetchTokenKey(accessToken: string, id: number | string): Promise<string> {
  const body = await fetchServiceBody(`/api/token/${encodeURIComponent(id)}/key`, {
    method: 'POST',
    headers: bearer(accessToken),
  });
  return textOr(recordAt(body, 'data')['key'], '');
}

/**
 * Unlike `completeSignIn`, this makes no token: without an enabled one the user has to sign in
 * again.
 */
export async function fetchDedicatedKey(accessToken: string): Promise<string> {
  const token = (await findDedicatedTokens(accessToken)).find(({ status }) => status === 1);
  if (!token) throw new Error('Orvane 专用令牌不可用，请重新登录');
  const key = await fetchTokenKey(accessToken, token.id);
  if (!key) throw new Error('无法取得 Orvane 专用令牌');
  return key;
}

/** The ids that the catalogue calls chat models, or null when it cannot be read. */
async function fetchChatCatalog(): Promise<Set<unknown> | null> {
  try {
    const reply = await fetch(`${serviceOrigin}/orvane/models/catalog.json`, {
      cache: 'no-store',
      redirect: 'error',
      signal: AbortSignal.timeout(CATALOG_TIMEOUT_MS),
    });
    const catalog: unknown = reply.ok ? await reply.json() : null;
    // Null sends `listChatModels` back to judging by name. An empty `models` array is different:
    // it gives an empty set, which lets no model through.
    if (!isObject(catalog) || catalog['version'] !== 1) return null;
    if (!Array.isArray(catalog['models'])) return null;
    const models = catalog['models'].filter(isObject);
    return new Set(models.filter(({ kind }) => kind === 'chat').map(({ id }) => id));
  } catch {
    // A timeout, a redirect or broken JSON must not stop the sign-in, so these count as no
    // catalogue.
    return null;
  }
}

export async function listChatModels(dedicatedKey: string): Promise<string[]> {
  const body = await fetchServiceBody('/v1/models', { headers: bearer(dedicatedKey) });
  const listed = Array.isArray(body['data']) ? body['data'] : [];
  const ids = listed.map((model: unknown) => (isObject(model) ? model['id'] : null));
  const catalog = await fetchChatCatalog();
  // An id has 1 to 150 characters and starts with a letter or digit. Retired models are dropped
  // even if the catalogue lists them; the name decides only when there is no catalogue.
  const usable = ids.filter(
    (id): id is string =>
      typeof id === 'string' &&
      /^[a-z0-9][\w.:/-]{0,149}$/i.test(id) &&
      !isRetiredCloudModel(id) &&
      (catalog ? catalog.has(id) : isChatModelName(id)),
  );
  return sortModels([...new Set(usable)]);
}

/**
 * GPT models come first, then Claude, then the rest, each group in alphabetical order: "qwen-a",
 * "claude-b", "gpt-c" becomes "gpt-c", "claude-b", "qwen-a". It sorts in place, so it needs an
 * array that nobody else holds.
 */
function sortModels(ids: string[]): string[] {
  const group = (id: string) => {
    const name = id.toLowerCase();
    if (name.startsWith('gpt')) return 0;
    return name.startsWith('claude') ? 1 : 2;
  };
  return ids.sort((left, right) => group(left) - group(right) || left.localeCompare(right));
}

export async function listAccountChatModels(accessToken: string): Promise<string[]> {
  return listChatModels(await fetchDedicatedKey(accessToken));
}

interface WeChatLogin {
  ticket: string;
  qrUrl: string;
  expiresIn: number;
}

const deviceHeader = (deviceId: string) => {
  // Throws while the headers are being built, so no request leaves with a malformed device id.
  if (!/^[0-9a-f]{64}$/i.test(deviceId)) throw new Error('设备信息无效');
  return { 'X-Orvane-Device': deviceId };
};

export async function startWeChatLogin(
  deviceId: string,
  signal: AbortSignal,
): Promise<WeChatLogin> {
  const body = await fetchServiceBody('/orvane/account/wechat/start', {
    method: 'POST',
    headers: deviceHeader(deviceId),
    body: '{}',
    cache: 'no-store',
    signal,
  });
  const { ticket, qrUrl, expiresIn } = recordAt(body, 'data');
  // `fetchServiceJson` refuses only an explicit `success: false`, so a missing flag is caught
  // here. The finite check matters because JSON such as 1e999 parses to Infinity.
  if (
    body['success'] !== true ||
    typeof ticket !== 'string' ||
    !ticket.trim() ||
    typeof qrUrl !== 'string' ||
    typeof expiresIn !== 'number' ||
    !(Number.isFinite(expiresIn) && expiresIn > 0)
  ) {
    throw new Error('微信登录二维码无效');
  }
  return { ticket, qrUrl, expiresIn };
}

/**
 * The type below is derived from this list, so a new state is added in one place.
 */
const pollStates = ['pending', 'scanned', 'unlinked', 'expired'] as const;
export type WeChatPollState = (typeof pollStates)[number];

/**
 * Answers a state as long as there is no sign-in, and the complete result once there is one.
 * `register` goes into the body only when it is true.
 */
export async function pollWeChatLogin(
  ticket: string,
  deviceId: string,
  signal: AbortSignal,
  register: boolean,
): Promise<WeChatPollState | SignInResult> {
  const { body, reply } = await fetchServiceJson('/orvane/account/wechat/poll', {
    method: 'POST',
    headers: deviceHeader(deviceId),
    body: JSON.stringify(register ? { ticket, register } : { ticket }),
    cache: 'no-store',
    signal,
  });
  // An abort that comes just after the answer still counts, so that `completeSignIn` does not
  // create a token for an abandoned login.
  signal.throwIfAborted();
  if (body['success'] !== true) throw new Error('微信登录未完成');
  const data = recordAt(body, 'data');
  // A status outside the list falls through and must then bring a user name and an access token.
  const state = pollStates.find((known) => known === data['status']);
  if (state) return state;
  const username = textOr(recordAt(data, 'user')['username'], '').trim();
  if (!username || !data['access_token']) throw new Error('微信登录信息无效');
  return completeSignIn(body, reply, username);
}

/** The picture of a QR code as a data URL, from the official address and nowhere else. */
export async function fetchWeChatQrImage(
  address: string,
  ticket: string,
  signal: AbortSignal,
): Promise<string> {
  if (!isQrAddress(address, ticket)) throw new Error('微信二维码链接无效');
  // Only this address was checked, so a redirect is an error instead of being followed elsewhere.
  const reply = await fetch(address, {
    credentials: 'omit',
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(QR_TIMEOUT_MS)]),
  });
  // A declared size over 1 MiB is refused before the body is read. A missing header counts as 0,
  // so the real length is compared again below.
  const declared = Number(reply.headers.get('content-length') ?? 0);
  if (!reply.ok || declared > QR_LIMIT_BYTES) throw new Error('微信二维码加载失败');
  const bytes = Buffer.from(await reply.arrayBuffer());
  // The type comes from the first eight bytes, not from the reply's headers. A JPEG starting
  // "ffd8ffe0" matches the first mark.
  const head = bytes.toString('hex', 0, 8);
  const type = pictureTypes.find(({ mark }) => head.startsWith(mark))?.type;
  if (!type || bytes.length > QR_LIMIT_BYTES) throw new Error('微信二维码格式无效');
  return `data:${type};base64,${bytes.toString('base64')}`;
}

const pictureTypes = [
  { mark: 'ffd8ff', type: 'image/jpeg' },
  { mark: '89504e470d0a1a0a', type: 'image/png' },
];

function isQrAddress(address: string, ticket: string): boolean {
  const url = URL.parse(address);
  if (!url || url.origin !== weChatOrigin || url.pathname !== '/cgi-bin/showqrcode') return false;
  // The address needs a ticket of its own, which is not the login ticket compared below.
  if (url.username || url.password || !url.searchParams.get('ticket')) return false;
  // The login ticket must not travel in the picture's address. Decoding first also finds a
  // percent-encoded copy.
  return !decodeURIComponent(url.href).includes(ticket);
}
