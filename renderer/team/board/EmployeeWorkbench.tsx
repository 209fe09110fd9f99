/*
 * Draws the task pages of one account: the tabs, a line for errors and the current page. A board
 * created at mount holds the tasks, the page and the errors in a store. Everything is drawn from
 * that state, and tabs and pages change it only by calling the board. Each new `visit` number
 * mounts the page afresh, so its local state and its scrolling start over.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from '../../lib/store.ts';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { PageTab } from '../../shell/ui/PageTab.tsx';
import { DeliveryReport } from './DeliveryReport.tsx';
import { leavePage, type WorkbenchPage, workbenchPageTitles } from './pages.ts';
import { RoleHandoff } from './RoleHandoff.tsx';
import { createTaskBoard, type TaskBoard, type TaskBoardState } from './taskBoard.ts';
import { TaskPage } from './TaskPage.tsx';
import { useFocusKeptInside } from './useFocusKeptInside.ts';
import { WeeklyPlan } from './WeeklyPlan.tsx';

interface EmployeeWorkbenchProps {
  /** The page to open with. */
  taskPanel: WorkbenchPage;
  accountId: string;
  /** Hands a text to a chat; fails when the chat did not take it. */
  onStart: (text: string) => Promise<void>;
  /** The page on which approved tasks are published. */
  publishing: ReactNode;
}

/** The tasks that an account keeps on this machine. */
export function EmployeeWorkbench(props: EmployeeWorkbenchProps) {
  // The board is created once for each mount. Without this key, another account would go on with
  // the tasks of the former one.
  return <AccountWorkbench key={props.accountId} {...props} />;
}

/**
 * The tabs follow the order in which `workbenchPageTitles` lists them. `Object.entries` types its
 * keys as plain strings, hence the cast.
 */
const pages = Object.entries(workbenchPageTitles) as readonly [WorkbenchPage, string][];

function AccountWorkbench({ taskPanel, accountId, onStart, publishing }: EmployeeWorkbenchProps) {
  // `taskPanel` counts only here: once the board exists, the current page is part of its state,
  // and a later value of the prop does not move it.
  const [board] = useState(() => createTaskBoard(accountId, taskPanel));
  // What `follow` returns is run by React as the cleanup at unmount.
  useEffect(() => board.follow(), [board]);
  const state = useStore(board.state);
  const section = useFocusKeptInside<HTMLElement>();
  return (
    <section
      ref={section}
      tabIndex={-1}
      aria-label="运营工具"
      className="flex min-h-0 flex-1 flex-col outline-none focus-visible:shadow-none"
    >
      <nav aria-label="任务工具" className="flex gap-5 overflow-x-auto border-b px-5">
        {pages.map(([id, title]) => (
          <PageTab
            key={id}
            isCurrent={id === state.page}
            aria-pressed={id === state.page}
            onClick={() => void leavePage(() => board.showPage(id))}
          >
            {title}
          </PageTab>
        ))}
      </nav>
      <div className="px-5 py-2 empty:hidden">
        <ErrorLine text={state.loadError || state.error} />
      </div>
      <div key={state.visit} className="@container min-h-0 flex-1 overflow-y-auto">
        <CurrentPage
          board={board}
          state={state}
          accountId={accountId}
          onStart={onStart}
          publishing={publishing}
        />
      </div>
    </section>
  );
}

interface CurrentPageProps extends Omit<EmployeeWorkbenchProps, 'taskPanel'> {
  board: TaskBoard;
  state: TaskBoardState;
}

function CurrentPage({ board, state, accountId, onStart, publishing }: CurrentPageProps) {
  const { page, tasks, loadError } = state;
  // The methods are passed on without their board, so they must not rely on `this`.
  const ways = { onCreate: board.createTask, onEdit: board.editTask };
  // Comes before any look at `loadError`: this page is handed in ready and gets nothing from the
  // board.
  if (page === 'publishing') return publishing;
  if (page === 'handoff') return <RoleHandoff tasks={tasks} {...ways} />;
  if (page === 'report') return <DeliveryReport tasks={tasks} onEdit={board.editTask} />;
  // When the list could not be read, the overview falls through to `TaskPage`, which gets the
  // whole state with its error.
  if (page === 'overview' && !loadError) {
    return <WeeklyPlan tasks={tasks} accountId={accountId} onNavigate={board.showPage} {...ways} />;
  }
  return <TaskPage board={board} state={state} page={page} onStart={onStart} />;
}
