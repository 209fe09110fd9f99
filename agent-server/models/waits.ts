/*
 * Turns a provider's refusal into a wait in milliseconds. `findWait` lists candidates from the
 * headers, the error details and the message; `readWait` brings each to milliseconds or undefined.
 * The first readable one wins, not the longest, so the order of the list is its ranking.
 */
import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject } from '../contracts.ts';

const units: Record<string, number> = { ms: 1, s: 1_000, m: 60_000, h: 3_600_000, d: 86_400_000 };

/** Providers write `7.66s`, `6m0s`, a number of seconds, a date, or a time in seconds since 1970. */
function readWait(value: unknown): number | undefined {
  const text = typeof value === 'number' ? String(value) : value;
  if (typeof text !== 'string' || text.trim() === '') return undefined;
  const number = Number(text);
  // Above 1e11 a number counts as milliseconds since 1970, above 1e9 as seconds since then;
  // smaller ones are a span in seconds, so "20" gives 20_000.
  if (number > 1e11) return number - Date.now();
  if (number > 1e9) return number * 1_000 - Date.now();
  if (!Number.isNaN(number)) return number * 1_000;
  const pieces = [...text.matchAll(/([\d.]+)(ms|[smhd])/g)];
  // The pieces must make up the whole text: `6m0s` gives 360_000 + 0, while a text with anything
  // between them goes on to `Date.parse`.
  if (pieces.length > 0 && pieces.map(([piece]) => piece).join('') === text.trim()) {
    return pieces.reduce((sum, [, count, unit]) => sum + Number(count) * units[unit!]!, 0);
  }
  const date = Date.parse(text);
  return Number.isNaN(date) ? undefined : date - Date.now();
}

const inWords =
  /(?:try again|retry|retrying|wait|after|in)\D{0,12}((?:[\d.]+(?:ms|[smhd])(?![a-z]))+|[\d.]+(?= ?sec))/i;

/** How long a provider wants to be left alone: it says so in a header, beside its reason or in it. */
export function findWait(
  headers: Headers,
  details: JsonObject,
  message: string,
): number | undefined {
  const usedUp = ['requests', 'tokens'].filter(
    (kind) => headers.get(`x-ratelimit-remaining-${kind}`) === '0',
  );
  const infos = Array.isArray(details['details']) ? details['details'].filter(isObject) : [];
  const { metadata } = details;
  const passedOn = isObject(metadata) && isObject(metadata['headers']) ? metadata['headers'] : {};
  const milliseconds = headers.get('retry-after-ms');
  const named = [
    milliseconds && `${milliseconds}ms`,
    headers.get('retry-after'),
    ...infos.map(({ retryDelay }) => retryDelay),
    passedOn['X-RateLimit-Reset'],
    details['estimated_time'],
    inWords.exec(message)?.[1],
    ...usedUp.map((kind) => headers.get(`x-ratelimit-reset-${kind}`)),
  ];
  const wait = named.map(readWait).find((value) => value !== undefined);
  // A moment already past comes out negative and becomes 0.
  return wait === undefined ? undefined : Math.max(wait, 0);
}
