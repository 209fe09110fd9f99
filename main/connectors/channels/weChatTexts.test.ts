/*
 * Pins down the checks and conversions of weChatTexts.ts together with `yesterdayInShanghai`, on
 * which the date check depends. Tables of cases cover addresses and the turn of the day in China;
 * the other tests take values on both sides of a limit. Only the date test replaces the clock, and
 * the hook after each test puts the real one back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { yesterdayInShanghai } from '../../../shared/publishingChannels.ts';
// Vitest moves this call above the imports, so whatever loads electron on their behalf already
// finds the double.
vi.mock('electron', () => ({ app: { isPackaged: false } }));
import {
  articleAddress,
  checkCoverImage,
  checkStatisticsDate,
  checkWeChatTaskId,
  plainTextToArticleHtml,
  trimmedText,
} from './weChatTexts.ts';

afterEach(() => void vi.useRealTimers());

test.each([
  ['http://mp.weixin.qq.com/s?__biz=a&mid=1#rd', 'https://mp.weixin.qq.com/s?__biz=a&mid=1#rd'],
  ['https://mp.weixin.qq.com/s/x', 'https://mp.weixin.qq.com/s/x'],
  ['https://mp.weixin.qq.com.example.com/s/x', undefined],
  ['ftp://mp.weixin.qq.com/s/x', undefined],
  [7, undefined],
])('the article at %s is shown at %s', (value, address) => {
  expect(articleAddress(value)).toBe(address);
});

test('a title counts emoji once', () => {
  // The result has 128 UTF-16 units, as each emoji takes two, yet it passes a maximum of 64
  // because code points are counted after trimming.
  expect(trimmedText(` ${'😀'.repeat(64)} `, 64, 'title')).toHaveLength(128);
  expect(() => trimmedText('😀'.repeat(65), 64, 'title')).toThrow('title');
});

test('plain text becomes paragraphs without any markup of its own', () => {
  expect(plainTextToArticleHtml('a < b & "c"\r\n\n  d')).toBe(
    '<p>a &lt; b &amp; "c"</p><p><br></p><p>  d</p>',
  );
});

// China is eight hours ahead of UTC: 15:59:59Z is still 23:59:59 on 1 March there, and one second
// later 2 March begins.
test.each([
  ['2026-03-01T15:59:59Z', '2026-02-28'],
  ['2026-03-01T16:00:00Z', '2026-03-01'],
])('at %s, yesterday in China is %s', (now, yesterday) => {
  vi.useFakeTimers({ now: new Date(now), toFake: ['Date'] });
  expect(yesterdayInShanghai()).toBe(yesterday);
  expect(checkStatisticsDate(yesterday)).toBe(yesterday);
  // In turn: too early, no day of the calendar, later than yesterday in both rows, and written
  // without its zeros.
  for (const date of ['2025-10-31', '2026-02-30', '2026-03-02', '2026-3-1']) {
    expect(() => checkStatisticsDate(date)).toThrow('请选择 2025 年 11 月 1 日');
  }
});

test('the id of a task keeps its digits, and is refused when a number has lost them', () => {
  // 9007199254740993 is 2^53 + 1, which no number holds exactly, so it can only arrive intact as
  // text.
  expect([checkWeChatTaskId(12), checkWeChatTaskId('9007199254740993')]).toEqual([
    '12',
    '9007199254740993',
  ]);
  for (const id of [Number.MAX_SAFE_INTEGER + 1, '', '1.5', null]) {
    expect(() => checkWeChatTaskId(id)).toThrow('未收到有效的微信任务编号');
  }
});

test('a cover has up to 2 MiB', () => {
  const image = (size: number, start = 'ffd8ff') =>
    Buffer.concat([Buffer.from(start, 'hex')], size).toString('base64');
  const largest = 2 * 1024 * 1024;
  expect(checkCoverImage({ image: image(largest) })).toMatchObject({ name: 'cover.jpg' });
  // One byte too many still encodes to 2,796,204 characters, just what the check of the text
  // length allows, so the count of decoded bytes has to refuse it.
  expect(() => checkCoverImage({ image: image(largest + 1) })).toThrow('封面图片超过 2 MiB。');
  expect(() => checkCoverImage({ image: image(9, '474946') })).toThrow('封面文件格式无效');
});
