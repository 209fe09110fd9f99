/*
 * Runs `splitCommand` over a table of messages, each with the expected word and rest, or undefined
 * for paths, code comments, a lone slash and a command in mid-sentence.
 */
import { expect, test } from 'vitest';
import { splitCommand } from './slashCommand.ts';

test.each([
  ['/compact', { word: 'compact', more: '' }],
  [' ／周报  四月 \n五月', { word: '周报', more: '四月 \n五月' }],
  ['/compact，保留表格', { word: 'compact', more: '保留表格' }],
  ['/Users/li/报告.md总结一下', undefined],
  ['/tmp/ 里有什么', undefined],
  ['// 这行是什么意思', undefined],
  ['/* 注释 */', undefined],
  ['/ 是什么意思', undefined],
  ['看看 /compact', undefined],
])('%j begins with a command or not', (text, command) => {
  expect(splitCommand(text)).toEqual(command);
});
