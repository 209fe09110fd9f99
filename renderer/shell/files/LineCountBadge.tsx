import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';

/** How many lines were added and removed; nothing when no tool told it. */
export function LineCountBadge({ files }: { files: readonly ChangedFileEntry[] }) {
  if (!files.some(({ changes }) => changes.some(({ added }) => added !== undefined))) return null;
  const sum = (kind: 'added' | 'removed') => files.reduce((total, file) => total + file[kind], 0);
  return (
    <span
      title={files.some(({ incomplete }) => incomplete) ? '仅统计工具已记录的行数' : undefined}
      className="shrink-0 text-xs whitespace-nowrap tabular-nums"
    >
      <span className="text-text-success">+{sum('added')}</span>{' '}
      <span className="text-text-danger">−{sum('removed')}</span>
    </span>
  );
}
