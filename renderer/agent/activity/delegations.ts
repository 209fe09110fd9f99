import { redactSecrets } from '../../../shared/secretPatterns.ts';
import {
  getToolConfirmation,
  type JsonObject,
  type Message,
  startsTurn,
  type ToolCallValue,
  type ToolRequestPart,
  type ToolResponsePart,
} from '../message.ts';
import { isUserAudience } from './fileChanges.ts';
import { getToolCallStatus, redactToolValue, titleCase, toolShortName } from './toolActivity.ts';

/** Shown in these words. 已结束 and 待同步 mean that nobody has told how the job ended. */
export type JobState =
  | '派发中'
  | '待授权'
  | '工作中'
  | '待同步'
  | '已结束'
  | '已完成'
  | '已失败'
  | '已取消';

/** One call that hands a task to a sub-agent. */
export interface DelegationJob {
  /** The sub-agent's session; empty until the call's result names it. */
  readonly id: string;
  /** The id of the call. */
  readonly request: string;
  /** The user's message that led to it, from 1. */
  readonly turn: number;
  /** How many calls have reached this sub-agent so far. */
  readonly attempt: number;
  readonly state: JobState;
  readonly name: string;
  readonly task: string;
  readonly summary?: string;
  readonly error?: string;
}

export interface DelegationParse {
  /** Every call, by its id. */
  readonly attempts: ReadonlyMap<string, DelegationJob>;
  /** The calls that have reached a sub-agent. */
  readonly byRequest: ReadonlyMap<string, DelegationJob>;
  /** The newest job of each sub-agent, by its session. */
  readonly latest: ReadonlyMap<string, DelegationJob>;
  /** Messages that only tell of a sub-agent's start or end. */
  readonly notices: ReadonlySet<Message>;
  readonly turn: number;
}

type Job = { -readonly [Field in keyof DelegationJob]: DelegationJob[Field] };
type Description = Pick<DelegationJob, 'name' | 'task'>;

const NAME_LENGTH = 20;
const ERROR_LENGTH = 500;
const NOTICE =
  /^(?:(?:Running|Resuming) subagent ([\w.-]+)|Subagent ([\w.-]+) (completed|failed)\b)/;

export const isDelegateTool = (name: string): boolean =>
  name === 'delegate' || name === 'summon__delegate';

/** A recipe's session has a tool for each sub-recipe, which a sub-agent works through. */
export const isSubRecipeTool = (name: string): boolean => name.startsWith('subrecipe__');

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** The conversation is read anew with each of its changes; masking a task once is enough. */
const descriptions = new WeakMap<ToolRequestPart, Description>();

/** The call has only the sub-recipe's parameters. */
function describeSubRecipe({ name, arguments: args }: ToolCallValue): JsonObject {
  const recipe = titleCase(toolShortName(name));
  const values = Object.entries(args ?? {}).map(
    ([key, value]) => `\n${key}：${redactToolValue(key, value)}`,
  );
  return { name: recipe, instructions: `【${recipe}】运行子工作流${values.join('')}` };
}

function describe(request: ToolRequestPart): Description | undefined {
  const call = request.toolCall.status === 'success' ? request.toolCall.value : undefined;
  if (!call || !(isDelegateTool(call.name) || isSubRecipeTool(call.name))) return undefined;
  const known = descriptions.get(request);
  if (known) return known;
  const {
    instructions,
    source,
    name: given,
  } = isSubRecipeTool(call.name) ? describeSubRecipe(call) : (call.arguments ?? {});
  const task = redactSecrets(textOf(instructions) || textOf(source) || '继续上次任务').trim();
  const candidate =
    /^【([^】\n]{1,40})】/.exec(task)?.[1] ??
    (textOf(source) || textOf(given) || task.split(/[，。！？：\n]/, 1)[0]);
  const letters = Array.from(redactSecrets(candidate ?? '').trim() || '子代理');
  const name = letters.slice(0, NAME_LENGTH).join('') + (letters.length > NAME_LENGTH ? '…' : '');
  descriptions.set(request, { name, task });
  return { name, task };
}

function subagentSessionIdOf({ toolResult: { value } }: ToolResponsePart): string {
  const id = value && !value.isError ? textOf(value._meta?.subagent_session_id) : '';
  return /^[\w.-]+$/.test(id) ? id : '';
}

function errorOf({ toolResult: { value } }: ToolResponsePart, isVisible: boolean): string {
  const first = value?.content.filter((item) => item.type === 'text').find(isUserAudience);
  return isVisible && first
    ? redactSecrets(first.text).slice(0, ERROR_LENGTH)
    : '未能创建子代理，请检查权限和任务条件。';
}

function endOf(word: string, rest: string, isVisible: boolean): Partial<Job> {
  if (word === 'completed') {
    const summary = isVisible && rest.trim();
    return { state: '已完成', ...(summary && { summary: redactSecrets(summary) }) };
  }
  const reason = (rest.startsWith(': ') && rest.slice(2)) || '未返回结果';
  return { state: '已失败', error: isVisible ? redactSecrets(reason) : '任务失败' };
}

class DelegationReader implements DelegationParse {
  readonly attempts = new Map<string, Job>();
  readonly byRequest = new Map<string, Job>();
  readonly latest = new Map<string, Job>();
  readonly notices = new Set<Message>();
  turn = 0;
  /** A message sent into a run counts as a turn, but the sub-agents from before it work on. */
  #firstTurnOfRun = 0;

  read(message: Message): void {
    const { role, metadata, content } = message;
    if (startsTurn(message)) {
      this.turn++;
      if (!metadata.steer) this.#firstTurnOfRun = this.turn;
    }
    for (const part of content) {
      if (part.type === 'toolRequest') {
        if (role === 'assistant' && metadata.userVisible) this.#addJob(part);
      } else if (part.type === 'toolResponse') {
        this.#takeResult(part, metadata.userVisible);
      } else if (part.type === 'systemNotification' && part.notificationType === 'inlineMessage') {
        this.#takeNotice(message, part.msg);
      }
    }
    const asked =
      this.attempts.size > 0 && this.attempts.get(getToolConfirmation(message)?.id ?? '');
    if (asked && asked.state === '派发中') asked.state = '待授权';
  }

  #addJob(part: ToolRequestPart): void {
    const description = describe(part);
    const request = part.id;
    if (!description || this.attempts.has(request)) return;
    const { turn } = this;
    this.attempts.set(request, {
      id: '',
      request,
      turn,
      attempt: 1,
      state: '派发中',
      ...description,
    });
  }

  #takeResult(response: ToolResponsePart, isVisible: boolean): void {
    const job = this.attempts.get(response.id);
    if (!job || job.id) return;
    const status = getToolCallStatus(response, false);
    const id = subagentSessionIdOf(response);
    if (status === 'error') {
      Object.assign(job, { state: '已失败', error: errorOf(response, isVisible) });
    } else if (status === 'cancelled' || !id) {
      job.state = status === 'cancelled' ? '已取消' : '待同步';
    } else {
      Object.assign(job, { id, attempt: (this.latest.get(id)?.attempt ?? 0) + 1, state: '已结束' });
      this.byRequest.set(job.request, job);
      this.latest.set(id, job);
    }
  }

  #takeNotice(message: Message, text: string): void {
    const [head = '', startedId, id = startedId, word] = NOTICE.exec(text) ?? [];
    const job = id && this.latest.get(id);
    if (!job) return;
    if (word)
      Object.assign(job, endOf(word, text.slice(head.length), message.metadata.userVisible));
    if (message.content.length === 1) this.notices.add(message);
  }

  /** Gives the jobs without an end their state. */
  settle(running: boolean): void {
    for (const job of this.attempts.values()) {
      if (running && job.turn >= this.#firstTurnOfRun) {
        if (job.state === '已结束' && this.latest.get(job.id) === job) job.state = '工作中';
      } else if (job.state === '派发中' || job.state === '待授权') {
        job.state = '待同步';
      }
    }
  }
}

/** What became of the tasks that a conversation has handed to sub-agents. */
export function parseDelegations(messages: readonly Message[], running: boolean): DelegationParse {
  const reader = new DelegationReader();
  for (const message of messages) reader.read(message);
  reader.settle(running);
  return reader;
}

export const NO_DELEGATIONS = parseDelegations([], false);
