/** When a session is due for an extraction, each of which costs points. */
import { readTextFile } from '../../../agent-server/config/changeFile.ts';
import { writeFileAtomically } from '../../lib/atomicWrite.ts';
import { isObject } from '../../../shared/jsonObject.ts';

const ATTEMPT_GAP_MS = 30 * 60_000;
const FAILURE_BACKOFF_MS = 60 * 60_000;
const DAILY_ATTEMPT_LIMIT = 3;
const USER_MESSAGES_AT_FIRST = 3;
const USER_MESSAGES_LATER = 4;

/**
 * One of these words in the last message waives the needed number of new messages, but neither the
 * gap nor the daily limit.
 */
const explicitWish =
  /以后|今后|始终|一直|记住|长期|我偏好|我喜欢|默认|每次|always|remember|prefer/i;

export interface MemoryProgress {
  /** The user messages that a successful extraction has covered. */
  processedUsers: number;
  /** Milliseconds since 1970; after a failure it lies ahead. */
  lastAttemptAt: number;
  /** The UTC date of the last attempt. */
  day: string;
  dailyAttempts: number;
}

const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);
/**
 * The count belongs to the stored UTC day, so on another day it starts again from 0 without being
 * reset in the file.
 */
const attemptsToday = (progress: MemoryProgress | undefined, now: number) =>
  progress?.day === dayOf(now) ? progress.dailyAttempts : 0;

export function shouldExtractMemory(
  progress: MemoryProgress | undefined,
  userMessageCount: number,
  lastUserMessage: string,
  now: number,
): boolean {
  const processed = progress?.processedUsers ?? 0;
  // Comes before the test for a wish: without a new message, the same wish would otherwise pay for
  // another extraction.
  if (userMessageCount <= processed) return false;
  if (attemptsToday(progress, now) >= DAILY_ATTEMPT_LIMIT) return false;
  if (progress && now - progress.lastAttemptAt < ATTEMPT_GAP_MS) return false;
  // With nothing processed, 3 messages are enough; once 3 are processed, the next extraction is
  // due at 7.
  const needed = processed > 0 ? USER_MESSAGES_LATER : USER_MESSAGES_AT_FIRST;
  return userMessageCount - processed >= needed || explicitWish.test(lastUserMessage);
}

/**
 * Leaves processedUsers as it was, so that the messages of an attempt that does not succeed still
 * count as new.
 */
export function withAttempt(progress: MemoryProgress | undefined, now: number): MemoryProgress {
  return {
    processedUsers: progress?.processedUsers ?? 0,
    lastAttemptAt: now,
    day: dayOf(now),
    dailyAttempts: attemptsToday(progress, now) + 1,
  };
}

/**
 * Moves the time ahead so that the usual gap ends later: an attempt at 12:00 is stored as 12:30,
 * and with the 30 minutes of the gap the next may start at 13:00. The day and its count stay.
 */
export function withFailure(attempt: MemoryProgress): MemoryProgress {
  return { ...attempt, lastAttemptAt: attempt.lastAttemptAt + FAILURE_BACKOFF_MS - ATTEMPT_GAP_MS };
}

function parseProgress(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

/**
 * Fields that are missing or of no use become 0 or an empty day, which reads as a session never
 * tried.
 */
function toProgress(stored: unknown): MemoryProgress {
  const { processedUsers, lastAttemptAt, day, dailyAttempts } = isObject(stored) ? stored : {};
  return {
    processedUsers: Number(processedUsers) || 0,
    lastAttemptAt: Number(lastAttemptAt) || 0,
    day: typeof day === 'string' ? day : '',
    dailyAttempts: Number(dailyAttempts) || 0,
  };
}

/** Keyed by session id. A missing or damaged file counts as empty. */
export async function loadProgress(file: string): Promise<Map<string, MemoryProgress>> {
  const stored = parseProgress((await readTextFile(file)) ?? '');
  const entries = isObject(stored) ? Object.entries(stored) : [];
  return new Map(entries.map(([sessionId, entry]) => [sessionId, toProgress(entry)]));
}

/**
 * Replaces the whole file with this map, so an overlapping load and save would lose the other's
 * entry. The queue in autoExtraction.ts keeps them apart.
 */
export function saveProgress(file: string, sessions: Map<string, MemoryProgress>): Promise<void> {
  return writeFileAtomically(file, JSON.stringify(Object.fromEntries(sessions)));
}
