import { z } from 'zod';
import { INPUT_HISTORY_KEY, storeIfRoom } from '../../lib/localTexts.ts';

const LONGEST_HISTORY = 500;
/** Longer texts, mostly with a file or a chat in them, are left out: cut, they would be sent cut. */
const LONGEST_TEXT = 10_000;
/** The storage holds some five million characters. */
const LARGEST_HISTORY = 200_000;
const LONGEST_AGE_MS = 30 * 24 * 60 * 60 * 1000;

const historyEntry = z.object({
  content: z.string(),
  timestamp: z.number(),
  /** Somebody else may have written it, or a part of it. */
  foreign: z.literal(true).optional(),
});
const entries = z.array(historyEntry);
type HistoryEntry = z.infer<typeof historyEntry>;

/** The latest entries that there is room for. */
function latest(list: readonly HistoryEntry[]): HistoryEntry[] {
  let room = LARGEST_HISTORY;
  const fits = ({ content }: HistoryEntry) => (room -= content.length) >= 0;
  const short = list.filter(({ content }) => content.length <= LONGEST_TEXT);
  const first = short.findLastIndex((entry) => !fits(entry)) + 1;
  return short.slice(first).slice(-LONGEST_HISTORY);
}

function readEntries(): HistoryEntry[] {
  try {
    const text = localStorage.getItem(INPUT_HISTORY_KEY);
    if (!text) return [];
    const stored = entries.parse(JSON.parse(text));
    const oldest = Date.now() - LONGEST_AGE_MS;
    const kept = latest(stored.filter(({ timestamp }) => timestamp > oldest));
    if (kept.length < stored.length) writeEntries(kept);
    return kept;
  } catch (error) {
    console.error('Error reading message history:', error);
    return [];
  }
}

function writeEntries(list: readonly HistoryEntry[]): void {
  try {
    storeIfRoom(INPUT_HISTORY_KEY, JSON.stringify(list));
  } catch (error) {
    console.error('Error saving message history:', error);
  }
}

/** What was sent from any window lately, for the keys that bring it back. */
export const InputHistory = {
  addMessage(text: string, foreign?: true): void {
    if (!text.trim() || text.length > LONGEST_TEXT) return;
    const stored = readEntries();
    if (stored.at(-1)?.content === text) return;
    writeEntries(latest([...stored, { content: text, timestamp: Date.now(), foreign }]));
  },

  /** The newest first. */
  getRecentMessages: (): HistoryEntry[] => readEntries().toReversed(),
};
