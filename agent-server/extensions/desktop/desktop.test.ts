import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { bundledRecord, openBundled, textOf } from '../../../tests/ownExtension.ts';
import { buildExecutable } from '../../../tools/buildExecutable.ts';
import { rmSync } from '../../config/busyFiles.ts';
import type { JsonObject } from '../../contracts.ts';
import { openDesktop } from './desktop.ts';

/** Plays PowerShell on a machine with a wide screen to the left of the main one. */
const POWERSHELL = `#!${process.execPath}
const { appendFileSync } = require('node:fs');
const log = (entry) => appendFileSync(process.env.DESKTOP_LOG, JSON.stringify(entry) + '\\n');
log({ started: process.argv.slice(2).join(' ') });
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const request = JSON.parse(line);
  log(request);
  if (request.text === 'break') {
    process.stderr.write('Add-Type : blocked by policy');
    process.exitCode = 1;
    return process.stdin.destroy();
  }
  if (request.text === 'hang') return;
  const picture = { picture: '/9j/', width: 1600, height: 900, left: -3200, top: 100, scale: 0.5, screens: 2 };
  const answers = {
    screenshot: { result: { window: '记事本', ...picture } },
    focus: { refusal: 'no window' },
  };
  console.log(JSON.stringify(answers[request.action] ?? { result: { window: '记事本' } }));
});
`;

const programs = mkdtempSync(join(tmpdir(), 'desktop-programs-'));
beforeAll(() => {
  const program = join(programs, 'powershell.exe');
  const script = process.platform === 'win32' ? join(programs, 'powershell.cjs') : program;
  writeFileSync(script, POWERSHELL, { mode: 0o755 });
  if (script !== program) buildExecutable(script, program);
});
afterAll(() => rmSync(programs, { recursive: true }));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'desktop-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  vi.stubEnv('PATH', programs + delimiter + process.env['PATH']);
  vi.stubEnv('DESKTOP_LOG', join(folder, 'log'));
});

const heard = (): JsonObject[] =>
  readFileSync(join(folder, 'log'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as JsonObject);

function openChat() {
  const source = openDesktop(bundledRecord('orvane-desktop'), 'win32');
  onTestFinished(() => source.close());
  const listed = (tool: string) => `orvane-desktop__desktop_${tool}`;
  const place = { sessionId: 's1', workingDir: folder, notify: () => {} };
  return {
    inspect: (tool: string, input: JsonObject) => source.inspect!(listed(tool), input, folder),
    call: (tool: string, input: JsonObject = {}, signal = new AbortController().signal) =>
      source.call(listed(tool), input, { ...place, signal }),
  };
}

test('one PowerShell gets every value as data, and places as they are on the screen', async () => {
  const { call } = openChat();
  const shown = await call('screenshot', { screen: 2, filename: '桌面.jpg' });
  expect(shown.content[1]).toMatchObject({ content: { type: 'image', data: '/9j/' } });
  expect(readFileSync(join(folder, '桌面.jpg'), 'base64')).toBe('/9j/');
  await call('click', { x: 10, y: 899, count: 2 });
  const typed = `'; Stop-Computer #"$(calc)\r\n好`;
  expect(textOf(await call('type', { text: typed }))).toContain('记事本');
  await call('press_keys', { keys: 'Ctrl+Shift++' });
  const [{ started }, ...requests] = heard() as [JsonObject, ...JsonObject[]];
  expect(started).not.toMatch(/Stop-Computer|calc/);
  expect(requests).toEqual([
    { action: 'screenshot', screen: 2 },
    { action: 'click', x: -3179, y: 1899, button: 'left', count: 2 },
    { action: 'type', text: typed.replace('\r', '') },
    { action: 'keys', keys: [17, 16, 187] },
  ]);
});

test('a refusal, an end and a stop are told, and the next step starts anew', async () => {
  const { call } = openChat();
  const outcomeOf = async (...step: Parameters<typeof call>) => {
    const outcome = await call(...step);
    return `${outcome.failed} ${textOf(outcome)}`;
  };
  expect(await outcomeOf('focus_window', { title: '画图' })).toMatch(/true 没有找到这个窗口/);
  expect(await outcomeOf('type', { text: 'break' })).toMatch(/true 电脑控制没有运行[^]*by policy/);
  const turn = new AbortController();
  const hanging = outcomeOf('type', { text: 'hang' }, turn.signal);
  await expect.poll(() => heard().at(-1)).toMatchObject({ text: 'hang' });
  turn.abort();
  expect(await hanging).toMatch(/true 已停止/);
  expect(await outcomeOf('type', { text: '好' })).toMatch(/false 已完成/);
  expect(heard().filter(({ started }) => started)).toHaveLength(3);
});

test('nobody is asked about a step that cannot be done', async () => {
  const { call, inspect } = openChat();
  await expect(inspect('click', { x: 1, y: 1 })).rejects.toThrow('请先截取屏幕');
  await call('screenshot');
  await expect(inspect('click', { x: 1600, y: 1 })).rejects.toThrow('不在最近一次截图中');
  await expect(inspect('press_keys', { keys: 'Ctrl+Foo' })).rejects.toThrow('Foo');
  expect(await inspect('screenshot', {})).toMatchObject({ isSensitive: true });
  // A warning keeps a call from being allowed for the whole chat, whatever is in front by then.
  expect((await inspect('press_keys', { keys: 'Enter' })).warning).toContain('最前面的窗口');
});

test.skipIf(process.platform === 'win32')('other systems get a sentence and no tools', async () => {
  const { source } = await openBundled('orvane-desktop');
  expect([source.tools(), await source.instructions?.('')]).toEqual([
    [],
    expect.stringContaining('只能在 Windows'),
  ]);
});
