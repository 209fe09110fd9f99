/** Small records of an account that stay on this computer, sealed by the system's secure storage. */
import { hash } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { app } from 'electron';
import { rm } from '../../agent-server/config/busyFiles.ts';
import { writeFileAtomically } from '../lib/atomicWrite.ts';
import { isMissing } from '../lib/checks.ts';
import { canEncrypt, decrypt, encrypt } from './secureStorage.ts';

/** `suffix` names the record, such as "-wecom". */
export function secureStorePath(owner: string, suffix = ''): string {
  return join(app.getPath('userData'), 'publishing-desk', `${hash('sha256', owner)}${suffix}.enc`);
}

/** Null when there is no such record, or no secure storage to open it. */
export async function readSecureStore(path: string): Promise<unknown> {
  if (!canEncrypt()) return null;
  try {
    return JSON.parse(decrypt(await readFile(path)));
  } catch (error) {
    if (isMissing(error)) return null;
    // The cause stays here: the parser's text would quote the credentials.
    throw new Error('无法读取本机授权或渠道记录。');
  }
}

/** Whoever stores credentials asks `canEncrypt` first, and refuses in words of their own. */
export async function writeSecureStore(path: string, record: unknown): Promise<void> {
  if (!canEncrypt()) throw new Error('系统安全存储不可用');
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await writeFileAtomically(path, encrypt(JSON.stringify(record)), { mode: 0o600 });
}

export const removeSecureStore = (path: string): Promise<void> => rm(path, { force: true });
