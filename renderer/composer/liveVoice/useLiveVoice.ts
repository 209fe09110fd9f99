import { useEffect } from 'react';
import { accountState, listenAccountEnd } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { acpGetSessionInfo } from '../../agent/session/sessions.ts';
import { useStore } from '../../lib/store.ts';
import {
  followLiveVoice,
  isLiveVoiceActivePhase,
  liveVoiceState,
  stopLiveVoice,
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

/**
 * Looks after the window's spoken conversation, which ends with whoever mounts this. Returns the
 * session that talks, while it connects, talks or stops.
 */
export function useLiveVoice(): string | null {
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
  return useStore(liveVoiceState, ({ sessionId, phase }) =>
    isLiveVoiceActivePhase(phase) ? sessionId : null,
  );
}
