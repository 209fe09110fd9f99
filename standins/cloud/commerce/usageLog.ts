/*
 * Lists an account's usage entries, filtered by token name and then by request ids or by time, one
 * page at a time.
 */
import { ok, Refusal, type Route, type Service } from '../contract.ts';
import type { UsageEntry } from '../state.ts';

const MAX_REQUEST_IDS = 50;

/** Rows that are asked for by their request ids are found whatever the times say. */
function filterOf(query: URLSearchParams): (entry: UsageEntry) => boolean {
  const ids = query.get('request_ids')?.split(',');
  if (ids && ids.length > MAX_REQUEST_IDS) throw new Refusal(400, '一次查询的请求过多。');
  if (ids) return (entry) => ids.includes(entry.request_id);
  // Both ends are included, and a missing one leaves that side open.
  const start = Number(query.get('start_timestamp') ?? 0);
  const end = Number(query.get('end_timestamp') ?? Infinity);
  return (entry) => entry.created_at >= start && entry.created_at <= end;
}

export function usageLogRoutes({ state }: Service): Route[] {
  return [
    {
      method: 'GET',
      path: /^\/api\/log\/self$/,
      credential: 'access',
      answer: ({ account, query }) => {
        const tokenName = query.get('token_name');
        const found = state
          .usageOf(account)
          .filter((entry) => !tokenName || entry.token_name === tokenName)
          .filter(filterOf(query));
        // A size that is missing, zero or not a number becomes 100. Pages count from 1: page 3 of
        // size 20 holds entries 40 to 59, counted from 0, while total covers every match.
        const size = Number(query.get('size')) || 100;
        const page = Number(query.get('p')) || 1;
        return ok({ items: found.slice((page - 1) * size, page * size), total: found.length });
      },
    },
  ];
}
