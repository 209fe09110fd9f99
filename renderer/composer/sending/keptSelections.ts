import { accountState } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { currentTeamScope } from '../../team/teamScope.ts';
import { keepAcrossReloads } from '../reloadMemory.ts';
import { abandonQueues } from './sendQueue.ts';
import type { ComposerSelection } from './selections.ts';

/** In the order of choice. */
export type Selections = Store<readonly ComposerSelection[]>;

const kept = new Map<string, Selections>();
const none: readonly ComposerSelection[] = [];

/** What was chosen for the next message of a session, or of another place with a name of its own. */
export function keptSelections(name: string): Selections {
  const known = kept.get(name);
  if (known) return known;
  const selections = createStore(none);
  kept.set(name, selections);
  keepAcrossReloads(`selections ${name}`, {
    get: selections.get,
    subscribe: selections.subscribe,
    restore: (items: readonly ComposerSelection[]) => {
      if (selections.get().length === 0) selections.set(items);
    },
  });
  return selections;
}

const SCOPE_KEY = 'orvane:composer-scope';

/** What was written and chosen for one account or space is not sent for another. */
function followScope(): void {
  const scope = currentTeamScope()?.scope;
  const former = sessionStorage.getItem(SCOPE_KEY);
  if (!scope || scope === former) return;
  sessionStorage.setItem(SCOPE_KEY, scope);
  if (former === null) return;
  kept.forEach((selections) => selections.set(none));
  abandonQueues();
}

if (typeof window !== 'undefined') {
  accountState.subscribe(followScope);
  listenAppEvent(appEvents.SESSION_DELETED, ({ sessionId }) => kept.get(sessionId)?.set(none));
}
