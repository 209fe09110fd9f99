/*
 * Checks the enterprise actions over HTTP: who is refused, how points move and are spent, what
 * survives a restart, and whether searches find the right passage. Refusals and searches share one
 * seeded service, since they change nothing there. Tests that move points open a service of their
 * own through openWallet, so their balances start from the seeded amounts. Some checks also read
 * or prepare the service's state directly.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, expect, test } from 'vitest';
import type { CloudOptions } from '../server.ts';
import { newDataFile, openCloud, uuid } from '../testing/areaClient.ts';

// All tests share one service: what is refused or only read changes nothing.
const seeded = await openCloud('enterprise', {}, afterAll);
// This account belongs to no enterprise, so its rows expect 404, where a member without the right
// gets 403.
seeded.state.createAccount('stranger', 'secret');

// The limits are tried one step outside: 24,001 characters of text against 24,000 allowed, and a
// password of five characters against six.
test.each<[string, string, string, object, number]>([
  ['a reader', 'demo-reader', 'import', { title: '报价', source: '', text: '正文' }, 403],
  ['a reader', 'demo-reader', 'delete', {}, 403],
  ['an editor', 'demo-editor', 'project', { name: '新项目' }, 403],
  ['an editor', 'demo-editor', 'member', { username: 'demo-reader', role: 'editor' }, 403],
  [
    'an editor',
    'demo-editor',
    'transfer',
    { points: 1, direction: 'return', requestId: uuid },
    403,
  ],
  ['the owner', 'demo', 'member', { username: 'demo', role: 'reader' }, 403],
  ['the owner', 'demo', 'member', { username: 'demo', role: 'remove' }, 403],
  ['the owner', 'demo', 'member', { username: 'demo-reader', role: 'owner' }, 400],
  ['the owner', 'demo', 'member', { username: 'nobody', role: 'reader' }, 404],
  ['the owner', 'demo', 'staff', { username: 'demo', password: '123456', role: 'reader' }, 409],
  ['the owner', 'demo', 'staff', { username: 'lin', password: '12345', role: 'reader' }, 400],
  ['the owner', 'demo', 'import', { title: '报价', source: '', text: '字'.repeat(24_001) }, 413],
  ['the owner', 'demo', 'edit', { title: '报价', source: '', revision: '0' }, 409],
  ['a stranger', 'stranger', 'document', {}, 404],
  ['a stranger', 'stranger', 'billing', {}, 404],
])('%s, %s: %s %j is refused', async (_case, username, action, data, status) => {
  const { ask } = seeded;
  const [team] = (await ask('demo', 'list')).teams;
  const [project] = team.projects;
  // Each action gets all three ids and uses those it needs. A row's own data is spread after them
  // and would win.
  const place = { teamId: team.id, projectId: project.id, documentId: project.documents[0].id };
  // The message must contain at least one Chinese character, which shows that the refusal was
  // worded for the user.
  expect(await ask(username, action, { ...place, ...data })).toEqual({
    status,
    message: expect.stringMatching(/\p{Script=Han}/u),
  });
});

/** The enterprise of the demonstration, and the calls that move its points. */
async function openWallet(options?: CloudOptions) {
  const cloud = await openCloud('enterprise', options);
  const { state, origin, headersOf, ask } = cloud;
  // Flattens the listing and its first team into one object, so a test can read personalBalance
  // beside wallet and members.
  const read = async (username = 'demo') => {
    const { teams, ...listing } = await ask(username, 'list');
    return { ...listing, ...teams[0] };
  };
  const teamId = (await read()).id;
  // Without a given request id each call is a new transfer; passing the same id twice imitates a
  // retry.
  const transfer = (direction: string, points: unknown, requestId: string = randomUUID()) =>
    ask('demo', 'transfer', { teamId, direction, points, requestId });
  // Gives the number 200 on success but the error's message on failure, so callers compare with
  // either a status or a text.
  async function chat(username: string) {
    const account = state.findAccount(username)!;
    state.createToken(account, 'Test');
    const reply = await fetch(`${origin}/v1/chat/completions`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${state.keyOfToken(state.tokensOf(account, 'Test')[0]!)}` },
      body: JSON.stringify({
        model: 'nemotron-demo',
        messages: [{ role: 'user', content: '你好' }],
      }),
    });
    const { error } = JSON.parse(await reply.text());
    return error?.message ?? reply.status;
  }
  async function profile(username: string) {
    const reply = await fetch(`${origin}/api/user/self`, { headers: headersOf(username) });
    return JSON.parse(await reply.text()).data;
  }
  return { ...cloud, teamId, read, transfer, chat, profile };
}

// The purses start at 2,000 and 5,000 points. The first 0.0001 moves once although asked twice,
// and reusing its id for the other direction is refused. Then 12.3456 goes in and 0.0003 comes
// back, which leaves 1,987.6546 and 5,012.3454, still 7,000 together. The amount 1.00001 has five
// decimals, and the last 2,000 is more than the account has left.
test('transfers keep the sum of both purses to the last 0.0001 point, each request once', async () => {
  const { read, transfer } = await openWallet();
  const balances = async () => {
    const { personalBalance, wallet } = await read();
    return [personalBalance, wallet.balance];
  };
  const requestId = randomUUID();
  expect([
    await transfer('fund', 0.0001, requestId),
    await transfer('fund', 0.0001, requestId),
    await transfer('return', 0.0001, requestId),
    await transfer('fund', 12.3456),
    await transfer('return', 0.0003),
    await transfer('fund', 1.000_01),
    await transfer('fund', -1),
    await transfer('fund', 2_000),
  ]).toMatchObject([
    {},
    {},
    { status: 409 },
    {},
    {},
    { status: 400 },
    { status: 400 },
    { status: 409 },
  ]);
  expect(await balances()).toEqual([1_987.6546, 5_012.3454]);
});

test('a chat is paid by the chosen wallet, and by nobody when that is empty or closed', async () => {
  const { ask, teamId, read, transfer, chat, profile } = await openWallet();
  await ask('demo-reader', 'billing', { teamId });
  // The profile shows the quota of the paying purse: 25,000,000 stands for the wallet's 5,000
  // points, not for the reader's own 2,000.
  expect(await profile('demo-reader')).toMatchObject({
    quota: 25_000_000,
    billing: { teamId, name: '示例科技', blocked: false },
  });
  expect(await chat('demo-reader')).toBe(200);
  const { wallet, members, personalBalance } = await read('demo-reader');
  const { spent } = members.find(
    ({ username }: { username: string }) => username === 'demo-reader',
  );
  expect(spent).toBeGreaterThan(0);
  // The cost must leave the wallet alone; the reader's own 2,000 points stay whole.
  expect([wallet, personalBalance]).toEqual([
    { balance: 5_000 - spent, available: 5_000 - spent, spent, active: true },
    2_000,
  ]);
  await transfer('return', wallet.balance);
  expect(await chat('demo-reader')).toBe('企业积分不足');
  // Refilled first, so that the next refusal can only come from the removal and not from an empty
  // wallet.
  await transfer('fund', 10);
  await ask('demo', 'member', { teamId, username: 'demo-reader', role: 'remove' });
  // Removal does not move the member back to the personal purse. The choice stays and blocks chats
  // until the account itself picks another payer.
  expect(await chat('demo-reader')).toMatch('计费账户不可用');
  expect(await profile('demo-reader')).toMatchObject({
    quota: 0,
    billing: { teamId, blocked: true },
  });
  await ask('demo-reader', 'billing', { teamId: null });
  expect([await chat('demo-reader'), (await profile('demo-reader')).quota]).toEqual([
    200,
    expect.any(Number),
  ]);
});

test('a staff account bills to its enterprise from the start, and founds none', async () => {
  const { ask, teamId, read, profile, state } = await openWallet();
  // These are 72 characters but 216 bytes in UTF-8. A hash that read only the first 72 bytes would
  // also accept the 71 characters tried below.
  const password = '密'.repeat(72);
  await ask('demo', 'staff', { teamId, username: 'staff-lin', password, role: 'reader' });
  const account = state.findAccount('staff-lin')!;
  expect([
    state.passwordFits(account, password),
    state.passwordFits(account, '密'.repeat(71)),
  ]).toEqual([true, false]);
  expect(await read('staff-lin')).toMatchObject({
    isStaff: true,
    personalBalance: 0,
    role: 'reader',
  });
  expect((await profile('staff-lin')).billing.teamId).toBe(teamId);
  expect(await ask('staff-lin', 'create', { name: '自己的企业' })).toMatchObject({ status: 403 });
});

test('documents, their revisions and the log outlast a restart', async () => {
  const dataFile = newDataFile();
  const { ask } = await openCloud('enterprise', { dataFile });
  const { id: teamId } = await ask('demo', 'create', { name: '新企业' });
  const { id: projectId } = await ask('demo', 'project', { teamId, name: '资料' });
  // Four characters and then 200 times five make 1,004, which the listing later counts as two
  // chunks.
  const text = `第一行\n${'甲乙丙丁。'.repeat(200)}`;
  const source = '手册.pdf';
  const { id } = await ask('demo', 'import', { projectId, title: '手册', source, text });
  const document = { projectId, documentId: id };
  const { revision } = await ask('demo', 'document', document);
  await ask('demo', 'edit', { ...document, revision, title: '新手册', source });

  const { ask: askLater } = await openCloud('enterprise', { dataFile });
  // The revision was read before the first edit, so it is stale; the refusal must hold across the
  // restart too.
  const late = await askLater('demo', 'edit', { ...document, revision, title: '旧手册', source });
  expect(late).toMatchObject({ status: 409, message: expect.stringMatching('复制') });
  expect(await askLater('demo', 'document', document)).toMatchObject({ title: '新手册', text });
  // The seeded enterprise comes first, and the new one second.
  const team = (await askLater('demo', 'list')).teams[1];
  expect([team.projects[0].documents[0].chunks, team.wallet.balance]).toEqual([2, 0]);
  const actions = team.history.map(({ action }: { action: string }) => action);
  // Newest first, and without the refused edit, which must leave no trace.
  expect(actions).toEqual(['edit', 'import', 'project', 'create']);
});

// The questions are worded differently from the documents, and the fact must stand in the very
// first hit, not just somewhere among them.
test.each([
  ['产品资料', '升降桌的电机保修几年？', '电机和控制盒：5 年'],
  ['产品资料', '屏幕上显示 E08，要等多久才能用？', '18 分钟'],
  ['产品资料', '寄到新疆要加多少运费', '每张加收 180 元'],
  ['产品资料', '一次买 30 张桌子打几折', '9.2 折'],
  ['产品资料', 'D2 的桌板能不能装到 D3 上', 'JP-204'],
  ['客服话术', '桌子装好了想退货，要扣多少钱', '260 元'],
  ['客服话术', '客服最多可以自己赔多少', '客服：50 元'],
])('%s: "%s" finds "%s" first', async (projectName, query, fact) => {
  const { ask } = seeded;
  const { projects } = (await ask('demo-reader', 'list')).teams[0];
  const { id } = projects.find(({ name }: { name: string }) => name === projectName);
  const { hits } = await ask('demo-reader', 'search', { projectId: id, query });
  expect(hits[0].text).toContain(fact);
});
