/** Official accounts: connected by their credentials, or authorised by scan through the cloud. */
import { AccountChangedError } from '../../cloud/accountSwitch.ts';
import { canEncrypt } from '../../cloud/secureStorage.ts';
import {
  readSecureStore,
  removeSecureStore,
  secureStorePath,
  writeSecureStore,
} from '../../cloud/secureStore.ts';
import { ServiceError } from '../../cloud/serviceClient.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { ChannelCall, ChannelWork } from './channelCall.ts';
import { dropUnreadableRecords } from './publishing/publicationRecords.ts';
import type { WeChatAccount } from './publishing/publishingOperations.ts';
import { callWeChatApi, fetchStableToken, unansweredText, WeChatApiError } from './weChatApi.ts';
import { trimmedText } from './weChatTexts.ts';

const ACCOUNT_CHANGED = '公众号账号已变化，请刷新。';
/** WeChat no longer takes the credentials. */
const lapsedCodes = [40001, 40125];
/** These ask page after page, for which one token will do. */
const pagedOperations = ['wechatArticles', 'wechatMassHistory'];

interface WeChatRecord {
  appId: string;
  secret: string;
  state: 'connected' | 'expired';
  /** When the credentials last worked, in Unix seconds. */
  verified: number;
}

async function readRecord(owner: string): Promise<WeChatRecord | null> {
  return (await readSecureStore(secureStorePath(owner))) as WeChatRecord | null;
}

function writeRecord(owner: string, record: Omit<WeChatRecord, 'verified'>): Promise<void> {
  const verified = Math.floor(Date.now() / 1_000);
  return writeSecureStore(secureStorePath(owner), { ...record, verified });
}

async function readStatus({ owner }: ChannelCall) {
  const record = await readRecord(owner);
  if (!record) return { configured: false };
  const { appId: account, state, verified } = record;
  return { configured: true, account, state, verified };
}

async function connect({ owner, data, assertActive }: ChannelCall) {
  if (!canEncrypt()) throw new Error('系统凭据加密不可用，无法保存授权。');
  const appId = trimmedText(data['appId'], 40, '请输入公众号 AppID。');
  const secret = trimmedText(data['secret'], 64, '请输入公众号 AppSecret。');
  if (!/^wx[\da-f]{16}$/i.test(appId) || !/^[\da-f]{32}$/i.test(secret)) {
    throw new Error('公众号 AppID 或 AppSecret 格式不正确。');
  }
  const token = await fetchStableToken(appId, secret);
  const { total_count: count } = await callWeChatApi('draft/count', {}, token);
  if (typeof count !== 'number') throw new Error('微信未确认草稿箱权限。');
  assertActive();
  await writeRecord(owner, { appId, secret, state: 'connected' });
  await dropUnreadableRecords(owner, appId);
  return { configured: true, verified: true };
}

async function verify({ owner, data, assertActive }: ChannelCall) {
  const record = await readRecord(owner);
  if (!record || record.appId !== data['account']) throw new Error(ACCOUNT_CHANGED);
  try {
    await fetchStableToken(record.appId, record.secret);
  } catch (error) {
    if (!(error instanceof WeChatApiError) || !lapsedCodes.includes(error.code)) throw error;
    assertActive();
    await writeSecureStore(secureStorePath(owner), { ...record, state: 'expired' });
    throw new Error('公众号授权已失效，请更新 AppSecret。', { cause: error });
  }
  assertActive();
  await writeRecord(owner, { ...record, state: 'connected' });
  return { verified: true };
}

async function disconnect({ owner, data: { account } }: ChannelCall) {
  if (typeof account === 'string' && (await readRecord(owner))?.appId !== account) {
    throw new Error('公众号账号已变化，请刷新后再移除。');
  }
  await removeSecureStore(secureStorePath(owner));
  return { configured: false };
}

export const weChatAccountOperations: Readonly<Record<string, ChannelWork>> = {
  status: readStatus,
  connect,
  wechatVerify: verify,
  disconnect,
};

/** A refusal by WeChat reaches the relay's caller as a text of the cloud. */
function relayFailure(error: unknown, endpoint: string): unknown {
  if (error instanceof AccountChangedError) return error;
  if (!(error instanceof ServiceError)) return new Error(unansweredText(endpoint));
  const code = error.status === 422 && /错误码\s*(-?\d+)/.exec(error.message)?.[1];
  return code ? new WeChatApiError(Number(code), error.message) : error;
}

async function openScannedAccount({
  data: { account },
  assertActive,
  relay,
}: ChannelCall): Promise<WeChatAccount> {
  if (!relay) throw new Error('扫码授权暂不可用。');
  const status = await relay('scanStatus', { platform: 'wechat', account });
  if (typeof account !== 'string' || !isObject(status) || status['account'] !== account) {
    throw new Error('公众号扫码账号已变化，请重新选择。');
  }
  const { name } = status;
  return {
    appId: account,
    ...(typeof name === 'string' && name.trim() && { name: name.trim() }),
    async call(endpoint, payload, leaves) {
      assertActive();
      leaves?.();
      const data = { platform: 'wechat', account, endpoint, payload };
      const answer = await relay('scanWeChat', data).catch((error: unknown) => {
        throw relayFailure(error, endpoint);
      });
      if (!isObject(answer)) throw new Error(unansweredText(endpoint));
      return answer;
    },
  };
}

/** The account that a request names, or the only one connected by credentials. */
export async function openWeChatAccount(call: ChannelCall): Promise<WeChatAccount> {
  const { owner, operation, data, assertActive } = call;
  if (data['authorization'] === 'scan') return openScannedAccount(call);
  const record = await readRecord(owner);
  if (!record) throw new Error('请先配置公众号授权。');
  const { appId, secret } = record;
  if (data['account'] !== undefined && data['account'] !== appId) throw new Error(ACCOUNT_CHANGED);
  let kept: Promise<string> | undefined;
  return {
    appId,
    async call(endpoint, payload, leaves) {
      assertActive();
      const token = await (kept ?? fetchStableToken(appId, secret));
      if (pagedOperations.includes(operation)) kept = Promise.resolve(token);
      assertActive();
      leaves?.();
      return callWeChatApi(endpoint, payload, token);
    },
  };
}
