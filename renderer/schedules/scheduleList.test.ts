/*
 * Checks how requests for schedules and sessions are shared, how ScheduleList treats late answers
 * and pauses between reads, and how loadRuns gathers the runs of several tasks. Each test gets a
 * new scripted agent, which answers through `list` and `listSessions`; a test may swap these
 * half-way. Promises held open act as slow answers, and counting the agent's calls shows whether a
 * request was really sent.
 */
import { bridge } from '../../tests/window.ts';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ScriptedAgent, startScriptedAgent } from '../../tests/scriptedAgent.ts';
import { reconnectAcp } from '../agent/connection/acpConnection.ts';
import type { ScheduledJob } from '../agent/records/sessions.ts';
import { loadRuns } from './runHistory.ts';
import { ScheduleList } from './scheduleList.ts';
import { listSchedules, listScheduleSessions, pauseSchedule } from './scheduleService.ts';

let agent: ScriptedAgent;
let list: () => unknown;
let listSessions: (call: { scheduleId: string }) => unknown;

beforeEach(async () => {
  agent = await startScriptedAgent({
    'schedules/list': () => list(),
    'schedules/sessions/list': (call) => listSessions(call),
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  vi.stubGlobal('document', { hidden: false, documentElement: {} });
  // The agent is new for each test, so a connection to the one before must not be used again.
  reconnectAcp();
});
afterEach(() => {
  vi.useRealTimers();
  return agent.stop();
});

const job = (id: string, changes: Partial<ScheduledJob> = {}): ScheduledJob => ({
  id,
  source: '',
  cron: '0 0 9 * * *',
  currentlyRunning: false,
  paused: false,
  ...changes,
});
const asked = (method: string) => agent.calls.filter((call) => call.method === method).length;

test('callers at the same time share one list; whoever asks after a change gets a new one', async () => {
  const first = Promise.withResolvers<object>();
  list = () => first.promise;
  const early = [listSchedules(), listSchedules()];
  // Waits until the request has reached the agent. Otherwise the swap of `list` below could change
  // the answer that the early callers get.
  await expect.poll(() => asked('schedules/list')).toBe(1);
  list = () => ({ jobs: [job('a', { paused: true })] });
  await pauseSchedule('a');
  const late = listSchedules();
  expect(await late).toMatchObject([{ paused: true }]);
  first.resolve({ jobs: [job('a')] });
  // The early callers still receive the answer to their own request, from before the pause.
  expect(await Promise.all(early)).toMatchObject([[{ paused: false }], [{ paused: false }]]);
  expect(asked('schedules/list')).toBe(2);

  listSessions = () => ({ sessions: [] });
  // Only calls with the same limit are shared: 20, 5 and 20 make two requests.
  await Promise.all([20, 5, 20].map((limit) => listScheduleSessions('a', limit)));
  expect(asked('schedules/sessions/list')).toBe(2);
});

test('an answer from before a change never undoes it', async () => {
  const before = Promise.withResolvers<object>();
  list = () => before.promise;
  const schedules = new ScheduleList();
  const slow = schedules.fetch();
  await expect.poll(() => asked('schedules/list')).toBe(1);
  // The fetch in here is asked later but answered first. The slow answer then arrives last, with
  // the task not paused, and has to be dropped.
  await schedules.whileLocked('a', async () => {
    await pauseSchedule('a');
    list = () => ({ jobs: [job('a', { paused: true })] });
    await schedules.fetch();
  });
  before.resolve({ jobs: [job('a')] });
  await slow;
  expect(schedules.state.get().jobs).toMatchObject([{ paused: true }]);
});

test('the list is read every 15 seconds, but not while something is being done to a task', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Each answer has its number: the next pause begins only when it is there.
  list = () => ({ jobs: [job(`${asked('schedules/list')}`)] });
  const schedules = new ScheduleList();
  const stop = schedules.follow();
  const isRead = (times: number) => {
    const shown = { jobs: [{ id: `${times}` }], isLoading: false };
    return expect.poll(schedules.state.get).toMatchObject(shown);
  };
  await isRead(1);
  vi.advanceTimersByTime(15_000);
  await isRead(2);

  const run = Promise.withResolvers<void>();
  const running = schedules.whileLocked('a', () => run.promise);
  // This lock ends while 'a' is still held, which must not set the reading going again.
  const other = schedules.whileLocked('b', async () => undefined);
  await other;
  // Four times the pause of 15 seconds, and still no third request.
  vi.advanceTimersByTime(60_000);
  run.resolve();
  await running;
  expect(asked('schedules/list')).toBe(2);
  // Once the last lock is gone, a pause of 15 seconds leads to the next read.
  vi.advanceTimersByTime(15_000);
  await isRead(3);
  stop();
  vi.advanceTimersByTime(60_000);
  expect(asked('schedules/list')).toBe(3);
});

test('the runs of all tasks come newest first, three tasks at a time, also when one fails', async () => {
  // `open` counts the requests under way and `most` their peak, which is 3 for these five tasks.
  let [open, most] = [0, 0];
  listSessions = async ({ scheduleId }) => {
    most = Math.max(most, ++open);
    await new Promise((resolve) => setTimeout(resolve, 20));
    open--;
    if (scheduleId === '3') throw new Error('Broken');
    const updatedAt = `2026-10-0${scheduleId}T09:00:00Z`;
    // Task 1 has its time only in `_meta`, so its place at the end of the order shows that
    // createdAt is used when updatedAt is absent.
    const time = scheduleId === '1' ? { _meta: { createdAt: updatedAt } } : { updatedAt };
    return { sessions: [{ sessionId: `run ${scheduleId}`, cwd: '/', ...time }] };
  };
  const { signal } = new AbortController();
  const { entries, isComplete } = await loadRuns(['1', '4', '3', '2', '5'], signal);
  // Task 3 fails: its run is left out, the others stay, and isComplete turns false.
  expect(entries.map(({ id }) => id)).toEqual(['run 5', 'run 4', 'run 2', 'run 1']);
  expect([isComplete, most]).toEqual([false, 3]);
});
