/** Each account has a partition for each service; it keeps the sign-in to that service. */
import { createHash } from 'node:crypto';
import { session } from 'electron';
import type { CloudDocProvider } from '../../shared/embeddedViews.ts';

const clearingPartitions = new Set<string>();

/** Fails while the partition is being wiped. */
export function cloudDocPartition(owner: string, kind: CloudDocProvider | 'office'): string {
  if (!owner) throw new Error('请重新登录');
  const digest = createHash('sha256').update(owner).digest('hex');
  const name = kind === 'office' ? `ov-office-${owner}` : `persist:ov-docs-${kind}-${digest}`;
  if (clearingPartitions.has(name)) throw new Error('请等待登录清理完成');
  return name;
}

export async function clearPartition(name: string): Promise<void> {
  const partition = session.fromPartition(name);
  clearingPartitions.add(name);
  try {
    const caches = Promise.all([partition.clearCache(), partition.clearAuthCache()]);
    // The sign-in goes even when a cache cannot be cleared.
    await caches.finally(() => partition.clearStorageData());
  } finally {
    clearingPartitions.delete(name);
  }
}
