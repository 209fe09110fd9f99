import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { extensionKey, extensionName } from '../config/records.ts';
import { removeChatFolder } from '../extensions/chatFolder.ts';
import { installedOf } from '../extensions/installed.ts';
import { findModel } from '../models/findModel.ts';
import type { Recipe } from '../recipes/recipe.ts';
import { recipeExtensions } from '../recipes/recipeExtension.ts';
import type {
  Client,
  ConfigStore,
  ExtensionRecord,
  JsonObject,
  OpenExtension,
  ProviderDirectory,
  ToolOutcome,
} from '../contracts.ts';
import { contextReport } from '../turn/contextReport.ts';
import { forOnePayer } from '../turn/onePayer.ts';
import { runPageCall } from '../turn/pageCall.ts';
import { Run } from '../turn/run.ts';
import { type StopReason, runTurn, showNotice, userMessage } from '../turn/turn.ts';
import type { TurnServices } from '../turn/services.ts';
import { sendUpdate } from './client.ts';
import { LiveSession } from './liveSession.ts';
import { type Locks, runLock } from './locks.ts';
import type { Message, MessagePart } from './messages.ts';
import { type ExtensionLoadResult, SessionExtensions } from './sessionExtensions.ts';
import { isOpenRun } from './sessionInfo.ts';
import {
  mustGet,
  type Session,
  type SessionMode,
  type SessionStore,
  type SessionType,
} from './sessionStore.ts';
import {
  activeRun,
  replayStart,
  replayUpdates,
  sessionUsage,
  statusMessage,
  titleUpdate,
  type Update,
} from './updates.ts';

export interface SessionServices extends TurnServices {
  store: SessionStore;
  locks: Locks;
  config: ConfigStore;
  providers: ProviderDirectory;
  openExtension: OpenExtension;
}

export interface Opened {
  session: Session;
  extensionResults: ExtensionLoadResult[];
  /** A turn of another process goes on; the client got what is stored of it so far. */
  runsElsewhere?: boolean;
}

/** Whoever looks through old sessions would otherwise start the extensions of each and keep them. */
const MAX_AWAKE = 10;
/** Older ones let go of their tools, unless something still runs in the background. */
const MAX_CONNECTED = 40;
const RUNS_ELSEWHERE = '会话正在另一个窗口中运行。';
const UNFINISHED = '这个任务还没有做完就中断了。发送“继续”可以接着做。';
const REPLAY_BATCH = 200;
/** The last messages of a running turn may still change while earlier ones are being sent. */
const UNSETTLED = 10;

export function isSessionMode(value: unknown): value is SessionMode {
  return value === 'approve' || value === 'smart_approve' || value === 'auto';
}

export async function requireFolder(path: string): Promise<void> {
  const found = isAbsolute(path) && (await stat(path).catch(() => undefined))?.isDirectory();
  if (!found) throw new Error(`文件夹不存在：${path}`);
}

/** One extension for each key, the last one named. */
export function keyed(records: readonly ExtensionRecord[]): Session['extensions'] {
  const byKey = new Map(records.map((record) => [extensionKey(record), record]));
  return [...byKey].map(([key, record]) => ({ key, record }));
}

/** A recipe comes from somebody else: it chooses among what is there, and brings no programs. */
function chooseExtensions(available: Session['extensions'], recipe: Recipe | undefined) {
  if (!recipe?.extensions) return { extensions: available, missing: [] };
  const wanted = new Map(recipe.extensions.map((record) => [extensionKey(record), record]));
  const extensions = available.flatMap(({ key, record }) => {
    const chosen = wanted.get(key);
    wanted.delete(key);
    return chosen ? [{ key, record: withChosenTools(record, chosen) }] : [];
  });
  const missing = [...wanted.values()].map((record) => ({
    name: extensionName(record),
    success: false,
    error: '工作流需要这个扩展，但它没有安装或没有启用。',
  }));
  return { extensions, missing };
}

/** A recipe may name some tools of an extension; it never gets one that the user has left out. */
function withChosenTools(record: ExtensionRecord, chosen: ExtensionRecord): ExtensionRecord {
  const [known, wanted] = [record, chosen].map(({ available_tools: tools }) =>
    Array.isArray(tools) && tools.length > 0 ? tools.map(plainToolName) : undefined,
  );
  if (!wanted || isDeepStrictEqual(known, wanted)) return record;
  const tools = known ? wanted.filter((tool) => known.includes(tool)) : wanted;
  // An empty list would allow all tools.
  return { ...record, available_tools: tools.length > 0 ? tools : [''] };
}

const plainToolName = (name: unknown) => String(name).replace(/^.*?__/, '');

/** An extension that starts more slowly must not keep the user from the conversation. */
const EXTENSIONS_WAIT_MS = 1_000;

/** How the extensions came up that did so in time; a later failure is told in the conversation. */
async function startExtensions(
  live: LiveSession,
  { extensions, workingDir }: Session,
  tell = (text: string) => live.send(statusMessage('notice', text)),
): Promise<ExtensionLoadResult[]> {
  const patience = sleep(EXTENSIONS_WAIT_MS, undefined, { ref: false });
  const tellLate = ([result]: readonly ExtensionLoadResult[]) => {
    if (result?.error) tell(`扩展 ${result.name} 没有启动：${result.error}`);
  };
  const results = extensions.map(async (extension) => {
    const load = live.extensions.load([extension], workingDir);
    const known = await Promise.race([load, patience]);
    if (!known) void load.then(tellLate);
    return known ?? [];
  });
  return (await Promise.all(results)).flat();
}

/** The sessions that this process works on, and what windows do with them. */
export class Sessions {
  readonly #services: SessionServices;
  /** The one that was used last stands last. */
  readonly #live = new Map<string, LiveSession>();

  constructor(services: SessionServices) {
    this.#services = services;
  }

  stored(id: string): Session {
    return mustGet(this.#services.store, id);
  }

  #open(id: string): LiveSession {
    const session =
      this.#live.get(id) ??
      new LiveSession(id, new SessionExtensions(id, this.#services.openExtension));
    this.#live.delete(id);
    this.#live.set(id, session);
    const idle = [...this.#live.values()].slice(0, -MAX_AWAKE).filter(({ isIdle }) => isIdle);
    const forgotten = idle.slice(0, MAX_AWAKE - MAX_CONNECTED);
    for (const { extensions } of idle) void extensions.rest();
    for (const { extensions } of forgotten) void extensions.letGo();
    return session;
  }

  /**
   * The session with its tools, which are connected when nobody did so before. One that failed is
   * tried again only when the session is loaded. `briefly`: without those that take long to start.
   */
  async ready(id: string, { briefly = false } = {}): Promise<LiveSession> {
    const { extensions, recipe, workingDir } = this.stored(id);
    const live = this.#open(id);
    const wanted = [...extensions, ...recipeExtensions(recipe)];
    if (briefly) await live.extensions.followBriefly(wanted, workingDir);
    else await live.extensions.follow(wanted, workingDir);
    return live;
  }

  async startingMode(): Promise<SessionMode> {
    const mode = await this.#services.config.read('NIMBREL_MODE');
    return isSessionMode(mode) ? mode : 'approve';
  }

  /** What a session gets when nothing else is asked for: those of `named` also while switched off. */
  async enabledExtensions(named?: readonly ExtensionRecord[] | null): Promise<ExtensionRecord[]> {
    const enabled = await this.#services.config.enabledExtensions(named ?? []);
    return installedOf(enabled.map(({ record }) => record));
  }

  async create(
    client: Client,
    workingDir: string,
    type: SessionType,
    records: readonly ExtensionRecord[],
    values: Partial<Session> = {},
  ): Promise<Opened> {
    const { store } = this.#services;
    await requireFolder(workingDir);
    const [chosen, mode, available] = await Promise.all([
      this.usableModel(values.recipe?.settings),
      values.mode ?? this.startingMode(),
      installedOf(records),
    ]);
    const { extensions, missing } = chooseExtensions(keyed(available), values.recipe);
    const session = store.create({ ...values, ...chosen, workingDir, type, mode, extensions });
    const live = this.#open(session.id);
    live.watch(client);
    // Nobody watches a scheduled run: what it lacked is read later.
    const keep = (text: string) => showNotice(store, live, text);
    const results = await startExtensions(live, session, type === 'scheduled' ? keep : undefined);
    return { session, extensionResults: [...results, ...missing] };
  }

  /** The wanted model when this installation has it, else the default one. */
  async usableModel(wanted: Recipe['settings']) {
    const { providers } = this.#services;
    return (await findModel(providers, wanted)) ?? providers.defaultModel();
  }

  /**
   * Sends the client the whole conversation, then what happens from now on. A client that takes
   * batches gets many messages in one piece.
   */
  async load(client: Client, id: string, takesBatches = false): Promise<Opened> {
    const session = this.stored(id);
    const live = this.#open(id);
    live.unwatch(client);
    this.#tellCutOff(id);
    const loading = startExtensions(live, session);
    await this.#replay(client, live, takesBatches);
    const runsElsewhere = this.#runsElsewhere(id);
    return { session, extensionResults: await loading, runsElsewhere };
  }

  /** Half an answer must not pass for a whole one. */
  #tellUnfinished(id: string): void {
    showNotice(this.#services.store, this.#open(id), UNFINISHED, { failure: 'other' });
  }

  #tellCutOff(id: string): void {
    try {
      this.#services.locks.clearLeft(runLock(id), () => {
        const session = this.stored(id);
        this.#tellUnfinished(id);
        if (isOpenRun(session)) this.#services.store.noteRunEnd(id, true, session.mode);
      });
    } catch {
      // The disk is full or the database busy: the next loading tells it.
    }
  }

  /** The last turn of the session was cut off, and no window has shown it since. */
  isCutOff(id: string): boolean {
    return this.#services.locks.isLeft(runLock(id));
  }

  /** Nobody goes on with the turn that the original is at, or was cut off in. */
  tellCopy(originalId: string, id: string): void {
    const isAtWork = this.#services.locks.isTaken(runLock(originalId));
    if (isAtWork || this.isCutOff(originalId)) this.#tellUnfinished(id);
  }

  async #replay(client: Client, live: LiveSession, takesBatches: boolean): Promise<void> {
    const { store } = this.#services;
    const send = (updates: readonly Update[]) =>
      updates.forEach((update) => sendUpdate(client, live.id, update));
    send([replayStart()]);
    for (let after = 0; ;) {
      live.run?.saveAnswer();
      const batch = store.messagesAfter(live.id, after, REPLAY_BATCH);
      const isLast = batch.length < REPLAY_BATCH;
      const settled = isLast ? batch : batch.slice(0, -UNSETTLED);
      const updates = settled.flatMap(({ message }) => replayUpdates(message));
      if (takesBatches) client.notifyAtOnce(() => send(updates));
      else send(updates);
      after = settled.at(-1)?.seq ?? after;
      if (isLast) break;
      await client.drained();
    }
    // Nothing may happen between the last message read and the first update received.
    const session = this.stored(live.id);
    if (session.usedTokens > 0) sendUpdate(client, live.id, sessionUsage(session));
    if (live.run) sendUpdate(client, live.id, activeRun(`resume_${live.run.id}`));
    live.watch(client);
    live.repeatQuestions(client);
  }

  /** A client that gives an `id` knows its message again when it loads the session. */
  async prompt(
    client: Client,
    id: string,
    parts: MessagePart[],
    mark?: Parameters<typeof userMessage>[1],
  ): Promise<StopReason> {
    if (parts.length === 0) throw new Error('消息是空的。');
    return this.answer(client, id, userMessage(parts, mark));
  }

  /** The session, whose updates the client gets from now on. */
  watched(client: Client, id: string): LiveSession {
    this.stored(id);
    const live = this.#open(id);
    live.watch(client);
    return live;
  }

  async untilIdle(id: string): Promise<void> {
    for (let run = this.#live.get(id)?.run; run; run = this.#live.get(id)?.run) await run.ended;
  }

  /** `taskPayer` pays for a scheduled task at its time; for all else whoever is signed in does. */
  async answer(
    client: Client,
    id: string,
    prompt: Message,
    taskPayer?: string,
  ): Promise<StopReason> {
    const { locks } = this.#services;
    const { mode, type } = this.stored(id);
    if (type === 'sub_agent') throw new Error('子代理只接受主会话分配的任务。');
    const live = this.watched(client, id);
    if (live.run) throw new Error('上一条消息还在处理中。');
    const run = new Run();
    run.startMode = mode;
    if (!locks.take(runLock(id), () => run.stop())) {
      throw new Error(RUNS_ELSEWHERE);
    }
    live.run = run;
    live.extensions.begin();
    let reason: StopReason | undefined;
    try {
      reason = await runTurn(await forOnePayer(this.#services, taskPayer), live, run, prompt);
      return reason;
    } finally {
      live.run = undefined;
      run.leave();
      if (reason === 'cancelled' && run.isCutOff) locks.leave(runLock(id));
      else locks.release(runLock(id));
      run.end();
    }
  }

  /** A call of a page that an extension shows. It ends with `signal`, and when the session is stopped. */
  async callFromPage(
    id: string,
    name: string,
    input: JsonObject,
    signal: AbortSignal,
  ): Promise<ToolOutcome> {
    const live = await this.ready(id);
    const run = new Run();
    const stop = () => run.stop();
    signal.addEventListener('abort', stop, { once: true });
    if (signal.aborted) stop();
    live.pageRuns.add(run);
    try {
      return await runPageCall(this.#services, live, run, name, input);
    } finally {
      live.pageRuns.delete(run);
      signal.removeEventListener('abort', stop);
    }
  }

  /** A line for the user in the conversation, now and after a reload. */
  tell(id: string, text: string): void {
    showNotice(this.#services.store, this.#open(id), text);
  }

  /** The windows that show the session follow. */
  rename(id: string, name: string): void {
    this.stored(id);
    this.#services.store.update(id, { name, userSetName: true });
    this.#live.get(id)?.send(titleUpdate(name));
  }

  /** Looks up how much the session's model takes now, and tells the windows. */
  async refreshModel(id: string): Promise<void> {
    const { provider, model } = this.stored(id);
    const chosen = await this.#services.providers
      .choose(provider, model)
      // A missing key is told when it is needed.
      .catch(() => undefined);
    if (!chosen) return;
    this.#services.store.update(id, { model: chosen.model, contextLimit: chosen.contextLimit });
    const live = this.#live.get(id);
    if (live) live.foundLimit = undefined;
    live?.send(sessionUsage(this.stored(id)));
  }

  /** A window may still offer a provider that was removed; the session then keeps its own. */
  async changeProvider(id: string, provider: string): Promise<void> {
    const { providers, store } = this.#services;
    if (!(await providers.has(provider))) throw new Error(`模型服务“${provider}”已不存在。`);
    store.update(id, { provider, model: '' });
  }

  async contextReport(id: string): Promise<JsonObject> {
    return contextReport(this.#services, await this.ready(id));
  }

  saveAnswer(id: string): void {
    this.#live.get(id)?.run?.saveAnswer();
  }

  cancel(id: string): void {
    this.#live.get(id)?.stop();
  }

  run(id: string, runId: string): Run {
    const run = this.#live.get(id)?.run;
    if (!run?.isCalled(runId)) throw new Error('这个任务已经结束。');
    return run;
  }

  #runsElsewhere(id: string): boolean {
    return !this.#live.get(id)?.run && this.#services.locks.isTaken(runLock(id));
  }

  /** The turn of another window goes on with what its user has allowed it there. */
  setMode(id: string, mode: SessionMode): void {
    const { store } = this.#services;
    // Windows say it before each message.
    if (this.stored(id).mode === mode) return;
    if (this.#runsElsewhere(id)) throw new Error(RUNS_ELSEWHERE);
    store.update(id, { mode });
  }

  /** Fails while a turn runs, in this process or another one. */
  requireIdle(id: string): void {
    if (this.#services.locks.isTaken(runLock(id))) throw new Error('请等当前任务完成。');
  }

  async addExtension(id: string, record: ExtensionRecord): Promise<void> {
    const { workingDir } = this.stored(id);
    const { extensions } = this.#open(id);
    const key = extensionKey(record);
    await extensions.disconnect(key);
    await extensions.connect(key, record, workingDir);
    this.#changeExtensions(id, key, [{ key, record }]);
  }

  /** Gives a session these extensions from its next loading on, in the place of their namesakes. */
  async adoptExtensions(id: string, records: readonly ExtensionRecord[]): Promise<void> {
    for (const extension of keyed(records)) {
      const { extensions } = this.stored(id);
      if (extensions.some((known) => isDeepStrictEqual(known, extension))) continue;
      this.#changeExtensions(id, extension.key, [extension]);
      await this.#live.get(id)?.extensions.disconnect(extension.key);
    }
  }

  async removeExtension(id: string, key: string): Promise<void> {
    this.#changeExtensions(id, key, []);
    await this.#live.get(id)?.extensions.disconnect(key);
  }

  #changeExtensions(id: string, key: string, added: Session['extensions']): void {
    const others = this.stored(id).extensions.filter((extension) => extension.key !== key);
    this.#services.store.update(id, { extensions: [...others, ...added] });
  }

  /** Ends the turn and frees the tools; an empty session leaves no trace. */
  async close(id: string): Promise<void> {
    const live = this.#live.get(id);
    this.#live.delete(id);
    live?.stop();
    this.#services.store.dropMessages(id);
    if (!this.#services.store.hasMessages(id)) this.#services.store.delete(id);
    await live?.extensions.close();
  }

  async delete(id: string): Promise<void> {
    this.#services.store.delete(id);
    this.#services.locks.revoke(runLock(id));
    await this.close(id);
    // What is still in use there goes at the next start.
    await removeChatFolder(id).catch(() => undefined);
  }

  async closeAll(): Promise<void> {
    await Promise.allSettled(
      [...this.#live.values()].map(async (live) => {
        live.run?.cutOff();
        live.stop();
        await live.run?.ended;
        await live.extensions.close();
      }),
    );
  }
}
