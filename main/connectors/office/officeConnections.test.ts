/*
 * Runs the user's side of the connectors (connect, authorise, cancel, disconnect) and the agent's
 * side (its tool calls) against test services that can delay or replace an answer. The modules
 * under test are imported dynamically, after officeServices.ts has been evaluated. Most tests take
 * an owner of their own, since connections are recorded by owner. Connecting goes on in the
 * background after the request has returned, which is why the tests poll the status before they
 * rely on it.
 */
import { writeFileSync } from 'node:fs';
import { afterEach, expect, test, vi } from 'vitest';
import { feishu, tencentDocs } from './testing/officeServices.ts';

const { runOfficeOperation } = await import('./officeConnections.ts');
const { runOfficeAgentTool } = await import('./officeAgentTools.ts');
const { writeConnection, writeKdocsOwner } = await import('./officeRecords.ts');
const { secureStorePath } = await import('../../cloud/secureStore.ts');
const { togglePausedConnector } = await import('../connectorPreferences.ts');
const { switchAccount } = await import('../../cloud/accountSwitch.ts');

/**
 * It does not throw, so no call in these tests ends for being inactive; the change of account is
 * made through switchAccount instead.
 */
const assertActive = () => undefined;
const token = 'orvane-demo-tencent-docs';

afterEach(() => void vi.useRealTimers());

/**
 * Gives one owner both sides: askAll answers with the states of all connectors, ask picks Tencent
 * Docs from them, and callTool acts as the agent.
 */
function officeOf(owner: string) {
  const closeWindow = vi.fn();
  // Opening the authorisation page returns the function that closes it, so a test can count both.
  const openTencentAuthorization = vi.fn((_page?: string) => closeWindow);
  const askAll = (operation: string, provider?: string, data: object = {}) => {
    const context = { owner, assertActive, openTencentAuthorization };
    return runOfficeOperation(context, operation, { provider, ...data });
  };
  const ask = async (...question: Parameters<typeof askAll>) =>
    (await askAll(...question))['tencent-docs'];
  const callTool = (method: string, args: object = {}) => {
    const gaveUp = new AbortController().signal;
    const call = { owner, assertActive, method, args: { ...args }, gaveUp };
    // A failure becomes its message, so one assertion can check answers and errors alike.
    return runOfficeAgentTool(call).catch((error: Error) => error.message);
  };
  return { ask, askAll, callTool, closeWindow, openTencentAuthorization };
}

async function connect(owner: string) {
  const office = officeOf(owner);
  await office.ask('officeConnect', 'tencent-docs', { token });
  await expect.poll(() => office.ask('officeStatus')).toEqual({ state: 'connected' });
  return office;
}

test('an authorisation that nobody confirms ends after five minutes, and its window closes', async () => {
  // Only these two timers are faked. The test moves the clock by hand, while other sources of time
  // and the promises run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { ask, closeWindow, openTencentAuthorization } = officeOf('late');
  await expect(ask('officeConfirmAuthorization', 'tencent-docs')).rejects.toThrow('请先打开');
  await ask('officeAuthorize', 'tencent-docs');
  // The second request must not open a second window while the first is still pending, as the
  // count below shows.
  await ask('officeAuthorize', 'tencent-docs');
  expect(openTencentAuthorization).toHaveBeenCalledOnce();
  // 300,000 ms are the five minutes of the title.
  vi.advanceTimersByTime(300_000);
  expect(await ask('officeStatus')).toEqual({
    state: 'error',
    message: '腾讯文档授权已过期，请重新打开授权页。',
  });
  expect(closeWindow).toHaveBeenCalledOnce();
});

test('a change of account ends what is being connected, without a trace', async () => {
  const { ask } = officeOf('former');
  const { promise: answers, resolve } = Promise.withResolvers<void>();
  // The service holds back its answer until resolve is called, which keeps the connection in
  // progress for the steps below: a disconnect is refused, then the account changes.
  tencentDocs.disturbNext('/openapi/mcp', { meanwhile: () => answers });
  await ask('officeConnect', 'tencent-docs', { token });
  await expect(ask('officeDisconnect', 'tencent-docs')).rejects.toThrow('请先结束');
  switchAccount('another');
  // Released only after the change, so that the late answer would arrive for the former account.
  // The status must still be disconnected.
  resolve();
  await expect.poll(() => ask('officeStatus')).toEqual({ state: 'disconnected' });
});

test('whoever cancels a connection does not wait for the download', async () => {
  const { askAll } = officeOf('hasty');
  const { promise: answers, resolve } = Promise.withResolvers<void>();
  feishu.disturbNext('/cli.zip', { meanwhile: () => answers });
  await askAll('officeConnect', 'feishu');
  await expect(askAll('officeOpenAuthorization', 'feishu')).rejects.toThrow('授权链接尚未生成。');
  // Waits until the download has really been requested; cancelling earlier would not show that a
  // running one is left behind.
  await expect.poll(() => feishu.requests).toHaveLength(1);
  await askAll('officeCancel', 'feishu');
  expect((await askAll('officeStatus')).feishu).toEqual({ state: 'disconnected' });
  // Comes after the assertion on purpose: the cancelled state was reached while the download was
  // still held up.
  resolve();
});

/**
 * A call that is valid for office_read. The rows below change one thing at a time, so the expected
 * text shows which check stopped it.
 */
const read = { provider: 'tencent-docs', operation: 'smartcanvas.read', parameters: {} };
// The third column is a piece of the answer as JSON, whether it is a result or an error message.
// The last row counts the picture tool that the connector adds itself, and the row with the limit
// of 51 lies just beyond the highest value allowed.
test.each([
  ['office_open_link', { url: 'https://a:b@docs.qq.com/' }, '请提供不含账号密码'],
  ['office_open_link', { url: 'file:///etc/passwd' }, '请提供不含账号密码'],
  ['office_open_link', { url: 'https://docs.qq.com/doc/A1' }, '资料库文档预览'],
  ['office_read', { ...read, provider: 'feishu' }, '请先在应用市场连接飞书。'],
  ['office_read', { ...read, provider: 'toString' }, '本地连接器无效。'],
  ['office_read', { ...read, parameters: [] }, '文档工具参数无效。'],
  ['office_read', { ...read, parameters: { a: 'x'.repeat(20_000) } }, '文档工具参数无效。'],
  ['office_read', { ...read, operation: 'smartcanvas.edit' }, '此操作未在连接器中开放。'],
  ['office_write', read, '此操作未在连接器中开放。'],
  ['office_read', { ...read, parameters: { file_id: 'gone' } }, '平台报告：'],
  ['office_read', { ...read, operation: 'manage.refresh_token' }, '此操作未在连接器中开放。'],
  ['office_tool_help', { provider: 'tencent-docs' }, '请指定工具名称。'],
  ['office_erase', { provider: 'tencent-docs' }, '未知的文档工具。'],
  ['office_tencent_recent', { limit: 51 }, '最近文档的页码或条目数无效。'],
  ['office_tencent_recent', { page: 2, limit: 1 }, '十月上新计划'],
  ['office_list_tools', { provider: 'tencent-docs', filter: 'insert_image' }, '"total":1'],
])('the agent calls %s with %j', async (method, args, outcome) => {
  const { callTool } = await connect('agent');
  expect(JSON.stringify(await callTool(method, args))).toContain(outcome);
});

test('of a service that answers nonsense the agent gets one line', async () => {
  const { callTool } = await connect('unlucky');
  // The page is 800,000 characters long, eight for each repetition, so passing it on would flood
  // the agent.
  const page = { headers: { 'Content-Type': 'text/html' }, body: '<p>x</p>'.repeat(100_000) };
  // Three kinds of nonsense: HTML, the same with status 502, and JSON that is no protocol message
  // but repeats the token. The exact comparison below proves that neither the page nor the token
  // gets into the answer.
  for (const answer of [page, { ...page, status: 502 }, { body: { message: token } }]) {
    tencentDocs.disturbNext('/openapi/mcp', { answer });
    expect(await callTool('office_read', read)).toBe('腾讯文档没有正常应答，请检查网络后重试。');
  }
});

test('a record of the KDocs login that nobody can read keeps nobody from it', async () => {
  await writeKdocsOwner('somebody');
  // Overwrites the stored record with plain text that the secure store cannot read. Such a record
  // has to count as no owner, or nobody could log in on this computer again.
  writeFileSync(secureStorePath('orvane-device', '-office-kdocs-owner'), 'from another computer');
  const { askAll } = officeOf('newcomer');
  expect((await askAll('officeDisconnect', 'kdocs')).kdocs).toEqual({ state: 'disconnected' });
  await askAll('officeConnect', 'kdocs');
  // There is no KDocs tool here; the login has got as far as looking for one.
  await expect
    .poll(async () => (await askAll('officeStatus')).kdocs.message)
    .toBe('此版本未设置官方工具的地址和校验值。');
});

test('the KDocs login of this computer is kept for another account only while it is connected', async () => {
  const { askAll } = officeOf('colleague');
  // Both cases end in the state "error", so the message tells them apart: a missing tool means
  // that the login was allowed to go on, the other text that it was held for someone else.
  const endOfConnecting = async () => {
    await askAll('officeConnect', 'kdocs');
    await expect.poll(async () => (await askAll('officeStatus')).kdocs.state).toBe('error');
    return (await askAll('officeStatus')).kdocs.message;
  };
  // The first name is recorded as owner without a connection and does not block the colleague. The
  // second has a connection too, and does.
  await writeKdocsOwner('quitter');
  expect(await endOfConnecting()).toBe('此版本未设置官方工具的地址和校验值。');
  await writeKdocsOwner('holder');
  await writeConnection('holder', 'kdocs');
  expect(await endOfConnecting()).toContain('已绑定另一个 Orvane 账号');
});

test('a paused connector is kept from the agent', async () => {
  const { callTool } = await connect('pausing');
  // The connection itself stays on record. It is shown as paused instead of connected, and a read
  // is refused with the advice to switch it on, not to connect again.
  await togglePausedConnector('pausing', 'tencent-docs', false, assertActive);
  expect(await callTool('office_list_connections')).toMatchObject({
    'tencent-docs': { state: 'paused' },
  });
  expect(await callTool('office_read', read)).toBe('腾讯文档已暂停，请在连接器菜单中打开开关。');
});
