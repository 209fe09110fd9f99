import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { rm } from '../../agent-server/config/busyFiles.ts';
import { type AccountProfile, type BillingAccount, QUOTA_PER_POINT } from '../../shared/account.ts';
import { disconnectSorvel } from '../connectors/sorvel/connection.ts';
import { writeFileAtomically } from '../lib/atomicWrite.ts';
import { isMissing } from '../lib/checks.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { SerialQueue } from '../lib/serialQueue.ts';
import { SingleFlight } from '../lib/singleFlight.ts';
import { accountRevision, switchAccount } from './accountSwitch.ts';
import { canEncrypt, decrypt, encrypt } from './secureStorage.ts';
import { bearer, fetchServiceBody, fetchServiceJson, ServiceError } from './serviceClient.ts';
import { serviceOrigin } from './serviceOrigin.ts';

export interface AccountSession {
  accessToken: string;
  /** `new_api_refresh=<value>`; a session without it cannot be renewed. */
  refreshCookie?: string;
  /** The storage id of the account, for what lies on this computer while the service is away. */
  owner?: string;
}

const sessionFile = () => join(app.getPath('userData'), 'orvane-session.bin');
const deviceFile = () => join(app.getPath('userData'), 'orvane-device.bin');

/** Every change of the session file runs here, one after the other. */
const sessionWrites = new SerialQueue();
export const enqueueSessionWrite = <T>(job: () => Promise<T>): Promise<T> => sessionWrites.add(job);

/** The renewals in progress, by the refresh cookie they use up. */
const renewals = new SingleFlight<string, AccountSession>();

export const hasSessionFile = (): boolean => existsSync(sessionFile());

const deviceReads = new SerialQueue();

/**
 * Identifies this computer to the service. Made once and kept as long as it can be read: a damaged
 * one, or one of a lost keyring, would refuse every later sign-in.
 */
export function readDeviceId(): Promise<string> {
  return deviceReads.add(async () => {
    if (!canEncrypt()) throw new Error('系统安全存储不可用');
    const stored = await readFile(deviceFile())
      .then(decrypt)
      .catch(() => '');
    if (stored) return stored;
    const id = randomBytes(32).toString('hex');
    await writeFileAtomically(deviceFile(), encrypt(id), { mode: 0o600 });
    return id;
  });
}

async function readSessionBytes(): Promise<Buffer | null> {
  try {
    return await readFile(sessionFile());
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** The stored session is damaged, or the keyring that sealed it is gone: only a sign-in helps. */
export class UnreadableSessionError extends Error {
  override readonly name = 'UnreadableSessionError';
}

function openSession(bytes: Buffer): AccountSession {
  try {
    return parseSession(decrypt(bytes));
  } catch (error) {
    throw new UnreadableSessionError('The stored account session cannot be read.', {
      cause: error,
    });
  }
}

/** Older builds stored the bare access token. */
function parseSession(text: string): AccountSession {
  if (!text.startsWith('{')) return { accessToken: text };
  const session: unknown = JSON.parse(text);
  if (!isObject(session) || typeof session['accessToken'] !== 'string') {
    throw new Error('The stored account session is damaged.');
  }
  const { accessToken, refreshCookie, owner } = session;
  return {
    accessToken,
    ...(typeof refreshCookie === 'string' && { refreshCookie }),
    ...(typeof owner === 'string' && { owner }),
  };
}

/** No id when nobody is signed in, or since a time when sessions did not name their account. */
export async function storedOwnerId(): Promise<string | undefined> {
  if (!canEncrypt()) return undefined;
  await sessionWrites.idle();
  const bytes = await readSessionBytes();
  return bytes ? openSession(bytes).owner : undefined;
}

/** Call it inside `enqueueSessionWrite`. */
export async function saveSession(session: AccountSession): Promise<void> {
  await writeFileAtomically(sessionFile(), encrypt(JSON.stringify(session)), { mode: 0o600 });
}

/**
 * Runs `call` with the signed-in account's access token, once more after a renewal when the service
 * no longer accepts it. Answers null when nobody is signed in.
 */
export async function withAccountSession<T>(
  call: (accessToken: string) => Promise<T>,
): Promise<T | null> {
  if (!canEncrypt()) return null;
  await sessionWrites.idle();
  const revision = accountRevision();
  const bytes = await readSessionBytes();
  if (!bytes) return null;
  try {
    const session = openSession(bytes);
    try {
      return await call(session.accessToken);
    } catch (error) {
      const refused = error instanceof ServiceError && error.status === 401;
      if (!refused || !session.refreshCookie) throw error;
      const renewed = await renewOnce(session.refreshCookie, { bytes, revision }, error);
      return await call(renewed.accessToken);
    }
  } catch (error) {
    mainLog.warn(`Orvane session request failed: ${errorMessage(error)}`);
    throw error;
  }
}

/** One renewal serves every caller that holds the same cookie. */
function renewOnce(
  cookie: string,
  begunWith: { bytes: Buffer; revision: number },
  refusal: ServiceError,
): Promise<AccountSession> {
  const renew = async () => {
    const stored = await readSessionBytes();
    if (!stored?.equals(begunWith.bytes)) {
      // The cookie must not be used any more. A refusal that comes after the renewal takes its
      // outcome; a call never goes on as whoever has signed in meanwhile.
      if (stored && begunWith.revision === accountRevision()) return openSession(stored);
      throw refusal;
    }
    const { owner } = openSession(stored);
    const renewed = await refreshAccountSession(cookie, await readDeviceId());
    const session = { ...renewed, ...(owner !== undefined && { owner }) };
    await saveSession(session);
    return session;
  };
  return renewals.run(cookie, () => enqueueSessionWrite(renew));
}

export async function refreshAccountSession(
  refreshCookie: string,
  deviceId: string,
): Promise<AccountSession> {
  const { body, reply } = await fetchServiceJson('/api/user/auth/refresh', {
    method: 'POST',
    headers: { Cookie: refreshCookie, Origin: serviceOrigin, 'X-Orvane-Device': deviceId },
  });
  const accessToken = isObject(body['data']) ? body['data']['access_token'] : null;
  if (typeof accessToken !== 'string' || !accessToken) throw new Error('Orvane 登录续期失败');
  return { accessToken, refreshCookie: readRefreshCookie(reply) ?? refreshCookie };
}

export function readRefreshCookie(reply: Response): string | undefined {
  const pattern = /(?:^|,\s*)(new_api_refresh=[^;,\s]+)/;
  for (const value of reply.headers.getSetCookie()) {
    const pair = pattern.exec(value)?.[1];
    if (pair) return pair;
  }
  return undefined;
}

function readBilling(value: unknown): BillingAccount | undefined {
  if (!isObject(value)) return undefined;
  const { teamId, name, blocked } = value;
  if (teamId !== null && typeof teamId !== 'string') return undefined;
  if (typeof name !== 'string' || typeof blocked !== 'boolean') return undefined;
  return { teamId, name, blocked };
}

let lastFetched: { accessToken: string; profile: AccountProfile } | undefined;

/** The profile as it was fetched last with this token, which never passes to another account. */
export const knownProfile = (accessToken: string): AccountProfile | undefined =>
  lastFetched?.accessToken === accessToken ? lastFetched.profile : undefined;

export async function fetchAccountProfile(accessToken: string): Promise<AccountProfile> {
  const body = await fetchServiceBody('/api/user/self', { headers: bearer(accessToken) });
  const data = isObject(body['data']) ? body['data'] : {};
  const { quota, username, storageId } = data;
  if (typeof quota !== 'number' || !Number.isFinite(quota)) {
    throw new Error('Orvane 未返回有效的积分余额');
  }
  const billing = readBilling(data['billing']);
  const profile = {
    username: typeof username === 'string' && username ? username : 'Orvane 用户',
    ...(typeof storageId === 'string' && storageId ? { storageId } : {}),
    balance: quota / QUOTA_PER_POINT,
    ...(billing ? { billing } : {}),
  };
  lastFetched = { accessToken, profile };
  return profile;
}

export async function signOutOfService(accessToken: string, username: string): Promise<true> {
  const profile = await fetchAccountProfile(accessToken);
  if (profile.username !== username) throw new Error('账号已变化');
  const headers = bearer(accessToken);
  await fetchServiceBody('/orvane/account/logout', { method: 'POST', headers });
  return true;
}

/** Removes the stored session, unless a newer sign-in has replaced it. */
export function logoutLocally(accessToken: string): Promise<void> {
  return enqueueSessionWrite(async () => {
    const stored = openSession(await readFile(sessionFile()));
    if (stored.accessToken !== accessToken) return;
    await rm(sessionFile(), { force: true });
    switchAccount();
    await disconnectSorvel();
  });
}
