import type { ModelUsage } from '../contracts.ts';
import { type SessionStore, mustGet } from '../sessions/sessionStore.ts';

/** Counts a request for the session and its parent. `usedTokens` is how full the context is now. */
export function countUsage(
  store: SessionStore,
  sessionId: string,
  usage: ModelUsage & { cost?: number },
  usedTokens?: number,
): void {
  const { inputTokens, outputTokens, cost, parentId } = mustGet(store, sessionId);
  store.update(sessionId, {
    ...(usedTokens !== undefined && { usedTokens }),
    inputTokens: inputTokens + usage.inputTokens,
    outputTokens: outputTokens + usage.outputTokens,
    cost: usage.cost === undefined ? cost : (cost ?? 0) + usage.cost,
  });
  if (parentId) countUsage(store, parentId, usage);
}
