/** A company's own WeCom app, connected by its credentials. */
import { canEncrypt } from '../../cloud/secureStorage.ts';
import {
  readSecureStore,
  removeSecureStore,
  secureStorePath,
  writeSecureStore,
} from '../../cloud/secureStore.ts';
import type { ChannelCall, ChannelWork } from './channelCall.ts';
import { callWeComApi, fetchWeComToken, WeComApiError } from './weComApi.ts';
import { readWeComResource } from './weComResources.ts';

/** WeCom no longer takes the credentials. */
const lapsedCodes = [40001, 40013, 40125];

/**
 * What the user enters; `agentId` stays text and is compared as text.
 */
interface WeComApp {
  corpId: string;
  agentId: string;
  secret: string;
}

interface WeComRecord extends WeComApp {
  name: string;
  state: 'connected' | 'expired';
  /** When the credentials last worked, in Unix seconds. */
  verified: number;
}

const storePath = (owner: string) => secureStorePath(owner, '-wecom');

/**
 * The cast checks nothing: the shape rests on `saveVerified` and `verify` having written the
 * record.
 */
async function readRecord(owner: string): Promise<WeComRecord | null> {
  return (await readSecureStore(storePath(owner))) as WeComRecord | null;
}

/**
 * A call that names no account passes. One that names an account fails if the record belongs to
 * another company or is gone, so an outdated view cannot act on a newer connection.
 */
function assertAccount(record: WeComRecord | null, account: unknown, message: string): void {
  if (typeof account === 'string' && record?.corpId !== account) throw new Error(message);
}

/** Answers the app's name. */
async function verifyWeComApp({ corpId, agentId, secret }: WeComApp): Promise<string> {
  const token = await fetchWeComToken(corpId, secret);
  const app = await callWeComApi('agent/get', { access_token: token, agentid: agentId });
  const name = app['name'];
  // `String` lets an `agentid` that comes as a number match the stored text, as 1000002 matches
  // "1000002".
  if (String(app['agentid']) === agentId && typeof name === 'string' && name) return name;
  throw new Error('企业微信未确认该应用，请检查 AgentId 和应用 Secret。');
}

/**
 * Shared by `connect` and `verify`, which call it only after WeCom has confirmed the app.
 */
async function saveVerified({ owner, assertActive }: ChannelCall, app: WeComApp, name: string) {
  const { corpId, agentId, secret } = app;
  const verified = Math.floor(Date.now() / 1_000);
  // `verify` hands in a whole record as the app, so the credentials are picked out by name while
  // state and time are set anew.
  const record: WeComRecord = { corpId, agentId, secret, name, state: 'connected', verified };
  // Verification waits on the network; checking right before the write means that a throw here
  // leaves the store untouched.
  assertActive();
  await writeSecureStore(storePath(owner), record);
  return { configured: true, name, verified: true };
}

const hasForm = (value: unknown, form: RegExp): value is string =>
  typeof value === 'string' && form.test(value);

async function connect(call: ChannelCall) {
  if (!canEncrypt()) throw new Error('系统凭据加密不可用，无法保存授权。');
  const { corpId, agentId, secret } = call.data;
  // The AgentId may not start with a zero: "007" could never equal the "7" that `verifyWeComApp`
  // compares it with.
  if (
    !hasForm(corpId, /^ww[\da-z]{16}$/i) ||
    !hasForm(agentId, /^[1-9]\d{0,9}$/) ||
    !hasForm(secret, /^[\w-]{16,128}$/)
  ) {
    throw new Error('请检查企业 ID、AgentId 和自建应用 Secret。');
  }
  const app = { corpId, agentId, secret };
  // Nothing is stored unless verification succeeds, so a mistyped secret does not replace a
  // working connection.
  return saveVerified(call, app, await verifyWeComApp(app));
}

async function verify(call: ChannelCall) {
  const { owner, data, assertActive } = call;
  const record = await readRecord(owner);
  if (!record) return { configured: false };
  assertAccount(record, data['account'], '企业微信账号已变化，请刷新。');
  try {
    // The `await` is needed: without it a rejection of `saveVerified` would bypass the catch
    // below.
    return await saveVerified(call, record, await verifyWeComApp(record));
  } catch (error) {
    // A lost network or another error code says nothing certain about the credentials, so the
    // stored state stays as it was.
    if (!(error instanceof WeComApiError) || !lapsedCodes.includes(error.code)) throw error;
    assertActive();
    // Name, credentials and the time of the last success are kept; only the state changes, which
    // `readStatus` then shows.
    await writeSecureStore(storePath(owner), { ...record, state: 'expired' });
    throw new Error('企业微信授权已失效，请重新填写自建应用凭据。', { cause: error });
  }
}

async function disconnect({ owner, data: { account } }: ChannelCall) {
  // A damaged record could not be removed if it always had to be read.
  if (typeof account === 'string') {
    const record = await readRecord(owner);
    assertAccount(record, account, '企业微信账号已变化，请刷新后再移除。');
  }
  await removeSecureStore(storePath(owner));
  return { configured: false };
}

async function readStatus({ owner }: ChannelCall) {
  const record = await readRecord(owner);
  if (!record) return { configured: false };
  // The corpId goes out as `account`, the value that later calls send back for comparison. Secret
  // and AgentId are left out.
  const { name, corpId: account, state, verified } = record;
  return { configured: true, name, account, state, verified };
}

async function readResource({ owner, data, assertActive }: ChannelCall) {
  const record = await readRecord(owner);
  if (!record) throw new Error('请先连接企业微信自建应用。');
  // Stricter than `assertAccount`: a request without an account is refused as well.
  if (record.corpId !== data['account']) throw new Error('企业微信连接已变化，请刷新。');
  return readWeComResource(record, data, assertActive);
}

export const weComOperations = {
  wecomStatus: readStatus,
  wecomConnect: connect,
  wecomVerify: verify,
  wecomDisconnect: disconnect,
  wecomResource: readResource,
} satisfies Record<string, ChannelWork>;
