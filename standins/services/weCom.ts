/*
 * Answers the interface calls of a WeCom app and serves the file downloads they lead to. The first
 * double issues tokens, checks them and passes most calls on to `readCompany`; asked for a file,
 * it puts a cookie into the module's `openDownloads` map and answers an address. The second double
 * exchanges that cookie for the bytes, so both have to live in the same process. A client goes
 * from token to download address to file.
 */
import { randomUUID } from 'node:crypto';
import { CodedRefusal } from './codedRefusal.ts';
import type { Double, ServiceReply, ServiceRequest } from './contract.ts';
import { companyGuide, findDriveFile, readCompany } from './weCom/company.ts';

type Fields = Record<string, unknown>;

interface WeComDouble extends Double {
  corpId: string;
  agentId: string;
  secret: string;
}

/** Each download comes from the other of its two addresses. */
const downloadAddresses = [
  'https://drive.weixin.qq.com/diskagent/download',
  'https://ddnode.weixin.qq.com/file',
] as const;
const COOKIE = 'authkey';
/** What may be fetched from the download origin, by the cookie that goes with it. */
const openDownloads = new Map<string, string>();

function openDownload(fileId: string): Fields {
  // Called only for its refusal: an unknown file must fail here, before a cookie exists for it.
  findDriveFile(fileId);
  const cookie = randomUUID();
  // The map's size before the new entry picks the address: the first download gets `drive`, the
  // second `ddnode`. Entries are never removed, which keeps the turns even and lets a cookie be
  // used again.
  const address = downloadAddresses[openDownloads.size % downloadAddresses.length]!;
  openDownloads.set(cookie, fileId);
  return {
    errcode: 0,
    errmsg: 'ok',
    download_url: `${address}?id=${fileId}`,
    cookie_name: COOKIE,
    cookie_value: cookie,
  };
}

/** The interface of a company's WeCom, with one app. */
export function createWeCom(): WeComDouble {
  const corpId = 'ww0123456789abcdef';
  const agentId = '1000002';
  const secret = 'demo-wecom-app-secret-0123456789abcdefghijk';
  const tokens = new Set<string>();

  function issueToken(query: URLSearchParams): Fields {
    if (query.get('corpid') !== corpId) throw new CodedRefusal(40_013, 'invalid corpid');
    if (query.get('corpsecret') !== secret) throw new CodedRefusal(40_001, 'invalid credential');
    const token = randomUUID();
    tokens.add(token);
    return { errcode: 0, errmsg: 'ok', access_token: token, expires_in: 7_200 };
  }

  function run({ path, query, body }: ServiceRequest): Fields {
    const name = path.replace('/cgi-bin/', '');
    // Has to come before the token check, as a client has no token yet when it asks for one.
    if (name === 'gettoken') return issueToken(query);
    if (!tokens.has(query.get('access_token') ?? '')) {
      throw new CodedRefusal(40_014, 'invalid access_token');
    }
    // Answered from the query alone, before the body is parsed; an empty body would make
    // `JSON.parse` throw an error that is no refusal.
    if (name === 'agent/get') {
      if (query.get('agentid') !== agentId) throw new CodedRefusal(40_056, 'invalid agentid');
      return { errcode: 0, errmsg: 'ok', agentid: Number(agentId), name: '示例科技助手' };
    }
    const given = JSON.parse(body.toString()) as Fields;
    if (name === 'wedrive/file_download') return openDownload(String(given['fileid']));
    return readCompany(name, given);
  }

  return {
    origin: 'https://qyapi.weixin.qq.com',
    credentials: `企业微信文档: 自建应用 CorpID ${corpId}, AgentId ${agentId}, Secret ${secret} (${companyGuide})`,
    corpId,
    agentId,
    secret,
    answer(request): ServiceReply {
      try {
        return { body: run(request) };
      } catch (error) {
        if (!(error instanceof CodedRefusal)) throw error;
        return { body: { errcode: error.code, errmsg: error.message } };
      }
    },
  };
}

/** Where files of the drive come from. */
export function createWeComFiles(): Double {
  return {
    origin: new URL(downloadAddresses[0]).origin,
    aliases: [new URL(downloadAddresses[1]).origin],
    answer({ headers, query }): ServiceReply {
      const cookie = (headers.cookie ?? '').replace(`${COOKIE}=`, '');
      const fileId = openDownloads.get(cookie);
      // The cookie must belong to the file asked for, so one download's cookie doesn't open
      // another file.
      if (!fileId || fileId !== query.get('id')) return { status: 403, body: 'no authkey' };
      return { body: findDriveFile(fileId) };
    },
  };
}
