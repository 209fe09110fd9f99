/*
 * Collects, page by page, what the dedicated token has spent according to the account's log, and
 * turns well-formed rows into entries with points. `isUsageQuery` holds the limits of a query and
 * is to be asked first, as `fetchUsageLogs` does not repeat them.
 */
import { isRequestId, QUOTA_PER_POINT, type UsageLogEntry } from '../../shared/account.ts';
import { isObject } from '../../shared/jsonObject.ts';
import { bearer, fetchServiceBody } from './serviceClient.ts';
import { DEDICATED_TOKEN } from './signIn.ts';

const MAX_SPAN_S = 7 * 86_400;
const MAX_REQUEST_IDS = 50;
const MAX_PAGES = 10;
const PAGE_SIZE = 100;

export function isUsageQuery(start: number, end: number, ids: unknown): boolean {
  if (!Number.isFinite(start) || !Number.isFinite(end)) return false;
  // Times are in seconds, so the longest span is 604,800. Equal start and end are allowed.
  if (start < 0 || start > end || end - start > MAX_SPAN_S) return false;
  // No ids means the whole span, whereas an empty list is refused.
  if (ids === undefined) return true;
  return (
    Array.isArray(ids) && ids.length > 0 && ids.length <= MAX_REQUEST_IDS && ids.every(isRequestId)
  );
}

/**
 * Null drops a single row, so one malformed entry does not spoil the page.
 */
function readEntry(row: unknown): UsageLogEntry | null {
  if (!isObject(row) || row['token_name'] !== DEDICATED_TOKEN) return null;
  const { id, created_at: createdAt, quota, request_id: requestId, model_name: model } = row;
  if (typeof id !== 'number' || typeof createdAt !== 'number' || typeof quota !== 'number') {
    return null;
  }
  if (!Number.isInteger(id) || !Number.isInteger(createdAt) || quota < 0) return null;
  return {
    id,
    ...(typeof requestId === 'string' && requestId ? { requestId } : {}),
    createdAt,
    modelName: typeof model === 'string' ? model : '',
    points: quota / QUOTA_PER_POINT,
  };
}

/** What the application's own key has spent between two times, or on the given requests. */
export async function fetchUsageLogs(
  accessToken: string,
  startSeconds: number,
  endSeconds: number,
  requestIds?: readonly string[],
): Promise<UsageLogEntry[]> {
  const entries: UsageLogEntry[] = [];
  for (let page = 1; page <= MAX_PAGES; page++) {
    // Rounding outwards keeps the edges: 10.4 to 12.1 asks for 10 to 13.
    const query = new URLSearchParams({
      type: '2',
      token_name: DEDICATED_TOKEN,
      start_timestamp: String(Math.floor(startSeconds)),
      end_timestamp: String(Math.ceil(endSeconds)),
      p: String(page),
      size: String(PAGE_SIZE),
      ...(requestIds && { request_ids: requestIds.join(',') }),
    });
    const headers = bearer(accessToken);
    const { data } = await fetchServiceBody(`/api/log/self?${query.toString()}`, { headers });
    const { items, total } = isObject(data) ? data : {};
    const rows: unknown[] = Array.isArray(items) ? items : [];
    entries.push(...rows.flatMap((row) => readEntry(row) ?? []));
    // A query by ids ends with its first page, and entries of other requests are left out.
    if (requestIds) return entries.filter(({ requestId = '' }) => requestIds.includes(requestId));
    // A short page is the last one. The total spares a request when the last page is full: with
    // 200 of 200 kept, no third page is asked for.
    if (rows.length < PAGE_SIZE || (typeof total === 'number' && entries.length >= total)) break;
  }
  return entries;
}
