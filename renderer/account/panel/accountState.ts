import {
  type AccountProfile,
  type RewardsStatus,
  serviceUnreachableMessage,
} from '../../../shared/account.ts';
import { appEvents, listenAppEvent, sendAppEvent } from '../../agent/appEvents.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { takeBackAccess } from '../../agent/decisions/accessMode.ts';
import { createStore } from '../../lib/store.ts';
import { cancelMessageBoxes } from '../../shell/dialogs/messageBox.ts';
import type { AccountDetails } from '../profile/accountDetails.ts';
import { requestProfile } from '../requests.ts';
import type { ShopView } from '../shop/offers.ts';

const REFRESH_STEP_MS = 60_000;
export const DETAILS_UNAVAILABLE = '账号资料暂不可用。';

export type AccountDialog =
  | {
      kind:
        | 'settings'
        | 'sign-in'
        | 'sign-out'
        | 'invitation'
        | 'feedback'
        | 'memory'
        | 'knowledge'
        | 'history import';
    }
  | { kind: 'shop'; view: ShopView };

export interface AccountState {
  /** Undefined before the first answer, null when nobody is signed in. It stays while `expired`. */
  profile: AccountProfile | null | undefined;
  /** The last reading of the profile failed. */
  expired: boolean;
  /** The service did not answer it; a profile that was read before still stands. */
  isUnreachable: boolean;
  /** They belong to `profile`, as do the rewards. */
  details: AccountDetails | null;
  rewards: RewardsStatus | null;
  dialog: AccountDialog | null;
}

const readable = { expired: false, isUnreachable: false };

export const accountState = createStore<AccountState>({
  profile: undefined,
  ...readable,
  details: null,
  rewards: null,
  dialog: null,
});

export const currentUser = ({ profile, expired }: AccountState): string =>
  (!expired && profile?.username) || '';

export const displayName = (state: AccountState): string =>
  state.details?.nickname || currentUser(state) || '个人中心';

export const currentBilling = ({ profile, expired }: AccountState) =>
  expired ? undefined : profile?.billing;

export function billingName(state: AccountState): string {
  const billing = currentBilling(state);
  return billing?.teamId ? billing.name || '企业共享积分' : '个人积分';
}

function change(part: Partial<AccountState>): void {
  accountState.set({ ...accountState.get(), ...part });
}

export const openAccountDialog = (dialog: AccountDialog): void => change({ dialog });
export const closeAccountDialog = (): void => change({ dialog: null });

/** Answers count only while this is what it was when they were asked for. */
let generation = 0;
/** The generation whose profile is still on its way. */
let awaited: number | undefined;

function takeProfile(profile: AccountProfile | null): void {
  const { profile: former, dialog } = accountState.get();
  if (former === undefined || former?.username === profile?.username) {
    return change({ profile, ...readable });
  }
  void takeBackAccess();
  // Nothing that was shown or begun for the former account goes on under the next one.
  const stays = dialog?.kind === 'sign-in' || dialog?.kind === 'memory';
  change({ profile, ...readable, details: null, rewards: null, dialog: stays ? dialog : null });
  sendAppEvent(appEvents.BILLING_CHANGED);
  if (former) cancelMessageBoxes();
}

function expire(): void {
  const { dialog } = accountState.get();
  const ends = dialog?.kind === 'settings' || dialog?.kind === 'invitation';
  change({ expired: true, details: null, dialog: ends ? null : dialog });
}

/** Calls `listener` when whoever was signed in is no longer; the returned function ends that. */
export function listenAccountEnd(listener: () => void): () => void {
  const username = () => accountState.get().profile?.username;
  let former = username();
  return accountState.subscribe(() => {
    const ended = former;
    former = username();
    if (ended && ended !== former) listener();
  });
}

function takeFailure(error: unknown): void {
  const isUnreachable = coreErrorText(error) === serviceUnreachableMessage;
  change({ isUnreachable });
  if (!isUnreachable || !accountState.get().profile) expire();
}

/** Reads the details of the account; answers false when something newer has come between. */
export async function loadDetails(username: string): Promise<boolean> {
  const asked = generation;
  try {
    const details = await requestProfile<AccountDetails>(username, 'get', {}, DETAILS_UNAVAILABLE);
    if (details.username !== username) throw new Error(DETAILS_UNAVAILABLE);
    if (asked === generation) change({ details });
  } catch (error) {
    if (asked === generation) throw error;
  }
  return asked === generation;
}

export async function refreshAccount(): Promise<void> {
  const asked = ++generation;
  awaited = asked;
  const rewardsAnswer = desktopBridge.orvaneGetRewards().then(
    (rewards) => ({ rewards }),
    () => ({}),
  );
  const profile = await desktopBridge.orvaneGetProfile().catch((error: unknown) => {
    if (asked === generation) takeFailure(error);
    return undefined;
  });
  if (asked !== generation) return;
  awaited = undefined;
  if (profile !== undefined) takeProfile(profile);
  await Promise.all([
    profile && loadDetails(profile.username).catch(() => undefined),
    rewardsAnswer.then((known) => asked === generation && change(known)),
  ]);
}

/** Ends as soon as the profile is known or cannot be read, before the rest is there. */
export async function readNewAccount(): Promise<void> {
  const answered = new Promise<void>((resolve) => {
    const stop = accountState.subscribe(() => {
      stop();
      resolve();
    });
  });
  void refreshAccount();
  await answered;
}

/** Takes what the account settings have saved; no refresh under way may overwrite it. */
export function storeDetails(details: AccountDetails): void {
  const former = accountState.get();
  if (details.username !== currentUser(former)) return;
  generation += 1;
  change({ details });
  if (details.welcome === 'claimed' && former.details?.welcome !== 'claimed') void refreshAccount();
}

export function dropAccount(): void {
  generation += 1;
  change({ profile: null, ...readable, details: null, rewards: null, dialog: null });
}

/** Keeps the state fresh until the returned function is called. */
export function followAccount(): () => void {
  const refresh = () => void refreshAccount();
  const followCore = () => {
    // Before the first reading nobody can tell whether it was the same account that allowed it.
    if (accountState.get().profile === undefined) void takeBackAccess();
    refresh();
  };
  // A window that nobody sees catches up when it gets the focus.
  const timer = setInterval(() => document.hidden || refresh(), REFRESH_STEP_MS);
  window.addEventListener('focus', refresh);
  window.addEventListener('online', refresh);
  const stops = [
    listenAppEvent(appEvents.BILLING_CHANGED, refresh),
    // This is also told when any window signs in or out.
    desktopBridge.onAccessDefaultChanged(followCore),
  ];
  // What is drawn with the account's space has asked for it a moment ago.
  if (awaited !== generation) refresh();
  return () => {
    generation += 1;
    clearInterval(timer);
    window.removeEventListener('focus', refresh);
    window.removeEventListener('online', refresh);
    stops.forEach((stop) => stop());
  };
}
