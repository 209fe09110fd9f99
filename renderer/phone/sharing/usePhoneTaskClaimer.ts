import { useEffect } from 'react';
import { acpGetSessionInfo } from '../../agent/session/sessions.ts';
import { runPhoneAutoSync } from './autoSync.ts';
import { mobileLinkRequest, sessionProjectScope } from './phoneLinks.ts';

const FIRST_CLAIM_MS = 5_000;
const NEXT_CLAIM_MS = 20_000;

interface Claim {
  /** Absent when nothing waits. */
  handle?: string;
  sessionId: string;
  username: string;
  spaceId: string | null;
}

/** Has the core write a report that was approved on the phone. */
async function claimPhoneTask(): Promise<void> {
  const { handle, sessionId, username, spaceId } = await mobileLinkRequest<Claim>('', {
    op: 'claim',
  });
  if (!handle) return;
  const { id, archivedAt, workingDir, projectId } = await acpGetSessionInfo(sessionId);
  if (id !== sessionId || archivedAt) return;
  const scope = sessionProjectScope(workingDir, projectId);
  await mobileLinkRequest(username, { op: 'execute', spaceId, handle, sessionId, ...scope });
}

/** Serves the phone for as long as the window shows its sessions. */
export function usePhoneTaskClaimer(): void {
  useEffect(runPhoneAutoSync, []);
  useEffect(() => {
    let timer = setTimeout(claim, FIRST_CLAIM_MS);
    let isStopped = false;
    function claim(): void {
      claimPhoneTask()
        // The phone learns from the service that its report still waits.
        .catch(() => undefined)
        .finally(() => {
          if (!isStopped) timer = setTimeout(claim, NEXT_CLAIM_MS);
        });
    }
    return () => {
      isStopped = true;
      clearTimeout(timer);
    };
  }, []);
}
