import '../../tests/window.ts';
import { expect, test } from 'vitest';
import type { SessionListItem } from '../agent/session/sessions.ts';
import { defaultSidebarState, type SidebarState } from './sidebarState.ts';
import { buildSidebarGroups, filterSidebarGroups, projectOf } from './sidebarGroups.ts';

/** No clock in the world is changed in the week before. */
const now = new Date(2026, 5, 10, 0, 30);
const workspace = String.raw`C:\Users\ana\Documents\Orvane\Tasks\0f8fad5b-d9cb-469f-a165-70867728950e`;

function session(id: string, workingDir: string, hoursAgo = 0, archivedAt?: string) {
  const updatedAt = new Date(now.getTime() - hoursAgo * 3_600_000).toISOString();
  const item: SessionListItem = {
    id,
    name: id,
    workingDir,
    updatedAt,
    createdAt: updatedAt,
    messageCount: 1,
    archivedAt,
  };
  return item;
}

const shown = (groups: ReturnType<typeof filterSidebarGroups>) =>
  groups.map(({ label, sessions }) => [label, ...sessions.map(({ id }) => id)].join(' '));

const cases: [string, SessionListItem[], Partial<SidebarState>, string[]][] = [
  ['nothing', [], {}, []],
  [
    'folders by their path, tasks without one first',
    [
      session('a', String.raw`D:\proj`, 1),
      session('b', `D:\\proj\\`, 2),
      session('c', 'D:/proj', 3),
      session('d', workspace, 9),
      session('e', ' ', 4),
    ],
    {},
    ['无项目 d', 'proj a b', 'proj c', 'Unknown e'],
  ],
  [
    'a folder stays when its sessions are archived, here or in the agent',
    [session('a', '/a'), session('b', '/b', 0, '2026-03-01'), session('c', workspace)],
    { archivedSessions: ['a', 'c'] },
    ['a', 'b'],
  ],
  [
    'the sessions of a removed group go home, those of a named one do not',
    [session('a', '/a'), session('b', '/a', 1), session('c', workspace, 2)],
    {
      groupNames: { 'custom:1': '周报', '/empty': '空' },
      sessionGroups: { a: 'custom:1', b: 'custom:2', c: 'custom:2' },
    },
    ['无项目 c', '周报 a', 'a b', '空'],
  ],
  [
    'folders of one name by where they lie',
    [session('a', '/office/app', 1), session('b', '/home/app', 2), session('c', '/old/app', 3)],
    { groupNames: { '/home/app': 'app', '/old/app': '旧版' } },
    ['office/app a', 'home/app b', '旧版 c'],
  ],
  [
    'pinned ones first; an old pinned session takes its group down',
    [
      session('new', '/a', 1),
      session('old', '/a', 9),
      session('b', '/b', 2),
      session('c', '/c', 3),
    ],
    { pinnedSessions: ['old'], pinnedGroups: ['/c'] },
    ['c c', 'b b', 'a old new'],
  ],
  [
    'a session without a time comes last',
    [{ ...session('x', '/a'), updatedAt: '' }, session('a', '/a', 50)],
    {},
    ['a a x'],
  ],
];

test.each(cases)('grouped: %s', (_case, sessions, state, groups) => {
  expect(shown(buildSidebarGroups(sessions, { ...defaultSidebarState, ...state }))).toEqual(groups);
});

test('filters keep what they name and drop groups without sessions', () => {
  const state = {
    ...defaultSidebarState,
    pinnedSessions: ['b1'],
    pinnedGroups: ['/a'],
    groupNames: { 'custom:1': '空' },
  };
  const sessions = [
    session('a1', '/a', 0.2),
    session('a2', '/a', 24 * 6),
    session('b1', '/b', 24 * 7),
    session('b2', '/b', 1),
    session('later', '/b', -1),
  ];
  const groups = buildSidebarGroups(sessions, state);
  const kept = (['all', 'pinned', 'today', 'week'] as const).map((filter) =>
    shown(filterSidebarGroups(groups, state, filter, now)),
  );
  expect(kept).toEqual([
    ['a a1 a2', 'b b1 later b2', '空'],
    ['a a1 a2', 'b b1'],
    ['a a1'],
    ['a a1 a2', 'b b2'],
  ]);
});

test.each([
  ['a', '/home/ana/proj', '/home/ana/proj'],
  ['b', workspace, '无项目'],
  ['c', '/home/ana/.config/Orvane/agent/data/jobs/weekly-0f8fad5b', '无项目'],
  ['moved', workspace, '周报'],
])('session %s of %s is said to be in %s', (id, folder, place) => {
  const groups = { groupNames: { 'custom:1': '周报' }, sessionGroups: { moved: 'custom:1' } };
  expect(projectOf(session(id, folder), { ...defaultSidebarState, ...groups })).toBe(place);
});
