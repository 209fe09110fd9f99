/*
 * Draws one changed file as a list item: a header that folds, its line counts, a button that opens
 * the file, and the picker of its edits below. Whether it is expanded is decided by the parent,
 * which gets the clicks through toggle. The picker exists only while the item is expanded, so
 * folding it forgets which edit was chosen.
 */
import { ArrowUpRight } from 'lucide-react';
import { redactPath } from '../../../shared/secretPatterns.ts';
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';
import { hasKnownKind } from '../../shell/files/fileKinds.ts';
import { FilePath } from '../../shell/files/FilePath.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { ChangeCounts } from './ChangeCounts.tsx';
import { EditPicker } from './EditPicker.tsx';
import { FoldArrow } from './TreeRow.tsx';

interface ChangedFileProps {
  file: ChangedFileEntry;
  isExpanded: boolean;
  toggle: () => void;
  open: (path: string) => void;
  request: string | undefined;
  split: boolean;
}

export function ChangedFile({ file, isExpanded, toggle, open, request, split }: ChangedFileProps) {
  // The last change counts: a file deleted and then written again can be opened, one deleted at
  // the end cannot. The button's label is redacted, while open gets the real path.
  const canOpen = file.changes.at(-1)?.kind !== 'delete' && hasKnownKind(file.path);
  return (
    <li className="scroll-mt-px rounded-[8px] bg-background-primary ring-1 ring-border-primary">
      <div className="flex h-9 items-center gap-2 px-1.5">
        <button
          type="button"
          aria-expanded={isExpanded}
          className="flex h-7 min-w-0 flex-1 items-center gap-1.5 rounded-sm px-1"
          onClick={toggle}
        >
          <FoldArrow isOpen={isExpanded} />
          <FilePath path={file.path} />
        </button>
        <ChangeCounts files={[file]} />
        {canOpen ? (
          <IconButton
            size="sm"
            label={`打开 ${redactPath(file.path)}`}
            onClick={() => open(file.path)}
          >
            <ArrowUpRight aria-hidden />
          </IconButton>
        ) : (
          <span className="w-6 shrink-0" />
        )}
      </div>
      {isExpanded && <EditPicker file={file} request={request} split={split} />}
    </li>
  );
}
