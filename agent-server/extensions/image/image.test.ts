/*
 * Runs the picture extension against a local cloud service that each test starts anew, so charges
 * and disturbances cannot leak from one test into another. The opened chat shares its account and
 * secrets with the test, which can alter them before it asks for a picture. Answers to the chat
 * are then held against the account's usage records, because a message about payment is right only
 * if the charges agree.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startCloud } from '../../../standins/cloud/server.ts';
import { openBundled, textOf } from '../../../tests/ownExtension.ts';

const PATH = '/v1/images/generations';

async function openChat() {
  const cloud = await startCloud();
  onTestFinished(() => cloud.stop());
  // This must come before the extension is opened: `openImage` looks at the origin once to decide
  // whether there is a tool, and with an empty origin `generate_image` would not exist.
  vi.stubEnv('ORVANE_SERVICE_ORIGIN', cloud.origin);
  const { state } = cloud;
  const account = state.findAccount('demo')!;
  state.createToken(account, 'Test');
  const key = state.keyOfToken(state.tokensOf(account, 'Test')[0]!);
  const secrets = { ORVANE_IMAGE_API_KEY: key, ORVANE_KEY_OWNER: 'lin' };
  const chat = await openBundled('orvane-image', { secrets });
  const generate = (more = {}) => chat.call('generate_image', { prompt: '山', ...more });
  const charges = () => state.usageOf(account).filter((one) => one.model_name === 'demo-image');
  return { ...chat, cloud, account, secrets, generate, charges };
}
type Chat = Awaited<ReturnType<typeof openChat>>;

test('a picture of the asked size is saved, shown and charged under the id it names', async () => {
  const { generate, charges } = await openChat();
  const outcome = await generate({ aspect_ratio: '16:9' });
  const png = readFileSync(textOf(outcome).replace('图片已保存：', ''));
  // A PNG header holds the width at byte 16 and the height at byte 20, both big-endian, so 16:9
  // must give 1536 and 864.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([1536, 864]);
  expect(outcome.content[1]).toMatchObject({ content: { data: png.toString('base64') } });
  expect(charges().map(({ request_id }) => ({ orvane_request_id: request_id }))).toEqual([
    outcome.structured,
  ]);
});

test('a picture that cannot be saved is shown all the same', async () => {
  const { generate, workingDir } = await openChat();
  rmSync(workingDir, { recursive: true });
  const outcome = await generate();
  expect(outcome).toMatchObject({ failed: false, content: [{}, { content: { type: 'image' } }] });
  expect(textOf(outcome)).not.toContain('图片已保存');
});

test('after a lost answer the model cannot pay again; the user can', async () => {
  const { cloud, generate, charges, endTurn } = await openChat();
  cloud.disturbNext(PATH, { loseAnswer: true });
  // The second prompt differs, so the block cannot hang on equal wording: it holds for the turn's
  // signal. One charge for two calls shows that the second order was never sent.
  for (const prompt of ['山', '一座山']) {
    expect(textOf(await generate({ prompt }))).toContain('未能确认生图结果');
  }
  expect(charges()).toHaveLength(1);
  endTurn();
  expect((await generate()).failed).toBe(false);
});

test('a picture that is stopped may have been paid, and its step says so', async () => {
  const { cloud, generate, endTurn } = await openChat();
  // The turn ends while the order is under way. The abort then surfaces as an unconfirmed result,
  // not as a plain stop, since the service may already have charged.
  cloud.disturbNext(PATH, { meanwhile: async () => endTurn() });
  expect(textOf(await generate())).toContain('未能确认生图结果');
});

const answering = (path: string, status: number, text: string) => (chat: Chat) =>
  chat.cloud.disturbNext(path, { answer: { status, text } });

// Each `prepare` runs after the chat has opened and before its first call. That order matters for
// the changed owner: the chat has already noted 'lin' as its payer, so 'wang' no longer matches.
test.each<[string, (chat: Chat) => unknown]>([
  ['当前扣费账户积分不足。', ({ account }) => (account.quota = 1)],
  ['请先登录 Orvane。', ({ secrets }) => (secrets.ORVANE_IMAGE_API_KEY = '')],
  ['账号已切换', ({ secrets }) => (secrets.ORVANE_KEY_OWNER = 'wang')],
  ['登录状态或图片模型权限已变化', ({ secrets }) => (secrets.ORVANE_IMAGE_API_KEY = 'sk-old')],
  ['没有开通图片模型', answering('/v1/models', 200, '{"data":[{"id":"orvane-demo"}]}')],
  ['未提交生成', answering('/orvane/models/catalog.json', 502, '<html>')],
  ['未能确认生图结果', answering(PATH, 200, '{"data":[{"b64_json":"PGh0bWw+"}]}')],
])('fails with "%s" and leaves nothing behind', async (words, prepare) => {
  const chat = await openChat();
  prepare(chat);
  const outcome = await chat.generate();
  expect([outcome.failed, textOf(outcome)]).toEqual([true, expect.stringContaining(words)]);
  expect([...chat.charges(), ...readdirSync(chat.workingDir)]).toEqual([]);
});
