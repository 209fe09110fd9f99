import { bridge } from '../../tests/window.ts';
import { expect, onTestFinished, test } from 'vitest';
import { startScriptedAgent } from '../../tests/scriptedAgent.ts';
import type { SessionListItem } from '../agent/session/sessions.ts';
import { defaultSidebarState, readSidebarState } from './sidebarState.ts';
import { archiveSessions, restoreSession } from './sessionActions.ts';

const session = (id: string) => ({ id, workingDir: '/projects/shop/' }) as SessionListItem;

test('the sidebar puts away and takes back only what the agent has', async () => {
  const agent = await startScriptedAgent({
    'session/archive': ({ sessionId }) => {
      if (sessionId === 'locked') throw new Error('The session is locked.');
    },
  });
  onTestFinished(() => agent.stop());
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;

  expect(await archiveSessions([session('a'), session('locked')], 'Failed')).toBe(false);
  expect(readSidebarState()).toEqual(defaultSidebarState);

  await archiveSessions([session('a'), session('b')], 'Failed');
  await restoreSession('a');
  expect(readSidebarState()).toEqual({
    ...defaultSidebarState,
    archivedSessions: ['b'],
    groupNames: { '/projects/shop': 'shop' },
  });
});
