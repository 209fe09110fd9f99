import { bridge } from '../../tests/window.ts';
import { afterEach, expect, test } from 'vitest';
import { type ScriptedAgent, startScriptedAgent } from '../../tests/scriptedAgent.ts';
import { reconnectAcp } from '../agent/connection/acpConnection.ts';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { followRecentSessions, recentSessions, showRecentSession } from './recentSessions.ts';

const listed = (sessionId: string, title = sessionId, messageCount = 1) => ({
  sessionId,
  cwd: '/project',
  title,
  _meta: { messageCount },
});
const names = () => recentSessions.get().sessions.map(({ name }) => name);

let agent: ScriptedAgent;
let stop: () => void;
afterEach(() => {
  stop();
  return agent.stop();
});

test('a session that was deleted does not come back from an earlier answer', async () => {
  const answers = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
  let asked = 0;
  agent = await startScriptedAgent({
    'session/list': () => answers[asked++]?.promise ?? { sessions: [listed('a'), listed('b')] },
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  reconnectAcp();
  stop = followRecentSessions();
  await expect.poll(() => asked).toBe(1);
  sendAppEvent(appEvents.SESSION_DELETED, { sessionId: 'a' });
  await expect.poll(() => asked).toBe(2);
  answers[1]?.resolve({ sessions: [listed('a'), listed('b')] });
  await expect.poll(() => names()).toEqual(['b']);
  answers[0]?.resolve({ sessions: [listed('old')] });
  sendAppEvent(appEvents.SESSION_RENAMED, { sessionId: 'b', newName: 'Trip' });
  expect(names()).toEqual(['Trip']);
});

test('the session on the screen and a new one are listed before the agent lists them', async () => {
  agent = await startScriptedAgent({
    'session/list': () => ({ sessions: [listed('b')] }),
    'session/info': () => ({ session: listed('old') }),
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  reconnectAcp();
  stop = followRecentSessions();
  showRecentSession('old');
  await expect.poll(() => names()).toEqual(['old', 'b']);
  sendAppEvent(appEvents.SESSION_CREATED, {
    session: {
      id: 'new',
      name: 'new',
      working_dir: '/project',
      created_at: '',
      updated_at: '',
      message_count: 0,
      extension_data: {},
      model_config: null,
    },
  });
  const asked = agent.calls.length;
  await expect.poll(() => agent.calls.length).toBeGreaterThan(asked + 3);
  expect(names()).toEqual(['new', 'old', 'b']);
});
