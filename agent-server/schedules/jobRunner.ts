import { createHash } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isCloudProvider } from '../../shared/cloudModels.ts';
import { fileNameOf } from '../../shared/fileNames.ts';
import { jobsFolder } from '../config/dataRoot.ts';
import { type Client, type ExtensionRecord, messageOf } from '../contracts.ts';
import {
  promptOf,
  type Recipe,
  unattendedValues,
  withoutHiddenCharacters,
} from '../recipes/recipe.ts';
import { ChangedSubRecipeError, prepareRecipe } from '../recipes/prepareRecipe.ts';
import type { RecipeCommands } from '../recipes/recipeCommands.ts';
import type { RecipeLibrary } from '../recipes/recipeLibrary.ts';
import type { Message } from '../sessions/messages.ts';
import type { Session, SessionStore } from '../sessions/sessionStore.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { AbsentPayerError } from '../turn/onePayer.ts';
import { BrokenTurnError, userMessage } from '../turn/turn.ts';
import type { Job, JobRunRecord, JobStore } from './jobStore.ts';

const WATCH_STEP_MS = 300;
const CUT_OFF = '执行这次任务的窗口已关闭，任务没有完成。';
const UNFINISHED = '任务没有做完，原因见运行记录';
/** Names the sessions of all runs in progress. */
const SCHEDULED_RUNS = '_nimbrel/unstable/schedules/runs';

interface JobEnd {
  status: 'completed' | 'cancelled';
  sessionId: string;
}

/** Nobody is there: every question is given up at once, also while a window shows the run. */
function absentUser(): Client {
  return {
    notify: () => {},
    notifyAtOnce: (work) => work(),
    request: () => Promise.reject(new Error('Nobody is there to answer.')),
    drained: async () => {},
    closed: new AbortController().signal,
  };
}

/** Many models finish without a word, so a call that has worked is enough. */
function isWork({ role, parts }: Message): boolean {
  return parts.some(
    (part) =>
      (part.type === 'tool_result' && !part.failed) ||
      (part.type === 'text' && role === 'assistant' && part.text.trim() !== ''),
  );
}

/** Runs jobs in this process, each in a session and a folder of its own. */
export class JobRunner {
  readonly #root: string;
  readonly #jobs: JobStore;
  readonly #library: RecipeLibrary;
  readonly #commands: RecipeCommands;
  readonly #sessions: Sessions;
  readonly #store: SessionStore;
  readonly #running = new Set<Promise<unknown>>();
  readonly #sessionIds = new Set<string>();
  readonly #windows = new Set<Client>();
  #isClosed = false;

  constructor(
    root: string,
    services: {
      jobs: JobStore;
      library: RecipeLibrary;
      recipeCommands: RecipeCommands;
      sessions: Sessions;
      store: SessionStore;
    },
  ) {
    this.#root = root;
    this.#jobs = services.jobs;
    this.#library = services.library;
    this.#commands = services.recipeCommands;
    this.#sessions = services.sessions;
    this.#store = services.store;
  }

  /** A window learns of the runs only from here, as it has asked for none of them. */
  watch(window: Client): void {
    this.#windows.add(window);
    window.closed.addEventListener('abort', () => this.#windows.delete(window), { once: true });
    this.#tellRuns([window]);
  }

  /** Windows mark its session as one that works. */
  #beginRun(sessionId: string): void {
    this.#sessionIds.add(sessionId);
    this.#tellRuns();
  }

  #endRun(sessionId: string): void {
    this.#sessionIds.delete(sessionId);
    this.#tellRuns();
  }

  #tellRuns(windows: Iterable<Client> = this.#windows): void {
    const sessionIds = [...this.#sessionIds];
    for (const window of windows) window.notify(SCHEDULED_RUNS, { sessionIds });
  }

  /** The sessions of a job's runs, the latest first. */
  listRuns(jobId: string, limit: number) {
    const runs = this.#store.runsOfJob(jobId, limit);
    return runs.map((run) => ({ ...run, isCutOff: this.#sessions.isCutOff(run.id) }));
  }

  /**
   * Resolves when the run has ended; fails with the reason when it could not do its work. The job's
   * payer pays for a run `atItsTime`, and whoever asks for any other one.
   */
  async run(id: string, { atItsTime = false } = {}): Promise<JobEnd> {
    const job = this.#jobs.get(id);
    const record = this.#jobs.begin(id);
    if (!record) throw new Error('这个任务正在运行。');
    const payer = atItsTime ? job.payer : undefined;
    const running = this.#work(job, record, payer).finally(() => record.end());
    this.#running.add(running);
    try {
      return await running;
    } finally {
      this.#running.delete(running);
    }
  }

  /** Stops all runs and waits until they are noted as ended. */
  async close(): Promise<void> {
    this.#isClosed = true;
    // The chats tell in their own words that they were stopped.
    for (const id of this.#sessionIds) this.#sessions.cancel(id);
    await Promise.allSettled(this.#running);
  }

  async #work(job: Job, record: JobRunRecord, payer: string | undefined): Promise<JobEnd> {
    const { id, recipe } = await this.#openSession(job);
    record.setSession(id);
    this.#beginRun(id);
    const watch = setInterval(() => {
      if (this.#isClosed || !record.isWanted()) this.#sessions.cancel(id);
    }, WATCH_STEP_MS);
    // A run by hand says nothing of the payer, but what it completes is no longer unfinished.
    let isUnpaid = payer === undefined ? undefined : false;
    let hasFailed = true;
    try {
      const parts = [{ type: 'text' as const, text: recipe ? promptOf(recipe) : '' }];
      const prompt = userMessage(parts, { foreign: true });
      const reason = await this.#sessions.answer(absentUser(), id, prompt, payer);
      if (reason === 'cancelled') {
        // Whoever looks for the result decides whether to run the task again.
        hasFailed = this.#isClosed && record.isWanted();
        this.#sessions.tell(id, hasFailed ? CUT_OFF : '任务已停止。');
        return { status: 'cancelled', sessionId: id };
      }
      if (reason !== 'end_turn' || !this.#store.messages(id).some(isWork)) {
        throw new BrokenTurnError(UNFINISHED);
      }
      isUnpaid = false;
      hasFailed = false;
      return { status: 'completed', sessionId: id };
    } catch (error) {
      if (error instanceof BrokenTurnError && error.cause instanceof AbsentPayerError) {
        isUnpaid = true;
      }
      // A broken turn has told it already.
      if (!(error instanceof BrokenTurnError)) this.#sessions.tell(id, messageOf(error));
      throw error;
    } finally {
      clearInterval(watch);
      try {
        // Whoever goes on by hand is asked as in any other chat.
        this.#store.noteRunEnd(id, hasFailed, await this.#sessions.startingMode());
        if (isUnpaid !== undefined) this.#jobs.noteUnpaid(job.id, isUnpaid);
      } finally {
        // The session must close even when the disk is full.
        await this.#sessions.close(id);
        this.#endRun(id);
      }
    }
  }

  async #openSession(job: Job): Promise<Session> {
    const folder = join(jobsFolder(this.#root), folderName(job.id));
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const extensionData = { failedAt: null };
    const values = { mode: 'auto', scheduledJobId: job.id, name: job.id, extensionData } as const;
    const create = (records: ExtensionRecord[], more: Partial<Session>) =>
      this.#sessions.create(absentUser(), folder, 'scheduled', records, { ...values, ...more });
    let recipe: Recipe;
    try {
      recipe = await this.#readRecipe(job);
    } catch (error) {
      // The list of runs is where the user looks for what went wrong.
      const { session } = await create([], {});
      this.#sessions.tell(session.id, messageOf(error));
      this.#store.noteRunEnd(session.id, true, session.mode);
      // The sidebar shows it as one that has just ended.
      this.#beginRun(session.id);
      this.#endRun(session.id);
      throw error;
    }
    // The user's answer marks what was off and allowed all the same; what was on may be off by now.
    const allowedWhileOff =
      job.allowedTexts && recipe.extensions?.filter(({ enabled }) => enabled === false);
    const records = await this.#sessions.enabledExtensions(allowedWhileOff);
    const { session, extensionResults } = await create(records, { recipe, name: recipe.title });
    for (const { name, error } of extensionResults) {
      if (error) this.#sessions.tell(session.id, `扩展 ${name} 没有启动：${error}`);
    }
    const { nimbrel_provider: provider, nimbrel_model: model } = recipe.settings ?? {};
    // Another model than the chosen one could cost more or do worse, and nobody would notice.
    if (provider && provider !== session.provider) {
      this.#store.update(session.id, { provider, model: model ?? '' });
    }
    return session;
  }

  /** The recipe has the extensions that the user allows it; `path` is that of its file. */
  async #findRecipe({
    id,
    recipe: own,
    extensions,
  }: Job): Promise<{ recipe: Recipe; path?: string }> {
    const { recipe, path } = own ? { recipe: own } : await this.#library.get(id);
    return { recipe: { ...recipe, ...(extensions && { extensions }) }, ...(path && { path }) };
  }

  /** Tells whether a job's model costs points; one that nobody can name counts as such. */
  async findBilled(jobs: readonly Job[]): Promise<(job: Job) => boolean> {
    const isSaved = jobs.some(({ recipe, payer }) => payer !== undefined && !recipe);
    const [usual, saved] = await Promise.all([
      this.#sessions.usableModel(null).catch(() => undefined),
      isSaved ? this.#library.list().catch(() => undefined) : undefined,
    ]);
    const recipes = new Map(saved?.recipes.map(({ id, recipe }) => [id, recipe]));
    return ({ id, recipe = recipes.get(id) }) => {
      const provider = recipe?.settings?.nimbrel_provider || usual?.provider;
      return !provider || isCloudProvider(provider);
    };
  }

  async #readRecipe(job: Job): Promise<Recipe> {
    const { recipe: given, path } = await this.#findRecipe(job);
    const recipe = withoutHiddenCharacters(given);
    const folder = path && dirname(path);
    let hasChanged = false;
    try {
      const values = unattendedValues(recipe);
      const prepared = await prepareRecipe(recipe, values, folder, job.allowedTexts);
      if (job.allowedTexts) await this.refuseHiddenParts(prepared);
      return prepared;
    } catch (error) {
      hasChanged = error instanceof ChangedSubRecipeError;
      throw error;
    } finally {
      if (hasChanged !== job.hasChanged) this.#jobs.noteChanged(job.id, hasChanged);
    }
  }

  /** A command would bring sub-recipes that no question before the schedule has shown. */
  async refuseHiddenParts(recipe: Recipe): Promise<void> {
    const started = await this.#commands.find(promptOf(recipe));
    if (!started?.recipe.recipe.sub_recipes?.length) return;
    const { title } = started.recipe.recipe;
    throw new Error(
      `工作流“${title}”含有子工作流，定时任务不能用命令启动它。请在“我的工作流”里直接为它添加定时。`,
    );
  }

  /** The recipe of a job that would be refused, since the user has not allowed what it says now. */
  async findChanged(id: string): Promise<Recipe | undefined> {
    const job = this.#jobs.get(id);
    try {
      await this.#readRecipe(job);
    } catch (error) {
      if (error instanceof ChangedSubRecipeError) return (await this.#findRecipe(job)).recipe;
    }
    return undefined;
  }
}

/** Any text can be the id of a job. */
function folderName(id: string): string {
  return `${fileNameOf(id, 'recipe')}-${createHash('sha256').update(id).digest('hex').slice(0, 8)}`;
}
