import { bridge } from '../../../tests/window.ts';
import { expect, test } from 'vitest';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import type { SessionListItem } from '../../agent/session/sessions.ts';
import {
  activeSessions,
  followActiveSessions,
  isAbandonedSession,
  noteQueue,
} from './activeSessions.ts';
import { noteUnsavedEdits } from './unsavedEdits.ts';

const add = (sessionId: string, msg?: string) =>
  sendAppEvent(appEvents.ADD_ACTIVE_SESSION, {
    sessionId,
    initialMessage: msg ? { msg, images: [] } : undefined,
  });
const ids = () => activeSessions.get().map(({ sessionId }) => sessionId);

test('a window keeps its ten latest chats; a deleted one never comes back', () => {
  const stop = followActiveSessions();
  add('0', 'first words');
  for (let index = 1; index < 10; index++) add(String(index));
  add('0', 'other words');
  expect(ids().join('')).toBe('1234567890');
  expect(activeSessions.get().at(-1)?.initialMessage?.msg).toBe('first words');

  add('new');
  expect(ids()).toHaveLength(10);
  expect(ids()).not.toContain('1');

  sendAppEvent(appEvents.SESSION_DELETED, { sessionId: 'new' });
  add('new');
  expect(ids()).not.toContain('new');
  stop();
});

test('a chat with unsaved edits is neither pushed out nor dropped by its deletion', () => {
  bridge.reportUnsavedEdits = () => undefined;
  activeSessions.set([]);
  const stop = followActiveSessions();
  add('edited');
  noteUnsavedEdits('edited', true);
  for (let index = 0; index < 10; index++) add(String(index));
  sendAppEvent(appEvents.SESSION_DELETED, { sessionId: 'edited' });
  expect(ids().join('')).toBe('edited123456789');

  noteUnsavedEdits('edited', false);
  add('0');
  expect(ids().join('')).toBe('1234567890');
  stop();
});

test('a chat with messages that are not sent yet is not pushed out', () => {
  activeSessions.set([]);
  const stop = followActiveSessions();
  add('queue');
  noteQueue('queue', true);
  add('first', 'words');
  for (let index = 0; index < 12; index++) add(` ${index}`);
  expect(ids().slice(0, 3)).toEqual(['queue', 'first', ' 4']);

  noteQueue('queue', false);
  sendAppEvent(appEvents.CLEAR_INITIAL_MESSAGE, { sessionId: 'first' });
  add('last');
  expect(ids()[0]).toBe('first');
  stop();
});

test('only sessions that nobody ever used are thrown away, and only after a day', () => {
  const now = Date.parse('2026-03-10T12:00:00Z');
  const old: SessionListItem = {
    id: 's',
    name: '',
    workingDir: '/',
    createdAt: '2026-03-09T11:00:00Z',
    updatedAt: '',
    messageCount: 0,
  };
  const isAbandoned = (changes: Partial<SessionListItem>) =>
    isAbandonedSession({ ...old, ...changes }, now);
  expect([
    isAbandoned({}),
    isAbandoned({ createdAt: '2026-03-09T13:00:00Z' }),
    isAbandoned({ createdAt: '' }),
    isAbandoned({ messageCount: 1 }),
    isAbandoned({ userSetName: true }),
    isAbandoned({ hasRecipe: true }),
  ]).toEqual([true, false, false, false, false, false]);
});
