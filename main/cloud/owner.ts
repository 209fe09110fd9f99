/** Whose records a request may touch. */
import { type AccountProfile, ownerIdOf } from '../../shared/account.ts';
import { fetchAccountProfile, storedOwnerId, withAccountSession } from './accountSession.ts';
import {
  AccountChangedError,
  accountRevision,
  assertAccountRevision,
  onAccountSwitch,
} from './accountSwitch.ts';

let lastRead: { username: string; id: string } | undefined;
onAccountSwitch(() => (lastRead = undefined));

/** The account as a window last read it: absent at the start and after every account switch. */
export const cachedProfile = () => lastRead;

/** Reads the signed-in account's profile for a window and remembers whose it is. */
export async function readProfile(): Promise<AccountProfile | null> {
  const revision = accountRevision();
  const profile = await withAccountSession(fetchAccountProfile);
  if (profile && revision === accountRevision()) {
    lastRead = { username: profile.username, id: ownerIdOf(profile) };
  }
  return profile;
}

/** Asks the service who is signed in; nothing when nobody is. */
export async function currentOwnerId(): Promise<string | undefined> {
  const revision = accountRevision();
  const profile = await withAccountSession(fetchAccountProfile);
  assertAccountRevision(revision);
  return profile ? ownerIdOf(profile) : undefined;
}

/** Empty when nobody is signed in; only sessions of earlier versions need the service. */
export const localOwnerId = async (): Promise<string> =>
  lastRead?.id ?? (await storedOwnerId()) ?? (await currentOwnerId()) ?? '';

export interface OwnerContext {
  owner: string;
  /** Throws once another account has signed in: needed after every wait. */
  assertActive: () => void;
}

/** The owner for work on this computer alone; the service is not asked. */
export function ownerContext(revision: number, username?: string): OwnerContext {
  assertAccountRevision(revision);
  if (!lastRead || (username !== undefined && username !== lastRead.username)) {
    throw new Error('请先登录 Orvane 并打开应用市场。');
  }
  return { owner: lastRead.id, assertActive: () => assertAccountRevision(revision) };
}

/** The profile of a token, unless it belongs to another user than the one that the window names. */
export async function verifySignedInUser(
  caller: { assertAuthorized: () => void },
  username: unknown,
  revision: number,
  accessToken: string,
): Promise<AccountProfile> {
  if (typeof username !== 'string' || !username.trim()) throw new AccountChangedError();
  assertAccountRevision(revision);
  const profile = await fetchAccountProfile(accessToken);
  caller.assertAuthorized();
  assertAccountRevision(revision);
  if (profile.username !== username) throw new AccountChangedError();
  return profile;
}
