/** Those marked in this window; it alone knows them where the storage cannot be used. */
const marked = new Set<string>();

const keyOf = (sessionId: string) => `orvane:matrix-session:${sessionId}`;

/** The matrix workspace stands beside the session for good, also after a restart. */
export function markMatrixSession(sessionId: string): void {
  marked.add(sessionId);
  try {
    localStorage.setItem(keyOf(sessionId), '1');
  } catch {
    // Then it counts until the window is loaded again.
  }
}

export function isMatrixSession(sessionId: string): boolean {
  if (!sessionId) return false;
  if (marked.has(sessionId)) return true;
  try {
    return localStorage.getItem(keyOf(sessionId)) === '1';
  } catch {
    return false;
  }
}
