import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { JsonObject } from '../../contracts.ts';
import { openApps } from './apps.ts';
import { appMethods } from './methods.ts';

beforeEach(() => {
  const root = mkdtempSync(join(tmpdir(), 'apps-'));
  vi.stubEnv('NIMBREL_PATH_ROOT', root);
  return () => rmSync(root, { recursive: true });
});

const html = '<!doctype html><title>Tea / Timer</title><script>1</script>';
const clock = { name: '时钟', description: '</script> 报时', html, width: 300 };

const ask = (method: string, params = {}) => appMethods[`apps/${method}`]!(params);
const listed = async () => ((await ask('list')) as { apps: JsonObject[] }).apps;
const call = (tool: string, input: JsonObject) =>
  openApps().call(`apps__${tool}`, input, {
    sessionId: 's1',
    workingDir: '',
    signal: new AbortController().signal,
    notify() {},
  });

test('an app comes back from its export as it was, beside the one of its name', async () => {
  await call('create_app', clock);
  await call('update_app', { name: '时钟', height: 400 });
  await ask('import', (await ask('export', { name: '时钟' })) as object);
  await ask('import', { html });
  const same = { description: clock.description, text: html, width: 300, height: 400 };
  const apps = await listed();
  expect(apps).toMatchObject([
    { name: 'tea-timer', text: html, width: 800, mcpServers: ['apps'], deletable: true },
    { name: '时钟', ...same },
    { name: '时钟-2', ...same },
  ]);
  const page = await openApps().readResource?.(String(apps[1]?.['uri']));
  expect(page).toMatchObject({ contents: [{ text: html }] });

  await ask('delete', { name: '时钟' });
  expect((await listed()).map(({ name }) => name)).toEqual(['tea-timer', '时钟-2']);
});

test('what an app stores is kept until the app is deleted, and for no other app', async () => {
  await call('create_app', clock);
  await call('create_app', { ...clock, name: 'other' });
  const storage = (action: string, name: string, ...changes: [string, string | null][]) =>
    ask(`storage/${action}`, { uri: `ui://apps/${encodeURIComponent(name)}`, changes });
  // A page that leaves does not wait for an answer.
  await Promise.all([
    storage('change', '时钟', ['a', '1'], ['b', '0']),
    storage('change', '时钟', ['__proto__', '\ud800'], ['b', '1']),
    storage('change', '时钟', ['a', null], ['b', '2']),
  ]);
  await call('update_app', { name: '时钟', html: `${html}<p>` });
  const { data } = (await storage('read', '时钟')) as { data: string };
  expect(new Map(JSON.parse(data))).toEqual(
    new Map([
      ['b', '2'],
      ['__proto__', '\ud800'],
    ]),
  );
  expect(await storage('read', 'other')).toEqual({ data: '[]' });

  expect(await call('delete_app', { name: '时钟' })).toMatchObject({ failed: false });
  // The window of the deleted app may still be closing.
  await expect(storage('change', '时钟', ['a', '3'])).rejects.toThrow('没有名为');
  await call('create_app', clock);
  expect(await storage('read', '时钟')).toEqual({ data: '[]' });
  await expect(storage('read', '../apps/other')).rejects.toThrow('没有名为');
});

test('of two apps made under one name at once, one is refused', async () => {
  const outcomes = await Promise.all([call('create_app', clock), call('create_app', clock)]);
  expect(outcomes.filter(({ failed }) => failed)).toHaveLength(1);
});

test('no name leads out of the folder, and what is no page is not stored', async () => {
  await call('create_app', clock);
  const name = '../apps/时钟';
  for (const wrong of [{ name }, { name: 'nul' }, { name: 'other', html: 'words' }]) {
    expect(await call('create_app', { ...clock, ...wrong })).toMatchObject({ failed: true });
  }
  await expect(ask('delete', { name })).rejects.toThrow('没有名为');
  await expect(ask('export', { name })).rejects.toThrow('没有名为');
  await expect(ask('import', { html: '{"a":1}' })).rejects.toThrow('不是完整的 HTML');
  expect(await listed()).toHaveLength(1);
});
