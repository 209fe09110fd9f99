/*
 * Checks how a stored roster turns into the executors that work for a team, and where the two
 * readers differ: for damaged data hiredTeamMembers answers with nobody, while readTeamDirectory
 * throws.
 */
import '../../tests/window.ts';
import { expect, test } from 'vitest';
import { hiredTeamMembers, readTeamDirectory } from './teamRoster.ts';

const personal = { account: 'lin', scope: '["lin",null]' };
const inTeam = { account: 'lin', scope: '["lin","t1"]' };
/**
 * The personal space uses this key as it stands; another space appends a dot and its scope.
 */
const key = 'orvane:employee-workbench:v1:lin.directory';

// Without a change to this team all its executors work. A hired lead already counts as a change,
// but is no executor, so the list is empty.
test.each([
  ['nothing is stored', undefined, ['finance', 'accounting']],
  ['nobody of this team is hired', { hired: ['sales-sales'] }, ['finance', 'accounting']],
  ['only the lead is hired', { hired: ['finance-director'] }, []],
  ['one executor is hired', { hired: ['finance-accounting'] }, ['accounting']],
  ['everybody was dismissed', { hired: [], configuredTeams: ['finance'] }, []],
  ['the roster is damaged', { hired: 'finance-accounting' }, []],
])('who works for the finance team when %s', (_case, stored, roles) => {
  localStorage.clear();
  if (stored) localStorage.setItem(key, JSON.stringify(stored));
  expect(hiredTeamMembers(personal, 'finance').map(({ role }) => role)).toEqual(roles);
});

test('each space has a roster of its own; a damaged one is no empty one', () => {
  // Valid JSON, but without projects it is refused.
  localStorage.setItem(key, '{"hired":["finance-finance"]}');
  localStorage.setItem(`${key}.${inTeam.scope}`, '{"hired":["sales-sales"],"projects":{}}');
  expect(readTeamDirectory(inTeam)).toEqual({ hired: ['sales-sales'], projects: {} });
  const failure = '无法读取成员绑定，请在管理团队中核对。';
  expect(() => readTeamDirectory(personal)).toThrow(failure);
  // Text cut off in the middle fails to parse and ends in the same error.
  localStorage.setItem(key, '{"hired":[');
  expect(() => readTeamDirectory(personal)).toThrow(failure);
});
