/*
 * Parses the exported session of a sub-agent into display rows, usage receipts and, once a result
 * is handed in, the messages of the latest task. The export is first checked to belong to the job
 * and chat; a single pass over the visible messages then builds the rows and tracks whether the
 * current task is complete. Texts and tool output are masked before they enter a row. The presence
 * of a delivery is what tells the polling caller to stop.
 */
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import type { DelegationJob } from '../../agent/activity/delegations.ts';
import { isUserAudience } from '../../agent/activity/fileChanges.ts';
import { describeToolActivity, getToolCallStatus } from '../../agent/activity/toolActivity.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import {
  calledTool,
  getToolResponses,
  type JsonObject,
  type Message,
  type MessageContent,
  type ToolRequestPart,
  type ToolResponsePart,
} from '../../agent/message.ts';
import { parseKnowledgeLookupRecord } from '../../team/knowledge/knowledgeRequests.ts';
import { splitContextSection } from '../../team/messageSections.ts';
import { collectUsageReceipts, type UsageReceipts } from '../points/usageReceipts.ts';
import { toolResultContents } from '../steps/toolCallDetails.ts';
import { isFinalOutputTool } from '../steps/toolStepGroups.ts';
import { isWorking } from './jobs.ts';
import { parseJson, summarizeKnowledgeRead } from './knowledgeRead.ts';

export interface TranscriptRow {
  /**
   * In order: what the agent was asked, what it said before handing in, what it said after, and a
   * tool call.
   */
  readonly kind: '任务' | '回复' | '结果' | '操作';
  readonly text: string;
  readonly failed?: boolean;
  readonly detail?: string;
}

export interface SubagentTranscript {
  readonly rows: readonly TranscriptRow[];
  readonly receipts: UsageReceipts;
  /** It has handed in the result of its latest task. */
  readonly complete: boolean;
  readonly model: string;
  /** The work on the latest task as far as the user may see it, once that ends in a result. */
  readonly delivery: readonly Message[] | undefined;
}

const DETAIL_LENGTH = 8_000;

/**
 * Looks only at the outer shape. Entries that do not fit are filtered out of the conversation and
 * do not make the whole export fail.
 */
const isMessage = (value: unknown): value is Message =>
  isObject(value) && isObject(value['metadata']) && Array.isArray(value['content']);

/** The copies of a chat show the sub-agents of the first one. */
function belongsTo(session: JsonObject, parent: string): boolean {
  const { parent_session_id: first, extension_data: data } = session;
  const copies = isObject(data) && data['parentCopies'];
  return first === parent || (Array.isArray(copies) && copies.includes(parent));
}

/**
 * Text that is no JSON parses to undefined and ends in the same error as a foreign session, which
 * the polling caller counts as a failed reading. A missing model name is no failure and becomes
 * ''.
 */
function readExport(text: string, parent: string, id: string) {
  const session = parseJson(text);
  if (
    !isObject(session) ||
    session['id'] !== id ||
    !belongsTo(session, parent) ||
    session['session_type'] !== 'sub_agent' ||
    !Array.isArray(session['conversation'])
  ) {
    throw new Error('会话不匹配');
  }
  const model = isObject(session['model_config']) && session['model_config']['model_name'];
  return {
    messages: session['conversation'].filter(isMessage),
    model: typeof model === 'string' ? model : '',
  };
}

/** Some agents repeat their result as the record that they have handed in. */
function unwrapSummary(text: string): string {
  const record = parseJson(text);
  // Only an object with the summary as its sole key is unwrapped: {"summary":"Fine"} becomes Fine,
  // while a second key leaves the text as it is, so no other field gets lost.
  const isWrapped = isObject(record) && Object.keys(record).length === 1;
  return isWrapped && typeof record['summary'] === 'string' ? record['summary'] : text;
}

function operationRow(
  request: ToolRequestPart,
  response: ToolResponsePart | undefined,
  running: boolean,
): TranscriptRow[] {
  const call = calledTool(request);
  // The array return lets the caller spread the answer: a request without a readable call simply
  // adds no row.
  if (!call) return [];
  const status = getToolCallStatus(response, running);
  const result = toolResultContents(response?.toolResult)
    .flatMap((item) => (item.type === 'text' ? [item.text] : []))
    .join('\n');
  // A successful knowledge lookup gets its own summary. A failed call, another tool or a result
  // without usable passages makes the left side falsy, and the general label with the raw text
  // applies.
  const { text, detail } = (status === 'success' && summarizeKnowledgeRead(call.name, result)) || {
    text: describeToolActivity(call.name, call.arguments, status).label,
    detail: result,
  };
  const failed = status === 'error' || status === 'cancelled';
  // Twice as much is masked as is shown, for a secret that lies across the cut.
  const shown = redactSecrets(detail.slice(0, 2 * DETAIL_LENGTH)).slice(0, DETAIL_LENGTH);
  // An empty detail is left out entirely, so the view draws a plain line with nothing to unfold.
  return [{ kind: '操作', text, failed, ...(shown && { detail: shown }) }];
}

/** What was looked up for the task before it was handed over. */
function knowledgeRow(task: string): TranscriptRow[] {
  const record = parseKnowledgeLookupRecord(task);
  if (!record) return [];
  const detail = record.refs.map(({ title, source }) => `${title} · ${source}`).join('\n');
  return [{ kind: '操作', text: `知识库 · ${record.status}`, ...(detail && { detail }) }];
}

/**
 * Drops the parts of a successful tool result that are not addressed to the user. It builds new
 * objects, because the original messages are still needed unchanged for the usage receipts.
 */
function forUser(part: MessageContent): MessageContent {
  if (part.type !== 'toolResponse' || part.toolResult.status !== 'success') return part;
  const { value } = part.toolResult;
  const content = value.content.filter(isUserAudience);
  return { ...part, toolResult: { status: 'success', value: { ...value, content } } };
}

/** Reads the export of the job's sub-agent. Fails for that of any other session. */
export function parseSubagentTranscript(
  exported: string,
  parent: string,
  job: DelegationJob,
): SubagentTranscript {
  const { messages, model } = readExport(exported, parent, job.id);
  const visible = messages.filter(({ metadata }) => metadata.userVisible === true);
  // Indexed before the pass, since a response comes later in the conversation than its request.
  const responses = new Map(visible.flatMap(getToolResponses).map((part) => [part.id, part]));
  const rows: TranscriptRow[] = [];
  // Positions within the visible messages. Being a set, it counts a user message with several
  // texts as one task, and its last entry is where the latest task begins.
  const taskPositions = new Set<number>();
  // Turned on by a successful hand-in and off by the next user text, so it always speaks of the
  // task being read.
  let complete = false;
  for (const [position, { role, content }] of visible.entries()) {
    for (const part of content) {
      if (part.type === 'text' && part.text.trim() && isUserAudience(part)) {
        const { content: text } = splitContextSection(
          part.text.replace(/^Subagent ID: \S+\s*/, ''),
        );
        if (role === 'user') {
          taskPositions.add(position);
          complete = false;
        }
        // For a task, 'Nearly', a hand-in and then 'Fine', the kinds are 任务, 回复 and 结果; the
        // hand-in itself makes no row.
        const kind = role === 'user' ? '任务' : complete ? '结果' : '回复';
        rows.push({ kind, text: redactSecrets(complete ? unwrapSummary(text) : text) });
        // The lookup record is read from the raw text, as the row above holds only the content
        // split from its context section.
        if (role === 'user') rows.push(...knowledgeRow(part.text));
      } else if (part.type === 'toolRequest') {
        const response = responses.get(part.id);
        // A hand-in that did not succeed falls to the else branch and shows as an ordinary
        // operation.
        if (isFinalOutputTool(part) && getToolCallStatus(response, false) === 'success')
          complete = true;
        else rows.push(...operationRow(part, response, isWorking(job)));
      }
    }
  }
  // The result is that of an earlier task, while the new one has not arrived.
  if (job.attempt > 1 && taskPositions.size < job.attempt) complete = false;
  // Being complete is not enough: the hand-in may be there before the text that follows it, so the
  // last row must be a result as well. For a job on attempt 2 with only one task in the export,
  // complete was just reset, so there is no delivery and polling goes on. The slice drops the work
  // on earlier tasks.
  const delivery =
    complete && rows.at(-1)?.kind === '结果'
      ? visible
          .slice([...taskPositions].at(-1))
          .map((message) => ({ ...message, content: message.content.map(forUser) }))
      : undefined;
  // Receipts are collected from all messages, hidden ones included, whereas the rows show only the
  // visible ones.
  return { rows, receipts: collectUsageReceipts(messages), complete, model, delivery };
}
