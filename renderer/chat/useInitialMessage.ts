import { useEffect, useEffectEvent, useRef } from 'react';
import { useLocation, useSearchParams } from 'react-router';
import { appEvents, type InitialMessage, sendAppEvent } from '../agent/appEvents.ts';
import type { ChatState } from '../agent/conversation/snapshot.ts';
import type { Message } from '../agent/message.ts';
import type { Session } from '../agent/session/sessions.ts';
import type { Submission } from './chatActions.ts';

interface InitialMessageOptions {
  sessionId: string;
  session: Session | undefined;
  messages: readonly Message[];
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
  messages,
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
  const isFirst = message && session?.message_count === 0 && messages.length === 0;
  // A copied session shows its earlier messages before the changed one follows them.
  const isNext = message ? message.isNext && messages.length > 0 : isRestart;
  const isDue = isReady && Boolean(isFirst || isNext);

  const submit = useEffectEvent(() => {
    const isSent =
      submittedFor.current === sessionId ||
      (message?.id !== undefined && messages.some(({ id }) => id === message.id));
    // Without a text the last question is asked again.
    const isTaken = isSent || handleSubmit(message ?? { msg: '', images: [] });
    // The session has just become busy; the message goes when it is idle again.
    if (message && !isTaken) return;
    submittedFor.current = sessionId;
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
