/** The connector's files, each sealed by the system's secure storage. */
import { hash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import { sorvelStorageMessage } from '../../../shared/sorvel.ts';
import { canEncrypt, decrypt, encrypt } from '../../cloud/secureStorage.ts';
import { hasServiceDoubles } from '../../cloud/serviceOrigin.ts';
import { writeFileAtomically } from '../../lib/atomicWrite.ts';
import { isMissing } from '../../lib/checks.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { SorvelOrders } from './contracts.ts';

/** The service supports only Windows; its double also Linux. */
export function isSorvelPlatform(platform: string, hasDoubles: boolean): boolean {
  return platform === 'win32' || (hasDoubles && platform === 'linux');
}

export const runsSorvel = (): boolean => isSorvelPlatform(process.platform, hasServiceDoubles);

/**
 * Reading and writing both pass through here first, so neither goes ahead on an unsupported
 * platform or while nothing can be encrypted. Deleting does not ask, so a store can be removed
 * even then.
 */
export function requireSorvelStorage(): void {
  if (runsSorvel() && canEncrypt()) return;
  throw new Error(sorvelStorageMessage);
}

const UNREADABLE = 'Sorvel本地凭据或提交记录无法解密';

const storePath = (name: string) => join(app.getPath('userData'), `${name}.bin`);

export function connectionStoreName(
  kind: 'sorvel-mcp' | 'sorvel-media',
  { owner, site, key }: { owner: string; site: string; key: string },
): string {
  // Hashing a JSON array keeps the three parts apart: `ab`, `c` and `a`, `bc` give different
  // names. The key itself does not show in the file name, and another owner, site or key leads to
  // another store.
  return `${kind}-${hash('sha256', JSON.stringify([owner, site, key]))}`;
}

/** A missing store holds nothing. A damaged one fails, since it may name paid orders. */
export async function readSorvelStore(name: string): Promise<unknown> {
  requireSorvelStorage();
  try {
    // Reading, decrypting and parsing share one catch, so a failure of any of them other than a
    // missing file ends as the same unreadable error.
    return JSON.parse(decrypt(await readFile(storePath(name))));
  } catch (error) {
    if (isMissing(error)) return undefined;
    // The cause stays here: the parser's text would quote the key.
    throw new Error(UNREADABLE);
  }
}

export async function readSorvelOrders(name: string): Promise<SorvelOrders> {
  // A missing store and a stored `null` both become an empty record; a list of orders or a plain
  // value would not be one.
  const stored = (await readSorvelStore(name)) ?? {};
  if (!isObject(stored)) throw new Error(UNREADABLE);
  return stored as SorvelOrders;
}

export async function writeSorvelStore(name: string, value: unknown): Promise<void> {
  requireSorvelStorage();
  await writeFileAtomically(storePath(name), encrypt(JSON.stringify(value)), { mode: 0o600 });
}

export const deleteSorvelStore = (name: string): Promise<void> =>
  rm(storePath(name), { force: true });
