/*
 * Reduces the content of a recorded message to what was said in the conversation. `messageText`
 * takes a string or a list of parts, turns each part into text and joins what is not empty with
 * line ends. User texts pass through steps in a fixed order: reminders go first, then a marked
 * query wins, then texts of programs are dropped, and last a list of files is cut off.
 */
import { isObject } from '../../../shared/jsonObject.ts';
import type { HistorySource } from './historyLines.ts';

const pictureTypes = new Set<unknown>(['image', 'input_image', 'image_url', 'image_blob_ref']);
const textTypes = new Set<unknown>(['text', 'input_text', 'output_text']);

/** What programs put among the user's words for the model alone. */
const programTags =
  /^<(?:environment_context|system-reminder|task-notification|local-command-|turn_aborted|permissions instructions|ide_opened_file|ide_selection|image_local_path|subagent_notification)\b/i;
const programTexts = /^(?:# AGENTS\.md instructions for |<\/?image[\s>])/;

const QUERY_START = '<user_query>';
const QUERY_END = '</user_query>';

function withoutReminders(text: string): string {
  const last = [...text.matchAll(/<\/system-reminder>/gi)].at(-1);
  if (!last) return text;
  // Behind the last end, each start would be searched to the end of the text.
  const end = last.index + last[0].length;
  // The lazy match ends each reminder at the nearest end, so words between two reminders survive.
  const rest = text.slice(0, end).replace(/<system-reminder>[^]*?<\/system-reminder>/gi, '');
  return rest + text.slice(end);
}

function findQuery(text: string): string | undefined {
  const start = text.indexOf(QUERY_START);
  // Searched from the start mark on, so an end mark that stands earlier does not count.
  const end = text.indexOf(QUERY_END, start);
  return start < 0 || end < 0 ? undefined : text.slice(start + QUERY_START.length, end).trim();
}

function userText(source: HistorySource, written: string): string {
  const text = withoutReminders(written).trim();
  const query = source === 'Tessary' ? findQuery(text) : undefined;
  if (query !== undefined) return query;
  // Tested after closed reminders are gone, so words behind them are kept, while a text that
  // begins with an unclosed one gives nothing.
  if (programTags.test(text) || programTexts.test(text)) return '';
  if (source !== 'Codex' || !text.startsWith('# Files mentioned by the user:')) return text;
  // The piece before the first mark is the list of files; without a mark nothing is left and the
  // answer is empty.
  const requests = text.split('## My request:').slice(1);
  return requests
    .map((request) => request.trimStart())
    .join('\n')
    .trim();
}

function partText(source: HistorySource, role: string, part: unknown): string {
  if (!isObject(part)) return '';
  const { type, text } = part;
  if (pictureTypes.has(type)) return '[原会话图片]';
  if (!textTypes.has(type) || typeof text !== 'string') return '';
  return role === 'user' ? userText(source, text) : text.trim();
}

/** What the user or the agent said; an empty text for what only programs read. */
export function messageText(source: HistorySource, role: string, content: unknown): string {
  const parts = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  if (!Array.isArray(parts)) return '';
  return parts
    .map((part) => partText(source, role, part))
    .filter(Boolean)
    .join('\n');
}
