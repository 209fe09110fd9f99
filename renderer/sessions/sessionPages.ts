import { acpListSessions, type SessionListItem } from '../agent/session/sessions.ts';

interface Page {
  readonly sessions: readonly SessionListItem[];
  readonly isLast: boolean;
}

/**
 * Reads a list of sessions page by page: each call gives the next one, or the same again after a
 * failure. A cursor that comes back ends the list.
 */
export function sessionPages(
  options: NonNullable<Parameters<typeof acpListSessions>[1]>,
): () => Promise<Page> {
  const used = new Set<string | undefined>();
  let cursor: string | undefined;
  return async () => {
    const { sessions, nextCursor } = await acpListSessions(cursor, options);
    used.add(cursor);
    cursor = nextCursor ?? undefined;
    return { sessions, isLast: used.has(cursor) };
  };
}
