import { useEffect, useMemo } from 'react';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { useStore } from '../../lib/store.ts';
import type { LiveVoiceController } from '../../shell/liveVoice.ts';
import {
  followLiveVoice,
  isLiveVoiceActivePhase,
  liveVoiceState,
  startLiveVoice,
  stopLiveVoice,
  toggleLiveVoiceMute,
} from './liveVoice.ts';

/** The window's spoken conversation; it ends with whoever mounts this. */
export function useLiveVoice(): LiveVoiceController {
  const { sessionId, phase, muted } = useStore(liveVoiceState);
  useEffect(followLiveVoice, []);
  useEffect(
    () =>
      listenAppEvent(appEvents.SESSION_DELETED, (deleted) => {
        if (deleted.sessionId === liveVoiceState.get().sessionId) void stopLiveVoice();
      }),
    [],
  );
  return useMemo(
    () => ({
      activeSessionId: isLiveVoiceActivePhase(phase) ? sessionId : null,
      liveVoiceSessionId: sessionId,
      phase,
      muted,
      start: startLiveVoice,
      stop: stopLiveVoice,
      toggleMute: toggleLiveVoiceMute,
    }),
    [sessionId, phase, muted],
  );
}
