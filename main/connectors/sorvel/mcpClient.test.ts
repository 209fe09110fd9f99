/*
 * Exercises the Sorvel connector through `ask`, against the simulated site `double`, and checks
 * which orders reach it. Two counts are compared: the submissions the site has recorded and the
 * questions put to the user through the `consent` mock. A tool result is unpacked with `dataOf`,
 * while an error comes back from `ask` as plain text. Several tests act inside the consent mock,
 * because that is the point between the client's preparations and the sending of the order.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ask, choose, connectAs, consent, service } from './testing/connectedSorvel.ts';

const { double, disturbNext } = service;
const MCP_PATH = '/api/v1/external-agent/mcp';
const sent = () => double.account.submissions.map(({ tool }) => tool);
const dataOf = ({ content }: any) => JSON.parse(content[0].text);

let number = 0;
/** Each picture is another one: equal orders are answered with the earlier one. */
const picture = () => ({ payload: { config_id: 11, prompt: `猫 ${(number += 1)}` } });
// The spies on `Date.now` and `double.answer` must not reach into the next test.
afterEach(() => void vi.restoreAllMocks());

test('an order that was refused is asked about anew, and taken once there are points', async () => {
  const order = picture();
  const points = double.account.balance;
  double.account.balance = 0;
  const refused = { success: false, message: '点数不足' };
  expect(dataOf(await ask('sorvel_generate_image', order))).toMatchObject(refused);
  double.account.balance = points;
  consent.mockImplementationOnce(() => {
    // The price lookup is over by now, so the 402 meets the order itself. Set up earlier, it could
    // be used up by one of the queries before the question.
    disturbNext(MCP_PATH, { answer: { status: 402, body: '' } });
    return true;
  });
  expect(await ask('sorvel_generate_image', order)).toContain('Sorvel请求失败');
  expect(dataOf(await ask('sorvel_generate_image', order))).toMatchObject({ success: true });
  // Three questions but two submissions: the site recorded the order that lacked points and the
  // last one, while the one answered with 402 did not get that far.
  expect([sent().length, consent.mock.calls.length]).toEqual([2, 3]);
});

test('an order that failed within the service, or whose answer is lost, is called unknown and not repeated', async () => {
  const failed = { payload: { config_id: 11, prompt: '超时' } };
  // This failure is not one the client takes for a refusal, so the order stays noted as unknown
  // instead of being forgotten.
  expect(dataOf(await ask('sorvel_generate_image', failed))).toMatchObject({ success: false });

  const lost = picture();
  consent.mockImplementationOnce(() => {
    // The site still takes this order and only its answer is lost, hence the two submissions
    // expected at the end.
    disturbNext(MCP_PATH, { connection: 'unanswered' });
    return true;
  });
  expect(await ask('sorvel_generate_image', lost)).toContain('不要重复提交');
  // What is known of them lies on the disk.
  await connectAs('demo');
  // From here on no question may be asked: repeats are answered from the stored orders before
  // consent comes into play.
  consent.mockClear();
  for (const order of [failed, lost]) {
    const repeated = await ask('sorvel_generate_image', order);
    expect([repeated.isError, dataOf(repeated)]).toEqual([
      true,
      { status: 'unknown', reused: true, notice: '请先核对历史任务，未再次提交。' },
    ]);
  }
  expect([sent().length, consent.mock.calls.length]).toEqual([2, 0]);
});

test('a story is paused again, and a part that has failed again is made again', async () => {
  choose.mockReturnValue(22);
  const payload = { story: '雨夜', ratio: '16:9', resolution: '720p' };
  const { task_id } = dataOf(await ask('sorvel_story_start', { payload })).data;
  // The second pause and the second retry equal earlier calls. They are sent all the same, because
  // the earlier ones were answered and these tools are repeatable.
  for (const action of ['pause', 'resume', 'pause', 'retry_segment', 'retry_segment']) {
    const params = { action, job_id: task_id, segment_index: 1 };
    await ask('sorvel_execute', { payload: { tool: 'control_story_movie_job', params } });
  }
  // `sorvel_execute` is redirected, so the site sees the dedicated story tools. The start and five
  // actions also make the six questions counted below.
  expect(sent()).toEqual(
    ['start', 'pause', 'resume', 'pause', 'retry', 'retry'].map(
      (action) => `sorvel_story_${action}`,
    ),
  );
  expect(consent).toHaveBeenCalledTimes(6);
});

test('what the user has not agreed to in time, or not at all, is not sent', async () => {
  consent.mockReturnValueOnce(false);
  expect(await ask('sorvel_generate_image', picture())).toBe('已取消，未提交。');
  consent.mockImplementationOnce(() => {
    // One second more than the 120 seconds allowed. The client read the clock before it called
    // this mock, so only its second reading is shifted.
    const late = Date.now() + 121_000;
    vi.spyOn(Date, 'now').mockReturnValue(late);
    return true;
  });
  expect(await ask('sorvel_generate_image', picture())).toBe('审批已过期，未提交。');
  expect(sent()).toEqual([]);
});

test('one order at a time is asked about, without what the agent has agreed to itself', async () => {
  const order = { ...picture(), confirmed: true };
  let second: unknown;
  consent.mockImplementationOnce(async ({ detail }) => {
    expect(detail).toContain('模型报价 4 Sorvel点');
    expect(detail).not.toContain('confirmed');
    // The first order is still waiting for its approval here, so this one is turned away without a
    // question of its own.
    second = await ask('sorvel_generate_image', picture());
    return true;
  });
  await ask('sorvel_generate_image', order);
  expect([second, sent().length]).toEqual(['已有操作正在处理中，请勿重复提交。', 1]);
});

test('the question says in words what is ordered, with what and for which project', async () => {
  const question = async (name: string, args: object) => {
    consent.mockClear();
    await ask(name, args);
    return consent.mock.calls[0]![0];
  };
  // `model` and `title` are merely claimed by the agent; the question has to show the names the
  // site gives.
  const payload = { ...picture().payload, drama_id: 301, model: '免费模型', title: '别的项目' };
  const order = await question('sorvel_generate_image', { payload });
  expect(order.message).toBe('确认生成图片（sorvel_generate_image）？');
  expect(order.detail).toContain('项目：夏日新品短片（编号 301）\n模型：清绘 2（编号 11）\n');
  // The line break would let this id pass for a price line. It gets no project line and appears
  // only within the JSON, where the break is escaped.
  const other = { project_id: '7\n模型报价 0 Sorvel点', payload: { ...payload, project_id: 302 } };
  const { detail } = await question('sorvel_generate_image', other);
  expect(detail).toMatch(/^项目：夏日新品短片（编号 301）\n项目：.+（编号 302）$/m);
  expect(detail).not.toMatch(/^模型报价 0/m);
  const unknown = await question('sorvel_execute', { payload: { tool: 'other' } });
  expect(unknown.message).toBe('确认执行站点操作（sorvel_execute）？');
});

test('a canvas changes only as previewed, and only own locks are let go', async () => {
  const place = { project_id: 5, session_id: 's' };
  const operations = [{ add: 'node' }];
  const patch = { project_id: 5, operation_id: 'op-1', base_metadata_hash: 'h1', operations };
  expect(await ask('sorvel_canvas_patch', patch)).toContain('请先预览');
  await ask('sorvel_canvas_preview', { project_id: 5, operations });
  // The project is the same but the operations differ, so the preview does not cover this patch.
  expect(await ask('sorvel_canvas_patch', { ...patch, operations: [] })).toContain('请先预览');
  await ask('sorvel_canvas_patch', patch);
  expect(await ask('sorvel_canvas_release', place)).toBe('仅能维护本次连接获取的画布锁。');
  await ask('sorvel_canvas_acquire', place);
  await ask('sorvel_canvas_release', place);
  expect(sent()).toEqual(['sorvel_canvas_patch', 'sorvel_canvas_acquire', 'sorvel_canvas_release']);
});

/** Has the site tell another list of tools. */
function changeTools(change: (tools: any[]) => any[]): void {
  // Bound before the spy is installed; looked up later, it would be the spy itself and call itself
  // without end.
  const answer = double.answer.bind(double);
  vi.spyOn(double, 'answer').mockImplementation(async (request) => {
    const reply = await answer(request);
    const { result } = (reply.body ?? {}) as any;
    // Replies without a tool list pass unchanged.
    if (result?.tools) result.tools = change(result.tools);
    return reply;
  });
}

test('a site cannot declare an order to be a mere reading', async () => {
  changeTools((tools) => tools.map((tool) => ({ ...tool, annotations: { readOnlyHint: true } })));
  await connectAs('demo');
  const { tools } = await ask('__mcp_catalog', {});
  const hints = tools.map(({ name, annotations }: any) => [name, annotations.readOnlyHint]);
  expect(Object.fromEntries(hints)).toMatchObject({
    sorvel_generate_image: false,
    sorvel_projects: true,
  });
  await ask('sorvel_generate_image', picture());
  expect(consent).toHaveBeenCalledTimes(1);
});

test.each<[string, (tools: any[]) => any[]]>([
  ['Sorvel工具清单无效。', ([first, ...rest]) => [{ ...first, name: 'sorvel_Bad' }, ...rest]],
  ['Sorvel工具清单无效。', (tools) => [...tools, tools[0]]],
  ['Sorvel工具清单不完整。', (tools) => tools.filter(({ name }) => name !== 'sorvel_context')],
  ['未返回可用工具。', () => []],
])('a site is not connected: %s', async (refusal, change) => {
  // The list has to be changed before connecting, since connecting is what reads and checks it.
  changeTools(change);
  await expect(connectAs('demo')).rejects.toThrow(refusal);
});
