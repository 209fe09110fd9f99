import { useEffect, useEffectEvent, useRef } from 'react';
import { useSearchParams } from 'react-router';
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
  const submittedFor = useRef<string>(undefined);
  const isRestart =
    query.get('resumeSessionId') === sessionId && query.get('shouldStartAgent') === 'true';
  const isReady = session !== undefined && canAutoSubmit && chatState === 'idle';
  const isFirst = initialMessage && session?.message_count === 0 && messageCount === 0;
  // A copied session shows its earlier messages before the changed one follows them.
  const isNext = isRestart && (!initialMessage || messageCount > 0);
  const isDue = isReady && Boolean(isFirst || isNext);

  const submit = useEffectEvent(() => {
    if (submittedFor.current === sessionId) return;
    // Without a text the last question is asked again.
    const isTaken = handleSubmit(initialMessage ?? { msg: '', images: [] });
    // The session has just become busy; the message goes when it is idle again.
    if (initialMessage && !isTaken) return;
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
