/*
 * Lists recorded file changes, one row each, with the action that `changeAction` offers for it. A
 * change with a diff unfolds to show its lines, and one without is a plain row. The diff passes
 * through `redactSecrets` and is then cut into runs of lines with the same sign, each drawn as one
 * coloured block.
 */
import type { ReactNode } from 'react';
import type { FileChange } from '../../agent/activity/lineDiff.ts';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { useChatFiles } from '../../shell/files/chatFiles.ts';
import { Disclosure, disclosureLine } from '../../shell/ui/Disclosure.tsx';
import { fileChangeKinds } from '../../shell/files/fileChangeKinds.ts';
import { FilePath } from '../../shell/files/FilePath.tsx';
import { changeAction } from './changeAction.ts';
import { splitDiffRuns } from '../steps/textBlocks.ts';

/**
 * Keyed by the sign of a run; a sign without an entry gets no colour.
 */
const lineColours: Readonly<Record<string, string>> = {
  '+': 'bg-background-success/8 text-text-success',
  '-': 'bg-background-danger/8 text-text-danger',
};

/**
 * In pixels, and tied to `leading-5` on the `pre`, which is 20px at the usual root size. A run of
 * 40 lines reserves 800px; if the two differ, the scrollbar jumps as runs are drawn.
 */
const LINE_HEIGHT = 20;

/**
 * Secrets are masked in the whole diff before it is split, so each run is cut from masked text.
 */
function DiffLines({ diff }: { diff: string }) {
  return (
    <pre
      dir="ltr"
      className="mb-2 max-h-80 overflow-auto rounded-md border bg-background-primary py-1.5 font-mono text-xs leading-5"
    >
      {splitDiffRuns(redactSecrets(diff)).map(({ sign, lines }, index) => (
        <div
          key={index}
          // Without a height before they are drawn, all would be in view at once.
          style={{ containIntrinsicHeight: `${lines.length * LINE_HEIGHT}px` }}
          className={classes('w-max min-w-full px-3 [content-visibility:auto]', lineColours[sign])}
        >
          {lines.join('\n')}
        </div>
      ))}
    </pre>
  );
}

interface FileChangeListProps {
  changes: readonly FileChange[];
  /** The tool call that made them. */
  request?: string | undefined;
}

export function FileChangeList({ changes, request }: FileChangeListProps) {
  const files = useChatFiles();
  return (
    <ul>
      {changes.map((change, index) => {
        // Each row passes only its own change, so its action does not depend on the other rows.
        // The index in the key below keeps two changes of the same path apart.
        const action = changeAction(files, change.path, [change], request);
        return (
          <li key={`${change.path}:${index}`}>
            <FileChangeRow
              change={change}
              action={
                action && (
                  <Button size="xs" variant="outline" onClick={action.run}>
                    {action.label}
                  </Button>
                )
              }
            />
          </li>
        );
      })}
    </ul>
  );
}

function FileChangeRow({ change, action }: { change: FileChange; action: ReactNode }) {
  const { label, icon: Icon } = fileChangeKinds[change.kind];
  const line = (
    <>
      <Icon aria-hidden className="size-[15px] shrink-0" />
      <span className="shrink-0">{label}</span>
      <FilePath path={change.path} className="text-text-primary" />
      <span className="shrink-0 text-xs tabular-nums">
        {change.added !== undefined && <span className="text-text-success">+{change.added}</span>}{' '}
        {change.removed !== undefined && (
          <span className="text-text-danger">-{change.removed}</span>
        )}
      </span>
    </>
  );
  // An empty diff counts as none too, since there would be nothing to unfold. The shared line
  // style keeps such a row in step with those that unfold.
  if (!change.diff) {
    return (
      <div className="flex min-w-0 items-center gap-2">
        <div className={disclosureLine}>{line}</div>
        {action}
      </div>
    );
  }
  return (
    <Disclosure summary={line} actions={action}>
      <DiffLines diff={change.diff} />
    </Disclosure>
  );
}
