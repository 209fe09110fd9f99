import { useSyncExternalStore } from 'react';
import { type AccountProfile, ownerIdOf } from '../../shared/account.ts';
import { type EnterpriseTeam, readEnterpriseListing } from '../../shared/enterprise.ts';
import { type AccountState, accountState, refreshAccount } from '../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { createStore } from '../lib/store.ts';
import { createWorkbenchRequester } from '../shell/workbenchRequest.ts';

/** The account with the space that pays: teams, rosters and enterprise projects belong to it. */
export interface TeamScope {
  /** The profile's storage id, else its user name. */
  readonly account: string;
  /** JSON of the account and the billing team's id, or null for the personal space. */
  readonly scope: string;
}

/** Nothing without an account or while the space that pays is unavailable. */
export function scopeOf(profile: AccountProfile | null | undefined): TeamScope | undefined {
  if (!profile || profile.billing?.blocked) return undefined;
  const account = ownerIdOf(profile);
  return { account, scope: JSON.stringify([account, profile.billing?.teamId ?? null]) };
}

let known: TeamScope | undefined;

/**
 * The same object for the same scope. It stays while the profile cannot be read again: a message
 * sent meanwhile would lose its team.
 */
function scopeIn({ profile }: AccountState): TeamScope | undefined {
  const scope = scopeOf(profile);
  if (scope?.scope !== known?.scope) known = scope;
  return known;
}

export const currentTeamScope = (): TeamScope | undefined => scopeIn(accountState.get());

let firstReading: Promise<void> | undefined;
const changes = createStore(0);

/** Tells every subscriber of this window that a chat's team or pending selection has changed. */
export const notifyTeamScope = (): void => changes.set(changes.get() + 1);

/**
 * Calls `listener` when the scope, the team of a chat or a roster changes, in any window. The
 * returned function ends that.
 */
export function subscribeTeamScope(listener: () => void): () => void {
  if (accountState.get().profile === undefined) firstReading ??= refreshAccount();
  let last = currentTeamScope();
  const followAccount = () => {
    const scope = currentTeamScope();
    if (scope === last) return;
    last = scope;
    listener();
  };
  window.addEventListener('storage', listener);
  const stops = [
    accountState.subscribe(followAccount),
    changes.subscribe(listener),
    listenAppEvent(appEvents.TEAM_CHANGED, listener),
    () => window.removeEventListener('storage', listener),
  ];
  return () => stops.forEach((stop) => stop());
}

/** Nothing while nobody is signed in or the space that pays is unavailable or unknown. */
export function useTeamScope(): TeamScope | undefined {
  return useSyncExternalStore(subscribeTeamScope, currentTeamScope);
}

/** Names the scope, for what is kept apart for each. Empty without one. */
export const useTeamScopeText = (): string => useTeamScope()?.scope ?? '';

/** Fails unless the profile still belongs to `scope`. */
export function assertTeamScope(profile: AccountProfile | null, scope: TeamScope): AccountProfile {
  if (!profile || scopeOf(profile)?.scope !== scope.scope) {
    // This window has not heard of the change.
    void refreshAccount();
    throw new Error('账号或空间已改变，请重新打开团队。');
  }
  return profile;
}

/** Asks the workbench for `scope`. No answer for another account or space comes back. */
export async function scopedWorkbenchRequest(
  scope: TeamScope,
  area: string,
  operation: string,
  parameters: object = {},
): Promise<unknown> {
  const { username } = assertTeamScope(await desktopBridge.orvaneGetProfile(), scope);
  const result = await createWorkbenchRequester(username, area)(operation, parameters);
  assertTeamScope(await desktopBridge.orvaneGetProfile(), scope);
  return result;
}

/** Lists only the enterprise that pays, when one does. */
export async function listScopedEnterpriseTeams(
  scope: TeamScope,
): Promise<readonly EnterpriseTeam[]> {
  const answer = await scopedWorkbenchRequest(scope, 'enterprise', 'list');
  const { teams } = readEnterpriseListing(answer);
  const [, billingTeamId] = JSON.parse(scope.scope) as [string, string | null];
  return billingTeamId ? teams.filter(({ id }) => id === billingTeamId) : teams;
}
