import { createStore } from '../../lib/store.ts';
import type { ExpertRoleKey } from '../../../shared/expertRoles.ts';
import { workbenchTasksKey } from '../teamRoster.ts';
import type { WorkbenchPage } from './pages.ts';
import { tasksOnPage } from './pageTasks.ts';
import {
  buildTaskPrompt,
  longestTexts,
  parseWorkbenchTasks,
  type WorkbenchTask,
} from './workbenchTasks.ts';
import { storeText } from '../../lib/localTexts.ts';

const PROMPT_LIMIT = 32_000;
const PAUSE_MS = 250;

type ListUpdate = (tasks: readonly WorkbenchTask[]) => readonly WorkbenchTask[];

export interface TaskBoardState {
  /** The tasks as last read; the newest comes first. */
  readonly tasks: readonly WorkbenchTask[];
  /** Why the stored list cannot be read, or an empty text. */
  readonly loadError: string;
  /** What failed last, until something succeeds. */
  readonly error: string;
  readonly page: WorkbenchPage;
  /** Counts the times that a page was gone to: each begins at its top. */
  readonly visit: number;
  readonly selectedId: string;
  /** The role that the form for a new task offers first, while that form is open. */
  readonly newTaskRole: ExpertRoleKey | undefined;
  readonly asksToDelete: boolean;
  readonly isHandingOver: boolean;
}

type NewTask = Pick<WorkbenchTask, 'title' | 'brief' | 'role'>;

/** New tasks whose form went with its account, by the key of the account's list. */
const unfinished = new Map<string, NewTask>();

/** Typed texts that the storage refused, by the key of the account's list. They outlive the board. */
const refused = new Map<string, readonly ListUpdate[]>();

export type TaskBoard = ReturnType<typeof createTaskBoard>;

export const selectedTask = ({ tasks, selectedId }: TaskBoardState): WorkbenchTask | undefined =>
  selectedId ? tasks.find(({ id }) => id === selectedId) : undefined;

/** The tasks of an account, which all windows share, and what one drawer shows of them. */
export function createTaskBoard(accountId: string, page: WorkbenchPage) {
  const key = workbenchTasksKey(accountId);
  const state = createStore<TaskBoardState>({
    tasks: [],
    loadError: '',
    error: '',
    page,
    visit: 0,
    selectedId: '',
    newTaskRole: undefined,
    asksToDelete: false,
    isHandingOver: false,
  });
  const change = (part: Partial<TaskBoardState>) => state.set({ ...state.get(), ...part });
  const nothingOpen = { selectedId: '', newTaskRole: undefined, asksToDelete: false };

  /** The list is parsed only when another window wrote it. */
  let last: { text: string | null; tasks: readonly WorkbenchTask[] } = { text: null, tasks: [] };
  function readStored(): readonly WorkbenchTask[] {
    const text = localStorage.getItem(key);
    if (text !== last.text) last = { text, tasks: parseWorkbenchTasks(text) };
    return last.tasks;
  }

  /** Typed, shown and not stored yet: storing a long list takes longer than a letter may. */
  let typed = refused.get(key) ?? [];
  let timer: ReturnType<typeof setTimeout>;

  function read(): void {
    if (storeTyped() || typed.length > 0) return;
    try {
      change({ tasks: readStored(), loadError: '' });
    } catch {
      const loadError = '无法读取本地任务。请检查浏览器存储后重新打开工作台。';
      change({ tasks: [], loadError });
    }
  }

  function setTyped(updates: readonly ListUpdate[], isRefused = false): void {
    typed = updates;
    if (isRefused) refused.set(key, updates);
    else refused.delete(key);
  }

  function fail(tasks: readonly WorkbenchTask[]): false {
    change({ tasks, error: '未能保存本次修改。请检查设备上的可用空间和存储权限。' });
    return false;
  }

  /** Changes the stored list, not the shown one: another window may have written meanwhile. */
  function save(update: ListUpdate = (tasks) => tasks): boolean {
    clearTimeout(timer);
    let withTyped: readonly WorkbenchTask[];
    let tasks: readonly WorkbenchTask[];
    try {
      withTyped = typed.reduce((list, apply) => apply(list), readStored());
      tasks = update(withTyped);
    } catch {
      setTyped([]);
      return fail(state.get().loadError ? [] : last.tasks);
    }
    const text = JSON.stringify(tasks);
    try {
      storeText(key, text);
    } catch {
      // What was typed stays on the screen, and goes with the next change that finds a place.
      setTyped(typed, true);
      return fail(withTyped);
    }
    setTyped([]);
    last = { text, tasks };
    change({ tasks, loadError: '', error: '' });
    return true;
  }

  const storeTyped = (): boolean => typed.length > 0 && save();

  /** Fails when another window has deleted the task. */
  function updateSelected(update: (task: WorkbenchTask) => WorkbenchTask): ListUpdate | undefined {
    const { id } = selectedTask(state.get()) ?? {};
    if (!id) return undefined;
    return (tasks) => {
      const place = tasks.findIndex((task) => task.id === id);
      if (place < 0) throw new Error('The task is gone.');
      return tasks.with(place, { ...update(tasks[place]!), revision: crypto.randomUUID() });
    };
  }

  const goTo = (next: WorkbenchPage, opened: Partial<TaskBoardState> = {}) =>
    change({ ...nothingOpen, page: next, visit: state.get().visit + 1, ...opened });

  /** Nobody is asked to choose before there is something to see. */
  const firstOn = (shown: WorkbenchPage) => ({
    selectedId: tasksOnPage(state.get().tasks, shown)[0]?.id ?? '',
  });

  read();
  change(firstOn(page));
  return {
    state,

    /** Follows the other windows until the returned function is called. */
    follow(): () => void {
      const listen = (event: StorageEvent) => {
        if (event.key === key || event.key === null) read();
      };
      window.addEventListener('storage', listen);
      window.addEventListener('pagehide', storeTyped);
      read();
      return () => {
        window.removeEventListener('storage', listen);
        window.removeEventListener('pagehide', storeTyped);
        storeTyped();
      };
    },

    showPage: (next: WorkbenchPage) => goTo(next, firstOn(next)),
    select: (id: string) => change({ ...nothingOpen, selectedId: id }),
    editTask: (id: string) => goTo('manage', { selectedId: id }),
    askToDelete: (asksToDelete: boolean) => change({ asksToDelete }),
    /** A form that is open stays, with what is written in it. */
    openForm: () => change({ newTaskRole: state.get().newTaskRole ?? 'director' }),
    closeForm: () => change({ newTaskRole: undefined }),

    unfinishedTask: () => unfinished.get(key),
    /** Keeps what was typed until the form opens again; without fields nothing is kept. */
    keepUnfinished(fields?: NewTask): void {
      if (fields) unfinished.set(key, fields);
      else unfinished.delete(key);
    },

    createTask: (role: ExpertRoleKey) => {
      if (!state.get().loadError) goTo('manage', { newTaskRole: role });
    },

    /** Answers whether there is such a task now. */
    addTask(fields: NewTask): boolean {
      const [title, brief] = [fields.title.trim(), fields.brief.trim()];
      if (!title || !brief) {
        change({ error: '请填写任务标题和任务要求。' });
        return false;
      }
      // The field itself says that its text is too long.
      if (fields.brief.length > longestTexts.brief) return false;
      const task: WorkbenchTask = {
        id: crypto.randomUUID(),
        title,
        brief,
        role: fields.role,
        status: 'draft',
        draft: '',
        review: '',
        scheduled: '',
      };
      if (!save((tasks) => [task, ...tasks])) return false;
      change({ ...nothingOpen, selectedId: task.id });
      return true;
    },

    changeSelected(update: (task: WorkbenchTask) => WorkbenchTask): void {
      const changing = updateSelected(update);
      if (changing) save(changing);
    },

    /** Shows what is typed at once, and stores it when the user pauses or the board closes. */
    typeInSelected(update: (task: WorkbenchTask) => WorkbenchTask): void {
      const typing = updateSelected(update);
      if (!typing) return;
      typed = [...typed, typing];
      change({ tasks: typing(state.get().tasks) });
      clearTimeout(timer);
      timer = setTimeout(storeTyped, PAUSE_MS);
    },

    deleteSelected(): void {
      const { selectedId } = state.get();
      if (save((tasks) => tasks.filter(({ id }) => id !== selectedId))) change(nothingOpen);
    },

    /** Gives the selected task to a chat by `start`, which fails when the chat did not take it. */
    async handOver(start: (text: string) => Promise<void>): Promise<void> {
      // What was typed goes first: stored later, it would undo what happens here.
      if (typed.length > 0 && !save()) return;
      const task = selectedTask(state.get());
      if (!task || state.get().isHandingOver) return;
      const text = buildTaskPrompt(task);
      if (text.length > PROMPT_LIMIT) {
        change({ error: '完整任务超过 32000 字符，请缩短草稿或复核意见后重试。' });
        return;
      }
      change({ isHandingOver: true });
      try {
        await start(text);
        change({ error: '' });
      } catch {
        change({ error: '未能打开聊天助手，请重试。' });
      } finally {
        change({ isHandingOver: false });
      }
    },
  };
}
