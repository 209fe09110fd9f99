/*
 * Checks that secrets survive the move from `secrets.yaml` to a keychain, whatever fails or runs
 * at the same time. Most cases open the store on a temporary root with a keychain in memory whose
 * faults the test switches on and off, then compare the file, the names and the stored values. The
 * last ones start separate processes that go through the configuration store, without a bus or
 * with a real keyring. Each test has a root of its own, which is removed afterwards.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import {
  KEYRING_RETRIES,
  keyringMissing,
  startKeyring,
  type TestKeyring,
} from '../../tests/keyring.ts';
import { type Keychain, KeychainError } from './keychain.ts';
import { openSecretStore } from './secretStore.ts';

let root: string;
let file: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'secrets-'));
  file = join(root, 'config', 'secrets.yaml');
  // `writeTenKeys` writes straight into this folder and does not create it.
  mkdirSync(join(root, 'config'));
});
afterEach(() => rmSync(root, { recursive: true }));

/** A keychain in memory that fails as the test wants it to. */
function playKeychain() {
  const entries = new Map<string, string>();
  const played = {
    entries,
    // Sorted, so that comparisons do not depend on which write came first.
    values: () => [...entries.values()].toSorted(),
    present: true,
    // Only a write passes its value. A fault that looks for a certain value therefore spares reads
    // and removals, while one that ignores its argument hits all three.
    fault: (_value?: string): KeychainError['reason'] | undefined => undefined,
    isPresent: async () => played.present,
    async write(entry: string, value: string) {
      // Failing comes before storing, so a refused write leaves no entry behind.
      played.fail(value);
      entries.set(entry, value);
    },
    async read(entry: string) {
      played.fail();
      return entries.get(entry);
    },
    async remove(entry: string) {
      played.fail();
      entries.delete(entry);
    },
    fail(value?: string) {
      // An absent keychain outranks the chosen fault: reads, writes and removals then fail with
      // `missing`.
      const reason = played.present ? played.fault(value) : 'missing';
      if (reason) throw new KeychainError(reason);
    },
  };
  return played satisfies Keychain;
}

/**
 * `KEY_0` to `KEY_9` with `value 0` to `value 9`. With single digits the sorted order is also the
 * order of insertion, which lets tests compare sorted values with `Object.values(tenKeys)`
 * directly.
 */
const tenKeys = Object.fromEntries(
  Array.from({ length: 10 }, (_, i) => [`KEY_${i}`, `value ${i}`]),
);
const writeTenKeys = () =>
  writeFileSync(
    file,
    Object.entries(tenKeys)
      .map((entry) => entry.join(': '))
      .join('\n'),
  );

/**
 * Reads through the store, so the result is the same whether a key lies in the file or in the
 * keychain.
 */
async function readAll(store: ReturnType<typeof openSecretStore>) {
  const names = (await store.names()).toSorted();
  const values = await Promise.all(names.map((name) => store.read(name)));
  return Object.fromEntries(names.map((name, index) => [name, values[index]]));
}

test('one key of ten that the keychain refuses stays in the file', async () => {
  writeTenKeys();
  const keychain = playKeychain();
  // Just the write of `value 3` fails: nine entries reach the keychain, and one line stays in the
  // file.
  keychain.fault = (value) => (value === 'value 3' ? 'refused' : undefined);
  const store = openSecretStore(root, keychain);
  await store.takeOver();
  expect(readFileSync(file, 'utf8')).toBe('KEY_3: value 3\n');
  expect(keychain.entries.size).toBe(9);
  expect(await readAll(store)).toEqual(tenKeys);
});

// `OLD_KEY` is not among the ten keys, so its removal must leave them all as they are.
test.each<[string, (store: ReturnType<typeof openSecretStore>) => Promise<void>]>([
  ['a start', (store) => store.takeOver()],
  ['the removal of a key', (store) => store.change({ OLD_KEY: undefined })],
])('without a keychain too, %s removes the copies that a killed process left', async (_, work) => {
  writeTenKeys();
  // A UUID starts with a hexadecimal digit, so in order of name this copy stands between `.0.tmp`
  // and `.z.tmp`. A cleanup that stopped at the first failure would miss one of its neighbours.
  const held = `${file}.${randomUUID()}.tmp`;
  const copies = [`${file}.0.tmp`, held, `${file}.z.tmp`];
  // This copy can no more be removed than one that a virus scanner has open.
  mkdirSync(held);
  for (const copy of copies) if (copy !== held) writeFileSync(copy, 'OLD_KEY: secret');
  const store = openSecretStore(root, undefined);
  await work(store);
  expect(copies.filter((copy) => existsSync(copy))).toEqual([held]);
  expect(await readAll(store)).toEqual(tenKeys);
  rmSync(held, { recursive: true });
  // Now the same name is an ordinary file, and the next run has to remove what the first had to
  // leave.
  writeFileSync(held, 'OLD_KEY: secret');
  await work(store);
  expect(existsSync(held)).toBe(false);
});

test('servers that take over at once lose nothing, nor a key that is changed meanwhile', async () => {
  writeTenKeys();
  const keychain = playKeychain();
  const [one, two] = [openSecretStore(root, keychain), openSecretStore(root, keychain)];
  const write = keychain.write.bind(keychain);
  let change: Promise<void> | undefined;
  // Both servers may come by here with `value 5`. The first starts the change and the other waits
  // for the same promise. The change itself writes `new` through this function and returns at the
  // check, so it does not wait for itself.
  keychain.write = async (entry, value) => {
    await write(entry, value);
    if (value !== 'value 5') return;
    // The old value is written and not named yet.
    await (change ??= one.change({ KEY_5: 'new', KEY_6: undefined }));
  };
  await Promise.all([one.takeOver(), two.takeOver()]);
  // Nine keys remain. Comparing the whole list of values below also reveals a second copy of one,
  // or a leftover `value 5`.
  const { KEY_6: _, ...others } = tenKeys;
  expect(await readAll(two)).toEqual({ ...others, KEY_5: 'new' });
  expect(existsSync(file)).toBe(false);
  // What each wrote in vain is gone.
  expect(keychain.values()).toEqual(Object.values({ ...others, KEY_5: 'new' }).toSorted());
});

test('a keychain that fails for a while neither hides its keys nor makes a file', async () => {
  const keychain = playKeychain();
  const store = openSecretStore(root, keychain);
  await store.change({ A_KEY: 'a', B_KEY: 'b' });
  keychain.fault = () => 'locked';
  // It must reject: an answer of undefined would look as if the key had never been set.
  await expect(store.read('A_KEY')).rejects.toThrow('正在等待系统钥匙串');
  await expect(store.change({ C_KEY: 'c' })).rejects.toThrow('正在等待系统钥匙串');
  keychain.present = false;
  await expect(store.change({ C_KEY: 'c' })).rejects.toThrow('系统钥匙串没有应答');
  // The names are known without the keychain, and `C_KEY` is not put into a file instead.
  expect([await store.names(), existsSync(file)]).toEqual([['A_KEY', 'B_KEY'], false]);
  // A secret is forgotten at once, and deleted as soon as that is possible.
  await store.change({ B_KEY: undefined });
  // `B_KEY` has lost its name while its value `b` is still stored. The next successful `takeOver`
  // deletes it.
  expect([await store.names(), keychain.values()]).toEqual([['A_KEY'], ['a', 'b']]);
  keychain.present = true;
  keychain.fault = () => undefined;
  await store.takeOver();
  expect([await store.read('A_KEY'), keychain.values()]).toEqual(['a', ['a']]);
});

test('a keychain that breaks off after it has stored a key keeps no copy that nobody knows', async () => {
  writeTenKeys();
  const keychain = playKeychain();
  const store = openSecretStore(root, keychain);
  const read = keychain.read.bind(keychain);
  // Writing still works, so `value 3` gets into the keychain, but reading it back fails. The key
  // has to stay in the file.
  keychain.read = async (entry) => {
    if (entry.startsWith('KEY_3/')) throw new KeychainError('failed');
    return read(entry);
  };
  await store.takeOver();
  expect(readFileSync(file, 'utf8')).toBe('KEY_3: value 3\n');

  keychain.read = read;
  // Only `Date` jumps ahead by an hour; timers keep running, so code that sleeps between attempts
  // still wakes up. Afterwards each of the ten values must be there exactly once.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await store.takeOver();
  expect([existsSync(file), keychain.values()]).toEqual([false, Object.values(tenKeys)]);
});

/**
 * With `-e` the arguments start at index 1: the root, then the calls as JSON. They run one after
 * the other, and a failed one answers its message, so the later ones still run.
 */
const program = `
  import { openConfigStore } from ${JSON.stringify(new URL('store.ts', import.meta.url).href)};
  const store = openConfigStore(process.argv[1]);
  const run = async () => {
    const answers = [];
    for (const [name, ...values] of JSON.parse(process.argv[2])) {
      answers.push(await store[name](...values).catch((error) => error.message));
    }
    return answers;
  };
  console.log(JSON.stringify(await run()));
  process.exit();
`;

/** A process of its own for each start; answers what the calls answered. */
async function start(env: NodeJS.ProcessEnv, calls: unknown[][]): Promise<unknown[]> {
  const args = ['--disable-warning=ExperimentalWarning', '--input-type=module', '-e', program];
  // `env` replaces the whole environment, so the process sees nothing of the test runner's own
  // variables.
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [...args, root, JSON.stringify(calls)],
    { env },
  );
  return JSON.parse(stdout) as unknown[];
}

test.runIf(process.platform === 'linux')('without a bus keys lie in the file', async () => {
  // No bus address is passed on, and the runtime folder is the temporary root, where no bus
  // listens.
  const env = { PATH: process.env['PATH'], HOME: root, XDG_RUNTIME_DIR: root };
  const calls = [['changeSecrets', { A_KEY: 'a' }], ['takeOverSecrets'], ['secretsPlace']];
  const [, , place] = await start(env, calls);
  expect([place, readFileSync(file, 'utf8')]).toEqual(['file', 'A_KEY: a\n']);
  expect(existsSync(join(root, 'config', 'keychain.yaml'))).toBe(false);
});

if (keyringMissing) console.warn(keyringMissing);
describe.skipIf(keyringMissing)('a real keyring', { retry: KEYRING_RETRIES }, () => {
  let keyring: TestKeyring;
  beforeEach(async () => {
    keyring = await startKeyring();
  });
  afterEach(() => keyring.stop());

  test('takes over, keeps over a restart, waits while locked and forgets', async () => {
    writeTenKeys();
    const taking = () => start(keyring.env, [['takeOverSecrets']]);
    await Promise.all([taking(), taking()]);
    expect(existsSync(file)).toBe(false);
    expect(Object.values(await keyring.entries(root)).toSorted()).toEqual(Object.values(tenKeys));

    await keyring.lock();
    // Whether a key is set can be told while the keyring is locked. Reading or changing it cannot
    // be done, and no file may appear as a way out.
    const locked = await start(keyring.env, [
      ['hasSecret', 'KEY_1'],
      ['secret', 'KEY_1'],
      ['changeSecrets', { KEY_1: 'new' }],
    ]);
    const waiting = expect.stringContaining('正在等待系统钥匙串') as string;
    expect([locked, existsSync(file)]).toEqual([[true, waiting, waiting], false]);

    await keyring.unlock();
    const { KEY_1, ...others } = tenKeys;
    // JSON drops properties that are undefined, so removals reach the other process as null.
    const removed = Object.fromEntries(Object.keys(others).map((name) => [name, null]));
    const [value] = await start(keyring.env, [
      ['secret', 'KEY_1'],
      ['changeSecrets', removed],
    ]);
    // `KEY_1` still has its old value, so the change refused while locked left no trace, and the
    // nine removed keys left no entries.
    expect([value, Object.values(await keyring.entries(root))]).toEqual([KEY_1, [KEY_1]]);
  });
});
