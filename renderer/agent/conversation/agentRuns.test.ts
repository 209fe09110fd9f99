/*
 * Drives followAgentRuns through the real chat store: tellRun sets or clears the active run as the
 * agent would, and the collected statuses show which ends were told. Both tests share session "s",
 * so each stops its follower.
 */
import '../../../tests/window.ts';
import { expect, test } from 'vitest';
import { createNotice } from '../message.ts';
import { followAgentRuns } from './agentRuns.ts';
import { acpChatSessionActions } from './chatSessionStore.ts';

const tellRun = (activeRunId: string | null) =>
  acpChatSessionActions.applyAcpSessionNotification({
    sessionId: 's',
    update: { sessionUpdate: 'session_info_update', _meta: { nimbrel: { activeRunId } } },
  });

test('only a turn that the agent began itself is told when it has ended, not when it was stopped', () => {
  const ends: string[] = [];
  const stop = followAgentRuns('s', ({ status }) => ends.push(status));
  tellRun('spoken');
  expect(ends).toEqual([]);
  tellRun(null);
  expect(ends).toEqual(['completed']);

  tellRun('stopped');
  // The cancellation is pending when the run is cleared, and that silences its end. The typed and
  // the lost turn below add nothing either, so the list stays at one entry.
  acpChatSessionActions.startPromptCancellation('s', 'restored:agent:stopped');
  tellRun(null);

  acpChatSessionActions.startPromptAttempt('s', 'typed');
  tellRun('typed');
  tellRun(null);
  acpChatSessionActions.finishPromptAttemptIfCurrent('s', 'typed');

  tellRun('lost');
  acpChatSessionActions.startSessionLoad('s');
  acpChatSessionActions.failSessionLoad('s', 'No such session');
  expect(ends).toEqual(['completed']);
  stop();
});

test('a turn whose last word is a notice has only failed when the notice says so', () => {
  const ends: string[] = [];
  const stop = followAgentRuns('s', ({ status }) => ends.push(status));
  for (const failure of [undefined, 'model'] as const) {
    tellRun(`run ${failure}`);
    // Set before the run is cleared, because the follower reads the last message at that moment.
    acpChatSessionActions.setMessages('s', [createNotice('n', '先停在这里。', undefined, failure)]);
    tellRun(null);
  }
  expect(ends).toEqual(['completed', 'failed']);
  stop();
});
