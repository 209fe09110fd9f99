/*
 * Runs connecting and disconnecting against a fake bridge and a fake configuration. Their steps
 * write their names into one shared list, so a test can compare the order of calls across both and
 * see which steps a failure leaves out or adds.
 */
import { bridge } from '../../../tests/window.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import { sorvelStorageMessage } from '../../../shared/sorvel.ts';
import { connectSorvelAccount, disconnectSorvelAccount } from './sorvelAccount.ts';

const extension = {
  name: 'orvane-sorvel',
  type: 'stdio',
  cmd: '',
  args: [],
  enabled: true,
} as never;

/**
 * The empty string is the name of no step, so nothing fails with it.
 */
function startWith(failing: string) {
  const done: string[] = [];
  const step = (name: string) => async () => {
    // Noted before the throw, so that the failing step is in the list as well.
    done.push(name);
    if (name === failing) throw new Error('secret key');
    return 'pipe secret' as never;
  };
  bridge.sorvelConnect = step('connect');
  bridge.sorvelDisconnect = step('disconnect');
  onTestFinished(listenAppEvent(appEvents.CHANNEL_ACCOUNT_CHANGED, () => done.push('told')));
  const config = {
    upsert: step('store'),
    remove: step('remove'),
    setExtensionEnabled: step('switch'),
    getExtensions: step('list'),
  };
  return { done, config };
}

test.each([
  ['', ['connect', 'store', 'switch', 'list', 'told']],
  ['connect', ['connect']],
  ['store', ['connect', 'store', 'disconnect', 'remove', 'told']],
])('connecting leaves no half of a connection when this fails: "%s"', async (failing, steps) => {
  const { done, config } = startWith(failing);
  const connecting = connectSorvelAccount(config, extension, 'key');
  if (failing) await expect(connecting).rejects.toThrow(/^未能连接/);
  // A successful connection is first awaited here; for a failed one the rejection, checked above,
  // is swallowed.
  await connecting.catch(() => undefined);
  expect(done).toEqual(steps);
});

test('where there can be no connection, the user is told so instead of to check the key', async () => {
  const { config } = startWith('');
  bridge.sorvelConnect = async () => {
    // The known message arrives behind a prefix, which must be gone before the two are compared.
    throw new Error(
      `Error invoking remote method 'sorvel-connect': Error: ${sorvelStorageMessage}`,
    );
  };
  const connecting = connectSorvelAccount(config, extension, 'key');
  await expect(connecting).rejects.toThrow(new Error(sorvelStorageMessage));
});

test('menus hear that the connection has ended, also when something of it stays', async () => {
  const { done, config } = startWith('remove');
  const ended = vi.fn();
  const disconnecting = disconnectSorvelAccount(config, extension, ended);
  await expect(disconnecting).rejects.toThrow('未能完成清理，请重试断开连接。');
  // The failing removal stands last: the list of extensions is not read after it.
  expect([ended.mock.calls.length, done]).toEqual([1, ['disconnect', 'told', 'switch', 'remove']]);
});
