/** The main site's older tools, over its own interface instead of the Model Context Protocol. */
import { hash } from 'node:crypto';
import { SORVEL_API_ORIGIN } from '../../../shared/sorvel.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import {
  type SorvelClientHooks,
  SorvelError,
  type SorvelOrders,
  type SorvelPlan,
} from './contracts.ts';
import { hideKey } from './jsonRpc.ts';
import { OrderBook } from './orderBook.ts';
import { describeSorvelProject } from './orderNames.ts';
import { completeCost, isPlain } from './prices.ts';
import { PROJECTS_PER_PAGE, readProjectEntries } from './projectEntries.ts';
import { SorvelRefusal } from './refusals.ts';
import { pickFields, pickProject, pickTask } from './restAnswers.ts';
import {
  readKind,
  readOneOf,
  readPositive,
  readSorvelGenerationSpec,
  readText,
  type SorvelGenerationSpec,
} from './restArguments.ts';
import { sorvelRestRequest } from './restRequest.ts';
import { chooseSorvelVideoModel } from './videoModels.ts';

/**
 * An approval counts only if it comes within this time after the question was put.
 */
const CONSENT_MS = 120_000;
const MODELS_PER_PAGE = 25;
const MOST_MISSING = 10;

/** What an order is until the service has answered, and stays when its answer is lost. */
const pending = { status: 'unknown', notice: '请在Sorvel核对提交记录，切勿重复下单。' };

/** Runs one of the tools and answers its JSON. */
export type SorvelRestTools = (name: string, args: JsonObject) => Promise<string>;

/**
 * An order ready to be sent. Its path and body decide whether it is a repeat, and pick reduces the
 * service's answer to the fields that are recorded and returned.
 */
interface Submission {
  path: string;
  body: JsonObject;
  pick: (answer: unknown) => JsonObject;
  /** Asked only when the submission is not a repeat. */
  describe: () => Promise<{ message: string; detail: string }>;
  /**
   * Runs after the user's approval and before the order is recorded, so a failure here leaves no
   * record behind.
   */
  verify?: () => Promise<void>;
}

function queryOf(fields: JsonObject): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(fields)) {
    // Values such as undefined or objects are skipped; String would send them as the words
    // 'undefined' or '[object Object]'.
    if (isPlain(value)) query.set(name, String(value));
  }
  return query.toString();
}

/**
 * The tools of one connection. Reading tools go straight to #request. Orders pass through
 * #submitAlone, which lets in one at a time, and then #submit, which looks for a repeat, asks the
 * user and keeps the record.
 */
class RestTools {
  readonly #key: string;
  readonly #hooks: SorvelClientHooks;
  readonly #orders: OrderBook;
  #isSubmitting = false;

  constructor(key: string, records: SorvelOrders, hooks: SorvelClientHooks) {
    this.#key = key;
    this.#hooks = hooks;
    this.#orders = new OrderBook(records, hooks.save);
  }

  async #request(path: string, body?: JsonObject): Promise<unknown> {
    // Checked for each request, as the connection can close while an earlier step is still
    // waiting.
    if (!this.#hooks.active()) throw new SorvelError('Sorvel连接已关闭。');
    return sorvelRestRequest(this.#key, path, body);
  }

  async listProjects({ page = 1, keyword }: JsonObject) {
    const number = readPositive(page);
    const search = keyword === undefined ? {} : { keyword: readText(keyword, 80) };
    const query = queryOf({ page: number, page_size: PROJECTS_PER_PAGE, ...search });
    const answer = await this.#request(`/projects?${query}`);
    const pagination = isObject(answer) ? answer['pagination'] : undefined;
    return {
      projects: readProjectEntries(answer).map(pickProject),
      ...pickFields(pagination ?? answer, ['total', 'page']),
    };
  }

  async listModels({ type, page = 1 }: JsonObject) {
    const kind = readKind(type);
    // The request for models names no page, so the paging happens here: page 2 starts at index 25.
    // The total counts all models of the kind, not just those shown.
    const start = (readPositive(page) - 1) * MODELS_PER_PAGE;
    const answer = await this.#request('/models');
    const models = isObject(answer) ? answer[kind] : null;
    if (!Array.isArray(models)) throw new SorvelError('无法读取Sorvel模型列表。');
    const shown = models.slice(start, start + MODELS_PER_PAGE);
    const fields = ['id', 'name', 'model', 'pricing_type'];
    return {
      type: kind,
      total: models.length,
      models: shown.map((model) => pickFields(model, fields)),
    };
  }

  async #fetchQuote({ type, config_id, options }: SorvelGenerationSpec): Promise<JsonObject> {
    const billing_params = JSON.stringify(options);
    // The options go out twice, as JSON in billing_params and as fields of their own.
    const query = queryOf({ service_type: type, config_id, billing_params, ...options });
    const answer = await this.#request(`/prices?${query}`);
    // The id may come back as text, so '11' matches 11. A quote of another model would show the
    // user a wrong price.
    if (isObject(answer) && Number(answer['config_id']) === config_id) return answer;
    throw new SorvelError('报价模型与选定模型不符。');
  }

  /**
   * Unlike an order, this also answers an incomplete quote, with the names of missing parameters,
   * so the agent can supply them.
   */
  async quote(args: JsonObject) {
    const answer = await this.#fetchQuote(readSorvelGenerationSpec(args));
    const { missing_params: missing } = answer;
    const names = Array.isArray(missing) ? missing.filter((name) => typeof name === 'string') : [];
    const fields = [
      'model',
      'config_id',
      'price_known',
      'pricing_status',
      'estimated_cost',
      'unit',
    ];
    return { ...pickFields(answer, fields), missing_params: names.slice(0, MOST_MISSING) };
  }

  async getTask({ type, task_id }: JsonObject) {
    // The pattern admits no slash, dot or question mark, so the id cannot change the path it is
    // put into.
    const path = `/tasks/${readKind(type)}/${readText(task_id, 160, /^[\w-]+$/)}`;
    return pickTask(await this.#request(path));
  }

  async createProject({ title, project_type }: JsonObject) {
    // Read before #submitAlone, so bad arguments fail without a question to the user.
    const body = {
      title: readText(title, 100),
      project_type: readOneOf(project_type, ['canvas', 'drama']),
    };
    const detail = `项目名称：${body.title}\n项目类型：${body.project_type}`;
    return this.#submitAlone(async () => ({
      path: '/projects',
      body,
      pick: pickProject,
      describe: async () => ({ message: '在Sorvel创建项目？', detail }),
    }));
  }

  async generate(args: JsonObject) {
    const spec = readSorvelGenerationSpec(args);
    const { storyboard_id } = args;
    const body: JsonObject = {
      config_id: spec.config_id,
      drama_id: readPositive(args['drama_id']),
      prompt: readText(args['prompt'], 2_000),
      ...spec.options,
      ...(storyboard_id !== undefined && { storyboard_id: readPositive(storyboard_id) }),
    };
    const order = { path: `/generate/${spec.type}`, pick: pickTask };
    return this.#submitAlone(async () => {
      // An image's quote is fetched inside describe, so a repeated order costs no price query.
      if (spec.type === 'image') {
        return { ...order, body, describe: () => this.#describeImage(spec, body) };
      }
      // The planned body takes part in the search for a repeat, so planning must come first. It
      // therefore runs for a repeated video too.
      const plan = await this.#planVideo(body);
      const describe = async () => {
        const project = await this.#describeProject(body);
        const detail = `${plan.detail}\n${project}\n提示词 ${String(body['prompt'])}`;
        return { message: '确认提交Sorvel视频？', detail };
      };
      return { ...order, body: plan.body, describe, verify: plan.verify };
    });
  }

  #describeProject(body: JsonObject): Promise<string> {
    return describeSorvelProject(body, (page) =>
      this.#request(`/projects?${queryOf({ page, page_size: PROJECTS_PER_PAGE })}`),
    );
  }

  async #describeImage(spec: SorvelGenerationSpec, body: JsonObject) {
    const quote = await this.#fetchQuote(spec);
    const cost = completeCost(quote);
    // Thrown while the question is being put together, so the user is not asked to approve an
    // order without a full price.
    if (cost === undefined) {
      throw new SorvelError('未获得完整报价，已停止提交。请先通过报价工具检查模型参数。');
    }
    const { model = '' } = pickFields(quote, ['model']);
    const detail = [
      `预计扣除 ${cost} Sorvel点，按Sorvel实际结算。`,
      `${await this.#describeProject(body)} · 模型：${String(model)} (#${spec.config_id})`,
      `规格：${JSON.stringify(spec.options)}`,
      `提示词：${String(body['prompt'])}`,
    ];
    return { message: '提交一项Sorvel图片生成任务？', detail: detail.join('\n') };
  }

  #planVideo(body: JsonObject): Promise<SorvelPlan & { body: JsonObject }> {
    // The planner asks by tool names; three of them are mapped to paths here and other names are
    // refused.
    const query = async (name: string, { params }: JsonObject) => {
      if (name === 'sorvel_models') return this.#request('/models');
      if (name === 'sorvel_account') return this.#request('/account');
      if (name !== 'sorvel_prices' || !isObject(params)) throw new SorvelError('不支持的查询。');
      return this.#request(`/prices?${queryOf(params)}`);
    };
    const assertLive = () => {
      if (!this.#hooks.active()) throw new SorvelError('连接已变化，未提交。');
    };
    const planning = {
      site: SORVEL_API_ORIGIN,
      query,
      chooser: this.#hooks.chooseVideo,
      assertLive,
    };
    // The body is spread last, so 'realtime' holds only when the order names no queue mode.
    return chooseSorvelVideoModel({ queue_mode: 'realtime', ...body }, false, planning);
  }

  /**
   * The flag is set before the order is prepared and held until it is answered, so it covers the
   * choice of a model and the consent too. A second order in that time is refused, not queued.
   */
  async #submitAlone(prepare: () => Promise<Submission>): Promise<JsonObject> {
    if (this.#isSubmitting) throw new SorvelError('另一项操作正在确认中，请勿重复提交。');
    this.#isSubmitting = true;
    try {
      return await this.#submit(await prepare());
    } finally {
      this.#isSubmitting = false;
    }
  }

  async #submit({ path, body, pick, describe, verify }: Submission): Promise<JsonObject> {
    // JSON keeps the order of properties, so a body must be built in the same order each time for
    // a repeat to be recognised.
    const digest = hash('sha256', JSON.stringify([path, body]));
    const earlier = this.#orders.find(digest);
    // The earlier order may be settled or still unknown; either way its record is answered and
    // nothing is sent.
    if (earlier) {
      const notice = '相同请求已处理或正在核实，未再次提交。';
      return { ...earlier.data, reused: true, notice };
    }
    const { message, detail } = await describe();
    // Taken after describe, so the time spent on quotes and names does not count against the user.
    const askedAt = Date.now();
    if (!(await this.#hooks.approve(message, detail))) {
      throw new SorvelError('已取消，未发送请求。');
    }
    if (!this.#hooks.active() || Date.now() - askedAt > CONSENT_MS) {
      throw new SorvelError('授权已过期，请重新确认。');
    }
    await verify?.();
    // Asked after verify, since the order may have been called off while that was running.
    if (!this.#hooks.isWanted()) throw new SorvelError('已取消，未发送请求。');
    // Recorded as unknown before it is sent. If the answer is lost, a repeat finds this record and
    // is not sent a second time.
    await this.#orders.begin(digest, pending);
    if (!this.#hooks.active()) throw new SorvelError('连接已关闭，未提交。');
    const answer = pick(
      await this.#request(path, body).catch(async (error: unknown) => {
        // Whatever else goes wrong from here on, the order may have been taken.
        if (!(error instanceof SorvelRefusal)) return undefined;
        // A refusal shows that nothing was taken, so the record goes and the same order may be
        // given again.
        await this.#orders.undo(digest);
        throw error;
      }),
    );
    // A lost answer reaches pick as undefined and gives no fields, like an answer without known
    // ones. The record then stays unknown.
    if (Object.keys(answer).length === 0) return pending;
    await this.#orders.settle(digest, answer);
    return answer;
  }
}

/**
 * Makes one RestTools for the returned function, so the limit of one order at a time holds across
 * its calls.
 */
export function runLegacySorvelTool(
  key: string,
  records: SorvelOrders,
  hooks: SorvelClientHooks,
): SorvelRestTools {
  const tools = new RestTools(key, records, hooks);
  // A Map knows only the names put into it, whereas a plain object would also find inherited ones.
  const runs = new Map<string, (args: JsonObject) => Promise<object>>([
    ['list_projects', (args) => tools.listProjects(args)],
    ['list_models', (args) => tools.listModels(args)],
    ['create_project', (args) => tools.createProject(args)],
    ['quote', (args) => tools.quote(args)],
    ['generate', (args) => tools.generate(args)],
    ['get_task', (args) => tools.getTask(args)],
  ]);
  return async (name, args) => {
    const run = runs.get(name);
    if (!run) throw new SorvelError('不支持该Sorvel工具。');
    // Works on the finished JSON, so it covers text from the order records as well as fresh
    // answers.
    return hideKey(JSON.stringify(await run(args)), key);
  };
}
