import { isCloudProvider } from '../../../shared/cloudModels.ts';
import { calledTool, type JsonObject, type Message } from '../../agent/message.ts';
import {
  getElicitationPart,
  getTextAndImages,
  getThinkingText,
  getToolConfirmationPart,
  getToolRequests,
} from '../../agent/message.ts';
import {
  describeToolActivity,
  getToolCallStatus,
  type ToolCallStatus,
} from '../../agent/activity/toolActivity.ts';
import type { JobState } from '../../agent/activity/delegations.ts';
import { type ConversationRow, isNotice, type Turn } from './conversation.ts';
import type { SettledPoints } from '../points/settlement.ts';
import { collectUsageReceipts, formatPoints, type UsageReceipts } from '../points/usageReceipts.ts';
import { summarizeWebTool, webToolKind } from '../steps/webTools.ts';

interface StepCall {
  readonly name: string;
  readonly arguments: JsonObject;
  readonly status: ToolCallStatus;
}

export interface TurnSummary {
  /** What led to the answer; everything while there is no answer. */
  readonly steps: readonly ConversationRow[];
  readonly answer: readonly ConversationRow[];
  /** What was said or shown last among the steps of a turn without an answer. */
  readonly latestOutput: ConversationRow | undefined;
  /** `latestOutput` of a turn that is over: some models say their last words beside a call. */
  readonly lastWords: ConversationRow | undefined;
  /** There is something to fold away. */
  readonly hasSteps: boolean;
  /** Something in the turn waits for the user's decision. */
  readonly isWaiting: boolean;
  /** Another window is still at work on the turn. */
  readonly isOpenEnded: boolean;
  readonly statusWord: string;
  /** What the turn does right now, until its answer begins. */
  readonly liveLine: string;
  /** The parts of the header behind the time. */
  readonly counts: readonly string[];
}

const hasRequests = ({ message }: ConversationRow): boolean => getToolRequests(message).length > 0;

function isAnswer({ message }: ConversationRow): boolean {
  const { role, content, metadata } = message;
  if (role !== 'assistant') return false;
  // Without an answer, the reason must not be folded away with the steps.
  if (metadata.outputTokenLimitReached) return true;
  const isShown = content.some(({ type }) => type === 'image' || type === 'systemNotification');
  return isShown || getTextAndImages(message).textContent.trim() !== '';
}

function findAnswer(rows: readonly ConversationRow[]): number {
  const start = rows.findLastIndex(hasRequests) + 1;
  const answer = rows.findLastIndex((row, index) => index >= start && isAnswer(row));
  return answer < 0 ? rows.length : answer;
}

/** The call that starts a sub-agent succeeds at once; for the turn it lasts as long as the job. */
const jobStatuses: Partial<Record<JobState, ToolCallStatus>> = {
  工作中: 'running',
  已失败: 'error',
  已结束: 'unknown',
};

function callsOf(rows: readonly ConversationRow[], isRunning: boolean): StepCall[] {
  return rows.flatMap(({ message, context }) =>
    getToolRequests(message).map((request, index) => {
      const { response, isPending, cancelled, job } = context.toolStates[index]!;
      const { name = '', arguments: args = {} } = calledTool(request) ?? {};
      const status =
        (job && jobStatuses[job.state]) ??
        getToolCallStatus(response, isRunning, isPending, cancelled);
      return { name, arguments: args, status };
    }),
  );
}

function isOpenElicitation(message: Message): boolean {
  const question = getElicitationPart(message)?.data;
  return question !== undefined && !question.isSubmitted && !question.isCancelled;
}

function problemOf(calls: readonly StepCall[]): string {
  const has = (wanted: ToolCallStatus) => calls.some(({ status }) => status === wanted);
  if (has('error')) return '有步骤失败';
  if (has('unknown')) return '有步骤未返回结果';
  return has('cancelled') ? '有步骤已取消' : '';
}

function runningLabel(call: StepCall): string {
  const page = summarizeWebTool(call.name, call.arguments, 'running', [])?.label;
  if (page) return page;
  const activity = describeToolActivity(call.name, {}, 'running');
  if (activity.command) return '正在运行命令';
  if (activity.read) return '正在读取文件';
  if (activity.edit) return '正在编辑文件';
  if (activity.delegated) return '正在等待子代理返回结果';
  return /[\u3400-\u9fff]/.test(activity.label) ? `正在${activity.label}` : '正在调用工具';
}

function liveLineOf(calls: readonly StepCall[], searchCount: number): string {
  const [first, ...others] = calls.filter(({ status }) => status === 'running').map(runningLabel);
  if (first) return others.length > 0 ? `${first} 等 ${others.length + 1} 项` : first;
  if (calls.at(-1)?.status === 'error') return '正在检查失败的步骤';
  if (searchCount > 0) return '正在整理搜索结果';
  return calls.length > 0 ? '正在分析工具返回的结果' : '正在思考，分析你的需求';
}

/** With `runsElsewhere` the latest turn was at work in another window when it was loaded. */
export function summarizeTurn(
  { rows, messages, isRunning, isLatest, isComplete }: Turn,
  runsElsewhere = false,
): TurnSummary {
  const answerStart = findAnswer(rows);
  const steps = rows.slice(0, answerStart);
  const answer = rows.slice(answerStart);
  const calls = callsOf(steps, isRunning);
  const isPending = calls.some(({ status }) => status === 'pending');
  // The messages are those of the whole turn, also in the first piece of one that is cut.
  const isWaiting = isPending || (isComplete && messages.some(isOpenElicitation));
  const hasSteps =
    calls.length > 0 ||
    steps.some(
      ({ message }) =>
        getThinkingText(message) || getToolConfirmationPart(message) || getElicitationPart(message),
    );
  const isOpenEnded = runsElsewhere && isLatest && !isRunning;
  const problem = isOpenEnded ? '尚未完成' : problemOf(calls);
  const searchCount = calls.filter(
    ({ name, status }) => status === 'success' && webToolKind(name) === '搜索网页',
  ).length;
  const latestOutput = answer.length === 0 ? steps.findLast(isAnswer) : undefined;
  const isOver = isComplete && !isRunning && !isOpenEnded;
  const isLive = isRunning && !isWaiting && answer.length === 0 && hasSteps;
  return {
    steps,
    answer,
    latestOutput,
    lastWords: isOver ? latestOutput : undefined,
    hasSteps,
    isWaiting,
    isOpenEnded,
    statusWord: isPending ? '等待审批' : isRunning ? '正在处理' : problem || '已完成',
    liveLine: isLive ? liveLineOf(calls, searchCount) : '',
    counts: [
      searchCount > 0 ? `已搜索网页 ${searchCount} 次` : '',
      calls.length > 0 ? `${calls.length} 个步骤` : '',
      isRunning || isOpenEnded ? '' : problem,
    ].filter(Boolean),
  };
}

/** 45s, 2m5s. */
export function formatElapsed(seconds: number): string {
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`;
}

/** Whole seconds: of work by the models, or of time on the clock when that is more. */
export function elapsedSeconds(turn: Turn, runningMs: number | undefined): number {
  const { rows, messages, isComplete } = turn;
  const worked = rows.map(({ message }) => message.metadata.usage?.elapsedMs ?? 0);
  // A turn that was stopped ends with the result of its last tool, which has no row. A notice
  // may bear the time at which the session was loaded.
  const last = isComplete
    ? messages.findLast((message) => !isNotice(message))
    : rows.at(-1)?.message;
  const passed = ((last?.created ?? 0) - (rows[0]?.message.created ?? 0)) * 1_000;
  const longest = Math.max(
    worked.reduce((sum, time) => sum + time, 0),
    passed,
    // A turn that was stopped while the model was silent has nothing to show for that time.
    runningMs ?? 0,
  );
  return Math.floor(longest / 1_000);
}

interface TurnCost {
  /** They count the whole turn, so only its last piece has them. */
  readonly receipts: UsageReceipts | undefined;
  readonly model: string | undefined;
}

/** What tells the points of an answer; nothing when it costs none. */
export function turnCost(turn: Turn, hasImages: boolean): TurnCost | undefined {
  const { rows, messages, isComplete } = turn;
  const answers = rows.map(({ message }) => message).filter(({ role }) => role === 'assistant');
  const inferences = answers.flatMap(({ metadata }) => metadata.inference ?? []);
  if (!inferences.some(({ provider }) => isCloudProvider(provider))) return undefined;
  const receipts = collectUsageReceipts(messages);
  const hasCost = answers.some(({ metadata }) => Number.isFinite(metadata.usage?.cost));
  if (!hasCost && !hasImages && receipts.ids.length === 0) return undefined;
  const latest = inferences.at(-1);
  return {
    receipts: isComplete ? receipts : undefined,
    model: latest?.resolvedModel || latest?.requestedModel,
  };
}

export function describePoints(
  points: SettledPoints,
  { ids, incomplete, delegated }: UsageReceipts,
  isRunning: boolean,
): string {
  if (typeof points === 'number') {
    const spent = `已消耗 ${formatPoints(points)}`;
    return delegated ? `主会话${spent} · 子代理另计` : spent;
  }
  const isAwaited = points === undefined && !incomplete && ids.length > 0;
  return isRunning || isAwaited ? '积分结算中' : '积分以账单为准';
}
