/*
 * Tests media orders for the connected Sorvel site in two ways. The first tests go through the
 * workbench bridge to a double of the site, which records submissions, so a refusal can be told
 * from an order that went out. The later ones call the readers of models, links and results
 * directly with made-up data. The mocks `consent` and `choose` stand for the user's answers.
 */
import { expect, test } from 'vitest';
import { choose, connectAs, consent, service } from '../sorvel/testing/connectedSorvel.ts';
import { buildSorvelMediaOptions, listSorvelMediaModels } from './sorvelModels.ts';
import { parseSorvelToolResult, readSorvelTaskResult, safeResultUrl } from './sorvelResults.ts';

/**
 * Static imports are evaluated first, so these two load once `connectedSorvel.ts` has run.
 */
const { chatCaller } = await import('../../bridge/testing/coreWithCloud.ts');
const { workbenchHandlers } = await import('../../bridge/workbenchHandlers.ts');

const { account } = service.double;
const order = {
  kind: 'image',
  model: '11',
  projectId: '301',
  aspectRatio: '1:1',
  prompt: '一只猫',
};
/**
 * Spread over `order`, it replaces kind, model and aspect ratio, but keeps the project and the
 * description.
 */
const clip = { kind: 'video', model: '21', aspectRatio: '16:9', resolution: '720p', duration: 5 };

async function ask(operation: string, payload: object = {}, username = 'demo'): Promise<any> {
  const given = { provider: 'sorvel', ...payload };
  return workbenchHandlers.orvaneWorkbenchRequest(
    chatCaller(),
    'media',
    operation,
    given,
    username,
  );
}

test('an order can be followed by the account that gave it, and by no other', async () => {
  expect((await ask('catalog')).result.models).toContainEqual({
    kind: 'video',
    id: '22',
    label: '速写',
  });
  const { result } = await ask('generate', order);
  expect(result).toEqual({ status: 'pending', taskId: expect.any(String) });
  const { taskId } = result;
  const done = { status: 'done', taskId, url: `https://files.sorvel.example/${taskId}` };
  expect(await ask('status', { kind: 'image', taskId })).toEqual({ result: done });

  // A wrong kind and a foreign account get the same words, so the answer does not tell whether the
  // task exists elsewhere.
  const refusal = { error: '当前账号和Sorvel站点没有此类型的员工任务记录。' };
  expect(await ask('status', { kind: 'video', taskId })).toEqual(refusal);
  await connectAs('demo-editor');
  expect(await ask('status', { kind: 'image', taskId }, 'demo-editor')).toEqual(refusal);
});

test('a video is made by the model that the user picks', async () => {
  // The request names model 21 and the user picks 22; the submission must carry the pick, with the
  // duration of 5 seconds unchanged.
  choose.mockReturnValue(22);
  expect(await ask('generate', { ...order, ...clip })).toMatchObject({ result: {} });
  expect(account.submissions).toMatchObject([
    { args: { payload: { config_id: 22, duration: 5 } } },
  ]);
});

// Starting from a sound order, a row spoils one thing. The project "007" fails for its leading
// zeros, model 21 because it makes videos while a picture is asked for, and 121 seconds is one
// above the limit.
test.each<[string, object, (() => unknown)?]>([
  ['已取消，未提交。', { prompt: '取消' }, () => consent.mockReturnValue(false)],
  ['请选择有效的Sorvel项目和模型。', { projectId: '007' }],
  ['当前账号没有可用的所选模型。', { model: '21' }],
  ['当前Sorvel模型不支持所选比例。', { aspectRatio: '4:3' }],
  ['视频时长应为 1 至 120 秒的整数。', { ...clip, duration: 121 }],
  ['请选择图片或视频。', { kind: 'audio' }],
])('"%s" orders nothing', async (error, change, prepare) => {
  prepare?.();
  expect(await ask('generate', { ...order, ...change })).toEqual({ error });
  // The message alone would not prove it: the double must have received no submission.
  expect(account.submissions).toEqual([]);
});

test('a lost answer is called so, and the same order is not sent again', async () => {
  const lost = { ...order, prompt: '丢失' };
  consent.mockImplementation(() => {
    // The price has been asked by then, and nothing but the order follows.
    service.disturbNext('/api/v1/external-agent/mcp', { connection: 'unanswered' });
    return true;
  });
  // The second order starts after the first has failed, so the guard against simultaneous orders
  // cannot be what refuses it. Its different message shows that the lost order is remembered.
  const errors = [await ask('generate', lost), await ask('generate', lost)];
  expect(errors).toEqual([
    { error: expect.stringContaining('不要重复提交') },
    { error: expect.stringContaining('避免重复提交') },
  ]);
  expect(account.submissions).toHaveLength(1);
});

// The names look alike on purpose: a folder called "tokens" passes, while "token=abc" does not. In
// the fifth row %61 stands for the letter a, so the path has to be judged in its decoded form.
test.each<[string, boolean]>([
  ['https://files.sorvel.example/a.png', true],
  ['https://files.sorvel.example/tokens/a.png', true],
  ['https://files.sorvel.example:8443/a.png', false],
  ['https://files.sorvel.example/token=abc/a.png', false],
  ['https://files.sorvel.example/%61pi_key/abc', false],
  ['https://files.sorvel.example/a.png?sign=abc', false],
  ['https://user@files.sorvel.example/a.png', false],
  ['https://127.0.0.1/a.png', false],
  ['http://files.sorvel.example/a.png', false],
])('the link %s is passed on: %s', (link, isSafe) => {
  expect(safeResultUrl(link)).toBe(isSafe ? link : undefined);
});

// A text as the answer means that reading must throw it. A finished order whose link is not passed
// on still says that it is finished, and a link does not turn a running order into a done one. The
// last two rows name another task, and project 2 where 1 was asked for.
test.each<[object, object | string]>([
  [{ status: 'Canceled' }, { status: 'failed' }],
  [
    { status: 'completed', url: 'https://a.example:1/b' },
    { message: expect.stringMatching('已完成') },
  ],
  [{ image_url: 'https://a.example/b' }, { status: 'done', url: 'https://a.example/b' }],
  [{ status: 'running', image_url: 'https://a.example/b' }, { status: 'pending' }],
  [{ task_id: 'other' }, '不匹配'],
  [{ drama_id: 2 }, '不匹配'],
])('the data %j say how an order stands', (data, answer) => {
  const read = () => readSorvelTaskResult('image', '1', { ...data }, 't1');
  if (typeof answer === 'string') expect(read).toThrow(answer);
  else expect(read()).toMatchObject({ taskId: 't1', ...answer });
});

// The envelope says `isError: false`, but the code 402 inside its text outweighs both that and the
// task number beside it.
test('a refusal within the text of a result is no order', () => {
  const text = JSON.stringify({ code: 402, data: { task_id: 't1' } });
  const result = JSON.stringify({ content: [{ type: 'text', text }], isError: false });
  expect(() => parseSorvelToolResult(result)).toThrow('未确认提交结果');
});

test("an order's number keeps all its digits", () => {
  // Written as text because a number literal would already lose digits: near this size doubles lie
  // 16 apart, and the nearest to it ends in 936.
  const text = '{"code":0,"data":{"task_id":90071992547409931}}';
  const result = JSON.stringify({ content: [{ type: 'text', text }], isError: false });
  const data = parseSorvelToolResult(result);
  expect(readSorvelTaskResult('image', '301', data)).toMatchObject({ taskId: '90071992547409931' });
});

test('only models that need nothing but a description are listed, with their own spellings', () => {
  // The first model needs a picture to start from, the second a managed GPU, and the last is
  // inactive. Of the two with id 3 the earlier one stays.
  const video = [
    { id: 1, name: '甲', settings: { modes: ['image2video'] } },
    { id: 2, name: '乙', settings: { managedCompute: { required: true } } },
    { id: 3, name: '丙\n 丁', is_active: 'false', capabilities: { resolutions: ['720P', '4K'] } },
    { id: 3, name: '戊' },
    { id: 4, name: '己', is_active: 0 },
  ];
  const models = listSorvelMediaModels({ video });
  expect(models.map(({ id, label }) => [id, label])).toEqual([['3', '丙 丁']]);
  // The clip asks for "720p", and the order takes over the "720P" of the model's own list.
  expect(buildSorvelMediaOptions(clip, models[0]!)).toMatchObject({ resolution: '720P' });
});
