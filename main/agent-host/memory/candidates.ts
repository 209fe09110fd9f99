/** What of a conversation a model may see, and what of its answer may be remembered. */
import {
  isCategory,
  type Memory,
  toOneLine,
} from '../../../agent-server/extensions/memory/memoryFiles.ts';
import type { MemoryScope, MemoryTalkEntry } from '../../../shared/account.ts';
import { isObject } from '../../../shared/jsonObject.ts';

export const MOST_ENTRIES = 60;
export const LONGEST_ENTRY = 2_000;
const TRANSCRIPT_LIMIT = 24_000;
const MOST_CANDIDATES = 8;
const LONGEST_CATEGORY = 32;
const LONGEST_MEMORY = 500;
const NO_CANDIDATES = '模型没有返回可用的记忆候选，请重试';

export interface MemoryCandidate extends Memory {
  scope: MemoryScope;
}

/** Keys, passwords, e-mail addresses and mobile numbers are neither sent nor stored. */
const sensitiveTexts = [
  /sk-[\w-]{12}/i,
  /\b(?:api[_ -]?key|(?:access|session)[_ -]?token|password)\b/i,
  /密码|令牌|密钥/,
  /[\w.%+-]@[a-z\d.-]+\.[a-z]{2}/i,
  /(?<!\d)1[3-9]\d{9}(?!\d)/,
];
const isSensitive = (text: string) => sensitiveTexts.some((pattern) => pattern.test(text));

/**
 * The newest entries that fit, oldest first. Each is one line, so that a text which an answer quotes
 * cannot pose as something the user said.
 */
export function selectMemoryTranscript(entries: readonly unknown[]): MemoryTalkEntry[] {
  const chosen: MemoryTalkEntry[] = [];
  let total = 0;
  for (const entry of entries.slice(-MOST_ENTRIES).toReversed()) {
    const { role, text: said } = isObject(entry) ? entry : {};
    if ((role !== 'user' && role !== 'assistant') || typeof said !== 'string') continue;
    // The window cuts too, maybe within a character, which a model's service would refuse.
    const text = toOneLine(said).slice(0, LONGEST_ENTRY).toWellFormed();
    if (!text || isSensitive(text)) continue;
    total += text.length;
    if (total > TRANSCRIPT_LIMIT) break;
    chosen.unshift({ role, text });
  }
  if (chosen.length === 0) throw new Error('当前会话没有可提炼的文字内容');
  return chosen;
}

function toCandidate(value: unknown): MemoryCandidate[] {
  const { scope, category: name, content: text } = isObject(value) ? value : {};
  if (typeof name !== 'string' || typeof text !== 'string') return [];
  const [category, content] = [name.trim(), toOneLine(text)];
  if (!isCategory(category) || category.length > LONGEST_CATEGORY) return [];
  if (!content || content.length > LONGEST_MEMORY || isSensitive(content)) return [];
  return [{ scope: scope === 'project' ? scope : 'personal', category, content }];
}

function findJson(answer: string): unknown {
  const [start, end] = [answer.indexOf('{'), answer.lastIndexOf('}')];
  if (start < 0 || end < start) throw new Error(NO_CANDIDATES);
  try {
    return JSON.parse(answer.slice(start, end + 1));
  } catch {
    throw new Error('模型返回的记忆格式无效，请重试');
  }
}

export function parseMemoryCandidates(answer: string): MemoryCandidate[] {
  const parsed = findJson(answer);
  const proposed = isObject(parsed) ? parsed['candidates'] : undefined;
  if (!Array.isArray(proposed)) throw new Error(NO_CANDIDATES);
  const distinct = new Map(proposed.flatMap(toCandidate).map((one) => [JSON.stringify(one), one]));
  return [...distinct.values()].slice(0, MOST_CANDIDATES);
}
