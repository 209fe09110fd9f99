/*
 * Exercises the phone link from the window's side and the phone's side at once. `ask` and `result`
 * send operations through the real request handler, while `phone` and `seen` act on and inspect
 * the test cloud through its control address. Message boxes are replaced by a recorder that
 * answers at once. The tests share one caller, one data folder and one mutable `session`, so the
 * setup before each test has to undo an earlier binding.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { chatCaller, cloud, folder, signInAs } from '../../bridge/testing/coreWithCloud.ts';

/**
 * `isAgreed` decides the next answer, and `asked` keeps the text of each question.
 */
const box = { isAgreed: true, asked: [] as string[] };
// `doMock` is not hoisted, so it affects only modules imported later. That is why the handlers are
// loaded by dynamic imports below it.
vi.doMock('../../bridge/messageBoxes.ts', () => ({
  withMessageBoxWindow: (_window: unknown, work: () => unknown) => work(),
  showRendererMessageBox: async ({ message, detail }: { message: string; detail: string }) => {
    box.asked.push(`${message}\n${detail}`);
    return { response: box.isAgreed ? 1 : 0 };
  },
}));
const { workbenchHandlers } = await import('../../bridge/workbenchHandlers.ts');
const { readProfile } = await import('../owner.ts');
const { dialog } = await import('electron');

const DEFAULT_REFUSAL = { error: '共享参数无效，请刷新后重试。' };
const linkFolder = join(folder, 'mobile-links-v1');
const caller = chatCaller();
const session = { sessionId: 's1', workingDir: '', project: '' };
const message = (id: string, content = '你好') => ({ role: 'user', id, content });

/**
 * Fields in `more` come last and so can override the session, as the test with another
 * `workingDir` does.
 */
async function ask(op: string, more: object = {}) {
  const payload = { op, spaceId: null, ...session, ...more };
  return workbenchHandlers.orvaneWorkbenchRequest(
    caller,
    'workbench',
    'mobile-link',
    payload,
    'demo',
  );
}
const result = async (op: string, more?: object) => (await ask(op, more)).result as any;

async function phone(action: string, more: object = {}) {
  const headers = { 'X-Control-Key': cloud.controlKey };
  const body = JSON.stringify({ account: 'demo', action, ...more });
  const reply = await fetch(`${cloud.origin}/__control/phone/act`, {
    method: 'POST',
    headers,
    body,
  });
  return ((await reply.json()) as { data: unknown }).data;
}
async function seen() {
  const headers = { 'X-Control-Key': cloud.controlKey };
  const reply = await fetch(`${cloud.origin}/__control/phone/state?account=demo`, { headers });
  return ((await reply.json()) as { data: any }).data;
}

const wish = { title: '周报', mode: 'snapshot', expiresIn: 3_600, messages: [message('m1')] };
const bind = () => result('register', { deviceName: '办公室' });

beforeEach(async () => {
  Object.assign(box, { isAgreed: true, asked: [] });
  await signInAs('demo');
  // Fills the remembered owner after the sign-in, which had cleared it if the account was
  // switched.
  await readProfile();
  const { deviceId } = await result('state');
  // The binding is kept in a file and outlives a test; without this the next one would not start
  // unbound.
  if (deviceId) await result('disconnect', { deviceId });
});

test('only what the user has ticked and agreed to reaches the phone, until it is revoked', async () => {
  expect(await ask('share', wish)).toEqual({ error: '请先绑定这台电脑。' });
  await bind();
  box.isAgreed = false;
  expect(await ask('share', wish)).toEqual({ error: '已取消，本次未授权。' });
  expect((await seen()).shares).toEqual([]);
  box.isAgreed = true;
  // The same wish with a file path in its text; it is refused although the user would agree.
  const secret = { ...wish, messages: [message('m1', '见 /etc/passwd')] };
  expect(await ask('share', secret)).toEqual({
    error: '请检查所选文字的长度、路径和敏感内容。',
  });
  const { shareId } = await result('share', wish);
  expect((await seen()).shares).toMatchObject([{ id: shareId, rows: [{ id: 'm1', seq: 1 }] }]);
  expect(box.asked.at(-1)).toContain('周报 · 1 条已选消息 · 0 个资料库引用 · 1 小时');
  expect(await ask('share', wish)).toEqual({ error: '已有授权，请先刷新并撤销旧共享。' });
  expect((await result('state')).share).toMatchObject({ shareId, version: 1, autoText: false });
  await result('revoke', { shareId });
  expect((await seen()).shares).toEqual([]);
});

// Each row spoils an otherwise valid wish in one respect: no messages, an unknown mode, too short
// a time, a malformed file id, or files combined with automatic texts.
test.each([
  { messages: [] },
  { mode: 'live' },
  { expiresIn: 60 },
  { fileIds: ['../a'] },
  { mode: 'sync', autoText: true, fileIds: ['a'.repeat(32)], baseline: [] },
])('a share with %j is refused before anybody is asked', async (more) => {
  await bind();
  // Empties the record after binding, so the final check concerns the share alone.
  box.asked = [];
  expect(await ask('share', { ...wish, ...more })).toHaveProperty('error');
  expect(box.asked).toEqual([]);
});

test('new texts go out by themselves, older ones never', async () => {
  await bind();
  const auto = { autoText: true, baseline: ['old'] };
  const { shareId } = await result('share', { ...wish, mode: 'sync', messages: [], ...auto });
  const { grants, owner } = await result('auto-state');
  // The moment of the grant as the service of this test reports it; the messages below are dated
  // relative to it.
  const { since } = grants[0];
  const sync = (messages: object[], more = {}) => {
    return ask('auto-sync', {
      shareId,
      owner,
      since,
      afterSeq: 0,
      expectedVersion: 0,
      messages,
      ...more,
    });
  };
  const old = { error: '只能自动同步授权后的新消息。' };
  expect(await sync([{ ...message('old'), created: since }])).toEqual(old);
  // A part of an old message counts as old too, even though `old:part1` itself is not in the
  // baseline.
  expect(await sync([{ ...message('old:part1'), created: since }])).toEqual(old);
  // One second before the grant is too early, while the accepted message further down is dated
  // exactly at `since`.
  expect(await sync([{ ...message('new'), created: since - 1 }])).toEqual(old);
  expect(await sync([], { workingDir: '/elsewhere' })).toEqual({ error: '自动同步授权已变更。' });
  const sent = await sync([{ ...message('new'), created: since }]);
  expect(sent.result).toMatchObject({ version: 1, nextSeq: 1, hasMore: false });
  // The assistant's answer is not written here; the test cloud adds it, so the next page holds two
  // messages after sequence 1.
  await phone('write', { shareId, text: '在吗' });
  const { result: page } = await sync([], { afterSeq: 1 });
  expect(page).toMatchObject({
    messages: [{ origin: 'cloud', content: '在吗' }, { role: 'assistant' }],
  });
});

test('operations wait for the one before them, unless that one waits for the user', async () => {
  await bind();
  const auto = { mode: 'sync', autoText: true, baseline: [] };
  const { shareId } = await result('share', { ...wish, ...auto });
  const { grants, owner } = await result('auto-state');
  const sync = { shareId, owner, since: grants[0].since, afterSeq: 0, messages: [] };
  let revoked: Promise<unknown> | undefined;
  // Starts the revocation without awaiting it: it queues behind the running sync, and waiting for
  // it here could hold up both.
  const later = async () => void (revoked = ask('revoke', { shareId }));
  cloud.disturbNext({ area: 'workbench', action: 'session-sync' }, { meanwhile: later });
  // Version 1 shows that the sync finished undisturbed, though the revocation was requested in the
  // middle of it.
  expect(await ask('auto-sync', sync)).toHaveProperty('result.version', 1);
  expect(await revoked).toEqual({ result: {} });
});

test('a computer whose record cannot be read can be bound anew', async () => {
  await bind();
  const [name = ''] = readdirSync(linkFolder);
  // The record must be sealed on disk: not even the name of the token's field may be legible.
  expect(readFileSync(join(linkFolder, name), 'utf8')).not.toContain('deviceToken');
  writeFileSync(join(linkFolder, name), 'damaged');
  // Damage is not reported as an error but counts as unbound, which leaves the way open for
  // binding again.
  expect((await result('state')).deviceId).toBeUndefined();
  expect(await bind()).toHaveProperty('deviceId');
});

test('a computer that was revoked on the phone is no longer bound', async () => {
  const { deviceId } = await bind();
  await phone('revoke', { deviceId });
  expect(await result('state')).not.toHaveProperty('deviceId');
  // Asking for the state also deletes the local record once the service no longer knows the
  // device.
  expect(readdirSync(linkFolder)).toEqual([]);
});

test('approved reports become new files of the granted project, and nothing else', async () => {
  const project = join(folder, 'project');
  mkdirSync(project);
  // Changes the shared session in place, so later calls to `ask` name this project without passing
  // it.
  Object.assign(session, { workingDir: project, project });
  vi.spyOn(dialog, 'showOpenDialog').mockResolvedValue({ canceled: false, filePaths: [project] });
  await bind();
  const { shareId } = await result('share', { ...wish, reports: true });

  async function approve(fileName: string, text = '# 周报\n') {
    await phone('approve', { shareId, fileName, text });
    const { handle } = await result('claim');
    const answer = await ask('execute', { handle });
    // A handle works once; a second attempt gets the general refusal instead of writing again.
    expect(await ask('execute', { handle })).toEqual(DEFAULT_REFUSAL);
    return (answer.result as { status: string }).status;
  }
  expect(await approve('周报.md')).toBe('saved');
  expect(readFileSync(join(project, '周报.md'), 'utf8')).toBe('# 周报\n');
  // The second report has the same name but other text; it must not replace the first.
  expect(await approve('周报.md', '另一份')).toBe('conflict');
  // In turn a path out of the project, a reserved Windows device name, another file type and a
  // subfolder.
  for (const name of ['../x.md', 'con.md', 'a.txt', 'a/b.md']) {
    expect(await approve(name), name).toBe('failed');
  }
  expect((await seen()).tasks.map(({ outcome }: any) => outcome)).toEqual([
    'saved',
    'conflict',
    'failed',
    'failed',
    'failed',
    'failed',
  ]);

  // The window closes once the file is there, before anything is written into it.
  await phone('approve', { shareId, fileName: '半份.md', text: '正文' });
  const { handle } = await result('claim');
  // Closing is tied to the file's appearance, so authorisation is lost exactly between creating
  // and filling it.
  const isClosed = () => readdirSync(project).includes('半份.md');
  const assertAuthorized = () => {
    if (isClosed()) throw new Error('closed');
  };
  const closing = { ...chatCaller(), assertAuthorized };
  const payload = { op: 'execute', spaceId: null, ...session, handle };
  const args = ['workbench', 'mobile-link', payload, 'demo'] as const;
  await workbenchHandlers.orvaneWorkbenchRequest(closing, ...args).catch(() => undefined);
  // The empty file must have been removed again, leaving only the first report.
  expect(readdirSync(project)).toEqual(['周报.md']);

  // A new folder now stands at the granted path. The grant holds for the folder that was chosen,
  // not for whatever bears its name, so nothing may be written.
  renameSync(project, `${project}-old`);
  mkdirSync(project);
  expect(await approve('新.md')).toBe('failed');
  expect(readdirSync(project)).toEqual([]);
});
