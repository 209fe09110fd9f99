import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { isBusy } from '../../agent/conversation/promptAttempts.ts';
import type { AcpChatSessionSnapshot } from '../../agent/conversation/snapshot.ts';

interface Fates {
  /** The message is in the conversation. */
  readonly arrive: (id: string) => void;
  /** A load has not brought it, but its turn works on. */
  readonly wait?: (id: string) => void;
  /** The turn has ended without it. */
  readonly miss?: (id: string) => void;
}

/**
 * What was on its way when a connection or the page broke may have arrived, and a turn that outlived
 * it still takes what was sent into it. The next load begins to tell, or, for what the page before has
 * left behind (`isLeft`), the one that may be over already; when that turn has ended, all of it is in
 * the conversation.
 */
export function followArrivals(
  sessionId: string,
  ids: Iterable<string>,
  { arrive, wait, miss }: Fates,
  isLeft = false,
): void {
  const waiting = new Set(ids);
  let phase = '';
  const now = acpChatSessionStore.getSnapshot(sessionId);
  let isLoaded = isLeft && now?.session !== undefined;
  const look = (snapshot: AcpChatSessionSnapshot) => {
    const isLoading = snapshot.chatState === 'loadingConversation';
    const next = isLoading ? 'loading' : isBusy(snapshot) ? 'busy' : 'idle';
    if (next === phase) return;
    isLoaded ||= phase === 'loading';
    phase = next;
    // A load that broke off is followed by another one.
    if (isLoading || snapshot.sessionLoadError) return;
    for (const { id } of snapshot.messages) if (id && waiting.delete(id)) arrive(id);
    if (waiting.size > 0 && !(isLoaded && phase === 'idle')) {
      if (isLoaded && wait) waiting.forEach(wait);
      return;
    }
    stop();
    if (miss) waiting.forEach(miss);
  };
  const stop = acpChatSessionStore.subscribe(sessionId, look);
  if (now) look(now);
}
