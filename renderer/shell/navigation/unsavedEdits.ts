import { desktopBridge } from '../../agent/bridge.ts';
import { createStore, useStore } from '../../lib/store.ts';

/** The chats with a file that is changed or being saved. Their views hold the only copy. */
const editedChats = createStore<ReadonlySet<string>>(new Set());

export const hasUnsavedEdits = (sessionId: string): boolean => editedChats.get().has(sessionId);

/** In any chat of this window. */
export const useHasUnsavedEdits = (): boolean => useStore(editedChats, ({ size }) => size > 0);

const refuseUnload = (event: Event) => event.preventDefault();

/** While any chat has some, the core asks the user before the page goes. */
export function noteUnsavedEdits(sessionId: string, hasEdits: boolean): void {
  if (hasUnsavedEdits(sessionId) === hasEdits) return;
  const chats = new Set(editedChats.get());
  if (hasEdits) chats.add(sessionId);
  else chats.delete(sessionId);
  editedChats.set(chats);
  if (chats.size > 0) window.addEventListener('beforeunload', refuseUnload);
  else window.removeEventListener('beforeunload', refuseUnload);
  desktopBridge.reportUnsavedEdits(chats.size > 0);
}
