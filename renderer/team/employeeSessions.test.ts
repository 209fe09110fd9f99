/*
 * Checks that links survive in `localStorage` and that sent files stay bounded. Both tests use the
 * module's own maps.
 */
import '../../tests/window.ts';
import { expect, test } from 'vitest';
import {
  readEmployeeSessionMap,
  rememberEmployeeSession,
  rememberSentFiles,
  sentFilesOf,
  speakerNameOfSession,
} from './employeeSessions.ts';

test('stored links are known once their account was read; unsound ones go with the next write', () => {
  const key = 'orvane:employee-workbench:v1:lin.localSessions';
  localStorage.setItem(key, '[["a","film-editor"],["b","nobody"],[1,"film-editor"],"c"]');
  readEmployeeSessionMap('wu');
  expect(speakerNameOfSession('a')).toBeUndefined();
  rememberEmployeeSession('d', {
    accountId: 'lin',
    employeeId: 'admin-hr',
    speakerName: '人力专员',
  });
  expect(speakerNameOfSession('a')).toBe('剪辑师');
  // `b` names no member, `1` is no string and `c` is no pair, so the rewrite keeps only `a` and
  // adds `d`.
  expect(localStorage.getItem(key)).toBe('[["a","film-editor"],["d","admin-hr"]]');
  expect(readEmployeeSessionMap('wu').size).toBe(0);
});

test('the files of a sixteenth session push out those of the first', () => {
  // `s15` makes sixteen entries, one above the limit, so `s0`, the first key in the map, goes.
  for (let index = 0; index < 16; index++) rememberSentFiles(`s${index}`, [new File([], 'a.txt')]);
  rememberSentFiles('s1', []);
  expect([sentFilesOf('s0').length, sentFilesOf('s1').length]).toEqual([0, 1]);
});
