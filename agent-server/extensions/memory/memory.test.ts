import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { JsonObject } from '../../contracts.ts';
import { openMemory } from './memory.ts';
import { personalMemoryFolder } from './memoryFiles.ts';

let folder: string;
let settings: { owner: string; isOn: boolean };
const config = {
  read: async () => settings.owner,
  enabledExtensions: async () =>
    settings.isOn ? [{ key: 'memory', record: { type: 'builtin', name: 'memory' } }] : [],
};
let project: string;

beforeEach(async () => {
  settings = { owner: 'one', isOn: true };
  folder = await mkdtemp(join(tmpdir(), 'memory-'));
  project = join(folder, 'project');
  await mkdir(project);
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  vi.stubEnv('HOME', folder);
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

async function call(tool: string, input: JsonObject, workingDir = project): Promise<string> {
  const context = {
    sessionId: 's1',
    workingDir,
    signal: new AbortController().signal,
    notify: () => undefined,
  };
  const outcome = await openMemory(config).call(`memory__${tool}`, input, context);
  return JSON.stringify(outcome.content);
}

test('memories go into the files that the user can edit, and into every conversation', async () => {
  const path = join(personalMemoryFolder(), '偏好.txt');
  await call('remember', { category: '偏好', content: ' 以后用中文\n回答。 ' });
  await call('remember', { category: '偏好', content: '喜欢表格' });
  expect(await call('remember', { category: '别的', content: '以后用中文回答' })).toContain(
    'already',
  );
  expect(await readFile(path, 'utf8')).toBe('以后用中文 回答。\n喜欢表格\n');
  await call('remember', { category: 'build', content: 'Use make', scope: 'project' });
  expect(await readFile(join(project, '.nimbrel/memory/build.txt'), 'utf8')).toBe('Use make\n');
  expect(await call('recall', { category: 'Build' })).toContain('Use make');
  expect(await call('recall', { category: '习惯' })).toContain('偏好, build');
  expect(await openMemory(config).instructions?.(project)).toContain(
    '[偏好]\n以后用中文 回答。\n喜欢表格\n\n[build]\nUse make',
  );
  await call('forget', { category: '偏好', content: '喜欢表格。' });
  expect(await readFile(path, 'utf8')).toBe('以后用中文 回答。\n');
});

test('what a chat is told stays the same until the account changes or memory is switched off', async () => {
  const chat = openMemory(config);
  const told = async () =>
    /Remembered so far[^]*/.exec((await chat.instructions?.(project)) ?? '')?.[0];
  await call('remember', { category: 'a', content: 'tea' });
  expect(await told()).toMatch(/tea$/);
  await call('remember', { category: 'a', content: 'milk' });
  expect(await told()).toMatch(/tea$/);
  settings.owner = 'two';
  expect(await told()).toMatch(/tea\nmilk$/);
  settings.isOn = false;
  expect([await chat.instructions?.(project), chat.tools()]).toEqual(['', []]);
  // The switch counts at once only for this chat.
  const other = openMemory(config);
  expect(await other.instructions?.(project)).toContain('milk');
  settings.isOn = true;
  expect(await told()).toMatch(/milk$/);
  expect(chat.tools()).toHaveLength(3);
});

test('what several sessions remember at once all stays', async () => {
  const facts = ['one', 'two', 'three', 'four'];
  await Promise.all(facts.map((content) => call('remember', { category: 'facts', content })));
  const kept = await readFile(join(personalMemoryFolder(), 'facts.txt'), 'utf8');
  expect(kept.trim().split('\n').toSorted()).toEqual(facts.toSorted());
});

test('a category of Chinese text is full before it would vanish from the list', async () => {
  await call('remember', { category: '笔记', content: '甲'.repeat(20_000) });
  const more = await call('remember', { category: '笔记', content: '乙'.repeat(20_000) });
  expect(more).toContain('这个分类已写满');
  expect(await call('recall', {})).toContain('甲甲');
  expect(await openMemory(config).instructions?.(project)).toMatch(/There is more: .*recall/);
});

test('what the user has saved in another encoding stays', async () => {
  const path = join(personalMemoryFolder(), '偏好.txt');
  await mkdir(personalMemoryFolder(), { recursive: true });
  await writeFile(path, Buffer.from('cfb2bbb6b2e8', 'hex'));
  await call('remember', { category: '偏好', content: '早睡' });
  expect(await readFile(path, 'utf8')).toBe('喜欢茶\n早睡\n');
  const damaged = Buffer.concat([Buffer.from('喜欢茶\n早睡\n'), Buffer.of(0xff)]);
  for (const unknown of [Buffer.from('636166e92081', 'hex'), damaged]) {
    await writeFile(path, unknown);
    await call('remember', { category: '偏好', content: '早起' });
    await call('forget', { category: '偏好', content: '早睡' });
    expect(await readFile(path)).toEqual(unknown);
  }
});

test('a write never leaves the memory folders', async () => {
  await writeFile(join(folder, 'secret.txt'), 'x');
  await symlink(folder, join(project, '.nimbrel'));
  const project1 = { category: 'a', content: 'b', scope: 'project' };
  expect(await call('remember', project1)).toContain('项目记忆目录不可用');
  expect(await call('remember', project1, folder)).toContain('请先选择具体项目目录');
  expect(await call('remember', { category: '../../secret', content: 'b' })).toContain('无效');
  expect(await call('forget', { category: '../../secret' })).toContain('无效');
  expect(await readFile(join(folder, 'secret.txt'), 'utf8')).toBe('x');
});
