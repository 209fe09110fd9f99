/*
 * Lists the stored drafts of a task in collapsible entries and lets the user bring one back.
 * Restoring goes through the board as a change to the stored task, and the list then follows from
 * the new `task` prop.
 */
import { Button } from '../../shell/ui/Button.tsx';
import type { TaskBoard } from './taskBoard.ts';
import { restoreVersion, type TaskVersion, type WorkbenchTask } from './workbenchTasks.ts';

/**
 * A missing or empty model is labelled as a manual draft. Points are left out only when undefined,
 * so 0 still reads `0 积分`. An empty model with 12 points gives the time, then `人工草稿 · 12 积分`.
 */
const describeVersion = ({ at, model, points }: TaskVersion): string =>
  [
    new Date(at).toLocaleString('zh-CN'),
    model || '人工草稿',
    ...(points === undefined ? [] : [`${points} 积分`]),
  ].join(' · ');

/** The earlier drafts, the newest first. */
export function TaskVersions({ board, task }: { board: TaskBoard; task: WorkbenchTask }) {
  // Tasks may have no `versions` at all, which is treated like an empty list.
  const { versions = [], status, draft } = task;
  if (versions.length === 0) return null;
  // `toReversed` returns a copy, so the stored order, oldest first, is left untouched. Restoring
  // is disabled for published tasks and for a version whose text equals the current draft, where
  // it would change nothing in the text.
  return (
    <section aria-label="草稿版本" className="grid gap-1">
      <h4>草稿版本</h4>
      {versions.toReversed().map((version) => (
        <details key={version.id} className="rounded-md border px-3 py-1.5">
          <summary className="cursor-pointer text-text-secondary tabular-nums">
            {describeVersion(version)}
          </summary>
          <p className="my-2 max-h-60 overflow-y-auto whitespace-pre-wrap wrap-anywhere">
            {version.text}
          </p>
          {version.sources && version.sources.length > 0 && (
            <ul className="my-2 list-disc pl-5 text-xs text-text-secondary wrap-anywhere">
              {version.sources.map((source) => (
                <li key={source}>{source}</li>
              ))}
            </ul>
          )}
          <Button
            variant="outline"
            size="xs"
            className="mb-1"
            disabled={status === 'published' || version.text === draft}
            onClick={() => board.changeSelected((stored) => restoreVersion(stored, version))}
          >
            恢复此版
          </Button>
        </details>
      ))}
    </section>
  );
}
