/*
 * Turns byte counts and clean-up summaries into short texts for the storage section.
 */
import type { CleanupSummary } from '../../../shared/maintenance.ts';

const UNITS = ['B', 'KB', 'MB', 'GB'];

export function formatStorageBytes(bytes: number): string {
  // Zero has no finite logarithm to pick a unit by.
  if (!bytes) return '0 B';
  const index = Math.min(Math.floor(Math.log10(bytes) / 3), UNITS.length - 1);
  // `Number` drops trailing zeros: 5,000,000 has index 2, becomes `5.00` and reads `5 MB`.
  return `${Number((bytes / 1000 ** index).toFixed(index < 2 ? 0 : 2))} ${UNITS[index]}`;
}

export function describeCleanup({ time, versions, compacted, skipped }: CleanupSummary): string {
  return [
    '上次版本清理',
    new Date(time).toLocaleString('zh-CN'),
    versions > 0 && `清理旧版本 ${versions} 个`,
    compacted > 0 && `初始版本已释放 ${formatStorageBytes(compacted)}`,
    skipped > 0 && `已跳过 ${skipped} 项`,
  ]
    .filter(Boolean)
    .join(' · ');
}
