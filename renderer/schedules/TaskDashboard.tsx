/*
 * Lays out the page of scheduled tasks: tabs, search, creation tools, and either a filtered grid
 * of tiles or the run history. Jobs and the actions on them come in as props, while filter, query,
 * selection and the creation dialog are state of this page. Jobs are joined with their local
 * metadata into tasks, narrowed by filter and query into the shown ones, and these are narrowed by
 * the selection into the candidates of a batch. Pausing or resuming a batch toggles the candidates
 * one after another and locks the tiles meanwhile.
 */
import { ChevronDown, Plus, RefreshCw, Search } from 'lucide-react';
import { type ReactNode, useDeferredValue, useMemo, useRef, useState } from 'react';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { kindIcons } from '../shell/kindIcons.ts';
import { keepFocusInRows } from '../shell/ui/keepFocusInRows.ts';
import { Button } from '../shell/ui/Button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../shell/ui/DropdownMenu.tsx';
import { EmptyState } from '../shell/ui/EmptyState.tsx';
import { ErrorLine } from '../shell/ui/ErrorLine.tsx';
import { IconButton } from '../shell/ui/IconButton.tsx';
import { Input } from '../shell/ui/Input.tsx';
import { isEscape } from '../shell/ui/keys.ts';
import { PageLayout } from '../shell/ui/PageLayout.tsx';
import { FilterButton } from '../shell/ui/FilterButton.tsx';
import { ScheduleNavTabs } from './ScheduleNavTabs.tsx';
import { ScheduleRunHistory } from './ScheduleRunHistory.tsx';
import { useScheduleNavTab } from './scheduleTabs.ts';
import { NewScheduledTaskDialog, type TaskOrigin } from './tasks/NewScheduledTaskDialog.tsx';
import type { TaskMetadata } from './tasks/taskMetadata.ts';
import { type Task, TaskTile, type TaskTileActions } from './TaskTile.tsx';
import { taskTitle } from './taskTexts.ts';
import { useMinute } from './useMinute.ts';
import { Waiting } from './Waiting.tsx';

/**
 * Index of the run history among the navigation tabs; the task grid is tab 0, which
 * `finishCreation` opens.
 */
const HISTORY_TAB = 1;
/** What a large window shows before anybody scrolls. */
const DRAWN_AT_ONCE = 24;

/**
 * The filter state is an index into this array, and 0 lets every job pass. The same predicates
 * give the counts on the buttons, which are taken from all jobs and so ignore the search.
 */
const filters = [
  { label: '全部', passes: () => true },
  { label: '进行中', passes: ({ paused }: ScheduledJob) => !paused },
  { label: '已暂停', passes: ({ paused }: ScheduledJob) => paused },
] as const;

interface TaskDashboardProps {
  jobs: readonly ScheduledJob[];
  error: string;
  /** The user waits for the list. */
  pending: boolean;
  /**
   * Tasks with something under way. Their tiles are drawn as busy and a batch leaves them out.
   */
  lockedIds: ReadonlySet<string>;
  metadata: TaskMetadata;
  /** `toggle` ends when the task has changed. */
  actions: Omit<TaskTileActions, 'select' | 'toggle'> & {
    /**
     * Fetches the list of tasks only; the run history is told separately, through the `refreshes`
     * count.
     */
    refresh: () => void;
    toggle: (job: ScheduledJob) => Promise<void>;
    /** Schedules a recipe that exists. */
    advanced: () => void;
  };
}

interface SearchToolsProps {
  /** Undefined while there is no search. */
  query: string | undefined;
  /**
   * Undefined closes the search, while an empty string opens it with nothing typed yet.
   */
  onChange: (query: string | undefined) => void;
}

function SearchTools({ query, onChange }: SearchToolsProps) {
  // Tests for undefined and not for emptiness, so deleting the last character leaves the field
  // open.
  const isOpen = query !== undefined;
  const button = useRef<HTMLButtonElement>(null);
  return (
    <>
      {isOpen && (
        <Input
          // eslint-disable-next-line jsx-a11y/no-autofocus -- asked for by the button beside it
          autoFocus
          aria-label="搜索任务"
          placeholder="搜索任务"
          className="h-8 w-44 text-sm"
          value={query}
          onChange={({ currentTarget }) => onChange(currentTarget.value)}
          onKeyDown={(event) => {
            if (!isEscape(event)) return;
            // The focus moves to the button before the query is cleared, because clearing removes
            // the focused field and the keyboard would be left on the page body.
            button.current?.focus();
            onChange(undefined);
          }}
        />
      )}
      <IconButton
        ref={button}
        label="搜索"
        aria-pressed={isOpen}
        onClick={() => onChange(isOpen ? undefined : '')}
      >
        <Search aria-hidden />
      </IconButton>
    </>
  );
}

interface CreateToolsProps {
  onCreate: (origin: TaskOrigin) => void;
  onAdvanced: () => void;
}

/**
 * A split button: its main part starts a blank task, and the menu offers the other origins. The
 * last menu item does not set an origin; it hands over to the owner of the dashboard through
 * `onAdvanced`.
 */
function CreateTools({ onCreate, onAdvanced }: CreateToolsProps) {
  return (
    <div className="flex gap-px">
      <Button size="sm" className="rounded-r-none" onClick={() => onCreate('blank')}>
        <Plus aria-hidden />
        新建
      </Button>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={<Button size="sm" className="rounded-l-none px-2 has-[>svg]:px-2" />}
          aria-label="新建方式"
          title="新建方式"
        >
          <ChevronDown aria-hidden />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onClick={() => onCreate('session')}>从对话新建</DropdownMenuItem>
          <DropdownMenuItem onClick={() => onCreate('template')}>从模板新建</DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem onClick={onAdvanced}>高级导入</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}

/**
 * An empty grid has two meanings. With tasks present, the filter or the search hides them all, and
 * only that is said; with none, the user is offered a start from a template.
 */
function NoTasks({ hasTasks, onCreate }: { hasTasks: boolean; onCreate: () => void }) {
  if (hasTasks) return <EmptyState icon={kindIcons.schedule} title="暂无匹配的任务" />;
  return (
    <EmptyState
      icon={kindIcons.schedule}
      title="还没有定时任务"
      actions={
        <Button size="sm" variant="outline" onClick={onCreate}>
          从模板新建
        </Button>
      }
    >
      写下要做的事，选择重复时间，保持 Orvane 在本机运行即可。
    </EmptyState>
  );
}

/** The scheduled tasks or, on the tab beside them, their runs. */
export function TaskDashboard(props: TaskDashboardProps) {
  const { jobs, error, pending, lockedIds, metadata, actions } = props;
  const tab = useScheduleNavTab();
  const isHistory = tab.index === HISTORY_TAB;
  // Goes to each tile as a prop, so a new minute renders the memoised tiles again and their next
  // run times stay current.
  const now = useMinute();
  const [filter, setFilter] = useState(0);
  // Undefined while the search is closed. The tasks and the run history share this query, and it
  // is cleared when the tab changes.
  const [query, setQuery] = useState<string>();
  /** Undefined unless several tasks are being chosen. */
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>();
  // True while a batch runs; it disables the batch buttons, the switch for batch mode and all
  // tiles, so the selection cannot change under the loop.
  const [isBatchRunning, setBatchRunning] = useState(false);
  // The number itself has no meaning; its change tells the run history about a refresh.
  const [refreshes, setRefreshes] = useState(0);
  // Opens the creation dialog when set. It is also the dialog's key, so another origin starts with
  // fresh state.
  const [origin, setOrigin] = useState<TaskOrigin>();

  // Memoised so that each task keeps its identity while the user types or selects. `TaskTile`
  // compares its props shallowly, and new task objects would render every tile again.
  const tasks = useMemo(
    () =>
      jobs.map((job): Task => {
        const local = metadata.read(job.id);
        return { job, local, title: taskTitle(job.id, local) };
      }),
    [jobs, metadata],
  );
  // Deferred, so typing stays quick while a long grid catches up. A query of " Backup " becomes
  // "backup", and one of blanks becomes the empty string, which every text includes.
  const wanted = useDeferredValue(query ?? '')
    .trim()
    .toLowerCase();
  // The search covers the title and the local summary, joined by a space. A task without local
  // metadata is found by its title alone.
  const shown = tasks.filter(
    ({ job, title, local }) =>
      filters[filter]?.passes(job) &&
      `${title} ${local?.summary ?? ''}`.toLowerCase().includes(wanted),
  );
  // What a batch may really touch. The selection can hold ids that a later search hides, or tasks
  // that have started since. With a, b and c selected, b running and c hidden by the search, only
  // a is left.
  const candidates = shown.filter(
    ({ job }) => selectedIds?.has(job.id) && !job.currentlyRunning && !lockedIds.has(job.id),
  );

  // Depends on `actions` alone: the selection is changed through an updater function, so selecting
  // one tile does not hand new actions to all the others.
  const tileActions = useMemo<TaskTileActions>(
    () => ({
      ...actions,
      toggle: (job) => void actions.toggle(job),
      select: (id) =>
        setSelectedIds((ids) => {
          // Works on a copy, since React notices a change by identity, and copying undefined gives
          // an empty set. `delete` tells whether the id was there: from {a, b}, selecting a gives
          // {b}, and selecting c gives {a, b, c}.
          const others = new Set(ids);
          return others.delete(id) ? others : others.add(id);
        }),
    }),
    [actions],
  );
  const refresh = () => {
    setRefreshes(refreshes + 1);
    actions.refresh();
  };
  // Empties the selection but stays in batch mode, so no task chosen under the former filter is
  // carried over unseen.
  const chooseFilter = (index: number) => {
    setFilter(index);
    if (selectedIds) setSelectedIds(new Set());
  };
  // Pauses or resumes the candidates as they were when the button was pressed; renders during the
  // loop do not change that array. Leaves batch mode at the end.
  const setAllPaused = async (paused: boolean) => {
    setBatchRunning(true);
    // `toggle` is given no target state, so tasks that already have the wanted one must be
    // skipped. Each call is awaited before the next begins.
    for (const { job } of candidates) if (job.paused !== paused) await actions.toggle(job);
    setBatchRunning(false);
    setSelectedIds(undefined);
  };
  // Closes the dialog and resets filter, search and selection, any of which could hide the new
  // task or get in its way, then returns to the grid and fetches the list.
  const finishCreation = () => {
    setOrigin(undefined);
    setSelectedIds(undefined);
    setFilter(0);
    setQuery(undefined);
    if (isHistory) tab.open(0);
    refresh();
  };

  // Enabled only if at least one candidate would change. With one paused and one active candidate
  // both buttons work; with paused ones alone, only the button for resuming does.
  const batchButton = (text: string, paused: boolean): ReactNode => (
    <Button
      size="xs"
      variant="outline"
      disabled={isBatchRunning || !candidates.some(({ job }) => job.paused !== paused)}
      onClick={() => void setAllPaused(paused)}
    >
      {text}
    </Button>
  );
  return (
    <PageLayout>
      <header className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 px-6 pt-4 pb-2">
        <ScheduleNavTabs
          onChange={() => {
            // The selection and the query belong to the tab being left, so neither is carried into
            // the other one.
            setSelectedIds(undefined);
            setQuery(undefined);
          }}
        />
        <div className="flex items-center gap-1">
          <SearchTools query={query} onChange={setQuery} />
          <IconButton label="刷新" disabled={pending} onClick={refresh}>
            <RefreshCw aria-hidden />
          </IconButton>
          {!isHistory && (
            <Button
              size="sm"
              variant="ghost"
              disabled={isBatchRunning}
              onClick={() => setSelectedIds(selectedIds ? undefined : new Set())}
            >
              {selectedIds ? '完成' : '批量管理'}
            </Button>
          )}
          <CreateTools onCreate={setOrigin} onAdvanced={actions.advanced} />
        </div>
      </header>
      <div className="grid min-h-0 flex-1 auto-rows-min gap-3 overflow-y-auto px-6 pt-1 pb-6">
        <p className="text-xs text-pretty text-text-tertiary">
          <b className="text-text-secondary">本机调度</b>{' '}
          电脑关机、休眠或本机服务退出时无法执行。错过运行请先核对记录，再决定是否补跑。
        </p>
        <ErrorLine text={error} />
        {isHistory ? (
          <ScheduleRunHistory
            jobs={pending && jobs.length === 0 ? undefined : jobs}
            refreshes={refreshes}
            title={(id) => taskTitle(id, metadata.read(id))}
            query={query ?? ''}
          />
        ) : (
          <>
            <div className="flex flex-wrap items-center gap-1">
              {filters.map(({ label, passes }, index) => (
                <FilterButton
                  key={label}
                  isPressed={index === filter}
                  onClick={() => chooseFilter(index)}
                >
                  {label} ({jobs.filter(passes).length})
                </FilterButton>
              ))}
              {selectedIds && (
                <div className="ml-auto flex gap-2">
                  <Button
                    size="xs"
                    variant="outline"
                    disabled={isBatchRunning}
                    onClick={() =>
                      setSelectedIds(
                        new Set(shown.flatMap(({ job }) => (job.currentlyRunning ? [] : job.id))),
                      )
                    }
                  >
                    全选
                  </Button>
                  {batchButton('暂停', true)}
                  {batchButton('恢复', false)}
                </div>
              )}
            </div>
            {shown.length > 0 ? (
              <ul
                ref={keepFocusInRows}
                className="grid grid-cols-[repeat(auto-fill,minmax(min(300px,100%),1fr))] gap-3"
              >
                {shown.map((task, index) => (
                  <TaskTile
                    key={task.job.id}
                    task={task}
                    isFirst={index < DRAWN_AT_ONCE}
                    now={now}
                    isBusy={isBatchRunning || lockedIds.has(task.job.id)}
                    isSelected={selectedIds?.has(task.job.id)}
                    actions={tileActions}
                  />
                ))}
              </ul>
            ) : pending ? (
              <Waiting text="正在加载…" />
            ) : (
              !error && (
                <NoTasks hasTasks={jobs.length > 0} onCreate={() => setOrigin('template')} />
              )
            )}
          </>
        )}
      </div>
      {origin && (
        <NewScheduledTaskDialog
          key={origin}
          origin={origin}
          onClose={() => setOrigin(undefined)}
          onCreated={finishCreation}
        />
      )}
    </PageLayout>
  );
}
