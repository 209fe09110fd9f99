/*
 * Gives a window access to its owner's Sorvel connection for the length of one piece of work.
 * `withSorvelMediaApi` checks the pause switch, restores the connection, confirms whose it is and
 * then runs `work` with an API tied to that very connection. Orders go through the client's
 * `invoke`, and finished work is discarded if the connection has changed meanwhile. Tasks are
 * remembered in a store belonging to the binding, and that list decides which tasks may be asked
 * about.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import {
  currentSorvelConnection,
  isSorvelPaused,
  restoreSorvelBinding,
  runSorvelSerially,
  sorvelGeneration,
  withinSorvelCall,
} from './connection.ts';
import { SorvelError } from './contracts.ts';
import { connectionStoreName, readSorvelStore, writeSorvelStore } from './stores.ts';

const TASKS_KEPT = 1_000;

export interface SorvelMediaTask {
  kind: 'image' | 'video';
  projectId: string;
  taskId: string;
}

/** The owner's connection, for one request of a window. */
export interface SorvelMediaApi {
  models: () => Promise<unknown>;
  /** Asks for consent like every order; answers the tool's result as JSON. */
  generate: (kind: SorvelMediaTask['kind'], payload: JsonObject) => Promise<string>;
  /** Only remembered tasks can be asked about. */
  remember: (task: SorvelMediaTask) => Promise<void>;
  task: (kind: string, taskId: string) => Promise<{ projectId: string; data: unknown }>;
}

const isTask = (value: unknown): value is SorvelMediaTask =>
  isObject(value) &&
  ['kind', 'projectId', 'taskId'].every((name) => typeof value[name] === 'string');

/**
 * Anything stored that is not a list counts as empty, and malformed entries are dropped.
 */
async function readTasks(store: string): Promise<SorvelMediaTask[]> {
  const stored = await readSorvelStore(store);
  return Array.isArray(stored) ? stored.filter(isTask) : [];
}

/** `work` fails once the connection, the account or the window has changed. */
export async function withSorvelMediaApi<T>(
  owner: string,
  isActive: () => boolean,
  work: (api: SorvelMediaApi) => Promise<T>,
): Promise<T> {
  if (owner && (await isSorvelPaused(owner))) {
    throw new SorvelError('Sorvel已暂停，请在连接器菜单中打开开关。');
  }
  // Nothing is restored without an owner or for a window that is no longer active.
  const isConnected = owner && isActive() && (await restoreSorvelBinding(owner));
  // Read only after restoring, which may have put the connection in place. It can still belong to
  // another account, hence the comparison of owners.
  const connection = currentSorvelConnection();
  if (!isConnected || connection?.binding.owner !== owner) {
    throw new SorvelError('请先为当前 Orvane 账号连接Sorvel。');
  }
  const { binding, mcp } = connection;
  const generation = sorvelGeneration();
  // The same connection object is not enough: the generation must not have moved on either.
  const isLive = () =>
    currentSorvelConnection() === connection && generation === sorvelGeneration() && isActive();
  const assertLive = () => {
    if (!isLive()) throw new SorvelError('Sorvel连接已变化，请重新进入。');
  };
  const store = connectionStoreName('sorvel-media', binding);
  const isSame = (kind: string, taskId: string) => (task: SorvelMediaTask) =>
    task.kind === kind && task.taskId === taskId;

  const api: SorvelMediaApi = {
    models: () => mcp.query('sorvel_models', {}),
    generate: (kind, payload) => mcp.invoke(`sorvel_generate_${kind}`, { payload }),
    // Run one after another, because two overlapping calls would read the same list and the later
    // write would lose the other's task.
    remember: (task) =>
      runSorvelSerially(async () => {
        assertLive();
        const tasks = await readTasks(store);
        // The connection may have changed during the read, and then nothing is to be written.
        assertLive();
        const isRepeat = isSame(task.kind, task.taskId);
        // A task remembered again moves to the front instead of appearing twice. With 1,000 others
        // stored, 999 are kept and the oldest falls out.
        const others = tasks.filter((known) => !isRepeat(known)).slice(0, TASKS_KEPT - 1);
        await writeSorvelStore(store, [task, ...others]);
      }),
    async task(kind, taskId) {
      const tasks = await readTasks(store);
      assertLive();
      const task = tasks.find(isSame(kind, taskId));
      // Thrown before the query, so the site is not asked about a task unknown to this store.
      if (!task) throw new SorvelError('当前账号和Sorvel站点没有此类型的员工任务记录。');
      const data = await mcp.query('sorvel_task', { type: kind, task_id: taskId });
      return { projectId: task.projectId, data };
    },
  };
  assertLive();
  const answer = await withinSorvelCall(isLive, () => work(api));
  // An answer that arrives after a change of connection, account or window is not handed out.
  assertLive();
  return answer;
}
