/*
 * Answers requests to WeChat's official-account interface from one account held in memory. A
 * request is first turned into a plain record of fields; then it either asks for a token or,
 * carrying one issued here, goes to `answerWeChat`, which changes the shared account object in
 * place. After a successful call the account is written to the file, if one was given. A
 * `CodedRefusal` thrown on the way becomes a reply with `errcode`, while other errors, such as a
 * body that is not JSON, go on to the caller.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { CodedRefusal } from './codedRefusal.ts';
import type { Double, ServiceReply, ServiceRequest } from './contract.ts';
import {
  answerWeChat,
  newOfficialAccount,
  type OfficialAccount,
} from './weChat/officialAccount.ts';

type Fields = Record<string, unknown>;

/** The official-account interface, with one account. */
export interface WeChatDouble extends Double {
  appId: string;
  secret: string;
  /** Change it as the account's back office would. */
  account: OfficialAccount;
}

/** Ids that are too long for a number are sent as numbers all the same. */
const withLongNumbers = (answer: Fields) =>
  JSON.stringify(answer).replaceAll(/"(msg_id|msgid)":"(\d+)"/g, '"$1":$2');

/**
 * Paths whose body is a multipart form, each with the query parameter it can't do without:
 * `/cgi-bin/media/upload` without `type` is refused with 41005 before its body is read.
 */
const uploadPaths = new Map([
  ['/cgi-bin/material/add_material', 'type'],
  ['/cgi-bin/media/upload', 'type'],
  ['/cgi-bin/media/uploadimg', ''],
  ['/customservice/kfaccount/uploadheadimg', 'kf_account'],
]);

async function readUpload({ headers, body, query, path }: ServiceRequest): Promise<Fields> {
  const type = headers['content-type'] ?? '';
  const needed = uploadPaths.get(path);
  if (!type.startsWith('multipart/form-data') || (needed && !query.get(needed))) {
    throw new CodedRefusal(41005, 'media data missing');
  }
  // `Response` is used for its multipart parser. The request's own content type must be passed on,
  // because it holds the boundary between the parts.
  const reply = new Response(new Uint8Array(body), { headers: { 'Content-Type': type } });
  const media = (await reply.formData()).get('media');
  if (!(media instanceof File) || !media.size) throw new CodedRefusal(41005, 'media data missing');
  return { media };
}

/**
 * Uploads are sorted out first, as their body is no JSON. Fields of a GET are texts, so the
 * handlers convert numbers themselves.
 */
async function readGiven(request: ServiceRequest): Promise<Fields> {
  if (uploadPaths.has(request.path)) return readUpload(request);
  if (request.method === 'GET') return Object.fromEntries(request.query);
  return JSON.parse(request.body.toString()) as Fields;
}

function readAccount(file: string | undefined): OfficialAccount {
  if (!file || !existsSync(file)) return newOfficialAccount(Date.now());
  return JSON.parse(readFileSync(file, 'utf8')) as OfficialAccount;
}

/** With a `file`, its account is still the same after a restart. */
export function createWeChat(file?: string): WeChatDouble {
  if (file) mkdirSync(dirname(file), { recursive: true });
  const appId = 'wx0123456789abcdef';
  const secret = 'fedcba9876543210fedcba9876543210';
  const account = readAccount(file);
  // Kept in memory only: after a restart clients need a new token, even when the account comes
  // back from its file. A new token leaves the earlier ones valid.
  const tokens = new Set<string>();

  function issueToken(given: Fields): Fields {
    if (given['appid'] !== appId) throw new CodedRefusal(40013, 'invalid appid');
    if (given['secret'] !== secret) throw new CodedRefusal(40125, 'invalid appsecret');
    const token = randomUUID();
    tokens.add(token);
    return { access_token: token, expires_in: 7_200 };
  }

  async function answer(request: ServiceRequest): Promise<ServiceReply> {
    const headers = { 'Content-Type': 'application/json' };
    try {
      const given = await readGiven(request);
      if (request.path === '/cgi-bin/stable_token') return { body: issueToken(given) };
      if (!tokens.has(request.query.get('access_token') ?? '')) {
        throw new CodedRefusal(40001, 'invalid credential, access_token is invalid or not latest');
      }
      const done = answerWeChat(account, request.path, given, Date.now());
      // A refusal throws before this line, so the file keeps the state after the last call that
      // succeeded.
      if (file) writeFileSync(file, JSON.stringify(account));
      return { headers, body: withLongNumbers(done) };
    } catch (error) {
      if (!(error instanceof CodedRefusal)) throw error;
      return { body: { errcode: error.code, errmsg: error.message } };
    }
  }

  const credentials = `微信公众号: 本机接入教程 AppID ${appId}, AppSecret ${secret}`;
  return { origin: 'https://api.weixin.qq.com', credentials, appId, secret, account, answer };
}
