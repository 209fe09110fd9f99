import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { useLocation, useNavigate } from 'react-router';
import {
  getAcpClient,
  isAcpReconnecting,
  subscribeAcpReconnecting,
} from '../../agent/connection/acpConnection.ts';
import { useStore } from '../../lib/store.ts';
import { useSettledSession } from '../../agent/conversation/liveSession.ts';
import type { ComposerAccessPolicy } from '../../agent/decisions/accessMode.ts';
import { useSetView } from '../../shell/navigation/useSetView.ts';
import { useFileDrop } from '../attachments/useFileDrop.ts';
import { keptDraft } from '../input/drafts.ts';
import { useChatRun } from '../sending/useChatRun.ts';
import {
  isLiveVoiceActivePhase,
  liveVoiceState,
  startLiveVoice,
  stopLiveVoice,
  toggleLiveVoiceMute,
} from './liveVoice.ts';
import { type LiveVoiceAvailability, LiveVoiceButton } from './LiveVoiceButton.tsx';

const GREETING = 'Hello! What can I help you with?';

interface LiveVoiceControlProps {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  /** Where the text and the files are kept. */
  place: string;
  /** In a chat for questions only there is no new conversation, but one that runs can be ended. */
  policy: ComposerAccessPolicy;
  /** Makes the session and opens it, for a chat that does not exist yet. */
  startInNewChat?: (() => void) | undefined;
}

/** The live voice of the composer on the screen, once there is a chat to speak in or to be made. */
export function LiveVoiceControl(props: LiveVoiceControlProps) {
  const { sessionId } = props;
  const isLoaded = useSettledSession(sessionId ?? '')?.session !== undefined;
  const { isBusy } = useChatRun(sessionId);
  return (sessionId === null ? !isBusy : isLoaded) && <LiveVoice {...props} />;
}

function LiveVoice(props: LiveVoiceControlProps) {
  const { sessionId, place, policy, startInNewChat } = props;
  const { chatState, runId } = useChatRun(sessionId);
  const hasText = useStore(keptDraft(place), (text) => /\S/.test(text));
  const { droppedFiles } = useFileDrop(place);
  const setView = useSetView();
  const voice = useStore(liveVoiceState);
  const isActive = isLiveVoiceActivePhase(voice.phase);
  const isHere = sessionId !== null && voice.sessionId === sessionId;
  const activeInAnotherSession = isActive && !isHere;
  const phase = isHere ? voice.phase : 'idle';
  /** What may change whether the agent can talk. */
  const situation = `${chatState} ${runId} ${policy.approval} ${phase}`;
  const availability = useAvailability(sessionId, situation, !activeInAnotherSession);
  useAskedStart(sessionId, availability);
  if (policy.ask && !isActive) return null;
  return (
    <LiveVoiceButton
      availability={availability}
      composerEmpty={!hasText && droppedFiles.length === 0}
      phase={phase}
      muted={voice.muted}
      activeInAnotherSession={activeInAnotherSession}
      onStart={() => {
        if (activeInAnotherSession && voice.sessionId) {
          setView('pair', { resumeSessionId: voice.sessionId, disableAnimation: true });
        } else if (sessionId !== null) void startLiveVoice(sessionId);
        else startInNewChat?.();
      }}
      onStop={() => void stopLiveVoice()}
      onToggleMute={toggleLiveVoiceMute}
    />
  );
}

/** Null until the agent has answered, and when it could not. */
function useAvailability(
  sessionId: string | null,
  situation: string,
  isWanted: boolean,
): LiveVoiceAvailability | null {
  const isReconnecting = useSyncExternalStore(subscribeAcpReconnecting, isAcpReconnecting);
  const [known, setKnown] = useState<LiveVoiceAvailability | null>(null);
  useEffect(() => {
    if (!isWanted || isReconnecting) return;
    let isNewest = true;
    const ask = async () => {
      const { nimbrel } = await getAcpClient();
      return nimbrel.sessionLiveVoiceAvailability_unstable(sessionId === null ? {} : { sessionId });
    };
    ask().then(
      (answer) => isNewest && setKnown(answer),
      () => isNewest && setKnown(null),
    );
    return () => {
      isNewest = false;
    };
  }, [sessionId, situation, isWanted, isReconnecting]);
  return isReconnecting ? null : known;
}

/** Starts at once in a chat that was made to be spoken in. */
function useAskedStart(sessionId: string | null, availability: LiveVoiceAvailability | null) {
  const navigate = useNavigate();
  const { pathname, search, state } = useLocation();
  const isAsked = sessionId !== null && state?.startLiveVoice === true && availability !== null;
  const start = useEffectEvent(() => {
    if (availability?.status === 'ready' && sessionId !== null) {
      void startLiveVoice(sessionId, GREETING);
    }
    void navigate(pathname + search, {
      replace: true,
      state: { ...state, startLiveVoice: undefined },
    });
  });
  useEffect(() => {
    if (isAsked) start();
  }, [isAsked]);
}
