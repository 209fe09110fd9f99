import { useEffect } from 'react';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore, useStore } from '../../lib/store.ts';
import { confirmDiscarding } from '../dialogs/messageBox.ts';

/**
 * The chats with a file that is changed or being saved, by their sessions, and the editors of other
 * screens, by a name. Their views hold the only copy.
 */
const edited = createStore<ReadonlySet<string>>(new Set());

export const hasUnsavedEdits = (holder: string): boolean => edited.get().has(holder);

/** A holder's name may have more before the session's id: its view holds more than files. */
export const isTypedIn = (sessionId: string): boolean =>
  [...edited.get()].some((holder) => holder.endsWith(sessionId));

export const useHasUnsavedEdits = (): boolean => useStore(edited, ({ size }) => size > 0);

/** Editors that keep what was typed when they are closed: the core's question names them. */
const closable: Readonly<Record<string, string>> = { feedback: '意见反馈', prompt: '提示词' };

function namesOf(holders: ReadonlySet<string>): string {
  const names = [...holders].flatMap((holder) => closable[holder] ?? []);
  return names.join('、') + (names.length > 0 && names.length < holders.size ? '等' : '');
}

const refuseUnload = (event: Event) => event.preventDefault();

/** While anybody has some, the core asks the user before the page goes. */
export function noteUnsavedEdits(holder: string, hasEdits: boolean): void {
  if (hasUnsavedEdits(holder) === hasEdits) return;
  const holders = new Set(edited.get());
  if (hasEdits) holders.add(holder);
  else holders.delete(holder);
  edited.set(holders);
  if (holders.size > 0) window.addEventListener('beforeunload', refuseUnload);
  else window.removeEventListener('beforeunload', refuseUnload);
  desktopBridge.reportUnsavedEdits(holders.size > 0, namesOf(holders));
}

/** The library has several forms, of which one is open at a time. */
const LIBRARY = 'library';
/** What somebody enters to connect an account. */
export const CREDENTIALS = 'credentials';
/** What is attached to a text that goes to a channel. */
export const CHANNEL_FILES = 'channel files';
/** The changed text of a sent message. */
export const messageEditOf = (sessionId: string, messageId: string): string =>
  `message ${messageId} ${sessionId}`;
/** The notes on an account, in the panel beside this chat or in one without a chat. */
export const accountNotesOf = (sessionId: string): string => `account notes ${sessionId}`;

export const useHasFormEdits = (holder: string): boolean =>
  useStore(edited, (all) => all.has(holder));
export const useLibraryHasEdits = (): boolean => useHasFormEdits(LIBRARY);

/** Whether a form, while it is drawn, holds what was typed. */
export function useFormEdits(holder: string, hasEdits: boolean): void {
  useEffect(() => {
    noteUnsavedEdits(holder, hasEdits);
    return () => noteUnsavedEdits(holder, false);
  }, [holder, hasEdits]);
}

/** Calls `close` unless the user wants to go on with what was typed; several holders are one question. */
export async function closeForm(
  holders: string | readonly string[],
  close: () => void,
): Promise<void> {
  if (![holders].flat().some(hasUnsavedEdits) || (await confirmDiscarding())) close();
}

export const useLibraryEdits = (hasEdits: boolean): void => useFormEdits(LIBRARY, hasEdits);
export const closeLibraryForm = (close: () => void): Promise<void> => closeForm(LIBRARY, close);
