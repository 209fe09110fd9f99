/*
 * Tests the shop over HTTP against a cloud started for each case, with a clock that moves only
 * when a test adds seconds to it. Payments and refunds fall due by that clock and are carried out
 * at the next request, so a test first moves the clock and then asks. Restarts are played by
 * opening a second cloud on the same data file.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { type CloudOptions, startCloud } from '../server.ts';
import { newDataFile } from '../testing/areaClient.ts';

/**
 * The quotes share this id on purpose: sent again with the same goods it finds the first order,
 * with other goods it is a conflict.
 */
const requestId = 'request-000000001';
const pack = { planId: 'pack-1000', priceFen: 2_000, points: 1_000, requestId };
const plan = { planId: 'basic-30', priceFen: 3_900, points: 2_200, paidDays: 30, requestId };
const trial = { planId: 'new-user-trial-500', priceFen: 190, points: 500, requestId };

async function openCloud(options: CloudOptions = {}) {
  const clock = { seconds: 1_800_000_000 };
  const cloud = await startCloud({ now: () => clock.seconds * 1_000, ...options });
  onTestFinished(() => cloud.stop());
  async function post(path: string, body: object = {}, username = 'demo') {
    const { accessToken } = cloud.state.login(cloud.state.findAccount(username)!, 'a'.repeat(64));
    const reply = await fetch(cloud.origin + path, {
      method: 'POST',
      headers: { Authorization: `Bearer ${accessToken}` },
      body: JSON.stringify(body),
    });
    // A refusal has no data, and spreading undefined adds nothing, so its result is the bare
    // status.
    return { status: reply.status, ...JSON.parse(await reply.text()).data };
  }
  const ask = (action: string, data: object = {}, account = 'demo') =>
    post('/orvane/commerce', { account, action, data }, account);
  // Showing the code starts the wait for payment. The result holds just the order id, so it can be
  // passed on as the data of later actions.
  async function showCode(quote: object) {
    const order = { orderId: (await ask('order/create', quote)).id };
    await ask('wechat/native', order);
    return order;
  }
  const entitlements = async () => (await ask('summary')).entitlements;
  return { ...cloud, clock, post, ask, showCode, entitlements };
}

// Price and points agree with the quantity in the cases of -1 and of two trial packs, so it is the
// quantity itself that is refused.
test.each([
  ['a lower price', { ...pack, priceFen: 1 }, 409],
  ['more days', { ...plan, paidDays: 365 }, 409],
  ['a negative quantity', { ...pack, quantity: -1, priceFen: -2_000, points: -1_000 }, 400],
  ['two trial packs', { ...trial, quantity: 2, priceFen: 380, points: 1_000 }, 400],
  ['no request id', { ...pack, requestId: '' }, 400],
])('an order with %s is refused', async (_case, quote, status) => {
  expect(await (await openCloud()).ask('order/create', quote)).toEqual({ status });
});

test('an order is made and credited once, also across a restart and with nobody asking', async () => {
  const dataFile = newDataFile();
  const { orderId } = await (await openCloud({ dataFile })).showCode(trial);
  const { ask, clock, entitlements } = await openCloud({ dataFile });
  // Eight seconds is the full wait after the code was shown. The next request is a plain summary,
  // which shows that no question about the order is needed.
  clock.seconds += 8;
  // The 2,000 points of a new demo account and the 500 of the trial.
  expect(await entitlements()).toMatchObject({ points: 2_500 });
  expect(await ask('order/create', trial)).toMatchObject({ id: orderId, state: 'paid' });
  // In turn: a used request id with other goods, a second trial, closing and canceling a paid
  // order, and an order of another account, which is reported as not found.
  const refused = [
    await ask('order/create', pack),
    await ask('order/create', { ...trial, requestId: 'request-000000002' }),
    await ask('wechat/close', { orderId }),
    await ask('order/cancel', { orderId }),
    await ask('refund/request', { orderId }, 'demo-editor'),
  ];
  expect(refused.map(({ status }) => status)).toEqual([409, 409, 409, 409, 404]);
  const { trialPlan, entitlements: later } = await ask('summary');
  expect([trialPlan, later.points]).toEqual([undefined, 2_500]);
});

test('a closed order is never paid', async () => {
  const { ask, clock, showCode, entitlements } = await openCloud();
  const order = await showCode(pack);
  // Closed before the eight seconds are over; the minute that follows would otherwise have paid
  // it.
  await ask('wechat/close', order);
  clock.seconds += 60;
  expect([await ask('wechat/native', order), await entitlements()]).toMatchObject([
    { status: 409 },
    { points: 2_000 },
  ]);
});

test('a refund takes back the membership, and the points that are left', async () => {
  const { ask, clock, showCode, entitlements, state } = await openCloud();
  const order = await showCode(plan);
  clock.seconds += 8;
  const paidUntil = clock.seconds + 30 * 86_400;
  expect(await entitlements()).toMatchObject({ active: true, points: 4_200, paidUntil });
  // Leaves 200 of 4,200 points, fewer than the 2,200 the refund takes back, so the balance has to
  // stop at 0.
  state.debit(state.findAccount('demo')!, 4_000, 'spent');
  await ask('refund/request', order);
  // One refund step approves the refund and takes the points; the second, below, completes it.
  clock.seconds += 30;
  expect(await entitlements()).toEqual({ active: false, points: 0 });
  clock.seconds += 30;
  expect(await ask('wechat/query', order)).toMatchObject({ state: 'refunded' });
});

test('an account from a file without ledger and orders checks in once a day', async () => {
  const dataFile = newDataFile();
  await openCloud({ dataFile });
  const newer = ['ledger', 'sections'];
  const stored: unknown = JSON.parse(readFileSync(dataFile, 'utf8'));
  // A replacer that returns undefined drops the key at whatever depth it stands.
  writeFileSync(
    dataFile,
    JSON.stringify(stored, (key, value) => (newer.includes(key) ? undefined : value)),
  );
  const { post, clock, ask } = await openCloud({ dataFile });
  const checkIn = async () => (await post('/api/user/checkin')).status;
  const statuses = [await checkIn(), await checkIn()];
  // A full day always lands in the next check-in day, whatever the hour.
  clock.seconds += 86_400;
  expect([...statuses, await checkIn()]).toEqual([200, 409, 200]);
  // These are the four seeded orders, filled in again because the file no longer has them.
  expect((await ask('summary')).orders).toHaveLength(4);
});
