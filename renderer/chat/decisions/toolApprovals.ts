import { getToolConfirmation, type Message, type ToolConfirmation } from '../../agent/message.ts';
import { isSubRecipeTool } from '../../agent/activity/delegations.ts';
import {
  getPermissionRequestOptions,
  type PermissionDecision,
  type PermissionRequestOptions,
} from '../../agent/decisions/permissions.ts';
import { isSecretField, redactSecrets } from '../../../shared/secretPatterns.ts';
import {
  describeToolActivity,
  ownToolName,
  titleCase,
  type ToolActivity,
  toolLabel,
  toolShortName,
} from '../../agent/activity/toolActivity.ts';

export interface PendingApproval extends PermissionRequestOptions {
  readonly confirmation: ToolConfirmation & { readonly generation: string };
}

/** The questions of a conversation that still wait for an answer, oldest first. */
export function findPendingApprovals(
  messages: readonly Message[],
  sessionId: string,
): PendingApproval[] {
  return messages.flatMap((message) => {
    const confirmation = getToolConfirmation(message);
    const generation = confirmation?.generation;
    if (!confirmation || !generation) return [];
    const request = getPermissionRequestOptions(sessionId, confirmation.id, generation);
    return request ? [{ ...request, confirmation: { ...confirmation, generation } }] : [];
  });
}

function toolKind({ toolName }: ToolConfirmation): string {
  if (toolName.includes('__')) return toolName;
  // The agent may give only a title such as "Read File · notes.md".
  const [title = ''] = toolName.split(' · ', 1);
  return title.trim().toLowerCase().replace(/\s+/g, '_');
}

function activityOf(confirmation: ToolConfirmation): ToolActivity {
  return describeToolActivity(toolKind(confirmation), confirmation.arguments, 'pending');
}

const FOLDER_TOOLS = new Set(['tree', 'list_directory', 'search_files']);

export function looksThroughFolder(confirmation: ToolConfirmation): boolean {
  return FOLDER_TOOLS.has(ownToolName(toolKind(confirmation)));
}

/** What Feishu calls the ids of its documents and folders, in its commands and in its interface. */
const FEISHU_IDS = new Set(
  (
    'base-token file-token folder-token node-token obj-token parent-node-token parent-token ' +
    'spreadsheet-token target-parent-token wiki-token'
  ).split(' '),
);
const APP_TOOLS = new Set(['app_read', 'app_write']);

/** Whether the question hides an argument of this name: never which document the call is about. */
export function isHiddenIn(confirmation: ToolConfirmation): (field: string) => boolean {
  const isFeishu =
    APP_TOOLS.has(ownToolName(confirmation.toolName)) && confirmation.arguments['app'] === 'feishu';
  return (field) =>
    isSecretField(field) && !(isFeishu && FEISHU_IDS.has(field.replaceAll('_', '-')));
}

export interface ApprovalChoice {
  readonly decision: PermissionDecision;
  readonly label: string;
  readonly hint?: string;
}

export function approvalTitle(confirmation: ToolConfirmation): string {
  const label = toolLabel(toolKind(confirmation));
  if (label) return label;
  const { toolName } = confirmation;
  if (isSubRecipeTool(toolName)) return `运行子工作流「${titleCase(toolShortName(toolName))}」`;
  const { read, edit, command, delegated } = activityOf(confirmation);
  if (delegated) return '分配子代理';
  if (read) return '读取文件';
  if (edit) return '编辑文件';
  return command ? '运行命令' : redactSecrets(toolName);
}

export function approvalChoices({
  confirmation,
  options,
  allowSession,
}: PendingApproval): ApprovalChoice[] {
  const offers = (wanted: string) => options.some(({ kind }) => kind === wanted);
  const { read, edit } = activityOf(confirmation);
  const choices: ApprovalChoice[] = [];
  if (offers('allow_once')) {
    const label = read ? '允许读取' : edit ? '允许编辑' : '允许执行';
    choices.push({ decision: 'allow_once', label });
  }
  if (allowSession && !confirmation.prompt) {
    choices.push({
      decision: 'allow_session',
      label: '本次会话内始终允许相同操作',
      hint: '仅当工具和全部参数一致时生效。停止任务或结束会话后清除。',
    });
  }
  choices.push({ decision: offers('reject_once') ? 'deny_once' : 'cancel', label: '拒绝' });
  return choices;
}
