/*
 * Shows the files that a turn changed as a panel with a summary above and a row for each file.
 * Files are grouped by kind, and this order decides both the rows and which file the button in the
 * header acts on. `changeAction` supplies the action for the header and for each row; where it
 * gives none, the header has no button and the path is plain text.
 */
import { ChevronDown, Files } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { useChatFiles } from '../../shell/files/chatFiles.ts';
import { fileChangeKinds } from '../../shell/files/fileChangeKinds.ts';
import { fileKindLabel } from '../../shell/files/fileKinds.ts';
import { FilePath } from '../../shell/files/FilePath.tsx';
import { LineCountBadge } from '../../shell/files/LineCountBadge.tsx';
import { changeAction } from './changeAction.ts';
import type { ChangedFileEntry } from '../../agent/activity/turnFileChanges.ts';

/**
 * How many rows are visible before the list is expanded.
 */
const SHOWN_FILES = 3;

/** What a finished turn changed on disk; `isRest`: the others have cards of their own. */
export const TurnFileChanges = memo(function TurnFileChanges({
  files,
  isRest = false,
}: {
  /**
   * Pass the same array while nothing has changed: `memo` and the grouping compare it by identity,
   * so a new array with equal entries is drawn again.
   */
  files: readonly ChangedFileEntry[];
  isRest?: boolean;
}) {
  const chatFiles = useChatFiles();
  const [isExpanded, setIsExpanded] = useState(false);
  // A map keeps the kinds in the order in which they first appear, and the files in their own
  // order within each kind.
  const groups = useMemo(() => [...Map.groupBy(files, ({ path }) => fileKindLabel(path))], [files]);
  if (files.length === 0) return null;

  // For example `a.md`, `b.xlsx`, `c.md` become `a.md`, `c.md`, `b.xlsx`, so the first three rows
  // may differ from the first three files.
  const ordered = groups.flatMap(([, members]) => members);
  // Zero or negative for up to three files, and the button that expands the list is then left out.
  const hiddenCount = files.length - SHOWN_FILES;
  // Files without an action drop out, as `flatMap` removes the empty arrays. The header passes the
  // first request of a file, while a row passes the last.
  const actions = ordered.flatMap(
    ({ path, changes, requests }) => changeAction(chatFiles, path, changes, requests[0]) ?? [],
  );
  // A comparison is preferred wherever it stands in the list; otherwise the first action of any
  // sort is taken, and with no actions this is undefined.
  const action = actions.find(({ label }) => label === '查看变更') ?? actions[0];
  return (
    <section
      aria-label="本轮文件变更"
      className="mt-4 min-w-0 rounded-lg border bg-background-primary text-sm"
    >
      <header className="@container flex items-center gap-2.5 py-2 pr-2 pl-3">
        <Files aria-hidden className="size-4 shrink-0" strokeWidth={1.75} />
        <div className="min-w-0 flex-1">
          <b className="block truncate">
            {isRest ? '另有' : '已变更'} {files.length} 个文件
          </b>
          <div className="text-xs break-keep text-text-tertiary">
            {groups.map(([kind, members]) => `${kind} ${members.length}`).join(' · ')}
          </div>
        </div>
        <span className="contents @max-xs:hidden">
          <LineCountBadge files={files} />
        </span>
        {action && (
          <Button size="xs" variant="outline" onClick={action.run}>
            {action.label}
          </Button>
        )}
      </header>
      <ul>
        {(isExpanded ? ordered : ordered.slice(0, SHOWN_FILES)).map((file) => (
          <FileRow key={file.path} file={file} />
        ))}
      </ul>
      {hiddenCount > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="flex min-h-8 w-full items-center gap-1 border-t px-3 text-xs text-text-secondary hover:text-text-primary"
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {isExpanded ? '收起文件' : `再显示 ${hiddenCount} 个文件`}
          <ChevronDown aria-hidden className={classes('size-3', isExpanded && 'rotate-180')} />
        </button>
      )}
    </section>
  );
});

function FileRow({ file }: { file: ChangedFileEntry }) {
  const { path, changes, requests } = file;
  // The latest change names the row, so a file that was written and then edited is labelled as
  // edited. An empty list falls back to `edit`.
  const kind = changes.at(-1)?.kind ?? 'edit';
  const action = changeAction(useChatFiles(), path, changes, requests.at(-1));
  return (
    <li className="flex h-8 min-w-0 items-center gap-2.5 border-t px-3">
      <span className="shrink-0 text-text-secondary">{fileChangeKinds[kind].label}</span>
      <span className="flex min-w-0 flex-1">
        {action ? (
          <button
            type="button"
            className="min-w-0 underline-offset-3 hover:underline"
            onClick={action.run}
          >
            <FilePath path={path} />
          </button>
        ) : (
          <FilePath path={path} />
        )}
      </span>
      <span className="shrink-0 text-xs text-text-tertiary">{fileKindLabel(path)}</span>
      <LineCountBadge files={[file]} />
    </li>
  );
}
