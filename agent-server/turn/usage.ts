import type { ModelUsage } from '../contracts.ts';
import { type SessionStore, mustGet } from '../sessions/sessionStore.ts';

/** Adds what a request took to the session; `usedTokens` is how full the context is now. */
export function countUsage(
  store: SessionStore,
  sessionId: string,
  usage: ModelUsage & { cost?: number },
  usedTokens: number,
): void {
  const { inputTokens, outputTokens, cost } = mustGet(store, sessionId);
  store.update(sessionId, {
    usedTokens,
    inputTokens: inputTokens + usage.inputTokens,
    outputTokens: outputTokens + usage.outputTokens,
    cost: usage.cost === undefined ? cost : (cost ?? 0) + usage.cost,
  });
}
