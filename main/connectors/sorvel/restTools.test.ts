/*
 * Runs the tools by name and compares what the agent is told with what the service has recorded.
 * The service, the user's consent and the choice of a model are doubles that a test can steer. The
 * order tests look at the submissions or the balance as well as the answer, because an order sent
 * twice could still give a sound answer.
 */
import { expect, test } from 'vitest';
import { ask, choose, consent, service } from './testing/connectedSorvel.ts';

const { account, key } = service.double;
/**
 * An image order complete but for its prompt. The quote does not read drama_id; an order needs it.
 */
const image = { type: 'image', config_id: 11, drama_id: 301, aspect_ratio: '1:1' };

test.each<[string, object, object]>([
  ['list_projects', { page: 2 }, { projects: [{ drama_id: 326 }, {}, { title: '' }], total: 28 }],
  ['list_models', { type: 'image' }, { total: 1, models: [{ id: 11, name: '清绘 2' }] }],
  ['quote', image, { config_id: 11, price_known: true, estimated_cost: 4, missing_params: [] }],
])('%s answers what there is', async (name, args, answer) => {
  expect(await ask(name, args)).toMatchObject(answer);
});

test('a picture is paid once, with consent to its price', async () => {
  const order = { ...image, prompt: '一只猫' };
  const before = account.balance;
  const { task_id, ...rest } = await ask('generate', order);
  expect(rest).toEqual({ status: 'pending', drama_id: 301 });
  // The pattern [^]* also runs across line breaks, and the closing $ requires the prompt to come
  // last.
  expect(consent.mock.calls[0]![0].detail).toMatch(
    /预计扣除 4 Sorvel点[^]*清绘 2 \(#11\)[^]*一只猫$/,
  );
  // The same path and body are found in the order records, so the user is not asked again and the
  // balance falls by 4 only once.
  expect(await ask('generate', order)).toMatchObject({ task_id, reused: true });
  expect([consent.mock.calls.length, before - account.balance]).toEqual([1, 4]);
  const link = { image_url: expect.stringMatching(/^https:/) };
  expect(await ask('get_task', { type: 'image', task_id })).toMatchObject(link);
});

test('an order whose answer is lost stays unknown and is not sent again', async () => {
  const project = { title: '回声', project_type: 'drama' };
  service.disturbNext('/api/v1/external-agent/projects', { connection: 'unanswered' });
  // The request did reach the service, as the single submission below shows, so the agent is told
  // that the outcome is unknown and not that it failed.
  expect(await ask('create_project', project)).toMatchObject({ status: 'unknown' });
  expect(await ask('create_project', project)).toMatchObject({ status: 'unknown', reused: true });
  expect(account.submissions).toHaveLength(1);
});

test('an order that the service refuses may be given again', async () => {
  const order = { ...image, prompt: '一座山' };
  const points = account.balance;
  // Without points the service says no in its answer. That refusal removes the order's record, so
  // the second try is not taken for a repeat.
  account.balance = 0;
  expect(await ask('generate', order)).toContain('Sorvel未确认请求成功');
  account.balance = points;
  expect(await ask('generate', order)).toMatchObject({ status: 'pending' });
  // Both tries reached the service, the refused one included.
  expect(account.submissions).toHaveLength(2);
});

test('the user chooses the model of a video, whatever the agent has named', async () => {
  choose.mockReturnValue(22);
  const clip = { aspect_ratio: '16:9', duration: 5, resolution: '720p' };
  const order = { ...image, ...clip, type: 'video', config_id: 23, prompt: '海浪' };
  expect(await ask('generate', order)).toMatchObject({ status: 'pending' });
  // The order carries model 22, which the user chose, and not 23 from the arguments.
  expect(account.submissions.map(({ args }) => args['config_id'])).toEqual([22]);
});

// A row holds the expected message, the tool, its arguments and, where needed, a step that sets up
// the failure. The name 'constructor' checks that inherited object properties do not count as
// tools.
test.each<[string, string, object, (() => unknown)?]>([
  ['请求字段缺失或不符合格式', 'get_task', { type: 'image', task_id: 'a.b' }],
  ['请求字段缺失或不符合格式', 'create_project', { title: 'a\rb', project_type: 'drama' }],
  [
    '请求字段缺失或不符合格式',
    'create_project',
    { title: '长'.repeat(101), project_type: 'drama' },
  ],
  ['请提供有效的数字编号或时长', 'generate', { ...image, drama_id: 0, prompt: '山' }],
  ['不支持该Sorvel工具。', 'constructor', {}],
  [
    '已取消，未发送请求。',
    'generate',
    { ...image, prompt: '取消' },
    () => consent.mockReturnValue(false),
  ],
  [
    '未获得完整报价，已停止提交。请先通过报价工具检查模型参数。',
    'generate',
    { ...image, prompt: '缺参数' },
    () => {
      // The price is known and set at 4, but one missing parameter makes the quote incomplete, so
      // the order stops before consent is asked.
      const data = {
        config_id: 11,
        price_known: true,
        estimated_cost: 4,
        missing_params: ['size'],
      };
      const answer = { body: { success: true, data } };
      service.disturbNext('/api/v1/external-agent/prices', { answer });
    },
  ],
])('"%s" sends no order', async (message, name, args, prepare) => {
  prepare?.();
  expect(await ask(name, args)).toBe(message);
  expect(account.submissions).toEqual([]);
});

test('the key is in no answer', async () => {
  // The key starts at character 491. Cutting at 500 before hiding it could leave its beginning in
  // the answer; hidden first, the title is 495 characters long and stays whole.
  const projects = [{ id: 1, title: `${'长'.repeat(490)}${key}` }];
  const answer = { body: { success: true, data: { projects } } };
  service.disturbNext('/api/v1/external-agent/projects', { answer });
  const shown = JSON.stringify(await ask('list_projects', {}));
  expect(shown).toContain('长[已隐藏]');
});
