/*
 * Plans a digital-human job that costs points: it reads the balance, has the user choose a
 * workflow and, where a GPU must be started, the GPU too, then returns the text for the consent
 * and a check to run after it. `HumanJob` queries the service and writes choices into the caller's
 * own `args` object, so the caller sees them there. `planSpending` picks the kind of billing: a
 * new GPU, a fixed price or a session already running. `verify` asks for the quotes again, because
 * they may change while the user decides.
 */
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import {
  type ModelChooserOption,
  type Planning,
  SorvelError,
  type SorvelPlan,
} from './contracts.ts';
import { type GpuOffer, listGpuOffers } from './gpuOffers.ts';
import { type DriveMode, isPositiveId, isSet, settleDriveMode } from './humanRules.ts';
import { isCost } from './prices.ts';
import { cleanSorvelText } from './texts.ts';

const CHOICE_MS = 120_000;
const IDLE_SECONDS = 900;

const driveLabels = { text: '文本驱动', audio: '音频驱动' };
/** What a workflow must take as input for each way to drive the portrait. */
const inputModes = { text: 'portrait_voice_script', audio: 'portrait_audio' };

/**
 * Arguments that affect the estimate. GPU and hourly price are absent, so writing the chosen offer
 * into `args` does not alter a later estimate.
 */
const estimated = [
  'engine',
  'drive_mode',
  'reference_audio_url',
  'portrait_url',
  'avatar_profile_id',
  'voice_profile_id',
  'driving_audio_url',
  'driving_video_url',
  'script_text',
  'parameters',
];

interface Estimate {
  points: number;
  gpuSeconds: number;
}

/**
 * `estimate` is missing for a start, which runs no job yet; `verify` then has no estimate to
 * compare.
 */
interface Workflow extends ModelChooserOption {
  estimate?: Estimate;
}

function requireData(value: unknown): JsonObject {
  if (isObject(value)) return value;
  throw new SorvelError('数字人工作流数据不完整。');
}

function requireAmount(value: unknown): number {
  if (isCost(value)) return value;
  throw new SorvelError('无法核对数字人报价。');
}

/** One job while it is planned; `args` are completed with what the user chooses. */
class HumanJob {
  readonly isStart: boolean;
  readonly isRun: boolean;
  /** Copies a movement instead of making a portrait speak. */
  readonly isMotion: boolean;
  readonly drive: DriveMode | undefined;
  readonly #args: JsonObject;
  readonly #planning: Planning;

  constructor(tool: string, args: JsonObject, planning: Planning) {
    const { engine, idempotency_key } = args;
    this.isStart = tool === 'sorvel_human_start';
    this.isRun = tool === 'sorvel_human_run';
    this.isMotion = engine === 'motion_transfer';
    this.#args = args;
    this.#planning = planning;
    // A start needs neither engine nor order number here, and `drive` stays undefined, which also
    // switches off the input check on workflows.
    if (this.isStart) return;
    const isKnown = engine === 'open_source' || (this.isMotion && !this.isRun);
    if (!isSet(idempotency_key) || !isKnown) {
      throw new SorvelError('数字人任务缺少有效模式或任务编号。');
    }
    // This may rewrite `args`, so it must come before the first estimate is asked for.
    if (!this.isMotion) this.drive = settleDriveMode(args);
  }

  async readBalance(): Promise<number> {
    const account = requireData(await this.#planning.query('sorvel_account', {}));
    // `??` keeps an available balance of 0; the other field counts only when this one is null or
    // absent.
    return requireAmount(account['available_points'] ?? account['balance']);
  }

  async estimate(workflowId: number): Promise<Estimate> {
    const given = estimated.filter((name) => this.#args[name] !== undefined);
    const answer = await this.#planning.query('sorvel_human_estimate', {
      ...Object.fromEntries(given.map((name) => [name, this.#args[name]])),
      workflow_config_id: workflowId,
    });
    const { estimated_points, estimated_gpu_seconds } = requireData(answer);
    return {
      points: requireAmount(estimated_points),
      gpuSeconds: requireAmount(estimated_gpu_seconds),
    };
  }

  async listWorkflows(): Promise<Workflow[]> {
    const tool_type = this.isMotion ? 'motion_transfer' : 'avatar';
    const entries = await this.#planning.query('sorvel_human_workflows', { tool_type });
    if (!Array.isArray(entries)) throw new SorvelError('数字人工作流不可用。');
    const workflows: Workflow[] = [];
    for (const entry of entries.filter(isObject)) {
      const workflow = await this.#readWorkflow(entry);
      if (workflow) workflows.push(workflow);
    }
    return workflows;
  }

  async #readWorkflow(entry: JsonObject): Promise<Workflow | undefined> {
    const { id } = entry;
    const name = cleanSorvelText(entry['name']);
    // A start or a submit names its workflow beforehand, and others are dropped. Without a valid
    // `workflow_config_id` the comparison is with NaN, which no id equals, so the list ends up
    // empty.
    const isBound = this.isStart || (!this.isMotion && !this.isRun);
    if (!isPositiveId(id) || !name || !this.#accepts(entry)) return undefined;
    if (isBound && id !== Number(this.#args['workflow_config_id'])) return undefined;
    if (this.isStart) return { id, name, description: '', cost: 0 };
    // One failed estimate removes that workflow from the list instead of failing the whole choice.
    const estimate = await this.estimate(id).catch(() => undefined);
    if (!estimate) return undefined;
    const workflow = { id, name, description: cleanSorvelText(entry['description']), estimate };
    if (this.isMotion) return { ...workflow, cost: estimate.points };
    // The cost stays 0 because the GPU rate is not known yet; the user sees the time instead, with
    // 600 seconds shown as 10 minutes and 601 as 11.
    const priceLabel = `预计运算 ${Math.ceil(estimate.gpuSeconds / 60)} 分钟`;
    return { ...workflow, cost: 0, priceLabel };
  }

  /**
   * A workflow whose schema does not list the needed input mode is left out, and so is one without
   * a readable schema.
   */
  #accepts({ parameter_schema: schema }: JsonObject): boolean {
    if (!this.drive) return true;
    const modes = isObject(schema) ? schema['input_modes'] : null;
    return Array.isArray(modes) && modes.includes(inputModes[this.drive]);
  }

  async choose<Option extends ModelChooserOption>(
    title: string,
    spec: string,
    balance: number,
    options: readonly Option[],
  ): Promise<Option> {
    const { site, chooser, assertLive } = this.#planning;
    // Failed estimates were swallowed while listing, so an ended connection is reported here
    // before an empty list can be blamed on material or stock.
    assertLive();
    if (options.length === 0) {
      throw new SorvelError('未找到可用的工作流或显卡，请检查素材和库存。');
    }
    const openedAt = Date.now();
    const id = await chooser?.({ title, site, spec, balance, options });
    assertLive();
    // The answer is matched against the offered options, so an unknown id, no answer and a
    // disabled option all count as cancelled.
    const chosen = options.find((option) => option.id === id);
    if (!chosen || chosen.disabled) throw new SorvelError('已取消选择，未提交。');
    // An answer after more than two minutes is refused, since the prices shown were read before
    // the window opened.
    if (Date.now() - openedAt > CHOICE_MS) throw new SorvelError('选择已过期，未提交。');
    if (chosen.cost > balance) throw new SorvelError('Sorvel余额不足，未提交。');
    return chosen;
  }

  async chooseWorkflow(balance: number): Promise<Workflow> {
    const workflows = await this.listWorkflows();
    if (this.isStart) {
      // The list holds nothing but the workflow named in `args`, so there is nothing to choose.
      if (workflows[0]) return workflows[0];
      throw new SorvelError('此工作流不可用。');
    }
    const label = this.drive ? driveLabels[this.drive] : '';
    const after = this.isRun ? '选完模型后选择显卡' : '使用已有显卡，工作流已绑定';
    const spec = this.isMotion ? '动作迁移 · 按任务结算' : `${label} · ${after}`;
    return this.choose('选择视频模型', spec, balance, workflows);
  }

  listOffers({ id: workflowId, estimate }: Workflow): Promise<GpuOffer[]> {
    const costName = this.isRun ? '预计合计约' : '启动预算约';
    // Without an estimate the job time is 0, and the offer covers the starting time alone.
    const seconds = estimate?.gpuSeconds ?? 0;
    return listGpuOffers(this.#planning.query, { workflowId, seconds, costName });
  }

  /** The running session of a workflow, on one GPU or on any. */
  async findSession(workflowId: number, skuId = 0): Promise<JsonObject | undefined> {
    const session = await this.#planning.query('sorvel_human_current', {
      workflow_config_id: workflowId,
      ...(skuId > 0 && { gpu_sku_id: skuId }),
    });
    return session === null ? undefined : requireData(session);
  }

  /** Answers what an hour of the session costs that the job will use. */
  async checkOwnSession(workflowId: number): Promise<number> {
    const session = await this.findSession(workflowId);
    const { id, status, stop_after_job_id, price_points_per_hour } = session ?? {};
    const isRunning = status === 'starting' || status === 'running';
    // The session must be the one the caller named, be starting or running, and not be due to stop
    // after another job.
    const isOwn = isSet(id) && id === this.#args['compute_session_id'];
    if (!isOwn || !isRunning || isSet(stop_after_job_id)) {
      throw new SorvelError('请先查询当前显卡会话，避免重复开机。');
    }
    return requireAmount(price_points_per_hour);
  }

  describeUse(workflow: Workflow): string {
    // Uses the same default as `setOffer`, so the idle time shown for a start matches the one
    // submitted: 900 / 60 = 15 minutes.
    const idle = Number(this.#args['auto_shutdown_seconds'] ?? IDLE_SECONDS) / 60;
    const begin = this.drive ? `${driveLabels[this.drive]} · ` : '';
    const end = this.isRun
      ? '启动最多等待 20 分钟，任务结束自动关机，空闲 15 分钟自动关闭。'
      : `空闲 ${idle} 分钟自动关机。`;
    return `${begin}${workflow.name} · 按启动 15 分钟估价，启动和空闲均计费。${end}`;
  }

  /** Only the user's choice may set these. */
  setOffer({ id, rate }: GpuOffer): void {
    // Id 0 stands for the default GPU and is never sent; deleting the member also discards a GPU
    // that the caller had put there.
    if (id > 0) this.#args['gpu_sku_id'] = id;
    else delete this.#args['gpu_sku_id'];
    this.#args['confirmed_hourly_price'] = rate;
    if (this.isStart) this.#args['auto_shutdown_seconds'] ??= IDLE_SECONDS;
  }
}

interface Spending {
  detail: string;
  points: number;
  /** Fails when it would now cost something else. */
  recheck: () => Promise<unknown>;
}

async function planGpu(job: HumanJob, workflow: Workflow, balance: number): Promise<Spending> {
  const spec = job.describeUse(workflow);
  const offer = await job.choose('选择显卡', spec, balance, await job.listOffers(workflow));
  // Checked before `args` receive the offer, so that a second GPU is not started beside a running
  // one. For id 0 the query names no GPU.
  if (await job.findSession(workflow.id, offer.id)) {
    throw new SorvelError('已有显卡会话，请先查询并复用，未重复开机。');
  }
  job.setOffer(offer);
  const { name, priceLabel, description, cost } = offer;
  return {
    detail: `${spec}\n${name} · ${priceLabel} · ${description}。按实际开机时长结算，估价不是上限。`,
    points: cost,
    async recheck() {
      const offers = await job.listOffers(workflow);
      // The stock figure may move as long as the GPU is not sold out: 3 becoming 2 passes, a rate
      // of 36 becoming 40 does not.
      const isSame = offers.some(
        (one) =>
          one.id === offer.id && one.name === name && one.rate === offer.rate && !one.disabled,
      );
      if (!isSame) throw new SorvelError('显卡库存或报价已变化，未开机。');
      if (await job.findSession(workflow.id, offer.id)) {
        throw new SorvelError('已有显卡会话，未重复开机。');
      }
    },
  };
}

async function planSpending(job: HumanJob, workflow: Workflow, balance: number): Promise<Spending> {
  if (job.isStart || job.isRun) return planGpu(job, workflow, balance);
  const named = `工作流 ${workflow.name} (#${workflow.id})`;
  if (job.isMotion) {
    const points = workflow.cost;
    const detail = `${named} · 预计 ${points} Sorvel点，无需开机。`;
    // Nothing to recheck here, because `verify` compares the estimate that this price comes from.
    return { detail, points, recheck: async () => undefined };
  }
  const rate = await job.checkOwnSession(workflow.id);
  return {
    detail: `${named} · 复用现有显卡，按开机时长计费，任务完毕不会自动关闭已有会话。费率 ${rate} Sorvel点/小时。`,
    points: 0,
    // The session may have ended or been told to stop since the choice, so its state is read
    // again.
    recheck: () => job.checkOwnSession(workflow.id),
  };
}

/** Has the user choose workflow and GPU, and completes `args` with the choice. */
export async function planDigitalHumanJob(
  tool: string,
  args: JsonObject,
  planning: Planning,
): Promise<SorvelPlan> {
  const { chooser, assertLive } = planning;
  if (!chooser) throw new SorvelError('当前环境无法弹出选模窗口，未开机。');
  const job = new HumanJob(tool, args, planning);
  const balance = await job.readBalance();
  const workflow = await job.chooseWorkflow(balance);
  args['workflow_config_id'] = workflow.id;
  const { detail, points, recheck } = await planSpending(job, workflow, balance);
  return {
    detail,
    async verify() {
      assertLive();
      await recheck();
      const { estimate: before } = workflow;
      const now = before && (await job.estimate(workflow.id));
      // For a start both sides are undefined and therefore equal. Otherwise points and GPU seconds
      // must both be unchanged, as the seconds enter the GPU cost.
      if (before?.points !== now?.points || before?.gpuSeconds !== now?.gpuSeconds) {
        throw new SorvelError('任务报价已变化，未提交。');
      }
      // Other jobs may have spent points meanwhile; the second `assertLive` then covers the time
      // these queries took.
      if ((await job.readBalance()) < points) throw new SorvelError('Sorvel余额不足，未提交。');
      assertLive();
    },
  };
}
