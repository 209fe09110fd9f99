import { bridge } from '../../tests/window.ts';
import { expect, onTestFinished, test } from 'vitest';
import { startScriptedAgent } from '../../tests/scriptedAgent.ts';
import { SessionSearch } from './sessionSearch.ts';

test('a word is asked for once, a failed page again, and a cursor that returns is the end', async () => {
  const asked: string[] = [];
  const agent = await startScriptedAgent({
    'session/list': ({ cursor = 'first', _meta: { query } }) => {
      asked.push(`${query} ${cursor}`);
      if (asked.length === 2) throw new Error('The database is busy.');
      return { sessions: [{ sessionId: cursor, cwd: '/project' }], nextCursor: 'second' };
    },
  });
  onTestFinished(() => agent.stop());
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  const search = new SessionSearch();
  const shown = () => {
    const { sessions, progress } = search.found.get();
    return [...sessions.map(({ id }) => id), progress];
  };

  for (const typed of ['t', 'tr', ' trip ']) search.start(typed);
  await expect.poll(shown).toEqual(['first', 'more']);
  search.readOn();
  await expect.poll(shown).toEqual(['first', 'failed']);
  search.readOn();
  await expect.poll(shown).toEqual(['first', 'second', 'all']);
  expect(asked).toEqual(['trip first', 'trip second', 'trip second']);
});
