import { accountState } from '../../account/panel/accountState.ts';
import { storeText } from '../../lib/localTexts.ts';
import { createStore } from '../../lib/store.ts';
import { currentTeamScope } from '../../team/teamScope.ts';
import { keepList, type LastingList, type ListPlace } from '../lastingLists.ts';

const SCOPE_KEY = 'orvane:composer-scope';

/** The account and space that this window writes for; it stays while nobody is signed in. */
const scope = createStore('');

function followScope(): void {
  const current = currentTeamScope()?.scope;
  if (!current || current === scope.get()) return;
  sessionStorage.setItem(SCOPE_KEY, current);
  scope.set(current);
  try {
    // The next window begins with this scope, before the account has answered.
    storeText(SCOPE_KEY, current);
  } catch {
    // Without it the next window waits for the account.
  }
}

if (typeof sessionStorage !== 'undefined') {
  scope.set(sessionStorage.getItem(SCOPE_KEY) ?? localStorage.getItem(SCOPE_KEY) ?? '');
  accountState.subscribe(followScope);
  followScope();
}

interface OwnedList<Item> extends LastingList<Item> {
  readonly clear: () => void;
}

const accountOf = (text: string): string => (text ? JSON.parse(text)[0] : '');

/** Keeps a list that goes with its owner and comes back with them, also after a restart. */
function keepForOwner<Item>(
  ownerOf: (scopeText: string) => string,
  { chat, name }: Pick<ListPlace, 'chat' | 'name'>,
  list: OwnedList<Item>,
  pauseMs?: number,
): void {
  let owner = ownerOf(scope.get());
  const keep = () =>
    keepList({ chat, account: accountOf(scope.get()), name: `${name} ${owner}` }, list, pauseMs);
  let stop = keep();
  scope.subscribe(() => {
    const next = ownerOf(scope.get());
    if (next === owner) return;
    // Whoever begins before the account is known goes on with it.
    const goesOn = owner === '';
    stop(goesOn);
    if (!goesOn) list.clear();
    owner = next;
    stop = keep();
  });
}

type Keep = <Item>(chat: string, name: string, list: OwnedList<Item>, pauseMs?: number) => void;

/** Keeps what another account must not see. */
export const keepForAccount: Keep = (chat, name, list, pauseMs) =>
  keepForOwner(accountOf, { chat, name }, list, pauseMs);

/** Keeps what must not be sent for another account or space than it was made for. */
export const keepForScope: Keep = (chat, name, list, pauseMs) =>
  keepForOwner((text) => text, { chat, name }, list, pauseMs);
