/*
 * Tries the knowledge extension through the core's own bridge, from a chat's call to the answer of
 * the cloud service. One bridge serves the whole file, while sign-in and the bridge's address are
 * set again before each test, because some tests switch the account or blank the address. Chats
 * are opened inside the tests, after that setup. Where an edit needs the user's consent, a fake
 * window records the questions sent to it and the test answers, or lets them be withdrawn.
 */
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { answerNext, signInAs } from '../../../main/bridge/testing/coreWithCloud.ts';
import { bundledRecord, openBundled, textOf } from '../../../tests/ownExtension.ts';
import { isInstalled } from '../installed.ts';
import type { JsonObject } from '../../contracts.ts';

// The core's bridge and its tools are the real ones, and so is the service's stand-in.
const { closeBridgeServers, startKnowledgeBridge } =
  await import('../../../main/agent-host/toolBridges.ts');
const { answerMessageBox, setMessageBoxFallback, setMessageBoxHost } =
  await import('../../../main/bridge/messageBoxes.ts');
const bridge = await startKnowledgeBridge();
afterAll(closeBridgeServers);
beforeEach(async () => {
  await signInAs('demo');
  vi.stubEnv('ORVANE_KNOWLEDGE_BRIDGE', bridge);
});

/**
 * `ask` is for calls that should succeed, as it parses the answer as JSON. Refusals are plain
 * sentences, so tests that expect one use `call` and read its text.
 */
async function openChat() {
  const { call, source, endTurn } = await openBundled('orvane-knowledge');
  const ask = async (tool: string, input?: JsonObject) =>
    JSON.parse(textOf(await call(tool, input)));
  return { call, source, ask, endTurn };
}

test('a chat lists and reads the library, and finds passages that name their source', async () => {
  const { ask } = await openChat();
  const { files } = await ask('library_list', { query: '周会' });
  // A page of 20 that starts at 0 must name 20 as the next offset, from which a reader can go on.
  const page = await ask('library_read', { file_id: files[0].id, limit: 20 });
  expect(page).toMatchObject({ file: files[0], offset: 0, next_offset: 20 });
  const { hits } = await ask('search', { query: '短视频' });
  expect(hits[0]).toMatchObject({ title: expect.any(String), source: expect.any(String) });
});

test('a question about making a drama is answered with whole documents, the best first', async () => {
  const { ask, call } = await openChat();
  const query = '竖屏粗剪时，跑动的镜头要剪掉多少？';
  const { hits } = await ask('drama_research', { role: 'editor', query });
  // The pattern starts at the document's heading and reaches an item of its checklist, so an
  // excerpt would not pass.
  expect(hits[0]).toEqual({
    title: '从一场戏到四镜粗剪',
    source: 'Orvane',
    text: expect.stringMatching(/^# 从一场戏到四镜粗剪\n[^]*- \[ \] 删掉任何一镜/),
  });
  // A term that occurs in no document scores 0 everywhere, and hits need a score above 0. An
  // unknown role, by contrast, fails the call.
  expect(await ask('drama_research', { query: 'zzz' })).toEqual({ hits: [] });
  expect((await call('drama_research', { role: 'cook', query })).failed).toBe(true);
});

test('a cut is checked for continuity, length and subtitles', async () => {
  const { ask } = await openChat();
  const scene = '江边，夜';
  const wet = { 知夏的外套: '灰色，湿' };
  // The second shot dries the coat without a word and is reported. The third makes it wet again
  // but lists the change, so only its repeated number is a fault. The blue coat belongs to another
  // scene and is not compared.
  const shots = [
    { number: '3-07', scene, seconds: 4, state: wet },
    { number: '3-08', scene, seconds: 3, state: { 知夏的外套: '灰色，干' } },
    { number: '3-08', scene, seconds: 2, state: wet, changes: ['知夏的外套'] },
    { number: '3-09', scene: '旅馆，夜', seconds: 3, state: { 知夏的外套: '蓝色' } },
    {
      number: '3-10',
      seconds: 2,
      subtitles: [
        { text: '我爸八年前就淹死了，你不知道吗？', from: 0.2, to: 1.4 },
        { text: '谁？', from: 1, to: 2.5 },
      ],
    },
  ];
  const { seconds, problems } = await ask('drama_check', { shots, planned_seconds: 10 });
  expect(seconds).toBe(14);
  // The order counts: problems follow the shots, and the total comes last. The first subtitle has
  // 14 characters without punctuation in 1.2 seconds, so 11.7 a second; the second ends at 2.5 in
  // a shot of 2 seconds and starts before 1.4.
  expect(problems).toEqual([
    { shot: '3-08', problem: '知夏的外套在 3-07 是“灰色，湿”，这里是“灰色，干”' },
    { shot: '3-08', problem: '镜号重复' },
    { shot: '3-10', problem: expect.stringMatching(/每秒 11\.7 字，来不及读$/) },
    { shot: '3-10', problem: '字幕“谁？”超出镜头 0.5 秒' },
    { shot: '3-10', problem: '字幕“谁？”与上一条字幕重叠' },
    { problem: '总时长 14 秒，比计划长 4 秒' },
  ]);
});

test('a chat reads the knowledge of an enterprise, and its refusals are told', async () => {
  const { ask, call } = await openChat();
  const { items } = await ask('enterprise_knowledge_list', { query: '产品资料' });
  const { project_id } = items[0];
  const documents = (await ask('enterprise_knowledge_list', { project_id })).items;
  const place = { project_id, document_id: documents[0].document_id };
  const { revision, text } = await ask('enterprise_knowledge_read', place);
  // The 9,000 added characters make the old text something the document does not contain, so no
  // match can be found and the edit is refused.
  const edit = { ...place, revision, old_text: `${text}${'长'.repeat(9_000)}`, new_text: '' };
  const refused = await call('enterprise_knowledge_edit', edit);
  expect([refused.failed, textOf(refused)]).toEqual([true, expect.stringContaining('唯一匹配')]);
  // The service's own message must reach the chat word for word, even with status 503.
  answerNext('/orvane/enterprise', { message: '企业服务维护中' }, 503);
  expect(textOf(await call('enterprise_knowledge_list'))).toBe('企业服务维护中');
});

test('an edit is saved by a click; a stop and 90 seconds withdraw its question', async () => {
  const events: unknown[][] = [];
  const frame = {};
  const send = (...event: unknown[]) => void events.push(event);
  const page = { isDestroyed: () => false, mainFrame: frame, send } as never;
  setMessageBoxHost(page, frame as never, true);
  setMessageBoxFallback(() => ({ isDestroyed: () => false, webContents: page }) as never);
  const limit = new AbortController();
  // The real function is kept before the spy replaces it; calling `AbortSignal.timeout` inside the
  // mock would call the mock again without end. Only the limit of 90 seconds is put in the test's
  // hands, and other timeouts run as usual.
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  const patience = vi.spyOn(AbortSignal, 'timeout');
  patience.mockImplementation((ms) => (ms === 90_000 ? limit.signal : timeout(ms)));
  onTestFinished(() => patience.mockRestore());

  const { ask, call, endTurn } = await openChat();
  const { items } = await ask('enterprise_knowledge_list');
  const { project_id } = items[0];
  const documents = (await ask('enterprise_knowledge_list', { project_id })).items;
  const place = { project_id, document_id: documents[0].document_id };
  const { revision, text } = await ask('enterprise_knowledge_read', place);
  const change = { ...place, revision, old_text: text, new_text: '新的正文' };
  const edit = call('enterprise_knowledge_edit', change);
  await expect.poll(() => events).toHaveLength(1);
  // An event holds its channel, the id of the question and the question itself. The id is needed
  // to answer it, and to see later which question was withdrawn.
  const [, id, question] = events[0]!;
  // Both the default and the cancel button are number 0, so dismissing the box saves nothing. Only
  // response 1 stands for saving.
  expect(question).toMatchObject({ buttons: ['取消', '保存修改'], defaultId: 0, cancelId: 0 });
  answerMessageBox(page, frame as never, id, { response: 1, checkboxChecked: false });
  expect(JSON.parse(textOf(await edit))).toMatchObject({ updated: true });

  const next = await ask('enterprise_knowledge_read', place);
  expect(next.text).toBe('新的正文');
  // The saved edit has changed the document, so the next one is built on the revision and text
  // that were just read.
  const again = { ...change, revision: next.revision, old_text: '新的', new_text: '旧的' };
  // Not awaited, because the turn ends while the question is still open. What counts is the cancel
  // event with that question's id.
  void call('enterprise_knowledge_edit', again);
  await expect.poll(() => events).toHaveLength(2);
  endTurn();
  await expect.poll(() => events[2]).toEqual(['orvane-message-box:cancel', events[1]![1]]);
  const late = call('enterprise_knowledge_edit', again);
  await expect.poll(() => events).toHaveLength(4);
  // Questions share this one signal, so it may be aborted only after the last of them has
  // appeared. The sixth event then carries the id of the fourth, counted from the edit that was
  // saved.
  limit.abort();
  expect(textOf(await late)).toBe('用户取消保存。');
  expect(events.at(-1)).toEqual(['orvane-message-box:cancel', events[3]![1]]);
});

test('a chat works for the account that was signed in when its latest message came', async () => {
  const earlier = await openChat();
  await earlier.ask('library_list');
  await signInAs('demo-editor');
  const refused = await earlier.call('library_list');
  expect(textOf(refused)).toBe('账号已变化，请重新打开对话。');
  expect(await (await openChat()).ask('library_list')).toMatchObject({ total: 0 });
  // `begin` marks a new message in the old chat, which then takes on the account now signed in.
  // Its empty library tells it from the first account's.
  earlier.source.begin?.();
  expect(await earlier.ask('library_list')).toMatchObject({ total: 0 });
});

test('without a bridge there are no tools and no error', async () => {
  // Overrides the address set before each test, and must happen before the chat is opened.
  vi.stubEnv('ORVANE_KNOWLEDGE_BRIDGE', '');
  expect((await openChat()).source.tools()).toEqual([]);
  expect(await isInstalled(bundledRecord('orvane-knowledge'))).toBe(false);
});
