import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { isBusy } from '../../agent/conversation/promptAttempts.ts';
import type { AcpChatSessionSnapshot } from '../../agent/conversation/snapshot.ts';

/**
 * What was on its way when a connection or the page broke may have arrived, and a turn that outlived
 * it still takes what was sent into it. The next load begins to tell; when that turn has ended, all of
 * it is in the conversation. `drop` gets the id of each message that is there, and `miss`, at the end,
 * of each that is not.
 */
export function dropWhatArrives(
  sessionId: string,
  ids: Iterable<string>,
  drop: (id: string) => void,
  miss: (id: string) => void = () => {},
): void {
  const waiting = new Set(ids);
  let phase = '';
  let isLoaded = false;
  const look = (snapshot: AcpChatSessionSnapshot) => {
    const isLoading = snapshot.chatState === 'loadingConversation';
    const next = isLoading ? 'loading' : isBusy(snapshot) ? 'busy' : 'idle';
    if (next === phase) return;
    isLoaded ||= phase === 'loading';
    phase = next;
    // A load that broke off is followed by another one.
    if (isLoading || snapshot.sessionLoadError) return;
    for (const { id } of snapshot.messages) if (id && waiting.delete(id)) drop(id);
    if (waiting.size > 0 && !(isLoaded && phase === 'idle')) return;
    stop();
    for (const id of waiting) miss(id);
  };
  const stop = acpChatSessionStore.subscribe(sessionId, look);
  const now = acpChatSessionStore.getSnapshot(sessionId);
  if (now) look(now);
}
