/*
 * Carries the agent's tool calls to one Sorvel site and decides what each must pass first.
 * `invoke` looks the tool up in the catalog, then sends it down one of three paths: plain reading,
 * upkeep of a canvas lock, or an order. An order is planned, compared with earlier equal ones,
 * priced, shown to the user and noted as unknown before it is sent; the answer then settles,
 * removes or leaves that note. Planning, pricing and project names use `query`, which accepts
 * read-only tools alone and so cannot start another order.
 */
import { cutText } from '../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { CanvasRules } from './canvasRules.ts';
import { loadSorvelCatalog, type SorvelCatalog, type SorvelToolEntry } from './catalog.ts';
import {
  type Planning,
  type SorvelClientHooks,
  SorvelError,
  type SorvelOrders,
  type SorvelPlan,
} from './contracts.ts';
import { planDigitalHumanJob } from './digitalHuman.ts';
import { sorvelDigest } from './digest.ts';
import { hideKey, requireRecord, SorvelRpc } from './jsonRpc.ts';
import { OrderBook } from './orderBook.ts';
import { describeSorvelProject, sorvelOrderTitle } from './orderNames.ts';
import { sorvelPriceNotice } from './plainCost.ts';
import { PROJECTS_PER_PAGE } from './projectEntries.ts';
import { normalizeSorvelSite } from './sites.ts';
import { SorvelRefusal } from './refusals.ts';
import { planStoryRetry } from './storyRetry.ts';
import {
  isRefusedResult,
  parseToolResult,
  readSorvelToolData,
  type SorvelToolResult,
} from './toolResults.ts';
import { redirectExecution } from './executeTool.ts';
import { chooseSorvelVideoModel } from './videoModels.ts';

const CATALOG_AGE_MS = 300_000;
const LARGEST_ARGUMENTS = 524_288;
/**
 * Counted in characters of the indented JSON. A longer order is refused rather than cut, so the
 * user does not approve something partly hidden.
 */
const LONGEST_SHOWN = 5_500;
const CONSENT_MS = 120_000;
const LONGEST_NOTE = 180;

/** These use a person's face, voice or recordings. */
const consentTools = new Set([
  'sorvel_human_submit',
  'sorvel_human_run',
  'sorvel_human_variant_create',
  'sorvel_human_voice_create',
  'sorvel_human_audio_register',
  'sorvel_human_profile_create',
  'sorvel_human_profile_update',
]);

/**
 * The tools in these three lists go through `#plan` before the user is asked; other orders, except
 * `sorvel_generate_video`, have no plan.
 */
const plannedHumanJobs = ['sorvel_human_run', 'sorvel_human_submit', 'sorvel_human_start'];
const plannedStories = ['sorvel_story_start', 'sorvel_story_generate'];
const storyRetries = ['sorvel_story_retry', 'sorvel_story_resume'];

/** These make sense again as soon as the one before is known to have been done. */
const repeatableTools = [
  'sorvel_human_start',
  'sorvel_story_pause',
  'sorvel_story_resume',
  'sorvel_story_retry',
];

/** What is kept of an answer, so that the job can be found again. */
const noted = [
  'status',
  'id',
  'task_id',
  'taskId',
  'job_id',
  'compute_session_id',
  'operationId',
  'metadataHash',
];

/**
 * The status in the data wins over the default, and numbers become text: `{ status: 'queued',
 * task_id: 7 }` gives `{ status: 'queued', task_id: '7' }`. Data that is no object leaves just `{
 * status: 'submitted' }`.
 */
function noteOf(data: unknown): JsonObject {
  const fields = noted.flatMap((name) => {
    const value = isObject(data) ? data[name] : undefined;
    const isKept = typeof value === 'number' || typeof value === 'string';
    return isKept ? [[name, cutText(String(value), LONGEST_NOTE)] as const] : [];
  });
  return { status: 'submitted', ...Object.fromEntries(fields) };
}

function declares({ inputSchema }: SorvelToolEntry, name: string): boolean {
  const { properties } = inputSchema;
  return isObject(properties) && Object.hasOwn(properties, name);
}

/** One site's tools for one key. What changes or costs anything needs the user's consent. */
export class SorvelMcpClient {
  readonly site: string;
  readonly #key: string;
  readonly #hooks: SorvelClientHooks;
  readonly #rpc: SorvelRpc;
  readonly #orders: OrderBook;
  readonly #canvas = new CanvasRules();
  /**
   * Holds the promise rather than the list, so that calls arriving during a load can wait for the
   * same one.
   */
  #catalog: { loading: Promise<SorvelCatalog>; loadedAt: number } | undefined;
  #isBusy = false;

  constructor(site: string, key: string, orders: SorvelOrders, hooks: SorvelClientHooks) {
    this.site = normalizeSorvelSite(site);
    this.#key = key;
    this.#hooks = hooks;
    // The book changes the given `orders` object in place and hands the whole of it to `save` each
    // time.
    this.#orders = new OrderBook(orders, hooks.save);
    this.#rpc = new SorvelRpc(this.site, key, () => this.#assertLive());
  }

  #assertLive(): void {
    if (!this.#hooks.active()) throw new SorvelError('Sorvel连接已变化，请重新打开会话。');
  }

  /** Read anew every few minutes; whoever asks meanwhile shares the answer. */
  async catalog(): Promise<SorvelCatalog> {
    this.#assertLive();
    const known = this.#catalog;
    if (known && Date.now() - known.loadedAt < CATALOG_AGE_MS) return known.loading;
    // With `Infinity` the age is below the limit for as long as the load runs, so nobody starts a
    // second one.
    const catalog = { loading: loadSorvelCatalog(this.#rpc, this.site), loadedAt: Infinity };
    this.#catalog = catalog;
    try {
      return await catalog.loading;
    } catch (error) {
      // Whoever is already waiting gets the same error, but the next call loads again.
      if (this.#catalog === catalog) this.#catalog = undefined;
      throw error;
    } finally {
      // The five minutes count from the end of the load, not from its start.
      catalog.loadedAt = Date.now();
    }
  }

  async #call(name: string, args: JsonObject): Promise<SorvelToolResult> {
    return parseToolResult(await this.#rpc.request('tools/call', { name, arguments: args }));
  }

  /** The data of a tool that changes nothing. */
  async query(name: string, args: JsonObject): Promise<unknown> {
    const { tools } = await this.catalog();
    const tool = tools.find((entry) => entry.name === name);
    // Without this check a query could run an order past consent and the order book.
    if (!tool?.annotations.readOnlyHint) throw new SorvelError('未找到只读查询工具。');
    return readSorvelToolData(await this.#call(name, args), name === 'sorvel_human_current');
  }

  /** The JSON of the tool's result, or of what became of an equal call before. */
  async invoke(name: string, given: unknown): Promise<string> {
    const { brand, tools } = await this.catalog();
    if (name === '__mcp_catalog') return JSON.stringify({ brand, tools });
    const tool = tools.find((entry) => entry.name === name);
    if (!tool) throw new SorvelError('工具不属于当前Sorvel站点。');
    // Later steps delete flags and replace the payload, which must not show in the caller's
    // object.
    const args = structuredClone(requireRecord(given));
    // Measured in UTF-8 bytes, so a character such as 猫 counts as three.
    if (Buffer.byteLength(JSON.stringify(args)) > LARGEST_ARGUMENTS) {
      throw new SorvelError('参数过大，请拆分操作。');
    }
    const other = name === 'sorvel_execute' ? redirectExecution(args) : undefined;
    // Starts over under the dedicated tool's name, so that its own rules for consent, planning and
    // repeats apply.
    if (other) return this.invoke(other.name, other.args);
    if (tool.annotations.readOnlyHint) return JSON.stringify(await this.#read(name, args));
    if (name === 'sorvel_canvas_patch' && !this.#canvas.isPreviewed(args)) {
      throw new SorvelError('请先预览同一项目的相同画布操作，确认预览版本后再提交。');
    }
    // Only the user can give these.
    delete args['confirmed'];
    delete args['consent_confirmed'];
    // Upkeep of a lock this client holds needs no consent, and it also works while an order is
    // waiting for the user.
    if (name === 'sorvel_canvas_release' || name === 'sorvel_canvas_heartbeat') {
      return JSON.stringify(await this.#maintainLock(name, args));
    }
    if (this.#isBusy) throw new SorvelError('已有操作正在处理中，请勿重复提交。');
    // Nothing is awaited between the check and this line, so two calls cannot both get through.
    // The flag stays set while the user is being asked.
    this.#isBusy = true;
    try {
      return JSON.stringify(await this.#submit(tool, args, brand));
    } finally {
      this.#isBusy = false;
    }
  }

  async #read(name: string, args: JsonObject): Promise<SorvelToolResult> {
    const result = await this.#call(name, args);
    if (name === 'sorvel_canvas_preview') {
      this.#canvas.notePreview(args, findData(result));
    }
    return result;
  }

  async #maintainLock(name: string, args: JsonObject): Promise<SorvelToolResult> {
    if (!this.#canvas.holdsLock(args)) throw new SorvelError('仅能维护本次连接获取的画布锁。');
    const result = await this.#call(name, args);
    // If the service gave no data, the lock still counts as held and its release can be tried
    // again.
    if (name === 'sorvel_canvas_release' && findData(result) !== undefined) {
      this.#canvas.releaseLock(args);
    }
    return result;
  }

  async #submit(tool: SorvelToolEntry, args: JsonObject, brand: string): Promise<SorvelToolResult> {
    const { name } = tool;
    const plan = await this.#plan(name, args);
    // Taken after planning and before the consent flags are set. The same request with another
    // chosen video model is therefore another order, while a `confirmed` sent by the agent makes
    // no difference.
    const digest = sorvelDigest([this.site, name, args]);
    const isLock = name === 'sorvel_canvas_acquire';
    // Acquiring a lock is not kept in the order book, so the same canvas can be locked again after
    // a release.
    const earlier = isLock ? undefined : this.#orders.find(digest);
    const isDone = earlier !== undefined && earlier.data['status'] !== 'unknown';
    // A second equal image order gets the earlier note back, whatever its status. A second
    // `sorvel_story_pause` is sent if the first is noted as submitted, but not while it is
    // unknown.
    if (earlier && !(isDone && repeatableTools.includes(name))) return reused(earlier.data);

    const cost =
      plan?.detail ?? (await sorvelPriceNotice(name, args, (...call) => this.query(...call)));
    await this.#askConsent(tool, args, brand, cost);
    // The user may have taken up to two minutes, so the plan is verified after approval. If that
    // fails, nothing has been noted or sent.
    await plan?.verify();
    // Checking the price again may have taken long.
    if (!this.#hooks.isWanted()) throw new SorvelError('已取消，未提交。');
    // Set only now that the user has agreed, and only where the tool's schema has such a field.
    if (declares(tool, 'confirmed')) args['confirmed'] = true;
    if (consentTools.has(name) && declares(tool, 'consent_confirmed')) {
      args['consent_confirmed'] = true;
    }
    if (isLock) {
      const result = await this.#call(name, args);
      if (findData(result) !== undefined) this.#canvas.takeLock(args);
      return result;
    }
    // Stored before sending: if the answer is lost or the program ends, the order is still found
    // as unknown and not sent twice. If storing fails, nothing is sent.
    await this.#orders.begin(digest, { status: 'unknown' });
    this.#assertLive();
    const result = await this.#call(name, args).catch(async (error: unknown) => {
      // Only a refusal proves that the order was not taken. After any other error, such as a lost
      // connection, the unknown note stays.
      if (error instanceof SorvelRefusal) await this.#orders.undo(digest);
      throw error;
    });
    // Three outcomes: data replaces the unknown note, a recognised refusal removes it, and any
    // other result leaves it in place, so that an equal order is held back.
    const data = findData(result);
    if (data !== undefined) await this.#orders.settle(digest, noteOf(data));
    // Whoever has bought points, say, may give the order again.
    else if (isRefusedResult(result)) await this.#orders.undo(digest);
    return result;
  }

  /** Has the user choose what a video is made with; `args` then names the choice. */
  async #plan(name: string, args: JsonObject): Promise<SorvelPlan | undefined> {
    const planning: Planning = {
      site: this.site,
      query: (...call) => this.query(...call),
      chooser: this.#hooks.chooseVideo,
      assertLive: () => this.#assertLive(),
    };
    if (plannedHumanJobs.includes(name)) return planDigitalHumanJob(name, args, planning);
    if (storyRetries.includes(name)) return planStoryRetry(name, args, planning);
    const isStory = plannedStories.includes(name);
    if (!isStory && name !== 'sorvel_generate_video') return undefined;
    const plan = await chooseSorvelVideoModel(requireRecord(args['payload']), isStory, planning);
    // Replaced in `args` itself, so that the digest, the question and the call all carry the
    // chosen model.
    args['payload'] = plan.body;
    return plan;
  }

  async #askConsent(
    tool: SorvelToolEntry,
    args: JsonObject,
    brand: string,
    cost: string,
  ): Promise<void> {
    const { name, description } = tool;
    const shown = hideKey(JSON.stringify(args, null, 2), this.#key);
    if (shown.length > LONGEST_SHOWN) {
      throw new SorvelError('需要审批的参数过长，请分批操作以便核对。');
    }
    // A failed lookup does not stop the order; the question then shows the project's number
    // without its title.
    const project = await describeSorvelProject(args, (page) =>
      this.query('sorvel_projects', { params: { page, page_size: PROJECTS_PER_PAGE } }),
    );
    const detail = [
      `${this.site} · ${brand}`,
      description,
      ...(project ? [project] : []),
      cost,
      ...(consentTools.has(name) ? ['确认即表示已获得本次使用的人像、声音和素材授权。'] : []),
      shown,
    ].join('\n');
    const question = `确认${sorvelOrderTitle(tool)}（${name}）？`;
    this.#assertLive();
    // The clock starts after the project lookup, so only the user's own time counts. An answer
    // after 121 seconds is too late, one after exactly 120 still holds.
    const askedAt = Date.now();
    if (!(await this.#hooks.approve(question, detail))) {
      throw new SorvelError('已取消，未提交。');
    }
    this.#assertLive();
    if (Date.now() - askedAt > CONSENT_MS) throw new SorvelError('审批已过期，未提交。');
  }
}

/** Answers nothing when the service has refused, in whichever way. */
function findData(result: SorvelToolResult): unknown {
  // Reading throws for a refused result. Callers need only know that there is no data, and they
  // still pass the original result on.
  try {
    return readSorvelToolData(result);
  } catch {
    return undefined;
  }
}

/**
 * Only an unknown outcome is marked as an error; an order known to be submitted comes back as an
 * ordinary result with its noted ids.
 */
function reused(data: JsonObject): SorvelToolResult {
  const notice = '请先核对历史任务，未再次提交。';
  return {
    content: [{ type: 'text', text: JSON.stringify({ ...data, reused: true, notice }) }],
    isError: data['status'] === 'unknown',
  };
}
