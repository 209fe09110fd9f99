/** Turns a conversation of another program into a session that the agent can import. */
import { openPlainFile } from '../../../agent-server/config/plainFile.ts';
import { cutText } from '../../../shared/cutText.ts';
import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { type HistorySource, isSubagentRecord, parseLine, readLines } from './historyLines.ts';
import type { HistoryFile } from './historyScan.ts';
import { messageText } from './historyText.ts';
import { plainStatus } from './plainStatus.ts';

const TITLE_LENGTH = 75;
const PIECE_BYTES = 1_048_576;
/** A smaller number of a time counts seconds, a larger one milliseconds. */
const SMALLEST_MS = 100_000_000_000;
/** Later years have more than four digits, which nobody reads back as a date. */
const LATEST_MS = Date.UTC(10_000, 0);

interface HistoryMessage {
  role: string;
  /** Seconds since 1970. */
  created: number;
  text: string;
}

/** The session's record, but for the folder that it will work in. */
export interface HistoryRecord {
  start: { id: string; name: string };
  /** The JSON text of what comes behind the folder. */
  rest: string;
}

function findMessage(source: HistorySource, line: JsonObject): unknown {
  const { type, payload, message, isMeta, isSidechain } = line;
  switch (source) {
    case 'Codex':
      return type === 'response_item' && isObject(payload) && payload['type'] === 'message'
        ? payload
        : undefined;
    case 'Tessary':
      return type === 'message' ? line : undefined;
    case 'Claude Code':
      return (type === 'user' || type === 'assistant') && !isMeta && !isSidechain
        ? message
        : undefined;
  }
}

function secondsOf(timestamp: unknown, modifiedMs: number): number {
  let time = typeof timestamp === 'string' ? Date.parse(timestamp) : Number.NaN;
  if (typeof timestamp === 'number') time = timestamp * (timestamp < SMALLEST_MS ? 1_000 : 1);
  return Math.floor((time > 0 && time < LATEST_MS ? time : modifiedMs) / 1_000);
}

/** Answers nothing for the file of a sub-agent. */
async function collect(
  { source, modifiedNs, title: knownTitle }: HistoryFile,
  text: AsyncIterable<string>,
): Promise<{ title: string; messages: HistoryMessage[] } | undefined> {
  const modifiedMs = Number(modifiedNs / 1_000_000n);
  const messages: HistoryMessage[] = [];
  let title = knownTitle.trim();
  for await (const json of readLines(text)) {
    const line = parseLine(json);
    if (!isObject(line)) continue;
    if (source === 'Codex' && isSubagentRecord(line)) return undefined;
    const { type, aiTitle, timestamp } = line;
    if (source === 'Tessary' && !title && type === 'ai-title' && typeof aiTitle === 'string') {
      title = aiTitle.trim();
    }
    const message = findMessage(source, line);
    if (!isObject(message)) continue;
    const { role, content } = message;
    if (role !== 'user' && role !== 'assistant') continue;
    const said = messageText(source, role, content);
    if (said) messages.push({ role, created: secondsOf(timestamp, modifiedMs), text: said });
  }
  return { title, messages };
}

const isoTime = (seconds: number) => new Date(seconds * 1_000).toISOString();

/** Answers null when nobody said anything in it. */
export async function readHistory(history: HistoryFile): Promise<HistoryRecord | null> {
  const { key, source, path, modifiedNs } = history;
  const isUnchanged = () => {
    const status = plainStatus(path);
    return status?.isFile() && status.mtimeNs === modifiedNs;
  };
  const changed = () => new Error('文件正在变化，请稍后重试');
  if (!isUnchanged()) throw changed();
  const { file } = await openPlainFile(path, { allowHardLinks: true });
  const stream = file.createReadStream({ encoding: 'utf8', highWaterMark: PIECE_BYTES });
  const { title, messages } = (await collect(history, stream)) ?? { title: '', messages: [] };
  // The last lines of the file may be missing, and nobody would look at it again.
  if (!isUnchanged()) throw changed();

  const [first, last] = [messages[0], messages.at(-1)];
  if (!first || !last) return null;
  const name = title || (messages.find(({ role }) => role === 'user') ?? first).text;
  return {
    start: { id: key, name: `[${source}] ${cutText(name.replaceAll(/\s+/g, ' '), TITLE_LENGTH)}` },
    rest: JSON.stringify({
      user_set_name: true,
      session_type: 'user',
      created_at: isoTime(first.created),
      updated_at: isoTime(last.created),
      extension_data: { orvane_history_source: key },
      usage: {},
      accumulated_usage: {},
      conversation: messages.map(({ role, created, text }) => ({
        role,
        created,
        content: [{ type: 'text', text }],
        metadata: { userVisible: true, agentVisible: true },
      })),
      message_count: messages.length,
      nimbrel_mode: 'auto',
    }),
  };
}
