import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { nextCronRun } from '../../shared/cron.ts';
import type { SubRecipeTexts } from '../recipes/prepareRecipe.ts';
import type { Recipe } from '../recipes/recipe.ts';
import { type Database, type Row, textIn } from '../sessions/database.ts';
import type { Locks } from '../sessions/locks.ts';

/** A recipe that runs by itself. All times are milliseconds. */
export interface Job {
  id: string;
  /** Unset for a recipe of the library, whose id is that of the job. */
  recipe?: Recipe;
  /** What the user allows a recipe of the library to use while nobody is there. */
  extensions?: Recipe['extensions'];
  /** The sub-recipes' texts that the user allows; a job from before this question has none. */
  allowedTexts?: SubRecipeTexts;
  /** A run was refused, as the user has not allowed what a sub-recipe says now. */
  hasChanged: boolean;
  /** The account that pays for its timed runs; without one, whoever is signed in does. */
  payer?: string | undefined;
  /** Its last run was refused or broke off, as the payer was not signed in. */
  isUnpaid: boolean;
  cron: string;
  paused: boolean;
  createdAt: number;
  /** When the last run began. */
  lastRun?: number;
  /** The session of the run in progress, once it has one. */
  runSessionId?: string;
}

/** One run as its process sees it. */
export interface JobRunRecord {
  /** False once somebody has stopped the run or deleted the job. */
  isWanted(): boolean;
  setSession(sessionId: string): void;
  end(): void;
}

/** What the user has answered before a recipe was scheduled. */
export interface JobConsent {
  extensions?: Recipe['extensions'] | undefined;
  allowedTexts?: SubRecipeTexts | undefined;
}

const STOP_LIMIT_MS = 5_000;
const STOP_STEP_MS = 50;

/** Held by the process that runs the job. */
const jobLock = (id: string) => `job:${id}`;

function toJob(row: Row): Job {
  const recipe = textIn(row, 'recipe');
  const extensions = textIn(row, 'extensions');
  const allowedTexts = textIn(row, 'allowed_texts');
  const runSessionId = textIn(row, 'run_session_id');
  const payer = textIn(row, 'payer');
  const lastRun = row['last_run'];
  return {
    id: textIn(row, 'id'),
    cron: textIn(row, 'cron'),
    paused: row['paused'] === 1,
    hasChanged: row['has_changed'] === 1,
    isUnpaid: row['is_unpaid'] === 1,
    createdAt: Number(row['created_at']),
    ...(recipe && { recipe: JSON.parse(recipe) }),
    ...(extensions && { extensions: JSON.parse(extensions) }),
    ...(allowedTexts && { allowedTexts: JSON.parse(allowedTexts) }),
    ...(payer && { payer }),
    ...(typeof lastRun === 'number' && { lastRun }),
    ...(runSessionId && { runSessionId }),
  };
}

/** Fails for a text that is no cron, and for a time that never comes. */
function requireCron(cron: string): void {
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

  create(id: string, cron: string, recipe?: Recipe, allowedTexts?: SubRecipeTexts): Job {
    requireCron(cron);
    const created = this.#database.run(
      `INSERT INTO jobs (id, recipe, cron, created_at, allowed_texts) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT DO NOTHING`,
      id,
      recipe ? JSON.stringify(recipe) : null,
      cron,
      Date.now(),
      allowedTexts ? JSON.stringify(allowedTexts) : null,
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

  /** What the scheduler looks at, without the recipes. */
  active(): Pick<Job, 'id' | 'cron'>[] {
    return this.#database
      .all('SELECT id, cron FROM jobs WHERE paused = 0')
      .map((row) => ({ id: textIn(row, 'id'), cron: textIn(row, 'cron') }));
  }

  /**
   * True for one process alone, and only while the job still has this cron: it runs what is due at
   * `due`. A later time in the row than now stems from a clock that was wrong.
   */
  claim({ id, cron }: Pick<Job, 'id' | 'cron'>, due: number): boolean {
    const claimed = this.#database.run(
      `UPDATE jobs SET last_due = ?1 WHERE id = ?2 AND cron = ?3 AND paused = 0
        AND (last_due IS NULL OR last_due < ?1 OR last_due > ?4)`,
      due,
      id,
      cron,
      Date.now(),
    );
    return claimed > 0;
  }

  /** Notes that this process runs the job; undefined while an earlier run is not over. */
  begin(id: string): JobRunRecord | undefined {
    let isLost = false;
    if (!this.#locks.take(jobLock(id), () => (isLost = true))) return undefined;
    const runId = randomUUID();
    const isCurrent = 'WHERE id = ? AND run_id = ?';
    try {
      this.#database.run(
        'UPDATE jobs SET last_run = ?, run_id = ?, run_session_id = NULL WHERE id = ?',
        Date.now(),
        runId,
        id,
      );
    } catch (error) {
      this.#locks.release(jobLock(id));
      throw error;
    }
    return {
      isWanted: () =>
        !isLost && this.#database.get(`SELECT 1 FROM jobs ${isCurrent}`, id, runId) !== undefined,
      setSession: (sessionId) =>
        this.#database.run(`UPDATE jobs SET run_session_id = ? ${isCurrent}`, sessionId, id, runId),
      end: () => this.#locks.release(jobLock(id)),
    };
  }

  /** Asks whatever process runs the job to stop; the lock of one that does not answer is taken. */
  async stop(id: string): Promise<void> {
    if (!this.isRunning(id)) throw new Error('这个任务没有在运行。');
    this.#database.run('UPDATE jobs SET run_id = NULL WHERE id = ?', id);
    const deadline = performance.now() + STOP_LIMIT_MS;
    while (this.isRunning(id)) {
      if (performance.now() > deadline) this.#locks.revoke(jobLock(id));
      await sleep(STOP_STEP_MS);
    }
  }

  /** Schedules a recipe of the library, or no longer. Another time needs no new consent. */
  scheduleRecipe(id: string, cron: string | null, consent: JobConsent = {}, payer?: string): void {
    const job = this.find(id);
    if (job?.recipe) {
      if (cron !== null) throw new Error(`已经有名为“${id}”的定时任务，请先删除它。`);
    } else if (cron === null) this.delete(id);
    else if (!job) this.create(id, cron);
    else {
      this.changeCron(id, cron);
      // The workflows do not show a pause: whoever sets a time there is told that it will run.
      this.pause(id, false);
    }
    if (cron === null) return;
    this.allow(id, consent);
    this.notePayer(id, payer);
  }

  /** What is left out stays as it is. */
  allow(id: string, { extensions, allowedTexts }: JobConsent): void {
    this.#database.run(
      `UPDATE jobs SET extensions = coalesce(?, extensions),
        allowed_texts = coalesce(?, allowed_texts) WHERE id = ?`,
      extensions ? JSON.stringify(extensions) : null,
      allowedTexts ? JSON.stringify(allowedTexts) : null,
      id,
    );
  }

  noteChanged(id: string, hasChanged: boolean): void {
    this.#database.run('UPDATE jobs SET has_changed = ? WHERE id = ?', Number(hasChanged), id);
  }

  /** Whoever makes, changes or confirms a job pays for it. When nobody is signed in, it keeps its payer. */
  notePayer(id: string, payer: string | undefined): void {
    if (payer === undefined) return;
    this.#database.run('UPDATE jobs SET payer = ?, is_unpaid = 0 WHERE id = ?', payer, id);
  }

  noteUnpaid(id: string, isUnpaid: boolean): void {
    this.#database.run('UPDATE jobs SET is_unpaid = ? WHERE id = ?', Number(isUnpaid), id);
  }

  /** The user has edited the file of a sub-recipe here: whoever allowed the old text allows the new. */
  followEdit(path: string, before: string, after: string): void {
    for (const { id, allowedTexts } of this.list()) {
      if (allowedTexts?.[path] !== before) continue;
      this.allow(id, { allowedTexts: { ...allowedTexts, [path]: after } });
    }
  }
}
