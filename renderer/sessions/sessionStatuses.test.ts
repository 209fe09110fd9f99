import '../../tests/window.ts';
import { expect, test } from 'vitest';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { followSessionStatuses, sessionStatuses } from './sessionStatuses.ts';

test('a turn that ended while its chat was loaded again counts as news, a loaded chat does not', () => {
  const stop = followSessionStatuses();
  const pass = (sessionId: string, ...states: ('loading' | 'streaming' | 'idle')[]) => {
    for (const streamState of states) {
      sendAppEvent(appEvents.SESSION_STATUS_UPDATE, { sessionId, streamState, messageCount: 1 });
    }
    return sessionStatuses.get().get(sessionId)?.hasUnreadActivity;
  };
  expect(pass('opened', 'loading', 'idle')).toBe(false);
  expect(pass('interrupted', 'streaming', 'loading', 'idle')).toBe(true);
  stop();
});
