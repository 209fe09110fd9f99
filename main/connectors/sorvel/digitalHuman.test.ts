/*
 * Runs the digital-human tools against a service double and checks what the user was shown and
 * what was submitted. Chooser answers are queued before the call, workflow first and GPU second,
 * and `account` holds the prices, the GPU session and the submissions received.
 */
import { beforeEach, expect, test } from 'vitest';
import { ask, choose, consent, service } from './testing/connectedSorvel.ts';

const { account } = service.double;
const speech = {
  engine: 'open_source',
  portrait_url: 'https://files.sorvel.example/face.png',
  script_text: '大家好',
  voice_profile_id: 5,
};
let orders = 0;
/** Each order has a number of its own, or it would count as a repeat. */
const order = (tool: string, args: object) =>
  ask(`sorvel_human_${tool}`, { idempotency_key: `order-${(orders += 1)}`, ...args });

// A session left over would make `run` refuse to start a GPU, and the last row of the table below
// raises this price to 40.
beforeEach(() => {
  account.gpuSession = null;
  account.gpus[1]!['price_points_per_hour'] = 36;
});

test('the user chooses workflow and GPU, and agrees to that price alone', async () => {
  choose.mockReturnValueOnce(41).mockReturnValueOnce(7);
  // The caller's price of 1 and GPU 8 must not survive: the submission carries 36 and GPU 7, as
  // chosen.
  const answer = await order('run', { ...speech, confirmed_hourly_price: 1, gpu_sku_id: 8 });
  expect(answer).toMatchObject({ isError: false });
  const [workflows, gpus] = choose.mock.calls.map(([{ options }]) => options);
  expect(workflows).toMatchObject([{ id: 41, priceLabel: '预计运算 10 分钟' }]);
  // Ten minutes of work and 15 of starting are 1,500 seconds: 36 × 1,500 / 3,600 = 15 points; at
  // 10 points an hour, 4.17 is rounded up to 5.
  expect(gpus).toMatchObject([
    { id: 0, name: '默认显卡', cost: 5 },
    { id: 7, name: 'L40S · 48 GB · 华东', cost: 15, priceLabel: '36 Sorvel点/小时', disabled: '' },
    { id: 8, disabled: '暂无库存' },
  ]);
  const { detail } = consent.mock.calls[0]![0];
  expect(detail).toContain('36 Sorvel点/小时 · 库存 3 · 预计合计约 15 Sorvel点');
  expect(detail).toContain('确认即表示已获得本次使用的人像、声音和素材授权。');
  expect(account.submissions.map(({ args }) => args)).toMatchObject([
    { workflow_config_id: 41, gpu_sku_id: 7, confirmed_hourly_price: 36, drive_mode: 'text' },
  ]);
});

test('a started GPU serves one job after the other and is not started again', async () => {
  // One answer is enough, as a start takes its workflow from the arguments. 0 is the default GPU,
  // so the caller's 8 has to vanish.
  choose.mockReturnValueOnce(0);
  await order('start', { engine: 'open_source', workflow_config_id: 41, gpu_sku_id: 8 });
  expect(account.submissions.at(-1)?.args).toMatchObject({
    confirmed_hourly_price: 10,
    auto_shutdown_seconds: 900,
  });
  expect(account.submissions.at(-1)?.args).not.toHaveProperty('gpu_sku_id');

  choose.mockReturnValue(41);
  const bound = { ...speech, workflow_config_id: 41 };
  const session = { compute_session_id: account.gpuSession?.['id'] };
  expect(await order('submit', { ...bound, ...session })).toMatchObject({ isError: false });
  expect(await order('submit', { ...bound, compute_session_id: 'gpu-0' })).toMatch(
    '请先查询当前显卡',
  );
  // The session from the start still exists, so `run` fails after both choices and adds no
  // submission.
  choose.mockReset().mockReturnValueOnce(41).mockReturnValueOnce(0);
  expect(await order('run', speech)).toMatch('已有显卡会话');
  expect(account.submissions).toHaveLength(2);
});

test('the only audio beside a script tells how the voice sounds', async () => {
  choose.mockReturnValueOnce(41).mockReturnValueOnce(0);
  const audio = 'https://files.sorvel.example/voice.mp3';
  await order('run', { ...speech, voice_profile_id: undefined, driving_audio_url: audio });
  const args = account.submissions[0]?.args;
  expect([args?.['reference_audio_url'], args?.['driving_audio_url']]).toEqual([audio, undefined]);
});

test('a movement is copied for a fixed price', async () => {
  choose.mockReturnValue(51);
  await order('submit', { engine: 'motion_transfer', driving_video_url: 'https://a.example/v' });
  expect(consent.mock.calls[0]![0].detail).toContain('预计 30 Sorvel点，无需开机。');
  expect(account.submissions).toHaveLength(1);
});

// Each row alters the valid `speech`. In the first, a reference recording beside voice profile 5
// makes two voices, where one is required.
test.each<[string, object, (() => unknown)?]>([
  ['文本驱动需要台词和授权音色。', { reference_audio_url: 'https://a.example/v' }],
  ['音频驱动只使用成品音频。', { drive_mode: 'audio', driving_audio_url: 'https://a.example/v' }],
  ['请先准备数字人形象。', { portrait_url: '' }],
  ['数字人任务缺少有效模式或任务编号。', { engine: 'motion_transfer' }],
  ['已取消选择，未提交。', {}, () => choose.mockReturnValueOnce(41).mockReturnValueOnce(8)],
  [
    '显卡库存或报价已变化，未开机。',
    {},
    () => {
      choose.mockReturnValueOnce(41).mockReturnValueOnce(7);
      // The price moves during the consent, so the check that follows it must notice 40 instead of
      // 36.
      consent.mockImplementation(() => {
        account.gpus[1]!['price_points_per_hour'] = 40;
        return true;
      });
    },
  ],
])('"%s" starts nothing', async (message, change, prepare) => {
  prepare?.();
  expect(await order('run', { ...speech, ...change })).toBe(message);
  expect(account.submissions).toEqual([]);
});
