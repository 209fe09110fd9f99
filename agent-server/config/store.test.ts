/*
 * Exercises the configuration store through its public methods on real files, in a temporary
 * directory that each test gets afresh and loses afterwards. The tests write YAML by hand or let
 * the store create it, then compare the answers and, where it matters, the text, names or mode of
 * the files on disk. Much of it guards what the user has written: comments, foreign entries,
 * faulty files and changes made at the same time. The expected lists count on the mode and the
 * extensions that a store without a configuration starts with.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { expectMode } from '../../tests/expectMode.ts';
import { installedOf } from '../extensions/installed.ts';
import { extensionName } from './records.ts';
import { openConfigStore } from './store.ts';

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'config-'));
});

afterEach(() => rm(root, { recursive: true }));

async function writeConfig(text: string): Promise<void> {
  await mkdir(join(root, 'config'), { recursive: true });
  await writeFile(join(root, 'config/config.yaml'), text);
}

test('a new installation asks before tools run and has its own extensions', async () => {
  const store = openConfigStore(root);
  expect(await store.read('NIMBREL_MODE')).toBe('approve');
  const keys = (await store.enabledExtensions()).map(({ key }) => key);
  // No extensions entry exists yet, so this is the built-in list in its declared order.
  expect(keys).toEqual(['developer', 'todo', 'summon', 'apps']);
});

test.each([
  ['A: 1\nB: [1\nC:\n  D: "x"\n# note\nA: 2\n', { A: 2, C: { D: 'x' }, NIMBREL_MODE: 'approve' }],
  ['NIMBREL_MODE: auto\nextensions:\n  a: 1\n b: 2\n', { NIMBREL_MODE: 'auto' }],
  ['- a\n- b\n', { NIMBREL_MODE: 'approve' }],
  ['\0\0\0\0', { NIMBREL_MODE: 'approve' }],
])('of the faulty configuration %j the sound entries serve, and it is kept', async (text, left) => {
  await writeConfig(text);
  // Two stores share no parsed text, so they meet in the file alone, as two processes would.
  const [one, other] = [openConfigStore(root), openConfigStore(root)];
  const kept = await Promise.all([one.setAsideFaulty(), other.setAsideFaulty()]);
  // In the first case the unclosed B falls away as a block, the later A wins with 2, and the mode
  // comes from the fresh configuration.
  expect(await one.readAll()).toEqual(left);
  // The slower call finds the file already sound when its turn comes and answers undefined, so a
  // single path is left.
  const [path, ...more] = kept.filter((found) => found !== undefined);
  expect([await readFile(path!, 'utf8'), more]).toEqual([text, []]);
});

test('two processes and many calls that write at once lose nothing', async () => {
  const store = openConfigStore(root);
  const script = `
    import { openConfigStore } from ${JSON.stringify(new URL('store.ts', import.meta.url).href)};
    const store = openConfigStore(${JSON.stringify(root)});
    for (let i = 0; i < 25; i += 1) await store.change({ ['THERE_' + i]: i });
  `;
  // A real second process, since a queue in the memory of one process would be enough for the
  // calls below.
  const other = promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  await Promise.all(Array.from({ length: 25 }, (_, i) => store.change({ [`HERE_${i}`]: i })));
  await other;
  const names = Object.keys(await store.readAll());
  // One for the mode of the fresh configuration, then 25 from each side: 51.
  expect(names).toHaveLength(1 + 25 + 25);
  const left = (await readdir(join(root, 'config'))).toSorted();
  // The lock file may stay; a leftover temporary copy would fail here.
  expect(left).toEqual(['config.yaml', 'config.yaml.lock']);
});

test('comments and entries nobody here knows stay', async () => {
  await writeConfig(
    '# mine\nother: {a: 1}\nextensions:\n  old: {kind: x}\n  off: {later: 1, enabled: true, extension: {type: platform, name: off}}\nNIMBREL_MODEL: m # why\n',
  );
  const store = openConfigStore(root);
  await store.change({ NIMBREL_MODEL: 'n' });
  await store.saveExtension({ type: 'mcp', server: { name: 'My Tool', command: 'x' } }, false);
  await store.enableExtension('mytool', true);
  await store.enableExtension('off', false);
  const text = await readFile(join(root, 'config/config.yaml'), 'utf8');
  expect(text).toContain('# mine\nother: { a: 1 }');
  expect(text).toContain('old: { kind: x }');
  // The flag is set inside the entry, so its unknown field survives.
  expect(text).toContain('off: { later: 1, enabled: false, ');
  expect(text).toContain('NIMBREL_MODEL: n # why');
  // Stored extensions follow the built-in ones; old holds no record and off is disabled, which
  // leaves mytool last.
  expect((await store.enabledExtensions()).at(-1)).toEqual({
    key: 'mytool',
    record: { type: 'mcp', server: { name: 'My Tool', command: 'x' } },
  });
});

test('a new session does without the programs that this system lacks', async () => {
  const store = openConfigStore(root);
  const record = (name: string, command: string, bundled: boolean) => ({
    type: 'mcp',
    server: { name, command },
    bundled,
  });
  await store.saveExtension(record('here', 'node', true), true);
  await store.saveExtension(record('gone', 'orvane-gone.cmd', true), true);
  await store.saveExtension(record('mine', 'my-own-mistake', false), true);
  await store.saveExtension(record('off', 'node', true), false);
  const enabled = (await store.enabledExtensions()).map((extension) => extension.record);
  const names = (await installedOf(enabled)).map(extensionName);
  // gone is missing because it is bundled and its program is not found, off because it is
  // disabled; mine is not bundled and stays.
  expect(names).toEqual(['developer', 'todo', 'summon', 'apps', 'here', 'mine']);
});

test('a removed own extension stays away until it is added again', async () => {
  const store = openConfigStore(root);
  const [developer] = await store.extensions();
  await store.removeExtension('developer');
  expect((await store.extensions()).map(({ key }) => key)).toEqual(['todo', 'summon', 'apps']);
  await store.saveExtension(developer!.record, true);
  // Now a stored entry, developer comes after the built-in ones instead of first.
  expect((await store.extensions()).map(({ key }) => key)).toEqual([
    'todo',
    'summon',
    'apps',
    'developer',
  ]);
});

test('a broken file is neither overwritten nor quoted', async () => {
  const store = openConfigStore(root);
  await store.changeSecrets({ A_KEY: 'first' });
  const path = join(root, 'config/secrets.yaml');
  await writeFile(path, 'A_KEY: first\nB_KEY: "hidden\n');
  const change = store.changeSecrets({ C_KEY: 'x' });
  await expect(change).rejects.toThrow('配置文件 secrets.yaml 第 3 行有误');
  await expect(change).rejects.not.toThrow('hidden');
  expect(await readFile(path, 'utf8')).toBe('A_KEY: first\nB_KEY: "hidden\n');
});

test('secrets lie in a file of the user alone and come before the environment', async () => {
  const store = openConfigStore(root);
  process.env['STORE_TEST_KEY'] = 'outer';
  process.env['NIMBREL_SERVER__SECRET_KEY'] = 'door';
  try {
    expect(await store.secret('STORE_TEST_KEY')).toBe('outer');
    await store.changeSecrets({ STORE_TEST_KEY: 'inner' });
    expect(await store.secret('STORE_TEST_KEY')).toBe('inner');
    // Set in the environment, yet not answered: withoutOwnSecrets takes this variable out.
    expect(await store.secret('NIMBREL_SERVER__SECRET_KEY')).toBeUndefined();
    expectMode(join(root, 'config/secrets.yaml'), 0o600);
  } finally {
    // The environment belongs to the whole process, so the values must go even when an expectation
    // fails.
    delete process.env['STORE_TEST_KEY'];
    delete process.env['NIMBREL_SERVER__SECRET_KEY'];
  }
});
