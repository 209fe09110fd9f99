/*
 * Starts the upkeep of caches and logs in the main process. Persistent sessions are gathered as
 * the platform creates them, and the set is shared with one StorageMaintenance, which serves both
 * the timed runs and the two operations returned to the caller. The timed runs and the cache size
 * switch apply only where a launcher executable is found.
 */
import { dirname } from 'node:path';
import { app, type Session } from 'electron';
import { launcherExecutable } from '../app/launcher.ts';
import type { SomeOperations } from '../bridge/serve.ts';
import { CACHE_LIMIT_BYTES, StorageMaintenance } from './storageMaintenance.ts';

const FIRST_RUN_MS = 30_000;
const RUN_EVERY_MS = 6 * 60 * 60_000;

function maintainByItself(storage: StorageMaintenance): void {
  app.commandLine.appendSwitch('disk-cache-size', String(CACHE_LIMIT_BYTES));
  const first = setTimeout(() => void storage.maintain(), FIRST_RUN_MS);
  const later = setInterval(() => void storage.maintain(), RUN_EVERY_MS);
  app.once('will-quit', () => {
    // Without this a run could still begin while the program is quitting.
    clearTimeout(first);
    clearInterval(later);
  });
}

/** Called before the platform is ready, or the partitions that it makes first would be missed. */
export function startStorageMaintenance() {
  const persistentPartitions = new Set<Session>();
  app.on('session-created', (partition) => {
    if (partition.isPersistent()) persistentPartitions.add(partition);
  });
  const launcher = launcherExecutable();
  const storage = new StorageMaintenance(
    app.getPath('userData'),
    persistentPartitions,
    launcher && dirname(launcher),
  );
  if (launcher) maintainByItself(storage);
  return {
    inspectOrvaneStorage: () => storage.inspect(),
    clearOrvaneStorage: () => storage.clear(),
  } satisfies SomeOperations;
}
