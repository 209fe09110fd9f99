/*
 * Exercises the roster functions without a screen: reading a stored record, hiring, dismissing and
 * binding, along with the hue of a team.
 */
import '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import {
  bindProject,
  dismissEmployee,
  hireEmployees,
  readEmployeeDirectory,
} from './employeeDirectory.ts';
import { teamHue } from './teamHue.ts';

const KEY = 'directory';
const marketing = ['director', 'xiaohongshu', 'wechat', 'douyin', 'design', 'video'];
/**
 * A string is stored as it is, so that broken JSON can be tested too.
 */
const read = (record: unknown) => {
  localStorage.setItem(KEY, typeof record === 'string' ? record : JSON.stringify(record));
  return readEmployeeDirectory(KEY);
};

beforeEach(() => localStorage.clear());

test('before the first change the marketing team is hired', () => {
  const hired = marketing.map((role) => `marketing-${role}`);
  expect(readEmployeeDirectory(KEY)).toEqual({ hired, projects: {} });
});

test('only known employees come back, once and in order, with the projects of those hired', () => {
  // The result follows the order of the teams, so `film-editor` comes before `sales-sales`. The 7
  // is dropped for not being a string, and `p2` because its employee is not hired.
  const record = {
    hired: ['sales-sales', 'gone', 'film-editor', 'sales-sales'],
    configuredTeams: 'sales',
    projects: { 'sales-sales': 'p1', 'film-editor': 7, 'admin-hr': 'p2' },
  };
  expect(read(record)).toEqual({
    hired: ['film-editor', 'sales-sales'],
    configuredTeams: [],
    projects: { 'sales-sales': 'p1' },
  });
  expect(read({ hired: ['gone'], configuredTeams: ['sales', 'gone', 'film'] })).toEqual({
    hired: [],
    configuredTeams: ['film', 'sales'],
    projects: {},
  });
});

// The last record has a valid list but no `projects`, and reading the binding of its hired
// employee throws. The record above without `projects` passes because nobody known is hired in it.
test.each(['{', 'null', '[]', '{"hired":"sales-sales"}', '{"hired":["sales-sales"]}'])(
  'a damaged record fails: %s',
  (text) => expect(() => read(text)).toThrow(),
);

test('who leaves takes the project along, and nobody else gets one', () => {
  // `b` was there first and keeps its place; hiring it again adds nothing.
  const hired = hireEmployees({ hired: ['b'], projects: {} }, ['a', 'b', 'c']);
  const bound = bindProject(bindProject(hired, 'a', 'p1'), 'stranger', 'p1');
  expect(bound).toEqual({ hired: ['b', 'a', 'c'], projects: { a: 'p1' } });
  expect(dismissEmployee(bound, 'a')).toEqual({ hired: ['b', 'c'], projects: {} });
  expect(bindProject(bound, 'a', '').projects).toEqual({});
});

test('a team keeps its colour', () => {
  const teams = ['marketing', 'film', 'finance', 'admin', 'sales', 'service'];
  expect(teams.map(teamHue)).toEqual(['mint', 'violet', 'violet', 'mint', 'gold', 'gold']);
});
