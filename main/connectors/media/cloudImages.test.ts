/*
 * Sends image orders through the workbench bridge to a double of the cloud service and checks both
 * the answer and the points spent. The consent box is a mock, and its implementation is where a
 * test can make something happen while the user is being asked. Sign-in runs anew before a test,
 * and the cost is the fall of the account's quota since then. Faults are queued on the double
 * before the order is given, either as a replaced answer or as a disturbance of the image path.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { demoPicture } from '../../../standins/cloud/pictures.ts';
import { answerNext, chatCaller, cloud, signInAs } from '../../bridge/testing/coreWithCloud.ts';
import type { Consent } from '../confirmWithin.ts';

/** What happens while the user is asked; answers whether they agree. */
const consent = vi.fn<(question: Consent) => unknown>();
// `doMock` is not hoisted and acts on later imports, so the handlers are loaded dynamically after
// it; a static import would have run before the mock was in place.
vi.doMock('../confirmWithin.ts', () => ({ confirmWithin: consent }));
const { workbenchHandlers } = await import('../../bridge/workbenchHandlers.ts');

const IMAGES = '/v1/images/generations';
const UNCONFIRMED = '未能确认生图结果，请先核对积分记录，避免重复提交。';
const order = {
  provider: 'orvane',
  kind: 'image',
  model: 'demo-image',
  prompt: ' 一座山 ',
  aspectRatio: '16:9',
  quality: 'medium',
};

const ask = (operation: string, payload: object, username = 'demo') =>
  workbenchHandlers.orvaneWorkbenchRequest(
    chatCaller(),
    'media',
    operation,
    { ...payload },
    username,
  );
const generate = (change: object = {}) => ask('generate', { ...order, ...change });

let account: Awaited<ReturnType<typeof signInAs>>;
let before: number;
/**
 * The quota is read afresh at the call, and 5,000 units make one point: a fall of 10,000 gives 2.
 */
const points = () => (before - account.quota) / 5_000;

beforeEach(async () => {
  account = await signInAs('demo');
  before = account.quota;
  consent.mockReset().mockReturnValue(true);
});

test('a picture is made and charged once, after the user has seen who pays for what', async () => {
  const image = { kind: 'image', id: 'demo-image', label: 'demo-image' };
  expect(await ask('catalog', { provider: 'orvane' })).toEqual({ result: { models: [image] } });
  const { result } = await generate();
  const { url, ...rest } = result as { url: string };
  const png = Buffer.from(url.replace('data:image/png;base64,', ''), 'base64');
  // Bytes 16 to 23 of a PNG hold its width and height, which shows that 16:9 was turned into
  // 1536x864.
  expect([rest, png.readUInt32BE(16), png.readUInt32BE(20), points()]).toEqual([
    { status: 'done' },
    1_536,
    864,
    2,
  ]);
  // The single call proves that the user is asked once. The description appears without the blanks
  // around it that the order had.
  expect(consent.mock.calls.map(([{ detail }]) => detail.split('\n'))).toEqual([
    [
      `扣费账户：个人积分（余额 ${before / 5_000} 积分）`,
      expect.any(String),
      '模型：demo-image',
      '尺寸：1536x864 · 质量：中 · 数量：1 张',
      '图片描述：',
      '一座山',
    ],
  ]);
});

// The 2 points equal the price of one picture in the test above, so the order was carried out and
// charged once although its answer never came.
test('a lost answer is called unconfirmed and the order is not sent again', async () => {
  cloud.disturbNext(IMAGES, { loseAnswer: true });
  expect([await generate(), points()]).toEqual([{ error: UNCONFIRMED }, 2]);
});

// A row holds the expected message, the change to the sound order and, where needed, a step that
// prepares the failure. The 402 and 502 for the image path replace the double's own answer, so
// even an order that was sent leaves the quota alone.
test.each<[string, object, (() => unknown)?]>([
  ['已取消，未提交图片生成。', {}, () => consent.mockReturnValue(false)],
  ['当前渠道未开通该生成能力。', { kind: 'video' }],
  ['当前账号没有开通此图片模型，请刷新模型列表。', { model: 'orvane-demo' }],
  ['请填写有效的图片描述，最多 4,000 字。', { prompt: '山\u200b水' }],
  ['请选择有效的图片比例及质量。', { aspectRatio: '4:3' }],
  [
    '暂时无法核对图片模型或扣费账户，未提交生成。',
    {},
    () => answerNext('/orvane/models/catalog.json', '<html>', 502),
  ],
  ['当前扣费账户积分不足。', {}, () => answerNext(IMAGES, {}, 402)],
  [UNCONFIRMED, {}, () => answerNext(IMAGES, '<html>', 502)],
  [
    '确认已过期，未提交图片生成。',
    {},
    () =>
      consent.mockImplementation(() => {
        // One millisecond more than the consent may take. Faking nothing but `Date` keeps real
        // timers and requests running.
        vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 120_001 });
        return true;
      }),
  ],
])('"%s" costs nothing', async (error, change, prepare) => {
  prepare?.();
  const answer = await generate(change);
  // The real clock comes back before the expectation, because a failed one would leave the later
  // tests in the shifted time.
  vi.useRealTimers();
  expect([answer, points()]).toEqual([{ error }, 0]);
});

test('what changes while the box is open stops the order', async () => {
  consent.mockImplementation(() => {
    // The account was personal when the box opened. This id has the 36 hexadecimal characters of a
    // valid team, so the order stops because the payer differs and not because the profile is
    // refused.
    const billing = { teamId: 'a'.repeat(36), name: '甲', blocked: false };
    const data = { quota: 5_000, username: 'demo', billing };
    answerNext('/api/user/self', { success: true, data });
    return true;
  });
  expect(await generate()).toEqual({ error: '扣费账户已变化，请重新确认。' });

  consent.mockImplementation(async () => {
    await signInAs('demo-editor');
    return true;
  });
  expect(await generate()).toMatchObject({ error: expect.stringContaining('账号已变化') });
  expect(points()).toBe(0);
});

test('a second order fails at once while the first one waits', async () => {
  const seen: unknown[] = [];
  // The second order is given from within the box of the first, when that one is surely
  // unfinished. Listing models at the same moment still works, as the guard covers orders alone.
  consent.mockImplementation(async () => {
    seen.push(await generate(), await ask('catalog', { provider: 'orvane' }));
    return false;
  });
  await generate();
  expect(seen).toEqual([
    { error: '已有生成请求正在提交，请勿重复操作。' },
    { result: expect.anything() },
  ]);
});

const png = demoPicture(1_024, 1_024, 7);
/**
 * Overwrites the width in the PNG head. With 4,097 by 1,024 the picture stays below the pixel
 * limit of `generatedPng.ts`, but is one point over its longest side.
 */
const withWidth = (width: number) => {
  const changed = Buffer.from(png);
  changed.writeUInt32BE(width, 16);
  return changed.toString('base64');
};
const whole = png.toString('base64');
// Rows without a third entry expect the unconfirmed error: the service has answered with success
// by then, so an unusable picture must not be reported as an order that was never sent.
test.each<[string, unknown[], object?]>([
  ['one picture', [{ b64_json: whole }], { result: { status: 'done', url: expect.any(String) } }],
  ['two pictures', [{ b64_json: whole }, { b64_json: whole }]],
  ['a picture that is too wide', [{ b64_json: withWidth(4_097) }]],
  ['a picture that is cut off', [{ b64_json: png.subarray(0, -3).toString('base64') }]],
  ['padding within the text', [{ b64_json: `${whole.slice(0, 8)}==${whole.slice(8)}` }]],
  ['a link', [{ url: 'https://example.org/a.png' }]],
])('what is told of an answer with %s', async (_name, data, told = { error: UNCONFIRMED }) => {
  const text = JSON.stringify({ data });
  cloud.disturbNext(IMAGES, { answer: { status: 200, text } });
  expect(await generate()).toEqual(told);
});
