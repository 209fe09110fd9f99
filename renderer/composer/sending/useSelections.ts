import { useEffect } from 'react';
import { useStore } from '../../lib/store.ts';
import {
  readSessionTeam,
  setSessionTeam,
  usePendingSelection,
  useSessionTeam,
} from '../../team/sessionTeam.ts';
import { useTeamScope } from '../../team/teamScope.ts';
import type { Selections } from './keptSelections.ts';
import { addSelection, type ComposerSelection } from './selections.ts';

interface SelectionHost {
  readonly sessionId: string | null;
  /** Takes what other screens have left for this chat. */
  readonly isActive: boolean;
  /** The skill that the home screen shows as its app; it cannot be picked beside it. */
  readonly appSkillId?: string | undefined;
  readonly onPicked: () => void;
}

/** The skills, and either an expert or a team, that the next message takes along. */
export function useSelections(store: Selections, host: SelectionHost) {
  const { sessionId, isActive, appSkillId } = host;
  const scope = useTeamScope();
  const team = useSessionTeam(sessionId);
  const kept = useStore(store);

  function dropTeam(): void {
    const current = readSessionTeam(sessionId);
    if (current) setSessionTeam(current, sessionId, undefined);
  }

  function add(item: ComposerSelection): void {
    if (item.id === appSkillId) return;
    if (item.expert) dropTeam();
    store.set(addSelection(store.get(), item));
    host.onPicked();
  }

  usePendingSelection(scope, sessionId, isActive, add);
  const hasTeam = team !== undefined;
  useEffect(() => {
    // A team may also come from another screen or window.
    if (hasTeam && kept.some(({ expert }) => expert)) {
      store.set(kept.filter(({ expert }) => !expert));
    }
  }, [store, hasTeam, kept]);

  return {
    selections: kept.filter(({ id }) => id !== appSkillId),
    team,
    add,
    remove: (item: ComposerSelection) => store.set(kept.filter(({ id }) => id !== item.id)),
    clear: () => store.set([]),
    dropTeam,
  };
}
