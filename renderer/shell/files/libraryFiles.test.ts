/*
 * Checks which answers the library functions refuse. The bridge is replaced by one that gives
 * whatever the case has set, and each outcome becomes one string, `taken` or the error's message,
 * so that a table can list good and bad answers alike.
 */
import { bridge, config } from '../../../tests/window.ts';
import { expect, test } from 'vitest';
import { downloadLibraryFile, listLibraryFiles, openLibraryOfficeEditor } from './libraryFiles.ts';

const space = { username: 'demo', teamId: 't1' };
const origin = 'https://cloud.test';
config.serviceOrigin = origin;
/**
 * The key has exactly the 43 characters that the address check wants, so one less must fail.
 */
const editor = `${origin}/orvane/office/open/${'a'.repeat(43)}`;

const answer = (result: unknown) => {
  bridge.orvaneWorkbenchRequest = async () => ({ result });
};
const outcomeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'taken',
    (error: Error) => error.message,
  );

test('a team space takes only what names its team', async () => {
  answer({ teamId: 't2', files: [] });
  expect(await outcomeOf(listLibraryFiles(space))).toBe('团队空间已变化，请重新打开资料库。');
});

test.each([
  ['the whole file', {}, 'taken'],
  ['a byte less than it says', { size: 4 }, '文件校验失败，请刷新后重试'],
  ['another file', { id: 'f2' }, '文件校验失败，请刷新后重试'],
  ['a path for a name', { name: 'a/b.txt' }, '文件校验失败，请刷新后重试'],
  ['text that is no Base64', { base64: '?' }, '文件校验失败，请刷新后重试'],
])('a download that holds %s', async (_case, change, outcome) => {
  // `QUJD` decodes to three bytes, which fits the size of 3. Each case spoils at most one field of
  // this valid answer.
  answer({ id: 'f1', name: '会议.txt', size: 3, base64: 'QUJD', createdAt: 1, ...change });
  expect(await outcomeOf(downloadLibraryFile(space, 'f1'))).toBe(outcome);
});

test.each([
  ['the editor of one file', editor, 'taken'],
  ['a shorter key', editor.slice(0, -1), '在线编辑链接无效，请刷新后重试'],
  ['a query', `${editor}?a=1`, '在线编辑链接无效，请刷新后重试'],
  ['another origin', editor.replace('cloud', 'other'), '在线编辑链接无效，请刷新后重试'],
])('an editing link with %s', async (_case, url, outcome) => {
  answer({ url });
  expect(await outcomeOf(openLibraryOfficeEditor(space, 'f1'))).toBe(outcome);
});
