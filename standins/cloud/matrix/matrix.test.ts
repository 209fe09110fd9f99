/*
 * Drives the matrix service through the test cloud: filing and approving a publication, refusals
 * by the channel, and an enterprise buying a plan. Each test opens a cloud of its own through a
 * helper that also hands back a movable clock, so a task's progress is checked by advancing time
 * and not by waiting. Operations other than the summary must carry the scope that a summary
 * returned.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { openCloud } from '../testing/areaClient.ts';

const START = Date.parse('2026-08-03T08:00:00Z');

async function openMatrix() {
  const clock = { now: START };
  // The service reads clock.now anew at each call, so adding to it moves tasks on at once.
  const cloud = await openCloud('cloud', { now: () => clock.now });
  const ask = (username: string, data: object) => cloud.ask(username, 'matrix', data);
  const { scope } = await ask('demo', { op: 'summary' });
  const provider = (operation: string, payload: object = {}) =>
    ask('demo', { op: 'provider', scope, operation, payload });
  return { ...cloud, clock, ask, scope, provider };
}

/**
 * Fits the seeded space: 61020 is one of its videos, and 720001 is a type 2 account with quota.
 */
const video = {
  videoSource: 1,
  fileId: '61020',
  authType: 2,
  authId: '720001',
  videoTitle: '示例',
  postType: 2,
};

test('a request is filed once, becomes tasks when it is approved, and they move until one is stopped', async () => {
  const { ask, scope, provider, clock } = await openMatrix();
  const filing = {
    op: 'submit',
    scope,
    operation: 'video_create',
    title: '示例',
    payload: { tasks: [video, { ...video, authId: '720002' }] },
    requestId: randomUUID(),
  };
  const { id } = await ask('demo', filing);
  // The repeat carries the same requestId, so it gets the first id and files nothing new.
  expect(await ask('demo', filing)).toEqual({ id, state: 'pending' });
  const before = (await provider('videos')).total;
  expect(await ask('demo', { op: 'approve', scope, id })).toEqual({});
  // Approval left the request submitted, and only a pending one can be rejected.
  expect(await ask('demo', { op: 'reject', scope, id })).toMatchObject({ status: 409 });

  const { reviews } = await ask('demo', { op: 'summary' });
  const statuses = async () => {
    const { records, total } = await provider('videos');
    expect(total).toBe(before + 2);
    return records.slice(0, 2).map(({ status }: { status: number }) => status);
  };
  expect(await statuses()).toEqual([100, 100]);
  clock.now += 20_000;
  expect(await statuses()).toEqual([200, 200]);
  // At 20 s the status is 200, which canStop still allows. taskIds keeps the payload's order, so
  // this is also the first record listed.
  await provider('video_stop', { taskIds: [reviews[0].taskIds[0]] });
  clock.now += 60_000;
  // The tasks are 80 s old: the untouched one has just reached 500, the stopped one stays at 800.
  expect(await statuses()).toEqual([800, 500]);
});

test('what the channel would not take fails, and says why', async () => {
  const { ask, scope } = await openMatrix();
  const approve = async (operation: string, payload: object) => {
    const filing = { op: 'submit', scope, operation, title: '示例', payload };
    const { id } = await ask('demo', { ...filing, requestId: randomUUID() });
    const answer = await ask('demo', { op: 'approve', scope, id });
    const { reviews } = await ask('demo', { op: 'summary' });
    return [answer.status, reviews[0].state];
  };
  expect(await approve('video_create', { tasks: [null] })).toEqual([422, 'failed']);
  // One unknown file fails the valid entry beside it too.
  expect(await approve('video_create', { tasks: [video, { ...video, fileId: '1' }] })).toEqual([
    422,
    'failed',
  ]);
  // 720001 has type 2, and image posts need an account of type 1.
  expect(await approve('image_create', { authId: '720001', postTitle: '示例' })).toEqual([
    422,
    'failed',
  ]);
});

test('an enterprise buys its plan with its own points, once, and only by its owner', async () => {
  const { ask, scope: personal, ...cloud } = await openMatrix();
  const enterprise = (username: string, action: string, data: object = {}) =>
    fetch(`${cloud.origin}/orvane/enterprise`, {
      method: 'POST',
      headers: cloud.headersOf(username),
      body: JSON.stringify({ account: username, action, data }),
    }).then(async (reply) => JSON.parse(await reply.text()).data);
  const [team] = (await enterprise('demo', 'list')).teams;
  await enterprise('demo', 'billing', { teamId: team.id });
  await enterprise('demo-editor', 'billing', { teamId: team.id });

  const { scope, active, plans, balance } = await ask('demo', { op: 'summary' });
  expect({ scope, active }).toEqual({ scope: `team:${team.id}`, active: false });
  expect(await ask('demo', { op: 'qr', scope: personal })).toMatchObject({ status: 403 });

  const plan = plans.find(({ id }: { id: string }) => id === 'matrix-points');
  const order = { op: 'buy', scope, ...plan, planId: plan.id, method: 'points' };
  const purchase = { ...order, requestId: randomUUID() };
  expect(await ask('demo-editor', purchase)).toMatchObject({ status: 403 });
  const bought = await ask('demo', purchase);
  // The same requestId returns the first order and takes no points again.
  expect(await ask('demo', purchase)).toEqual(bought);
  const after = await ask('demo-editor', { op: 'summary' });
  expect(after).toMatchObject({ active: true, canManage: false, balance: balance - plan.points });
  expect(after.orders).toHaveLength(1);
});
