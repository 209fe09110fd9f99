/*
 * Reports on, clears and trims web caches and logs. Its three public methods go through one serial
 * queue, so a scan does not see a clean-up half done and two clean-ups do not overlap. A report
 * visits the caches one after another, then the logs, then the summary in the launcher's folder,
 * and turns failures of the first two into a count instead of an error.
 */
import type { Session } from 'electron';
import type { StorageReport } from '../../shared/maintenance.ts';
import { SerialQueue } from '../lib/serialQueue.ts';
import { loadCleanupSummary } from './cleanupSummary.ts';
import { type LogSweep, measureLogs, sweepLogs } from './logSweep.ts';

export const CACHE_LIMIT_BYTES = 96 * 2 ** 20;

type Partition = Pick<Session, 'getCacheSize' | 'clearCache'>;

const FAILED_SWEEP: LogSweep = { releasedBytes: 0, remainingBytes: 0, skipped: 1 };

const cacheSize = async (partition: Partition) => Math.max(await partition.getCacheSize(), 0);

/** Measures and frees web caches and diagnostic logs, and nothing else. It never fails. */
export class StorageMaintenance {
  readonly #queue = new SerialQueue();
  readonly #userData: string;
  readonly #partitions: ReadonlySet<Partition>;
  readonly #launcherDirectory: string | undefined;

  constructor(userData: string, partitions: ReadonlySet<Partition>, launcherDirectory?: string) {
    this.#userData = userData;
    this.#partitions = partitions;
    this.#launcherDirectory = launcherDirectory;
  }

  inspect(): Promise<StorageReport> {
    return this.#queue.add(() => this.#report(false));
  }

  clear(): Promise<StorageReport> {
    return this.#queue.add(() => this.#report(true));
  }

  /** Frees only what has grown too old or too large. */
  async maintain(): Promise<void> {
    const trim = async (partition: Partition) => {
      if ((await cacheSize(partition)) > CACHE_LIMIT_BYTES) await partition.clearCache();
    };
    // Settled rather than all: one failing cache or log sweep neither stops the others nor rejects
    // the timer's call, which nobody awaits.
    await this.#queue.add(() =>
      Promise.allSettled([
        sweepLogs(this.#userData, 'automatic'),
        ...Array.from(this.#partitions, trim),
      ]),
    );
  }

  async #report(isClearing: boolean): Promise<StorageReport> {
    const caches = await this.#visitCaches(isClearing);
    const sweep = isClearing ? sweepLogs(this.#userData, 'manual') : measureLogs(this.#userData);
    const logs = await sweep.catch(() => FAILED_SWEEP);
    const maintenance =
      this.#launcherDirectory && (await loadCleanupSummary(this.#launcherDirectory));
    return {
      cacheBytes: caches.remainingBytes,
      logBytes: logs.remainingBytes,
      unavailable: caches.skipped + logs.skipped,
      ...(isClearing && { released: caches.releasedBytes + logs.releasedBytes }),
      ...(maintenance && { maintenance }),
    };
  }

  async #visitCaches(isClearing: boolean) {
    const caches = { releasedBytes: 0, remainingBytes: 0, skipped: 0 };
    // A copy, as sessions may join the set while this waits.
    for (const partition of Array.from(this.#partitions)) {
      try {
        const before = await cacheSize(partition);
        const clears = isClearing && before > 0;
        if (clears) await partition.clearCache();
        // Clearing may leave something, so the size is asked again: 900 before and 100 after gives
        // 800 released. A cache that grew meanwhile gives 0, not a negative number.
        const after = clears ? await cacheSize(partition) : before;
        caches.remainingBytes += after;
        caches.releasedBytes += Math.max(before - after, 0);
      } catch {
        // Reached before the sums change, so a failing cache adds nothing to them.
        caches.skipped += 1;
      }
    }
    return caches;
  }
}
