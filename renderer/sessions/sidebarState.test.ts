/*
 * Checks how the stored arrangement of the sidebar is read and changed, and how folder paths turn
 * into names and group ids. The storage tests share the module's cached pair of text and state,
 * which is parsed again only when the stored text differs from the cached one. The path tests run
 * pure functions over tables.
 */
import '../../tests/window.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  changeSidebarState,
  defaultSidebarState,
  dirDisplayName,
  dirParentAndName,
  isTaskWorkspaceDir,
  normalizeDirPath,
  readSidebarState,
  sessionGroupId,
  sidebarStateKey,
} from './sidebarState.ts';

const workspace = '/home/ana/Documents/Orvane/Tasks/0f8fad5b-d9cb-469f-A165-70867728950e';

beforeEach(() => localStorage.clear());

test('a change keeps what another window stored meanwhile', () => {
  changeSidebarState((state) => ({ ...state, pinnedSessions: ['s1'] }));
  const other = { ...readSidebarState(), groupNames: { 'custom:1': '周报' } };
  // Written past the cache, as another window would do it, so the next change has to read the
  // storage again to keep the name.
  localStorage.setItem(sidebarStateKey, JSON.stringify(other));
  changeSidebarState((state) => ({ ...state, pinnedSessions: [...state.pinnedSessions, 's2'] }));
  expect(JSON.parse(localStorage.getItem(sidebarStateKey) ?? '')).toEqual({
    ...defaultSidebarState,
    pinnedSessions: ['s1', 's2'],
    groupNames: { 'custom:1': '周报' },
  });
});

test('a full storage leaves the change to this window', () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => undefined);
  vi.spyOn(localStorage, 'setItem').mockImplementationOnce(() => {
    throw new Error('QuotaExceededError');
  });
  changeSidebarState((state) => ({ ...state, pinnedGroups: ['/project'] }));
  // The refused change lives in the cache beside the text null, which clearing the storage does
  // not alter. The tests below store a text of their own before they read.
  expect(readSidebarState().pinnedGroups).toEqual(['/project']);
});

test.each([
  ['damaged text', '{', defaultSidebarState],
  ['another value', '7', defaultSidebarState],
  [
    'one field of another shape',
    '{"pinnedGroups":"a","groupNames":["x"],"archivedSessions":["s1"]}',
    { ...defaultSidebarState, archivedSessions: ['s1'] },
  ],
])('%s reads as the empty state where it is wrong', (_case, text, state) => {
  localStorage.setItem(sidebarStateKey, text);
  expect(readSidebarState()).toEqual(state);
});

// The first path loses its blanks, then both closing backslashes. "parent/name" joins with a slash
// whichever separator the path had, and a lone "/" survives because nothing else would remain.
test.each([
  [String.raw`  C:\work\\ `, String.raw`C:\work`, 'work', 'C:/work'],
  ['/srv/a/b/', '/srv/a/b', 'b', 'a/b'],
  ['/', '/', '/', '/'],
  ['  ', '', 'Unknown', 'Unknown'],
])('the folder %j is named', (path, normalized, name, withParent) => {
  expect([normalizeDirPath(path), dirDisplayName(path), dirParentAndName(path)]).toEqual([
    normalized,
    name,
    withParent,
  ]);
});

test('only a folder made for one task counts as one', () => {
  const windows = workspace.replaceAll('/', '\\');
  const paths = [
    workspace,
    `${windows}\\`,
    `${workspace}/src`,
    workspace.replace('Orvane', 'My Orvane'),
  ];
  expect(paths.map(isTaskWorkspaceDir)).toEqual([true, true, false, false]);
});

// "constructor" is inherited by every plain object, so a lookup without `Object.hasOwn` would take
// that function for a chosen group.
test.each([
  ['s1', '/srv/a/', 'custom:1'],
  ['s2', '/srv/a/', '/srv/a'],
  ['s3', workspace, ':no-project'],
  ['s4', '/srv/agent/data/jobs/ov-1-0a1b2c3d', ':no-project'],
  ['constructor', '/srv/a', '/srv/a'],
])('the session %s belongs to its group', (id, workingDir, group) => {
  const state = { ...defaultSidebarState, sessionGroups: { s1: 'custom:1' } };
  expect(sessionGroupId({ id, workingDir }, state)).toBe(group);
});
