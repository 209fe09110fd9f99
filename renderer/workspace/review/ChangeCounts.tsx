/*
 * Shows the added and removed lines of the given files, with an asterisk and another tooltip once
 * a single change lacks its counts.
 */
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';
import { LineCounts } from '../../shell/files/LineCountBadge.tsx';

export function ChangeCounts({ files }: { files: readonly ChangedFileEntry[] }) {
  const isIncomplete = files.some(({ incomplete }) => incomplete);
  const title = isIncomplete ? '部分操作没有行数，仅统计已记录片段' : '按每次编辑累计增删行';
  return (
    <LineCounts files={files} title={title}>
      {isIncomplete && ' *'}
    </LineCounts>
  );
}
