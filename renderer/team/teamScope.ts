import { useEffect } from 'react';
import { type AccountState, accountState, refreshAccount } from '../account/panel/accountState.ts';
import { useStore } from '../lib/store.ts';

function scopeOf({ profile, expired }: AccountState): string {
  if (!profile || expired || profile.billing?.blocked) return '';
  return JSON.stringify([profile.storageId || profile.username, profile.billing?.teamId ?? null]);
}

/** Names the account and the space that pays, for what is kept apart for each. Empty without one. */
export function useTeamScopeText(): string {
  useEffect(() => {
    if (accountState.get().profile === undefined) void refreshAccount();
  }, []);
  return useStore(accountState, scopeOf);
}
