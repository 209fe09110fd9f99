import { ownerIdOf } from '../../shared/account.ts';
import { useStore } from '../lib/store.ts';
import { type AccountState, accountState } from './panel/accountState.ts';

function ownerIn({ profile, expired }: AccountState): string | undefined {
  if (expired) return '';
  return profile === undefined ? undefined : profile ? ownerIdOf(profile) : '';
}

/** Whose things this window shows: "" when nobody is signed in, undefined until that is known. */
export const useProfileOwner = (): string | undefined => useStore(accountState, ownerIn);
