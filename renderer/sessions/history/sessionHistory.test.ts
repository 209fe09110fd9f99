/*
 * Runs SessionHistory against a scripted agent and checks the list in its store when pages come
 * late, events arrive in between or cursors go in a circle. Each test begins with openHistory,
 * which leaves the agent and the stop function in shared variables for the cleanup.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, expect, test } from 'vitest';
import { type ScriptedAgent, startScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { reconnectAcp } from '../../agent/connection/acpConnection.ts';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { acpListSessions } from '../../agent/session/sessions.ts';
import { SessionHistory } from './sessionHistory.ts';

interface ListCall {
  cursor?: string;
  _meta: { query?: string };
}

let agent: ScriptedAgent;
let stop: () => void;
afterEach(() => {
  // The history stops listening and loading before its agent goes away.
  stop();
  return agent.stop();
});

async function openHistory(list: (call: ListCall) => unknown): Promise<SessionHistory> {
  agent = await startScriptedAgent({ 'session/list': list });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  // The bridge has to name the new agent before this, since start asks for the first page at once.
  reconnectAcp();
  const history = new SessionHistory();
  stop = history.start();
  return history;
}

/**
 * Each letter becomes a session: page('ab', '2') holds a and b and points to cursor 2. Without a
 * cursor the page is the last.
 */
const page = (ids: string, nextCursor?: string) => ({
  sessions: Array.from(ids, (sessionId) => ({ sessionId, cwd: '/project', title: sessionId })),
  nextCursor,
});
const shown = ({ state }: SessionHistory) => {
  const { sessions, isLoadingMore } = state.get();
  return sessions.map(({ id }) => id).join('') + (isLoadingMore ? '…' : '');
};

test('later pages of an earlier search never reach the list', async () => {
  // Held back so that the first load is still waiting for its second page when the search begins.
  const second = Promise.withResolvers<object>();
  const history = await openHistory(({ cursor, _meta: { query } }) => {
    if (query) return page('x');
    return cursor ? second.promise : page('ab', '2');
  });
  await expect.poll(() => shown(history)).toBe('ab…');
  history.search('word');
  await expect.poll(() => shown(history)).toBe('x');
  second.resolve(page('cd'));
  // This answer comes after the late one.
  await acpListSessions(undefined, { keyword: 'word' });
  expect(shown(history)).toBe('x');
});

test('a new name outlasts the pages that are still being read', async () => {
  const second = Promise.withResolvers<object>();
  const history = await openHistory(({ cursor }) => (cursor ? second.promise : page('ab', '2')));
  await expect.poll(() => shown(history)).toBe('ab…');
  // The rename has to reach the pages read so far as well as the list shown, because the last page
  // replaces what is shown with what was read.
  sendAppEvent(appEvents.SESSION_RENAMED, { sessionId: 'a', newName: 'Trip' });
  second.resolve(page('c'));
  await expect.poll(() => shown(history)).toBe('abc');
  expect(history.state.get().sessions.map(({ name }) => name)).toEqual(['Trip', 'b', 'c']);
});

test('the end of a turn costs one page; a list that begins again has ended', async () => {
  let first = 'ab';
  // The cursors go 2, 3 and then 2 again, so reading has to end at the repeated one. Session b is
  // on two pages and is listed once.
  const history = await openHistory(({ cursor }) =>
    cursor ? page(cursor === '2' ? 'bc' : 'd', cursor === '2' ? '3' : '2') : page(first, '2'),
  );
  await expect.poll(() => shown(history)).toBe('abcd');
  // The fresh page goes in front and the known sessions follow without repeats: ca joined with
  // abcd gives cabd.
  first = 'ca';
  const asked = agent.calls.length;
  sendAppEvent(appEvents.SESSIONS_CHANGED, 'latest');
  await expect.poll(() => shown(history)).toBe('cabd');
  expect(agent.calls.length).toBe(asked + 1);
});
