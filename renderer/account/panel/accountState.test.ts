/*
 * Drives the shared account store through a replaced bridge and checks which name and dialog are
 * left afterwards. The setup before a test signs in `lin` and opens the settings; the test then
 * changes how the bridge answers and refreshes, saves or follows. Since the store and its
 * generation counter live in the module, they outlast a test and have to be reset.
 */
import { bridge } from '../../../tests/window.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { serviceUnreachableMessage, type WorkbenchResult } from '../../../shared/account.ts';
import type { AccountDetails } from '../profile/accountDetails.ts';
import {
  accountState,
  displayName,
  dropAccount,
  followAccount,
  openAccountDialog,
  refreshAccount,
  storeDetails,
} from './accountState.ts';

const detailsOf = (username: string, nickname: string) =>
  ({ username, nickname, welcome: 'unbound' }) as AccountDetails;

function serve(username: string, nickname: string): void {
  bridge.orvaneGetProfile = async () => ({ username, balance: 1 });
  bridge.orvaneProfile = async () => ({ result: detailsOf(username, nickname) });
}

/**
 * `dialog` is undefined when none is open, and `toEqual` treats an undefined key as absent. So an
 * expected `{ name: 'wang' }` also demands that the dialog is closed.
 */
const shown = () => ({
  name: displayName(accountState.get()),
  dialog: accountState.get().dialog?.kind,
});

beforeEach(async () => {
  // Raises the generation too, so a late answer from the test before no longer counts. It leaves
  // the profile null, which makes `lin` a new account that closes an open dialog; the settings can
  // therefore be opened only after the refresh.
  dropAccount();
  bridge.orvaneGetRewards = async () => null;
  serve('lin', '林晓');
  await refreshAccount();
  openAccountDialog({ kind: 'settings' });
});

test('a refresh that began before a save does not undo it', async () => {
  const late = Promise.withResolvers<WorkbenchResult>();
  bridge.orvaneProfile = vi.fn(() => late.promise);
  const refreshed = refreshAccount();
  // The save has to fall between the request for the details and its answer. By then the profile
  // has been taken, so only the generation decides whether the late nickname is dropped.
  await expect.poll(() => bridge.orvaneProfile).toHaveBeenCalled();
  storeDetails(detailsOf('lin', '小林'));
  late.resolve({ result: detailsOf('lin', '林晓') });
  await refreshed;
  expect(shown()).toEqual({ name: '小林', dialog: 'settings' });
});

test('a failed reading closes the settings, and the next good one brings the name back', async () => {
  // An error with another text than `serviceUnreachableMessage` expires the account: the details
  // go, the settings close and the name falls back to the general label.
  bridge.orvaneGetProfile = () => Promise.reject(new Error('fetch failed'));
  await refreshAccount();
  const offline = shown();
  serve('lin', '林晓');
  await refreshAccount();
  expect([offline, shown()]).toEqual([{ name: '个人中心' }, { name: '林晓' }]);
});

test('while the service is out of reach the account stays as it was', async () => {
  bridge.orvaneGetProfile = () => Promise.reject(new Error(serviceUnreachableMessage));
  await refreshAccount();
  expect(shown()).toEqual({ name: '林晓', dialog: 'settings' });
});

test('nothing of the former account shows under the next one', async () => {
  // The details still come back for `lin`, so `loadDetails` rejects them and the refresh swallows
  // that. The save for `lin` is ignored as well, since the current user is `wang`.
  bridge.orvaneGetProfile = async () => ({ username: 'wang', balance: 2 });
  await refreshAccount();
  storeDetails(detailsOf('lin', '小林'));
  expect(shown()).toEqual({ name: 'wang' });
});

test('a window that opens does not ask again for the account that is being read', () => {
  bridge.onAccessDefaultChanged = () => () => undefined;
  const getProfile = vi.fn(async () => ({ username: 'lin', balance: 1 }));
  bridge.orvaneGetProfile = getProfile;
  // Left unawaited, so its generation is still the awaited one and `followAccount` skips its own
  // reading. Stopping raises the generation, which is why the second follower asks again and the
  // count reaches 2.
  void refreshAccount();
  const stop = followAccount();
  expect(getProfile).toHaveBeenCalledTimes(1);
  // Nobody takes the answer any more.
  stop();
  followAccount()();
  expect(getProfile).toHaveBeenCalledTimes(2);
});
