import type { ReactNode } from 'react';
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';

interface LineCountsProps {
  files: readonly ChangedFileEntry[];
  title: string | undefined;
  children?: ReactNode;
}

export function LineCounts({ files, title, children }: LineCountsProps) {
  const sum = (kind: 'added' | 'removed') => files.reduce((total, file) => total + file[kind], 0);
  return (
    <span title={title} className="shrink-0 text-xs whitespace-nowrap tabular-nums">
      <span className="text-text-success">+{sum('added')}</span>{' '}
      <span className="text-text-danger">−{sum('removed')}</span>
      {children}
    </span>
  );
}

/** How many lines were added and removed; nothing when no tool told it. */
export function LineCountBadge({ files }: { files: readonly ChangedFileEntry[] }) {
  if (!files.some(({ changes }) => changes.some(({ added }) => added !== undefined))) return null;
  const isIncomplete = files.some(({ incomplete }) => incomplete);
  return <LineCounts files={files} title={isIncomplete ? '仅统计工具已记录的行数' : undefined} />;
}
