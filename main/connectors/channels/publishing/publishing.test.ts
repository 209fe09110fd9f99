import { hash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { originMapOf, startDouble } from '../../../../standins/services/services.ts';
import { createWeChat } from '../../../../standins/services/weChat.ts';
import type { Consent } from '../../confirmWithin.ts';

const weChat = await startDouble(createWeChat());
afterAll(() => weChat.stop());
vi.stubEnv('ORVANE_ORIGIN_MAP', originMapOf([weChat]));
const confirm = vi.fn<(consent: Consent) => Promise<boolean>>();
vi.doMock('../../confirmWithin.ts', () => ({ confirmWithin: confirm }));
await import('../../../bridge/testing/coreWithCloud.ts');
const { secureStorePath, writeSecureStore } = await import('../../../cloud/secureStore.ts');
const { runChannelOperation } = await import('../channelOperations.ts');
const { normaliseArticleList } = await import('./articleLists.ts');
const { readMassSendStatistics } = await import('./massSendStatistics.ts');

const { appId, secret, account } = weChat.double;
const run = (operation: string, data: object = {}) =>
  runChannelOperation('lin', operation, { account: appId, authorization: 'manual', ...data });
await run('connect', { appId, secret });
beforeEach(() => void confirm.mockReset().mockResolvedValue(true));

const SUBMIT = '/cgi-bin/freepublish/submit';
const ADD_DRAFT = '/cgi-bin/draft/add';
const TOKEN = '/cgi-bin/stable_token';
const countOf = (path: string) => weChat.requests.filter((request) => request.path === path).length;

const byPage = (mediaId: string) => () => run('publishWeChat', { mediaId });
const byAgent =
  (title: string, more = {}) =>
  () =>
    run('agentSubmitWeChat', { mode: 'publish', title, body: '第一段\n\n第二段', ...more });

test.each([
  ['the page', byPage('demo-draft-1'), undefined],
  ['the agent before its draft', byAgent('甲'), '/cgi-bin/material/add_material'],
  ['the agent before its publication', byAgent('乙'), ADD_DRAFT],
])('%s cannot reach WeChat: the next try publishes once', async (_, publish, lastHeard) => {
  const breakOff = async () => weChat.disturbNext(TOKEN, { connection: 'unheard' });
  if (lastHeard) weChat.disturbNext(lastHeard, { meanwhile: breakOff });
  else await breakOff();
  await expect(publish()).rejects.toThrow('请检查网络后重试');
  const before = countOf(SUBMIT);
  const done = await publish();
  expect(await publish()).toMatchObject(done as object);
  expect(countOf(SUBMIT)).toBe(before + 1);
});

test.each([
  ['the page publishes', byPage('demo-draft-2'), SUBMIT],
  ['the agent publishes', byAgent('丙'), SUBMIT],
  ['the agent makes a draft', byAgent('丁'), ADD_DRAFT],
])('%s and the answer is lost: the next try sends nothing', async (_, publish, path) => {
  weChat.disturbNext(path, { connection: 'unanswered' });
  await expect(publish()).rejects.toThrow(/待核实|请先到公众号草稿箱核对/);
  const before = weChat.requests.length;
  await expect(publish()).rejects.toThrow('待核实');
  expect(weChat.requests.length).toBe(before);
});

test('a refused publication leaves a draft, which the next try publishes', async () => {
  weChat.disturbNext(SUBMIT, { answer: { body: { errcode: 48001 } } });
  const refused = await byAgent('戊')();
  expect(refused).toMatchObject({
    status: 'draft_saved',
    reason: expect.stringContaining('48001'),
  });
  const { mediaId } = refused as { mediaId: string };
  const drafts = countOf(ADD_DRAFT);
  const published = await byAgent('戊')();
  expect(published).toMatchObject({ status: 'submitted', mediaId });
  expect(countOf(ADD_DRAFT)).toBe(drafts);
  const { id } = published as { id: string };
  const status = await run('agentWeChatSubmissionStatus', { mode: 'publish', id });
  expect(status).toEqual({ mode: 'publish', id, status: 0 });
  await expect(run('agentWeChatSubmissionStatus', { mode: 'mass', id: '1' })).rejects.toThrow(
    '找不到当前公众号',
  );
});

test('the default cover is uploaded once, and anew when WeChat has lost it', async () => {
  const uploads = () => countOf('/cgi-bin/material/add_material');
  const before = uploads();
  await byAgent('己')();
  account.pictures = account.pictures.filter((id) => id === 'demo-cover');
  await expect(byAgent('庚')()).rejects.toThrow('40007');
  await byAgent('庚')();
  expect(uploads()).toBe(before + 1);
});

test('a mass send asks each time until it is sent, and keeps all digits of its id', async () => {
  const sendToAll = byAgent('辛', { mode: 'mass' });
  confirm.mockResolvedValueOnce(false);
  await expect(sendToAll()).rejects.toThrow('已取消群发。');
  const sent = await sendToAll();
  expect(sent).toMatchObject({ id: expect.stringMatching(/^900719925474\d{4}$/) });
  expect(await sendToAll()).toEqual(sent);
  expect(confirm).toHaveBeenCalledTimes(2);
});

test('a draft is published or sent to all, never both', async () => {
  const [published, sent] = [{ mediaId: 'demo-draft-3' }, { mediaId: 'demo-draft-4' }];
  confirm.mockResolvedValueOnce(false);
  const { title } = account.drafts.find(({ media_id: id }) => id === 'demo-draft-3')!.articles[0]!;
  expect(await run('publishWeChat', { ...published, title: '别的文章' })).toEqual({
    cancelled: true,
  });
  expect(confirm.mock.lastCall![0]).toMatchObject({
    message: `通过公众号（${appId}）发表《${title}》？`,
    detail: expect.stringContaining('草稿编号：demo-draft-3'),
  });
  const { publishId } = (await run('publishWeChat', published)) as { publishId: string };
  const { msgId } = (await run('wechatMassSend', sent)) as { msgId: string };
  await expect(run('wechatMassSend', published)).rejects.toThrow('此草稿已提交发表');
  await expect(run('publishWeChat', sent)).rejects.toThrow('此草稿已有群发任务');
  expect(await run('wechatPublication', { publishId })).toEqual({ status: 0 });
  expect(await run('wechatMassStatus', { msgId })).toEqual({ status: 'SEND_SUCCESS' });
  const { items } = (await run('wechatReceipts')) as { items: object[] };
  expect(items.slice(0, 2)).toEqual([
    { ...sent, id: msgId, type: 'mass' },
    { ...published, id: publishId, type: 'publication' },
  ]);
});

test('an update keeps what the back office changes beside the text, and never its text', async () => {
  const draft = account.drafts.find(({ media_id: id }) => id === 'demo-draft-5')!;
  const update = { mediaId: 'demo-draft-5', index: 0, title: '新标题', body: 'a < b' };
  confirm.mockImplementationOnce(async () => {
    draft.articles[0]!['digest'] = '后台改过的摘要';
    return true;
  });
  expect(await run('wechatUpdateDraft', update)).toEqual({ mediaId: 'demo-draft-5' });
  const changed = { title: '新标题', content: '<p>a &lt; b</p>', digest: '后台改过的摘要' };
  expect(draft.articles[0]).toMatchObject(changed);
  confirm.mockImplementationOnce(async () => {
    draft.articles[0]!.content = '<p>后台改过的正文</p>';
    return true;
  });
  await expect(run('wechatUpdateDraft', update)).rejects.toThrow('草稿已在公众号后台变更');
  expect(draft.articles[0]!.content).toBe('<p>后台改过的正文</p>');
});

test('drafts come in pages; an empty list of articles also tells what was sent', async () => {
  expect(await run('wechatDrafts', { offset: 0 })).toMatchObject({ nextOffset: 10 });
  const { publish_id: _, ...first } = account.published[0]!;
  expect(await run('wechatReadArticle', { articleId: first.article_id })).toMatchObject({
    items: [{ content: first.articles[0]!.content }],
  });
  account.published = [];
  expect(await run('wechatArticles')).toMatchObject({ total: 0, mass: { checked: { length: 7 } } });
});

test('records that open no more block an account only until it is connected anew', async () => {
  for (const suffix of ['-wechat-publish', `-wechat-agent-${hash('sha256', appId)}`]) {
    writeFileSync(secureStorePath('lin', suffix), 'of another computer');
  }
  const byUser = byPage('demo-draft-6');
  for (const publish of [byUser, byAgent('壬')])
    await expect(publish()).rejects.toThrow('无法读取');
  await run('connect', { appId, secret });
  expect(await byUser()).toHaveProperty('publishId');
  expect(await byAgent('壬')()).toMatchObject({ status: 'submitted' });
  await run('connect', { appId, secret });
  expect(await byUser()).toMatchObject({ existing: true });
});

test('what an agent has proposed is listed and removed for its account alone', async () => {
  const own = { id: 'a', account: appId, authorization: 'manual', title: '周报' };
  const others = [
    { ...own, account: 'wx2' },
    { ...own, authorization: 'scan' },
  ];
  await writeSecureStore(secureStorePath('lin', '-agent-channel-drafts'), [own, ...others]);
  expect(await run('agentDrafts')).toEqual({ items: [own] });
  const removals = await Promise.allSettled([
    run('removeAgentDraft', { id: 'a' }),
    run('removeAgentDraft', { id: 'a' }),
  ]);
  expect(removals).toMatchObject([{ value: { removed: true } }, { status: 'rejected' }]);
  expect(await run('agentDrafts')).toEqual({ items: [] });
  expect(await run('agentDrafts', { account: 'wx2' })).toEqual({ items: [others[0]] });
});

const records = (count: number) => Array.from({ length: count }, () => ({ media_id: 'a' }));

test.each<[object, object]>([
  [
    { total_count: '30', item: records(10) },
    { total: 30, totalKnown: true },
  ],
  [
    { total_count: '31', items: records(10), item_count: 10 },
    { total: 31, next: 30 },
  ],
  [{ item: records(10) }, { total: 30, totalKnown: false, next: 30 }],
  [{ item: records(9) }, { total: 29, totalKnown: false }],
])('the third page of a list, case %#', (answer, page) => {
  const { nextOffset: next, ...read } = normaliseArticleList({ ...answer }, 'drafts', 20);
  expect({ next, ...read }).toMatchObject({ next: undefined, ...page });
});

test.each([
  { total_count: 20 },
  { total_count: 21, item: [] },
  { total_count: 30, item: records(9), item_count: 10 },
  { total_count: '3x', item: [] },
  { item: [null] },
])('a doubtful list is refused, case %#', (answer) => {
  const read = () => normaliseArticleList(answer, 'drafts', 20);
  expect(read).toThrow('不能据此判断文章数量');
});

test('statistics go back to their first day, and stop at a refusal', async () => {
  const days: unknown[] = [];
  const call = async (_: string, { begin_date: date }: Record<string, unknown>) => {
    days.push(date);
    if (date === '2025-12-08') throw new Error('微信接口返回错误码 48001。');
    return { list: [{ msgid: '1_1', title: '周报' }], is_delay: 'true' };
  };
  const read = (end: string) => readMassSendStatistics({ appId, call }, end, 7, () => undefined);
  const first = await read('2025-11-03');
  expect(days).toEqual(['2025-11-03', '2025-11-02', '2025-11-01']);
  expect(first).toMatchObject({ checked: days, delayed: days, records: { length: 3 } });
  expect(first).not.toHaveProperty('nextEnd');
  expect(await read('2025-12-10')).toMatchObject({
    checked: ['2025-12-10', '2025-12-09'],
    nextEnd: '2025-12-08',
    unavailable: '微信接口返回错误码 48001。',
  });
});
