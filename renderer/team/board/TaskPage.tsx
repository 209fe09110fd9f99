/*
 * Lays out a task list on the left and, on the right, the new task form, the selected task or a
 * hint. Both sides read from the board's state: the list sends a selection to the board, and the
 * changed state comes back as props. Choosing another task first passes the unsaved edits check of
 * the form. The list is memoized and draws only nearby rows, so it relies on stable props and on a
 * fixed row height.
 */
import { Plus } from 'lucide-react';
import { memo, useCallback, useMemo, useRef } from 'react';
import { closeForm } from '../../shell/navigation/unsavedEdits.ts';
import { moveByArrows } from '../../shell/ui/arrowKeys.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { useNearRows } from '../../shell/ui/useNearRows.ts';
import { expertRoles } from '../../../shared/expertRoles.ts';
import { NewTaskForm } from './NewTaskForm.tsx';
import { type ListPage, NEW_TASK, workbenchPageTitles } from './pages.ts';
import { tasksOnPage } from './pageTasks.ts';
import { selectedTask, type TaskBoard, type TaskBoardState } from './taskBoard.ts';
import { TaskDetail } from './TaskDetail.tsx';
import { useFocusKeptInside } from './useFocusKeptInside.ts';
import { TaskStatusBadge } from './TaskStatusBadge.tsx';
import { taskName, type WorkbenchTask } from './workbenchTasks.ts';

/**
 * Used by both `calendar` and `overview`.
 */
const NOTHING_PLANNED = '暂无排期。打开任务即可记录计划时间。';
const emptyTexts: Readonly<Record<ListPage, string>> = {
  manage: '暂无任务。创建任务后即可分配岗位。',
  review: '暂无需复核或已通过的内容。',
  calendar: NOTHING_PLANNED,
  overview: NOTHING_PLANNED,
};

interface TaskPageProps {
  board: TaskBoard;
  state: TaskBoardState;
  page: ListPage;
  onStart: (text: string) => Promise<void>;
}

/** A list of tasks beside the one that is open. */
export function TaskPage({ board, state, page, onStart }: TaskPageProps) {
  // A non-empty `loadError` disables the button for new tasks. `newTaskRole` doubles as the sign
  // that the form is open.
  const { tasks, loadError, newTaskRole, selectedId } = state;
  // Keeps the same array while tasks and page are unchanged. A fresh array on each render would
  // defeat the memo of `TaskList`.
  const shown = useMemo(() => tasksOnPage(tasks, page), [tasks, page]);
  const task = selectedTask(state);
  const detail = useFocusKeptInside<HTMLElement>();
  // Goes through `closeForm`, so that text typed for a new task is not dropped without the user's
  // consent. The callback keeps its identity for as long as the board does, which the memoized
  // list needs.
  const select = useCallback(
    (id: string) => void closeForm(NEW_TASK, () => board.select(id)),
    [board],
  );
  // The three contents of the detail pane exclude each other, and an open form wins over a
  // selected task. The keys remount the form for another role and the detail for another task, so
  // local state does not carry over.
  return (
    <div className="grid h-full grid-cols-[minmax(240px,1fr)_minmax(0,2fr)]">
      <section
        aria-label={workbenchPageTitles[page]}
        className="flex min-h-0 flex-col border-r bg-background-primary"
      >
        <header className="flex items-center gap-2 py-3 pr-3 pl-5">
          <h3 className="min-w-0 flex-1 truncate text-md font-semibold">
            {workbenchPageTitles[page]}
          </h3>
          <Button
            variant="outline"
            size="sm"
            disabled={loadError !== ''}
            onClick={() => board.openForm()}
          >
            <Plus aria-hidden />
            新建任务
          </Button>
        </header>
        {page === 'calendar' && (
          <p className="px-5 pb-2 text-xs text-pretty text-text-tertiary">
            这里只记录排期，不会自动执行。自动化请在任务中心设置。
          </p>
        )}
        {shown.length === 0 ? (
          <p className="px-5 py-2 text-text-secondary">{emptyTexts[page]}</p>
        ) : (
          <TaskList
            tasks={shown}
            selectedId={selectedId}
            showsSchedule={page === 'calendar'}
            select={select}
          />
        )}
      </section>
      <section
        ref={detail}
        tabIndex={-1}
        aria-label="任务详情"
        className="min-h-0 overflow-y-auto px-5 py-3 outline-none focus-visible:shadow-none"
      >
        {newTaskRole && <NewTaskForm key={newTaskRole} board={board} role={newTaskRole} />}
        {!newTaskRole && task && (
          <TaskDetail key={task.id} board={board} state={state} task={task} onStart={onStart} />
        )}
        {!newTaskRole && !task && (
          <p className="grid h-full place-items-center text-text-tertiary">
            请选择一个任务查看详情。
          </p>
        )}
      </section>
    </div>
  );
}

/**
 * The height is shared by the row hook, the list's total height and each row's offset. The row
 * content must fit into it, because rows are positioned absolutely and do not push each other
 * down.
 */
const ROW_PX = 52;

interface TaskListProps {
  tasks: readonly WorkbenchTask[];
  selectedId: string;
  /**
   * Set for the calendar page, where each row also shows its planned time.
   */
  showsSchedule: boolean;
  select: (id: string) => void;
}

/** However many tasks there are, only those near the window are drawn. */
const TaskList = memo(function TaskList({
  tasks,
  selectedId,
  showsSchedule,
  select,
}: TaskListProps) {
  const list = useRef<HTMLUListElement>(null);
  // Gives the indexes of the rows to draw, not the tasks. The list still has its full height, so
  // the scrollbar matches all tasks: 100 tasks make 5200 px, and the row at index 10 starts at 520
  // px.
  const places = useNearRows(list, ROW_PX, tasks.length);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its buttons */}
      <ul
        ref={list}
        className="relative"
        style={{ height: tasks.length * ROW_PX }}
        onKeyDown={(event) => moveByArrows(event, 'button')}
      >
        {places.map((place) => {
          const task = tasks[place]!;
          // Assistive technology sees just the drawn rows, so each one states the full count and
          // its own position. Positions count from 1, so index 0 is announced as 1.
          return (
            <li
              key={task.id}
              aria-setsize={tasks.length}
              aria-posinset={place + 1}
              className="absolute inset-x-0"
              style={{ top: place * ROW_PX, height: ROW_PX }}
            >
              <button
                type="button"
                aria-pressed={task.id === selectedId}
                title={taskName(task)}
                className="grid size-full content-center rounded-md px-3 text-left hover:bg-background-secondary aria-pressed:bg-background-tertiary"
                onClick={() => select(task.id)}
              >
                <span className="truncate">{taskName(task)}</span>
                <TaskFacts task={task} showsSchedule={showsSchedule} />
              </button>
            </li>
          );
        })}
      </ul>
    </div>
  );
});

interface TaskFactsProps {
  task: WorkbenchTask;
  showsSchedule: boolean;
}

/**
 * Invisible on screen, where the gap separates the facts, but it keeps them apart when read aloud.
 */
const separator = <span className="sr-only"> · </span>;

/** Read out in this order; the status stands at the edge, where it is compared with the others. */
function TaskFacts({ task, showsSchedule }: TaskFactsProps) {
  // The failure note appears for any non-empty `generationError`, whatever the status. The
  // schedule is stored in the form of a `datetime-local` input, so `9999-12-31T23:59` is shown as
  // `9999-12-31 23:59`, and an empty one stays empty.
  const { role, scheduled, generationError } = task;
  return (
    <span className="relative flex min-w-0 items-center gap-2 text-xs text-text-secondary tabular-nums">
      <span className="truncate">{expertRoles[role].name}</span>
      {separator}
      <span className="order-last ml-auto flex">
        <TaskStatusBadge status={task.status} />
      </span>
      {generationError && (
        <>
          {separator}
          <span className="shrink-0 text-text-danger">生成失败</span>
        </>
      )}
      {showsSchedule && (
        <>
          {separator}
          <span className="truncate">{scheduled.replace('T', ' ')}</span>
        </>
      )}
    </span>
  );
}
