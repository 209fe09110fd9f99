import { useEffect, useEffectEvent, useRef } from 'react';
import { useLocation, useSearchParams } from 'react-router';
import { appEvents, type InitialMessage, sendAppEvent } from '../agent/appEvents.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';
import type { Session } from '../agent/session/sessions.ts';
import type { Submission } from './chatActions.ts';

interface InitialMessageOptions {
  sessionId: string;
  session: Session | undefined;
  messageCount: number;
  chatState: ChatState;
  initialMessage: InitialMessage | undefined;
  canAutoSubmit: boolean;
  handleSubmit: (submission: Submission) => boolean;
}

/**
 * Sends, once, the message that a new session was opened with. The address may also ask to let the
 * agent go on in a copied session.
 */
export function useInitialMessage({
  sessionId,
  session,
  messageCount,
  chatState,
  initialMessage,
  canAutoSubmit,
  handleSubmit,
}: InitialMessageOptions): void {
  const [query, setQuery] = useSearchParams();
  const { state } = useLocation();
  const submittedFor = useRef<string>(undefined);
  const isRestart =
    query.get('resumeSessionId') === sessionId && query.get('shouldStartAgent') === 'true';
  // Sent while the user was elsewhere, it is still in the address that a step back leads to.
  const message: InitialMessage | undefined =
    initialMessage ?? (isRestart ? state?.initialMessage : undefined);
  const isReady = session !== undefined && canAutoSubmit && chatState === 'idle';
  const isFirst = message && session?.message_count === 0 && messageCount === 0;
  // A copied session shows its earlier messages before the changed one follows them.
  const isNext = message ? message.isNext && messageCount > 0 : isRestart;
  const isDue = isReady && Boolean(isFirst || isNext);

  const submit = useEffectEvent(() => {
    const sentKey = message?.isNext && `orvane-sent:${message.id}`;
    const isSent =
      submittedFor.current === sessionId ||
      (sentKey !== undefined && sessionStorage.getItem(sentKey) !== null);
    // Without a text the last question is asked again.
    const isTaken = isSent || handleSubmit(message ?? { msg: '', images: [] });
    // The session has just become busy; the message goes when it is idle again.
    if (message && !isTaken) return;
    submittedFor.current = sessionId;
    // The old address outlives the page, and the chat may have lost the message since.
    if (sentKey) sessionStorage.setItem(sentKey, '');
    if (isRestart) {
      setQuery(
        (before) => {
          before.delete('shouldStartAgent');
          return before;
        },
        { replace: true },
      );
    }
    if (initialMessage) sendAppEvent(appEvents.CLEAR_INITIAL_MESSAGE, { sessionId });
  });

  useEffect(() => {
    if (isDue) submit();
  }, [isDue, sessionId]);
}
