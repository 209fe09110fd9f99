import { useEffect, useMemo } from 'react';
import { accountState, listenAccountEnd } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { acpGetSessionInfo } from '../../agent/session/sessions.ts';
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

/** Nobody talks in a chat that was put away, in whichever window. */
async function hangUpIfArchived(): Promise<void> {
  const { sessionId, phase } = liveVoiceState.get();
  if (sessionId === null || !isLiveVoiceActivePhase(phase)) return;
  const { archivedAt } = await acpGetSessionInfo(sessionId);
  if (archivedAt && liveVoiceState.get().sessionId === sessionId) await stopLiveVoice();
}

/** What one account pays for does not go on under the next one, nor behind its sign-in. */
function hangUpWithAccount(): () => void {
  const hangUp = () => void stopLiveVoice();
  const stops = [
    listenAccountEnd(hangUp),
    accountState.subscribe(() => {
      if (accountState.get().dialog?.kind === 'sign-in') hangUp();
    }),
  ];
  return () => stops.forEach((stop) => stop());
}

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
  useEffect(
    () =>
      listenAppEvent(appEvents.SESSIONS_CHANGED, (change) => {
        if (change === 'archive') hangUpIfArchived().catch(console.error);
      }),
    [],
  );
  useEffect(hangUpWithAccount, []);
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
