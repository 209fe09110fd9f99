/*
 * Turns a tool call's response, notifications and activity into the plain data that can be drawn:
 * result items, log lines, progress, live output, labels and icons. Notifications are told apart
 * by their method, and each reader skips those of other kinds. Log lines and live output pass
 * through `printedText`, which also redacts them. `formatSubagentToolLog` writes a text prefix
 * that `parseSubagentLog` reads back, so the two must change together. The one shared state is a
 * weak cache of log lines, keyed by notification.
 */
import { isObject } from '../../../shared/jsonObject.ts';
import type { ToolNotification } from '../../agent/conversation/snapshot.ts';
import { isUserAudience } from '../../agent/activity/fileChanges.ts';
import type { FileChange } from '../../agent/activity/lineDiff.ts';
import type { JsonObject, ToolResponsePart, ToolResultContent } from '../../agent/message.ts';
import { baseName } from '../../agent/paths.ts';
import { redactPath, redactSecrets } from '../../../shared/secretPatterns.ts';
import {
  toolShortName,
  type ToolActivity,
  type ToolCallStatus,
} from '../../agent/activity/toolActivity.ts';
import { printedText } from './printedText.ts';

/** What is shown of a running command's output: its end. */
const LIVE_OUTPUT_LIMIT = 200_000;
/** So much before that is read too, or a secret cut in two would not be recognised. */
const LIVE_OUTPUT_OVERLAP = 10_000;

type ToolResult = ToolResponsePart['toolResult'];

/** The items of a result that are meant for the user. */
export function toolResultContents(
  result: ToolResult | undefined,
): readonly (ToolResultContent | { type: 'text'; text: string })[] {
  if (result?.status === 'error' && 'error' in result && typeof result.error === 'string') {
    return [{ type: 'text', text: result.error }];
  }
  // A missing result, an error without a message string and content that is not an array all end
  // as an empty list.
  const content = result?.status === 'success' ? result.value.content : undefined;
  return Array.isArray(content) ? content.filter(isUserAudience) : [];
}

/** The result of a tool that returned a value and nothing to read. */
export function structuredOnlyResult(result: ToolResult | undefined): unknown {
  if (result?.status !== 'success') return undefined;
  const { content, structuredContent } = result.value;
  // Only an empty content array qualifies; missing content does not. A null `structuredContent`
  // becomes undefined, while values such as 0 or false are kept.
  return Array.isArray(content) && content.length === 0
    ? (structuredContent ?? undefined)
    : undefined;
}

function messageData({ message }: ToolNotification): unknown {
  return message.method === 'notifications/message' ? message.params['data'] : undefined;
}

interface SubagentToolRequest {
  readonly subagentId: string;
  readonly toolName: string;
  readonly toolArguments: JsonObject;
}

/**
 * A wrong type, id, call or tool name rejects the whole request, and `toolLogText` then tries its
 * other forms. Arguments that are not an object merely become `{}`.
 */
function readSubagentToolRequest(data: unknown): SubagentToolRequest | undefined {
  if (!isObject(data) || data['type'] !== 'subagent_tool_request') return undefined;
  const { subagent_id: subagentId, tool_call: call } = data;
  if (typeof subagentId !== 'string' || !isObject(call)) return undefined;
  const { name: toolName, arguments: args } = call;
  if (typeof toolName !== 'string') return undefined;
  return { subagentId, toolName, toolArguments: isObject(args) ? args : {} };
}

export function toolCallSubagentSessionId(
  response: ToolResponsePart | undefined,
  notifications: readonly ToolNotification[],
): string | null {
  const result = response?.toolResult;
  // The id in a successful result wins over the notifications. `reported` may also be false or
  // undefined here, hence the check for a string.
  const reported = result?.status === 'success' && result.value._meta?.subagent_session_id;
  if (typeof reported === 'string') return reported;
  for (const data of notifications.map(messageData)) {
    // Less strict than `readSubagentToolRequest`: the first request with a string id is enough,
    // even if its tool call cannot be read.
    if (!isObject(data) || data['type'] !== 'subagent_tool_request') continue;
    if (typeof data['subagent_id'] === 'string') return data['subagent_id'];
  }
  return null;
}

const CODE_TOOLS = new Set(['execute_javascript', 'execute_typescript']);

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

export function toolGraphLines(graph: readonly unknown[]): string[] {
  // `depends_on` holds zero-based positions, but the lines count from 1: `[0, 2]` on the fourth
  // entry ends in `(uses 1, 3)`. An entry that is not an object still takes a line, so the numbers
  // keep matching.
  return graph.map((entry, index) => {
    const node = isObject(entry) ? entry : {};
    const uses = Array.isArray(node['depends_on'])
      ? node['depends_on'].filter((used) => typeof used === 'number').map((used) => used + 1)
      : [];
    const suffix = uses.length > 0 ? ` (uses ${uses.join(', ')})` : '';
    return `${index + 1}. ${textOf(node['tool'])}: ${textOf(node['description'])}${suffix}`;
  });
}

function formatSubagentToolLog({
  subagentId,
  toolName,
  toolArguments,
}: SubagentToolRequest): string {
  // `a__b__search` gives the tool `search` and the extension `a__b`. A name that ends in `__`
  // leaves an empty last piece and reads `unknown`.
  const pieces = toolName.split('__');
  const tool = pieces.pop() || 'unknown';
  const extension = pieces.join('__');
  const graph = toolArguments['tool_graph'];
  if (CODE_TOOLS.has(tool) && Array.isArray(graph) && graph.length > 0) {
    const calls = `${graph.length} tool call${graph.length === 1 ? '' : 's'}`;
    const lines = toolGraphLines(graph).map((line) => `  ${line}`);
    return [`[subagent:${subagentId}] ${calls} | ${tool}`, ...lines].join('\n');
  }
  return `[subagent:${subagentId}] ${tool}${extension && ` | ${extension}`}`;
}

/** What a tool wrote to its log, as one line of text; nothing when there is none. */
function toolLogText(data: unknown): string | undefined {
  // The order matters: a sub-agent request is an object too, and would otherwise end up as raw
  // JSON.
  const request = readSubagentToolRequest(data);
  if (request) return formatSubagentToolLog(request);
  if (isObject(data) && 'output' in data && 'stream' in data) {
    return `[${textOf(data['stream'])}] ${textOf(data['output'])}`;
  }
  if (typeof data === 'string') return data;
  return data === undefined ? undefined : JSON.stringify(data);
}

/** Logs grow while a tool runs, and each of their lines is read once. */
const knownLogs = new WeakMap<ToolNotification, readonly string[]>();

/**
 * The cache goes by object identity, so a notification must not be changed in place once it has
 * been read. An empty list is cached as well, and being truthy it is found again.
 */
function logOf(notification: ToolNotification): readonly string[] {
  const known = knownLogs.get(notification);
  if (known) return known;
  const text = toolLogText(messageData(notification));
  const log = text === undefined ? [] : [printedText(text)];
  knownLogs.set(notification, log);
  return log;
}

export function toolLogs(notifications: readonly ToolNotification[]): string[] {
  return notifications.flatMap(logOf);
}

export interface SubagentLogLine {
  readonly id: string;
  readonly text: string;
}

/**
 * `[subagent:7] read | files` gives the id `7` and the text `read | files`. Only a prefix at the
 * very start counts, and an empty id is accepted.
 */
export function parseSubagentLog(log: string): SubagentLogLine | undefined {
  const [head, id] = /^\[subagent:([^\]]*)\]\s*/.exec(log) ?? [];
  return head === undefined || id === undefined ? undefined : { id, text: log.slice(head.length) };
}

/** What each sub-agent under the call did last. */
export function subagentActivities(logs: readonly string[]): Map<string, string> {
  const activities = new Map<string, string>();
  for (const log of logs) {
    const line = parseSubagentLog(log);
    // A later line replaces the earlier one of the same id, while the map keeps the order in which
    // ids first appeared. `search | web` is stored as `search`.
    if (line) activities.set(line.id, (line.text.split(/[|\n]/, 1)[0] ?? '').trim());
  }
  return activities;
}

export interface ToolProgress {
  readonly key: string;
  readonly progress: number;
  readonly total?: number | undefined;
  readonly message?: string | undefined;
}

/** The furthest progress of each thing that the tool counts. */
export function toolProgress(notifications: readonly ToolNotification[]): ToolProgress[] {
  const groups = new Map<string, ToolProgress>();
  for (const { message } of notifications) {
    if (message.method !== 'notifications/progress') continue;
    const { progressToken, progress, total, message: text } = message.params;
    if (typeof progress !== 'number') continue;
    // The type is part of the key, so the number 1 and the string `1` stay separate counts.
    const key = `${typeof progressToken}:${textOf(progressToken)}`;
    // Lower values are ignored, but an equal one replaces the entry, so a newer message is shown
    // even when the count stands still. After 3, 5 and 4 the entry holds 5.
    if (progress < (groups.get(key)?.progress ?? -Infinity)) continue;
    groups.set(key, {
      key,
      progress,
      total: typeof total === 'number' ? total : undefined,
      message: typeof text === 'string' ? redactSecrets(text) : undefined,
    });
  }
  return [...groups.values()];
}

function chunksOf({ message }: ToolNotification): string {
  const chunks = message.method === 'nimbrel/live_output' ? message.params['chunks'] : undefined;
  if (!Array.isArray(chunks)) return '';
  return chunks.map((chunk) => (isObject(chunk) ? textOf(chunk['output']) : '')).join('');
}

export function liveOutputText(notifications: readonly ToolNotification[]): string {
  const pieces: string[] = [];
  let length = 0;
  // Goes back from the newest notification and stops once more than 210,000 characters are
  // gathered, so a long run does not have its whole output joined each time.
  for (let index = notifications.length - 1; index >= 0; index--) {
    const piece = chunksOf(notifications[index]!);
    pieces.push(piece);
    length += piece.length;
    if (length > LIVE_OUTPUT_LIMIT + LIVE_OUTPUT_OVERLAP) break;
  }
  // The pieces were gathered newest first and are turned round here. Cleaning comes after joining,
  // because a terminal code or a secret may be split between two chunks.
  const text = printedText(pieces.toReversed().join(''));
  if (length <= LIVE_OUTPUT_LIMIT + LIVE_OUTPUT_OVERLAP) return text;
  // The start of the gathered text may cut a secret in two, so the first 10,000 characters are
  // dropped, along with the rest of the line they end in. With no later line break the cut falls
  // at exactly 10,000.
  const lineEnd = text.indexOf('\n', LIVE_OUTPUT_OVERLAP);
  return text.slice(lineEnd < 0 ? LIVE_OUTPUT_OVERLAP : lineEnd + 1);
}

const CHANGE_VERBS = { create: '写入', edit: '编辑', delete: '删除' } as const;

export interface ToolCallLabel {
  readonly action: string;
  /** The command or the file that it is about. */
  readonly subject?: string | undefined;
}

export function toolCallLabel(
  activity: ToolActivity,
  changes: readonly FileChange[],
): ToolCallLabel {
  const [change, ...others] = changes;
  // A single change names the action and its file. With none or several, the label of the activity
  // is used instead.
  if (change && others.length === 0) {
    return { action: CHANGE_VERBS[change.kind], subject: redactPath(baseName(change.path)) };
  }
  const { label, command, read, edit } = activity;
  // Only commands, reads and edits are split, at the first space: `Read a.ts` becomes `Read` and
  // `a.ts`. A label without a space stays whole, as the action.
  const end = command || read || edit ? label.indexOf(' ') : -1;
  return end < 0
    ? { action: label }
    : { action: label.slice(0, end), subject: label.slice(end + 1) };
}

export type ToolIcon =
  | 'delegated'
  | 'command'
  | 'delete'
  | 'edit'
  | 'search'
  | 'file'
  | 'browser'
  | 'tool';

const ICONS_BY_NAME: readonly (readonly [ToolIcon, RegExp])[] = [
  ['edit', /edit|write|patch/],
  ['search', /search|find/],
  ['file', /read|tree/],
  ['browser', /browser|navigate/],
];

export function toolIcon(
  name: string,
  activity: ToolActivity,
  changes: readonly FileChange[],
): ToolIcon {
  // What the activity and its changes say goes before guessing by name. Among the name patterns
  // the first match wins, so `read_search` gets `search`, not `file`.
  if (activity.delegated) return 'delegated';
  if (activity.command) return 'command';
  if (changes[0]) return changes[0].kind === 'delete' ? 'delete' : 'edit';
  const shortName = toolShortName(name);
  return ICONS_BY_NAME.find(([, pattern]) => pattern.test(shortName))?.[0] ?? 'tool';
}

const DETAILS: Readonly<Partial<Record<ToolCallStatus, string>>> = {
  pending: '等待审批',
  unknown: '未收到结果',
  cancelled: '已取消',
};

export function toolCallDetail(
  status: ToolCallStatus,
  progress: readonly ToolProgress[],
): string | undefined {
  // While running, only the first progress entry supplies the text. Success and error have no
  // entry in `DETAILS` and give undefined.
  return status === 'running' ? progress[0]?.message : DETAILS[status];
}

/** The program that a tool was given to run, when it runs one. */
export function toolCode(
  name: string,
  args: JsonObject,
): { code?: string | undefined; graph?: readonly unknown[] | undefined } | undefined {
  if (!/^(?:code_execution__)?execute_(?:java|type)script$/.test(name)) return undefined;
  const code = typeof args['code'] === 'string' ? args['code'] : undefined;
  const graph = Array.isArray(args['tool_graph']) ? args['tool_graph'] : undefined;
  // An empty graph still counts as given, since an empty array is truthy. Undefined comes back
  // only when there is neither a code string nor a graph array.
  return code === undefined && !graph ? undefined : { code, graph };
}
