/*
 * Lets the user step through the edits of one file and shows the chosen one as a comparison. The
 * choice is an index into the changes; without a valid one the newest edit is shown. The
 * comparison loads at first use, in a box whose height is worked out beforehand from the diff.
 */
import { useState } from 'react';
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';
import { atFirstUse } from '../../lib/atFirstUse.tsx';
import { fileChangeKinds } from '../../shell/files/fileChangeKinds.ts';
import { Select } from '../../shell/ui/Select.tsx';
import { TabNote } from '../tabs/TabNote.tsx';

const Compare = atFirstUse(
  async () => (await import('./Compare.tsx')).Compare,
  <TabNote>加载代码对比…</TabNote>,
);

/** The height in pixels, known before the view has loaded, so that the list does not jump. */
function heightOf(diff: string): number {
  // The limit spares splitting a huge diff in full; the height has reached its maximum long before
  // 100 lines.
  const lines = diff.split('\n', 100).length;
  // 10 lines give 262 pixels; up to 3 lines stay at 120, and from 25 lines on it is 560.
  return Math.min(560, Math.max(120, lines * 21 + 52));
}

interface EditPickerProps {
  file: ChangedFileEntry;
  /** The tool call whose change is shown first. */
  request: string | undefined;
  split: boolean;
}

/** One of the changes that a round made to a file. */
export function EditPicker({ file, request, split }: EditPickerProps) {
  const { path, changes, requests } = file;
  // Read at mount only. The same index serves requests and changes, and a request that is not
  // among them gives -1.
  const [chosen, setChosen] = useState(request === undefined ? -1 : requests.indexOf(request));
  // With -1 nothing is found, so the view follows the newest edit as changes are added, whereas an
  // index the user picked stays put.
  const position = changes[chosen] ? chosen : changes.length - 1;
  const change = changes[position];
  if (!change) return null;
  // Select works with strings, so the index is written as text here and turned back into a number
  // on choice.
  const options = changes.map(({ kind }, index) => ({
    value: String(index),
    label: `第 ${index + 1} 次 · ${fileChangeKinds[kind].label}`,
  }));
  return (
    <>
      <div className="flex h-8 items-center border-t px-2.5 text-xs whitespace-pre text-text-tertiary">
        {changes.length > 1 ? (
          <Select
            aria-label="选择本轮中的编辑"
            className="h-6 w-auto gap-1 border-border-secondary px-2 text-xs"
            options={options}
            value={String(position)}
            onValueChange={(value) => setChosen(Number(value))}
          />
        ) : (
          fileChangeKinds[change.kind].label
        )}
        {change.diff ? ' · 改动片段' : ' · 未记录可对比的代码'}
      </div>
      {change.diff && (
        <div className="flex flex-col border-t pb-1.5" style={{ height: heightOf(change.diff) }}>
          <Compare path={path} diff={change.diff} split={split} />
        </div>
      )}
    </>
  );
}
