import { nextCronRun } from '../../shared/cron.ts';
import type { Recipe } from '../recipes/recipe.ts';
import { type Database, type Row, textIn } from '../sessions/database.ts';
import type { Locks } from '../sessions/locks.ts';

/** A recipe that runs by itself. All times are milliseconds. */
export interface Job {
  id: string;
  /** Nothing for a recipe of the library, whose id is that of the job. */
  recipe?: Recipe;
  cron: string;
  paused: boolean;
  createdAt: number;
  /** When the last run began. */
  lastRun?: number;
  /** The session of the run in progress, once it has one. */
  runSessionId?: string;
}

/** Held by the process that runs the job. */
export const jobLock = (id: string) => `job:${id}`;

function toJob(row: Row): Job {
  const recipe = textIn(row, 'recipe');
  const runSessionId = textIn(row, 'run_session_id');
  const lastRun = row['last_run'];
  return {
    id: textIn(row, 'id'),
    cron: textIn(row, 'cron'),
    paused: row['paused'] === 1,
    createdAt: Number(row['created_at']),
    ...(recipe && { recipe: JSON.parse(recipe) }),
    ...(typeof lastRun === 'number' && { lastRun }),
    ...(runSessionId && { runSessionId }),
  };
}

/** Fails for a text that is no cron, and for a time that never comes. */
export function requireCron(cron: string): void {
  let next: Date | null;
  try {
    next = nextCronRun(cron, new Date());
  } catch (error) {
    throw new Error(`重复时间无效：${cron}`, { cause: error });
  }
  if (!next) throw new Error(`这个时间不会到来：${cron}`);
}

/** The scheduled jobs, which all agent servers of a data root share. */
export class JobStore {
  readonly #database: Database;
  readonly #locks: Locks;

  constructor(database: Database, locks: Locks) {
    this.#database = database;
    this.#locks = locks;
  }

  /** The latest first. */
  list(): Job[] {
    return this.#database.all('SELECT * FROM jobs ORDER BY created_at DESC, id').map(toJob);
  }

  find(id: string): Job | undefined {
    const row = this.#database.get('SELECT * FROM jobs WHERE id = ?', id);
    return row && toJob(row);
  }

  get(id: string): Job {
    const job = this.find(id);
    if (!job) throw new Error('这个定时任务已不存在。');
    return job;
  }

  isRunning(id: string): boolean {
    return this.#locks.isTaken(jobLock(id));
  }

  create(id: string, cron: string, recipe?: Recipe): Job {
    requireCron(cron);
    const created = this.#database.run(
      'INSERT INTO jobs (id, recipe, cron, created_at) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING',
      id,
      recipe ? JSON.stringify(recipe) : null,
      cron,
      Date.now(),
    );
    if (created === 0) throw new Error(`已经有名为“${id}”的定时任务，请换一个名称。`);
    return this.get(id);
  }

  changeCron(id: string, cron: string): Job {
    requireCron(cron);
    this.#database.run('UPDATE jobs SET cron = ? WHERE id = ?', cron, id);
    return this.get(id);
  }

  pause(id: string, paused: boolean): void {
    this.#database.run('UPDATE jobs SET paused = ? WHERE id = ?', Number(paused), id);
    this.get(id);
  }

  /** The sessions of its runs stay; one that is running stops. */
  delete(id: string): void {
    this.#database.run('DELETE FROM jobs WHERE id = ?', id);
  }

  /** Schedules a recipe of the library, or no longer. */
  scheduleRecipe(id: string, cron: string | null): void {
    const job = this.find(id);
    if (job?.recipe) {
      if (cron !== null) throw new Error(`已经有名为“${id}”的定时任务，请先删除它。`);
    } else if (cron === null) this.delete(id);
    else if (job) this.changeCron(id, cron);
    else this.create(id, cron);
  }
}
