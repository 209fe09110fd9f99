/** What this computer remembers of its phone links, sealed, for each account and space. */
import { mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { app } from 'electron';
import { rm } from '../../../agent-server/config/busyFiles.ts';
import { writeFileAtomically } from '../../lib/atomicWrite.ts';
import { isMissing } from '../../lib/checks.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { mainLog } from '../../lib/log.ts';
import { canEncrypt, decrypt, encrypt } from '../secureStorage.ts';
import type { ReportGrant, ReportReceipt } from './reportCopies.ts';
import { nowInSeconds, sha256 } from './shareChecks.ts';

/** Texts of a session that are sent without a further question. */
export interface AutoSyncGrant {
  sessionId: string;
  projectKey: string;
  /** Seconds since 1970; older messages stay here. */
  since: number;
  /** Digests of the ids of the messages that were there already. */
  excluded: string[];
}

export interface MobileShare {
  /** Empty while the service is being asked for it. */
  shareId: string;
  /** Seconds since 1970. */
  expiresAt: number;
  /** Keyed by the digest of the approval. */
  receipts: Record<string, ReportReceipt>;
  grant?: ReportGrant | undefined;
  auto?: AutoSyncGrant | undefined;
}

export interface MobileLinkState {
  scope: string;
  deviceId: string;
  deviceToken: string;
  /** Keyed by the digest of the session's id. */
  shares: Record<string, MobileShare>;
}

const folder = () => join(app.getPath('userData'), 'mobile-links-v1');
const fileOf = (scope: string) => join(folder(), `${scope}.bin`);

export const scopeOf = (owner: string, spaceId: string | null): string =>
  sha256(JSON.stringify([owner, spaceId]));

function isState(value: unknown, scope: string): value is MobileLinkState {
  return (
    isObject(value) &&
    value['scope'] === scope &&
    typeof value['deviceId'] === 'string' &&
    typeof value['deviceToken'] === 'string' &&
    isObject(value['shares'])
  );
}

const reported = new Set<string>();

/** An unbound computer has no state, nor one whose keyring was lost: it can be bound anew. */
export async function readMobileLinkState(scope: string): Promise<MobileLinkState | undefined> {
  try {
    const state: unknown = JSON.parse(decrypt(await readFile(fileOf(scope))));
    if (isState(state, scope)) return state;
  } catch (error) {
    if (isMissing(error)) return undefined;
  }
  // Windows ask again and again.
  if (!reported.has(scope)) {
    mainLog.warn('The phone links of this computer cannot be read; it counts as not bound.');
  }
  reported.add(scope);
  return undefined;
}

/** Whether any share here goes on by itself or takes reports; answered without the service. */
export async function hasActiveShares(): Promise<boolean> {
  if (!canEncrypt()) return false;
  const names = await readdir(folder()).catch(() => []);
  for (const name of names.filter((found) => found.endsWith('.bin'))) {
    const state = await readMobileLinkState(name.slice(0, -'.bin'.length));
    const isActive = ({ auto, grant, expiresAt }: MobileShare) =>
      (auto ?? grant) !== undefined && expiresAt > nowInSeconds();
    if (Object.values(state?.shares ?? {}).some(isActive)) return true;
  }
  return false;
}

export async function writeMobileLinkState(state: MobileLinkState): Promise<void> {
  await mkdir(folder(), { recursive: true, mode: 0o700 });
  await writeFileAtomically(fileOf(state.scope), encrypt(JSON.stringify(state)), { mode: 0o600 });
}

export const deleteMobileLinkState = (scope: string): Promise<void> =>
  rm(fileOf(scope), { force: true });
