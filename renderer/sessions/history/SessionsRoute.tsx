/*
 * Shows the session list and opens a chosen session by navigating to its path.
 */
import { useCallback } from 'react';
import { useNavigate } from 'react-router';
import { pairSessionPath } from '../../agent/views.ts';
import { SessionListView } from './SessionListView.tsx';

export function SessionsRoute() {
  const navigate = useNavigate();
  // Keeps its identity while navigate keeps its own, so the list is not handed a new callback on
  // each render.
  const open = useCallback(
    (sessionId: string) =>
      void navigate(pairSessionPath(sessionId), { state: { disableAnimation: true } }),
    [navigate],
  );
  return <SessionListView onSelectSession={open} />;
}
