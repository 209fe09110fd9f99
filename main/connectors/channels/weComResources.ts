/*
 * Reads from WeCom's drive, documents and smart sheets on behalf of a connected app. The table
 * `resources` gives the path, the ids and the body for each kind of request; `buildRequest` checks
 * the input against it before anything is sent. A fresh token is then fetched and the call made. A
 * download needs a second step, since its answer holds just an address and a cookie, with which
 * the file itself is fetched. `assertActive` runs again between the network steps, so a throw
 * there stops the rest.
 */
import type { JsonObject } from '../../../shared/jsonObject.ts';
import { readWithin, requestOutside } from '../outsideRequests.ts';
import { callWeComApi, fetchWeComToken } from './weComApi.ts';

/** The only places from which files of the drive are taken. */
const downloadOrigins = ['https://drive.weixin.qq.com', 'https://ddnode.weixin.qq.com'];
const TIMEOUT_MS = 15_000;
const LARGEST_FILE = 8 * 1024 * 1024;
const MOST_ENTRIES = 50;

type Ids = Record<'space' | 'user' | 'folder' | 'file' | 'doc' | 'sheet', string>;

interface Resource {
  path: string;
  /**
   * The ids that `buildRequest` checks and passes on; `body` may use no others, because the cast
   * to `Ids` hides a missing one.
   */
  ids: readonly (keyof Ids)[];
  body: (ids: Ids, start: number) => JsonObject;
}

const resources: Readonly<Record<string, Resource>> = {
  driveList: {
    path: 'wedrive/file_list',
    ids: ['user', 'space', 'folder'],
    // Without a folder the space's own id serves as the parent, which lists its top level.
    body: ({ user, space, folder }, start) => ({
      userid: user,
      spaceid: space,
      fatherid: folder || space,
      sort_type: 1,
      start,
      limit: MOST_ENTRIES,
    }),
  },
  driveDownload: {
    path: 'wedrive/file_download',
    ids: ['user', 'file'],
    body: ({ user, file }) => ({ userid: user, fileid: file }),
  },
  docRead: { path: 'wedoc/document/get', ids: ['doc'], body: ({ doc }) => ({ docid: doc }) },
  sheetRead: {
    path: 'wedoc/smartsheet/get_records',
    ids: ['doc', 'sheet'],
    body: ({ doc, sheet }, start) => ({
      docid: doc,
      sheet_id: sheet,
      offset: start,
      limit: MOST_ENTRIES,
    }),
  },
};

function checkId(name: string, value: unknown): string {
  // Only the folder may be left out; the empty text makes `driveList` fall back to the space.
  if (name === 'folder' && (value === undefined || value === '')) return '';
  if (typeof value === 'string' && /^[\w@.-]{1,256}$/.test(value)) return value;
  throw new Error('企业微信文档或资源 ID 格式无效。');
}

function buildRequest({ kind, start = 0, ...given }: JsonObject) {
  // `hasOwn` keeps inherited names such as "constructor" from passing as a kind.
  const resource =
    typeof kind === 'string' && Object.hasOwn(resources, kind) ? resources[kind] : undefined;
  if (!resource) throw new Error('未知的企业微信资源操作。');
  const ids = Object.fromEntries(resource.ids.map((name) => [name, checkId(name, given[name])]));
  // The default of 0 replaces only undefined; null or "50" is refused. The check also covers kinds
  // whose body ignores `start`.
  if (!Number.isSafeInteger(start) || Number(start) < 0 || Number(start) > 10_000_000) {
    throw new Error('企业微信分页参数无效。');
  }
  return { path: resource.path, body: resource.body(ids as Ids, Number(start)) };
}

function checkDownload(answer: JsonObject): { address: URL; cookie: string } {
  const { download_url: url, cookie_name: name, cookie_value: value } = answer;
  const address = typeof url === 'string' ? URL.parse(url) : null;
  // The value may hold visible ASCII except the semicolon (\x3b), which would end it and begin
  // another cookie. The origin is compared whole, so scheme and port count too.
  const isSound =
    address !== null &&
    downloadOrigins.includes(address.origin) &&
    !address.username &&
    !address.password &&
    typeof name === 'string' &&
    /^[\w-]+$/.test(name) &&
    typeof value === 'string' &&
    /^[\x21-\x3a\x3c-\x7e]+$/.test(value);
  if (!isSound) throw new Error('企业微信返回的微盘下载地址无效。');
  return { address, cookie: `${name}=${value}` };
}

/** Null when the file is too large. */
async function fetchFile(address: URL, cookie: string): Promise<Buffer | null> {
  const reply = await requestOutside(address, {
    headers: { Cookie: cookie },
    timeoutMs: TIMEOUT_MS,
  });
  if (reply.ok && reply.body) return readWithin(reply, LARGEST_FILE);
  // An unread body would keep its connection busy, so it is cancelled before the failure is
  // reported.
  await reply.body?.cancel();
  throw new Error(`The download answers ${reply.status}`);
}

async function download(answer: JsonObject, assertActive: () => void) {
  const { address, cookie } = checkDownload(answer);
  assertActive();
  // The cause stays here: it could name the address.
  const bytes = await fetchFile(address, cookie).catch(() => {
    throw new Error('无法下载微盘文件，请检查成员下载权限。');
  });
  // Null means over the limit, while an empty buffer is a file without content; each gets its own
  // message.
  if (!bytes) throw new Error('只支持预览和导入 8 MiB 以内的微盘文件。');
  if (bytes.length === 0) throw new Error('微盘文件没有内容。');
  return { base64: bytes.toString('base64') };
}

/** Reads a folder of the drive, a file in it, a document or a sheet, as `kind` says. */
export async function readWeComResource(
  { corpId, secret }: { corpId: string; secret: string },
  request: JsonObject,
  assertActive: () => void,
): Promise<JsonObject> {
  // Comes first, so that a malformed request fails before a token is fetched.
  const { path, body } = buildRequest(request);
  const token = await fetchWeComToken(corpId, secret);
  assertActive();
  const answer = await callWeComApi(path, { access_token: token }, body);
  return request['kind'] === 'driveDownload' ? download(answer, assertActive) : answer;
}
