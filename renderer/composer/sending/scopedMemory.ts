import { accountState } from '../../account/panel/accountState.ts';
import { createStore } from '../../lib/store.ts';
import { currentTeamScope } from '../../team/teamScope.ts';
import { keepAcrossReloads } from '../reloadMemory.ts';

const SCOPE_KEY = 'orvane:composer-scope';

/** The account and space that this window writes for; it stays while nobody is signed in. */
const scope = createStore('');

function followScope(): void {
  const current = currentTeamScope()?.scope;
  if (!current || current === scope.get()) return;
  sessionStorage.setItem(SCOPE_KEY, current);
  scope.set(current);
}

if (typeof sessionStorage !== 'undefined') {
  scope.set(sessionStorage.getItem(SCOPE_KEY) ?? '');
  accountState.subscribe(followScope);
  followScope();
}

type ScopedList<Item> = Parameters<typeof keepAcrossReloads<Item>>[1] & {
  readonly clear: () => void;
};

/**
 * Keeps a list that is not sent for another account or space than it was made for: it goes with
 * them and comes back with them, also after a reload.
 */
export function keepForScope<Item>(name: string, list: ScopedList<Item>): void {
  let former = scope.get();
  let stop = keepAcrossReloads(`${name} ${former}`, list);
  scope.subscribe(() => {
    stop();
    // Whoever begins before the account is known goes on with it.
    if (former) list.clear();
    former = scope.get();
    stop = keepAcrossReloads(`${name} ${former}`, list);
  });
}
