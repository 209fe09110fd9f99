/*
 * Fetches the published notices and turns them into checked records. A document that cannot be
 * read or is no list fails as a whole, whereas a single malformed entry is dropped without
 * affecting the others.
 */
import type { CloudNotice } from '../../../shared/cloudCatalogs.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { fetchPublished, readPublished } from './published.ts';

const TIMEOUT_MS = 8_000;
const NOTICE_LIMIT = 10;

function toNotice(entry: unknown): CloudNotice[] {
  if (!isObject(entry)) return [];
  const { id, title, body, action, auto } = entry;
  if (typeof id !== 'string' || !/^[0-9a-f]{32}$/.test(id)) return [];
  if (typeof title !== 'string' || title.length > 60) return [];
  if (typeof body !== 'string' || body.length > 1_000) return [];
  if (action !== 'none' && action !== 'rewards' && action !== 'welcome') return [];
  return typeof auto === 'boolean' ? [{ id, title, body, action, auto }] : [];
}

export async function fetchNotices(): Promise<CloudNotice[]> {
  const reply = await fetchPublished('/orvane/notices.json', TIMEOUT_MS);
  const entries = await readPublished(reply, '活动通知暂时无法读取');
  if (!Array.isArray(entries)) throw new Error('通知数据错误');
  // Cuts before checking: with twelve entries, two of the first ten malformed, eight come back.
  return entries.slice(0, NOTICE_LIMIT).flatMap(toNotice);
}
