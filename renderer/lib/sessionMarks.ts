/**
 * Remembers which sessions are of some kind, as long as `findStorage` keeps it. Where the storage
 * cannot be used, only this window knows, until it is loaded again.
 */
export function createSessionMarks(
  kind: string,
  findStorage: () => Pick<Storage, 'getItem' | 'setItem'>,
) {
  const marked = new Set<string>();
  const keyOf = (sessionId: string) => `orvane:${kind}-session:${sessionId}`;
  return {
    mark: (sessionId: string): void => {
      marked.add(sessionId);
      try {
        findStorage().setItem(keyOf(sessionId), '1');
      } catch {
        // The mark then counts for this window.
      }
    },
    has: (sessionId: string): boolean => {
      if (!sessionId) return false;
      if (marked.has(sessionId)) return true;
      try {
        return findStorage().getItem(keyOf(sessionId)) === '1';
      } catch {
        return false;
      }
    },
  };
}
