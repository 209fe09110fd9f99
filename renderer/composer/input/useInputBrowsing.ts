import { type KeyboardEvent, useEffect, useRef } from 'react';
import { acpChatSessionStore } from '../../agent/conversation/chatSessionStore.ts';
import { getTextAndImages } from '../../agent/message.ts';
import { visibleMessageText } from '../../team/messageSections.ts';
import type { Draft } from './drafts.ts';
import { browseInputs, type Browsing, type EarlierInput } from './inputBrowsing.ts';
import { InputHistory } from './inputHistory.ts';

/** What the user wrote in a session, the newest first. */
function sessionInputs(sessionId: string | null): EarlierInput[] {
  const messages = (sessionId && acpChatSessionStore.getSnapshot(sessionId)?.messages) || [];
  return messages
    .filter(({ role, metadata }) => role === 'user' && metadata.userVisible)
    .map((message) => ({
      text: visibleMessageText(getTextAndImages(message).textContent).trim(),
      isForeign: message.metadata.foreign === true,
    }))
    .filter(({ text }) => text)
    .toReversed();
}

/** The keys that bring earlier inputs back into the draft, until the user writes something new. */
export function useInputBrowsing(sessionId: string | null, draft: Draft) {
  const browsing = useRef<Browsing>(undefined);
  const reset = () => {
    browsing.current = undefined;
    draft.set(draft.get());
  };
  useEffect(reset, [draft]);
  return {
    /** Call this when the draft holds a text that was only offered. */
    reset,

    /** Tells whether the key was one of these. */
    answerKey: (event: KeyboardEvent): boolean => {
      const isArrow = event.key === 'ArrowUp' || event.key === 'ArrowDown';
      const isOurs =
        isArrow && (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
      if (!isOurs || (draft.isWritten() && draft.get().trim())) return false;
      event.preventDefault();
      const inputs = {
        session: sessionInputs(sessionId),
        everywhere: InputHistory.getRecentMessages().map(({ content, foreign }) => ({
          text: visibleMessageText(content),
          isForeign: foreign === true,
        })),
      };
      const shown = { text: draft.get(), isForeign: draft.isForeign.get() };
      const isOlder = event.key === 'ArrowUp';
      const found = browseInputs(browsing.current, isOlder, shown, inputs);
      if (!found) return true;
      browsing.current = found.browsing;
      draft.set(found.input.text);
      draft.isForeign.set(found.input.isForeign);
      return true;
    },
  };
}
