/*
 * Runs the session functions against a scripted agent, so the tests see both the requests that go
 * out and what is made of the answers. Each test first calls `serve`, which starts an agent with
 * its own answers and connects to it. The agent notes its calls, and the tests count or compare
 * them.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, expect, test } from 'vitest';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { reconnectAcp } from '../connection/acpConnection.ts';
import {
  acpListArchivedSessions,
  acpListSessions,
  acpLoadSession,
  acpNewSession,
  toSessionRecord,
} from './sessions.ts';

let agent: ScriptedAgent;

/**
 * The connection info has to point to the new agent before `reconnectAcp` runs, or the client
 * could still reach for the agent of the test before.
 */
async function serve(answers: Parameters<typeof startScriptedAgent>[0]): Promise<void> {
  agent = await startScriptedAgent(answers);
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  reconnectAcp();
}
afterEach(() => agent.stop());

const archived = (sessionId: string) => ({
  sessionId,
  cwd: '/project',
  _meta: { archivedAt: '2026-01-02', messageCount: 3 },
});

test('a cursor that comes back ends the search for archived sessions', async () => {
  await serve({
    'session/list': () => ({
      sessions: [archived('a'), { sessionId: 'b', cwd: '/project' }],
      nextCursor: 'again',
    }),
  });
  const found = await acpListArchivedSessions();
  // The first page gives the cursor `again`, which is new, so a second page is read. That one
  // gives `again` once more and the search ends. Both pages hold `a`, and repeated sessions are
  // not merged; `b` has no `archivedAt` and is dropped.
  expect(found.map(({ id }) => id)).toEqual(['a', 'a']);
  expect(agent.calls).toHaveLength(2);
});

test('archived sessions are looked for on twenty pages, and as many as asked for are given', async () => {
  let page = 0;
  await serve({
    'session/list': () => {
      page += 1;
      return { sessions: [archived(`s${page}`)], nextCursor: `${page}` };
    },
  });
  expect(await acpListArchivedSessions()).toHaveLength(20);
  page = 0;
  expect((await acpListArchivedSessions(3)).map(({ id }) => id)).toEqual(['s1', 's2', 's3']);
  // The first search stops at its page limit after 20 calls, far below the default of 200
  // sessions. The second has its three after 3 calls, which makes 23.
  expect(agent.calls).toHaveLength(23);
});

test('a list asks for the words alone, and for other programs only when told to', async () => {
  await serve({ 'session/list': () => ({ sessions: [] }) });
  await acpListSessions(undefined, { keyword: '  ' });
  await acpListSessions('c', { keyword: ' plan ', includeAcp: true });
  // A keyword of blanks is trimmed to nothing, so `query` is left out altogether.
  expect(agent.calls.map(({ params }) => params)).toEqual([
    { _meta: { types: ['user', 'scheduled'] } },
    { cursor: 'c', _meta: { types: ['user', 'scheduled', 'acp'], query: 'plan' } },
  ]);
});

test('loads of one session at the same time are one', async () => {
  await serve({
    'session/info': () => ({ session: archived('a') }),
    'session/load': () => ({ modes: { currentModeId: 'chat', availableModes: [] } }),
  });
  const [first, second] = await Promise.all([acpLoadSession('a'), acpLoadSession('a')]);
  expect(second).toBe(first);
  // `chat` is none of the known session modes, so the record has no mode field at all.
  expect(toSessionRecord(first.sessionInfo, first.meta)).not.toHaveProperty('nimbrel_mode');
  // The shared load is forgotten once it settles, so this call asks the agent anew: one load for
  // the pair, one for this.
  await acpLoadSession('a');
  expect(agent.calls.filter(({ method }) => method === 'session/load')).toHaveLength(2);
});

test('a new session takes the recipe of the library before that of a link', async () => {
  await serve({
    'session/new': () => ({ sessionId: 'n', _meta: { workingDir: '/other', recipe: 'broken' } }),
    'session/info': () => ({ session: { sessionId: 'n', cwd: '/project' } }),
  });
  const { sessionInfo, meta } = await acpNewSession('/project', [], {
    recipeId: 'r',
    recipeDeeplink: 'link',
  });
  // The empty extension list is sent, since it means none, while leaving it out would mean the
  // configured ones.
  expect(agent.calls[0]?.params).toEqual({
    cwd: '/project',
    mcpServers: [],
    _meta: { client: 'nimbrel-desktop', enabledExtensions: [], recipeId: 'r' },
  });
  // The directory the agent reports at creation wins over the `cwd` of the session info.
  expect(toSessionRecord(sessionInfo, meta)).toMatchObject({
    name: '',
    working_dir: '/other',
    message_count: 0,
    model_config: null,
  });
});
