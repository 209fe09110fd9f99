import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CleanupSummary } from '../../shared/maintenance.ts';
import { isObject } from '../../shared/jsonObject.ts';

const MAX_BYTES = 65_536;

const isVersion = (name: unknown) => typeof name === 'string' && /^v\d+\.\d+\.\d+$/.test(name);

function summarize(log: unknown, time: number): CleanupSummary | undefined {
  if (!isObject(log)) return undefined;
  const { removed, skipped, compacted } = log;
  if (!Array.isArray(removed) || !Array.isArray(skipped)) return undefined;
  return {
    compacted: Number.isSafeInteger(compacted) ? Math.max(Number(compacted), 0) : 0,
    versions: removed.filter(isVersion).length,
    skipped: skipped.length,
    time,
  };
}

/** What the update script noted when it last removed old versions, if that can be read. */
export async function loadCleanupSummary(
  launcherDirectory: string,
): Promise<CleanupSummary | undefined> {
  const path = join(launcherDirectory, 'cleanup.log');
  try {
    const status = await lstat(path);
    if (!status.isFile() || status.size > MAX_BYTES) return undefined;
    return summarize(JSON.parse(await readFile(path, 'utf8')), status.mtimeMs);
  } catch {
    return undefined;
  }
}
