import { useEffect } from 'react';
import { useStore } from '../../lib/store.ts';
import {
  readSessionTeam,
  setSessionTeam,
  usePendingSelection,
  useSessionTeam,
} from '../../team/sessionTeam.ts';
import { useTeamScope } from '../../team/teamScope.ts';
import { keptSelections } from './keptSelections.ts';
import { addSelection, type ComposerSelection } from './selections.ts';

export function dropTeam(sessionId: string | null): void {
  const current = readSessionTeam(sessionId);
  if (current) setSessionTeam(current, sessionId, undefined);
}

interface SelectionHost {
  readonly sessionId: string | null;
  /** Takes what other screens have left for this chat. */
  readonly isActive: boolean;
  /** The skill that the home screen shows as its app; it cannot be picked beside it. */
  readonly appSkillId: string | undefined;
  readonly onPicked: () => void;
}

/** Keeps the skills, and an expert or a team, for the next message. Returns what adds one. */
export function useSelections(place: string, host: SelectionHost) {
  const { sessionId, isActive, appSkillId } = host;
  const store = keptSelections(place);
  const scope = useTeamScope();

  function add(item: ComposerSelection): void {
    if (item.id === appSkillId) return;
    if (item.expert) dropTeam(sessionId);
    store.set(addSelection(store.get(), item));
    host.onPicked();
  }

  usePendingSelection(scope, sessionId, isActive, add);
  const hasTeam = useSessionTeam(sessionId) !== undefined;
  const hasExpert = useStore(store, (items) => items.some(({ expert }) => expert));
  useEffect(() => {
    // A team may also come from another screen or window.
    if (hasTeam && hasExpert) store.set(store.get().filter(({ expert }) => !expert));
  }, [store, hasTeam, hasExpert]);

  return add;
}
