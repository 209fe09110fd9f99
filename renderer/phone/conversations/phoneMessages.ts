/** The records of a conversation on the phone, and how what comes in joins what is there. */
import { PhoneChatError } from './phoneChat.ts';

export interface PhoneMessageRecord {
  readonly seq: number;
  readonly role: 'user' | 'assistant';
  readonly content: string;
  readonly runId: string;
  readonly failed?: boolean;
  readonly search?: {
    readonly mode?: string;
    readonly sources: readonly { url: string; title: string; read?: boolean }[];
  };
  readonly points?: number;
  readonly model?: string;
}

export interface PhoneConversation {
  readonly conversationId: string;
  readonly messages: readonly PhoneMessageRecord[];
  /** Set while there are older messages; it goes back as `beforeSeq`. */
  readonly nextCursor?: unknown;
  readonly title: string;
  readonly model: string;
  readonly version: number;
  readonly archived: boolean;
  readonly activeRunId?: string;
  readonly sourceMode?: string;
  readonly sourceShareId?: string;
}

export interface PhoneRunStatus {
  readonly conversationId: string;
  readonly runId: string;
  /** `queued`, `running`, `done`, or another end. */
  readonly status: string;
  readonly progress?: { stage?: string; total?: number; completed?: number; found?: number };
  readonly phase?: string;
  /** What was written since the cursor that was asked for. */
  readonly stream?: { cursor: unknown; delta: unknown };
  readonly error?: string;
}

/** The answer that is being written. */
export interface PhoneRunStream {
  readonly runId: string;
  readonly text: string;
  readonly cursor: number;
}

/** The conversation mirrors a share of a computer, which takes neither pictures nor documents. */
export const isTextOnly = ({ sourceMode, sourceShareId }: PhoneConversation): boolean =>
  sourceMode === 'sync' || (Boolean(sourceShareId) && !sourceMode);

export const isRunning = ({ status }: PhoneRunStatus): boolean =>
  status === 'queued' || status === 'running';

/** Where both have a message, the incoming one holds. */
export function mergePhoneMessages(
  held: readonly PhoneMessageRecord[],
  incoming: readonly PhoneMessageRecord[],
): PhoneMessageRecord[] {
  const bySeq = new Map(held.map((message) => [message.seq, message]));
  for (const message of incoming) {
    const known = bySeq.get(message.seq);
    if (known && known.runId !== message.runId) {
      throw new PhoneChatError('会话已变化，请刷新。', 409);
    }
    // A message that stays the same object is not drawn again.
    if (JSON.stringify(known) !== JSON.stringify(message)) bySeq.set(message.seq, message);
  }
  return [...bySeq.values()].toSorted((one, other) => one.seq - other.seq);
}

export function applyPhoneStreamDelta(
  held: PhoneRunStream,
  { runId, stream }: PhoneRunStatus,
): PhoneRunStream {
  if (!stream || runId !== held.runId) return held;
  const { cursor, delta } = stream;
  if (!Number.isSafeInteger(cursor) || Number(cursor) < 0 || typeof delta !== 'string') {
    throw new PhoneChatError('暂时无法读取生成进度。');
  }
  const reached = Number(cursor);
  if (reached <= held.cursor) return held;
  return { runId, text: held.text + delta, cursor: reached };
}

/** The conversation with a page that was read: an older one, or the newest. */
export function joinPage(
  held: PhoneConversation | undefined,
  page: PhoneConversation,
  isOlder: boolean,
): PhoneConversation {
  if (!held) return page;
  if (isOlder) {
    const messages = mergePhoneMessages(page.messages, held.messages);
    return { ...held, messages, nextCursor: page.nextCursor };
  }
  const last = held.messages.at(-1);
  if (!last || last.seq + 1 < (page.messages[0]?.seq ?? 1)) return page;
  const messages = mergePhoneMessages(held.messages, page.messages);
  return { ...page, messages, nextCursor: held.nextCursor };
}

function searchText({ total, completed = 0, found = 0 }: NonNullable<PhoneRunStatus['progress']>) {
  if (total !== 2) return '正在检索公开网页…';
  return `正在对照网页 · 已返回 ${completed}/2 路，找到 ${found} 条资料`;
}

export function phoneRunStatusText(run: PhoneRunStatus | undefined): string {
  if (!run) return '正在同步任务进度…';
  if (run.status === 'queued') return '等待执行';
  if (run.status !== 'running') return run.error || '正在同步结果…';
  const { progress = {}, phase, stream } = run;
  if (progress.stage === 'waiting') return '正在等待搜索服务…';
  if (progress.stage === 'search') return searchText(progress);
  if (progress.stage === 'synthesis' && !stream?.cursor) {
    return `已找到 ${progress.found ?? 0} 个来源，正在整理回答…`;
  }
  return phase === 'searching' ? '正在联网搜索…' : '正在生成回复…';
}
