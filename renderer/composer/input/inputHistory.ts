import { z } from 'zod';

const HISTORY_KEY = 'nimbrel-chat-history';
const LONGEST_HISTORY = 500;
const LONGEST_AGE_MS = 30 * 24 * 60 * 60 * 1000;

const entries = z.array(z.object({ content: z.string(), timestamp: z.number() }));
type HistoryEntry = z.infer<typeof entries>[number];

function readEntries(): HistoryEntry[] {
  try {
    const text = localStorage.getItem(HISTORY_KEY);
    if (!text) return [];
    const stored = entries.parse(JSON.parse(text));
    const oldest = Date.now() - LONGEST_AGE_MS;
    const kept = stored.filter(({ timestamp }) => timestamp > oldest).slice(-LONGEST_HISTORY);
    if (kept.length < stored.length) writeEntries(kept);
    return kept;
  } catch (error) {
    console.error('Error reading message history:', error);
    return [];
  }
}

function writeEntries(list: readonly HistoryEntry[]): void {
  try {
    localStorage.setItem(HISTORY_KEY, JSON.stringify(list));
  } catch (error) {
    console.error('Error saving message history:', error);
  }
}

/** What was sent from any window lately, for the keys that bring it back. */
export const InputHistory = {
  addMessage(text: string): void {
    if (!text.trim()) return;
    const stored = readEntries();
    if (stored.at(-1)?.content === text) return;
    writeEntries([...stored, { content: text, timestamp: Date.now() }].slice(-LONGEST_HISTORY));
  },

  /** The newest first. */
  getRecentMessages: (): string[] =>
    readEntries()
      .map(({ content }) => content)
      .toReversed(),
};
