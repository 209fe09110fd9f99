import '../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import {
  expectUnreadFailure,
  followSessionStatuses,
  sessionStatuses,
  showSessionStatus,
  statusOf,
} from './sessionStatuses.ts';

vi.stubGlobal('sessionStorage', localStorage);

test('only the end of a turn is news: neither a loaded chat nor a question is', () => {
  const stop = followSessionStatuses();
  const pass = (sessionId: string, ...states: ('loading' | 'streaming' | 'waiting' | 'idle')[]) => {
    for (const streamState of states) {
      sendAppEvent(appEvents.SESSION_STATUS_UPDATE, { sessionId, streamState, messageCount: 1 });
    }
    return sessionStatuses.get().get(sessionId)?.hasUnreadActivity;
  };
  expect(pass('opened', 'loading', 'idle')).toBe(false);
  expect(pass('interrupted', 'streaming', 'loading', 'idle')).toBe(true);
  expect(pass('asking', 'streaming', 'waiting')).toBe(false);
  expect(pass('asking', 'streaming', 'idle')).toBe(true);
  const end = { sessionId: 'asking', streamState: 'idle', messageCount: 2 } as const;
  sendAppEvent(appEvents.SESSION_STATUS_UPDATE, { ...end, hasFailed: true });
  expect(sessionStatuses.get().get('asking')?.hasUnreadFailure).toBe(true);
  stop();
});

test('only a failure that a closed window has left is news in a chat loaded anew', () => {
  const stop = followSessionStatuses();
  const load = (hasFailed: boolean) => {
    for (const streamState of ['loading', 'idle'] as const) {
      const update = { sessionId: 'beside', streamState, messageCount: 1, hasFailed };
      sendAppEvent(appEvents.SESSION_STATUS_UPDATE, update);
    }
    return sessionStatuses.get().get('beside')?.hasUnreadFailure;
  };
  expect([load(false), load(true)]).toEqual([false, false]);
  expectUnreadFailure('beside');
  expect(load(true)).toBe(true);
  showSessionStatus('beside');
  showSessionStatus(null);
  expect(load(true)).toBe(false);
  stop();
});

test('the failed run of a scheduled task is no plain news until somebody has read it', () => {
  const stop = followSessionStatuses();
  const run = {
    id: 'run',
    name: '',
    workingDir: '',
    updatedAt: '',
    messageCount: 1,
    createdAt: '',
  };
  const marked = (hasFailed: boolean) =>
    statusOf({ ...run, hasFailed }, sessionStatuses.get())?.hasUnreadFailure;
  for (const streamState of ['streaming', 'idle'] as const) {
    sendAppEvent(appEvents.SESSION_STATUS_UPDATE, {
      sessionId: 'run',
      streamState,
      messageCount: 0,
    });
  }
  expect([marked(false), marked(true)]).toEqual([false, true]);
  showSessionStatus('run');
  showSessionStatus(null);
  expect(marked(true)).toBe(false);
  stop();
});
