import { calledTool, type Message, type ToolRequestPart } from '../../agent/message.ts';
import type { ToolConfirmation, ToolResponsePart } from '../../agent/message.ts';
import { getToolRequests } from '../../agent/message.ts';
import {
  describeToolActivity,
  getToolCallStatus,
  ownToolName,
} from '../../agent/activity/toolActivity.ts';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { webToolKind } from './webTools.ts';

export interface ToolCallState {
  readonly requestId: string;
  readonly response?: ToolResponsePart | undefined;
  readonly confirmation?: ToolConfirmation | undefined;
  /** The user has to allow it. */
  readonly isPending: boolean;
  readonly cancelled?: boolean | undefined;
  /** It has reached a sub-agent, whose chip stands for it. */
  readonly job?: DelegationJob | undefined;
}

type ToolStepCategory =
  | '运行命令和代码'
  | '文件变更'
  | '读取文件'
  | '网页与搜索'
  | '子代理'
  | '其他工具';

const FINAL_OUTPUT_TOOLS = new Set(['final_output', 'recipe__final_output']);
const CODE = new Set(['execute_javascript', 'execute_typescript']);
const FILE_CHANGES = new Set(['delete', 'remove_file', 'move_file', 'delete_file']);
const LISTINGS = new Set(['list_directory', 'tree']);

/** The call by which a recipe or a sub-agent hands in its result. */
export function isFinalOutputTool({ toolCall }: ToolRequestPart): boolean {
  return toolCall.status === 'success' && FINAL_OUTPUT_TOOLS.has(toolCall.value.name);
}

function categorizeToolStep(request: ToolRequestPart): ToolStepCategory | undefined {
  const call = calledTool(request);
  if (!call || isFinalOutputTool(request)) return undefined;
  const name = ownToolName(call.name);
  const activity = describeToolActivity(call.name, call.arguments, 'unknown');
  if (activity.command || CODE.has(name)) return '运行命令和代码';
  if (activity.edit || FILE_CHANGES.has(name)) return '文件变更';
  if (activity.read || LISTINGS.has(name)) return '读取文件';
  if (webToolKind(name) || /^(?:browser_|web_|navigate$|fetch$)/.test(name)) return '网页与搜索';
  return activity.delegated ? '子代理' : '其他工具';
}

/** Whether the step stands in the lists of its turn instead of its message. */
export function isGroupableToolStep(request: ToolRequestPart, state: ToolCallState): boolean {
  return !state.isPending && categorizeToolStep(request) !== undefined;
}

export interface ToolStepEntry {
  readonly message: Message;
  /** One for each tool call of the message, in their order. */
  readonly tools: readonly ToolCallState[];
}

export interface ToolStepGroup {
  readonly category: ToolStepCategory;
  readonly steps: readonly { request: ToolRequestPart; state: ToolCallState }[];
  readonly runningCount: number;
  readonly errorCount: number;
}

export function groupToolSteps(
  entries: readonly ToolStepEntry[],
  isRunning: boolean,
): ToolStepGroup[] {
  const groups = new Map<ToolStepCategory, { request: ToolRequestPart; state: ToolCallState }[]>();
  for (const { message, tools } of entries) {
    getToolRequests(message).forEach((request, index) => {
      const state = tools[index];
      const category = state && !state.isPending && !state.job && categorizeToolStep(request);
      if (!category) return;
      const steps = groups.get(category) ?? [];
      steps.push({ request, state });
      groups.set(category, steps);
    });
  }
  return [...groups].map(([category, steps]) => {
    const statuses = steps.map(({ state }) =>
      getToolCallStatus(state.response, isRunning, false, state.cancelled),
    );
    const count = (wanted: string) => statuses.filter((status) => status === wanted).length;
    return { category, steps, runningCount: count('running'), errorCount: count('error') };
  });
}
