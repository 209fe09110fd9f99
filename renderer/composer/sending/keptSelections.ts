import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { keepForScope } from './scopedMemory.ts';
import type { ComposerSelection } from './selections.ts';

/** The first choice comes first. */
export type Selections = Store<readonly ComposerSelection[]>;

const kept = new Map<string, Selections>();
const none: readonly ComposerSelection[] = [];

/** What was chosen for the next message of a session, or of another place with a name of its own. */
export function keptSelections(name: string): Selections {
  const known = kept.get(name);
  if (known) return known;
  const selections = createStore(none);
  kept.set(name, selections);
  keepForScope(name, 'selections', {
    get: selections.get,
    subscribe: selections.subscribe,
    clear: () => selections.set(none),
    restore: (items: readonly ComposerSelection[]) => {
      if (selections.get().length === 0) selections.set(items);
    },
  });
  return selections;
}

if (typeof window !== 'undefined') {
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => kept.get(sessionId)?.set(none));
}
