/*
 * Checks how arrow keys walk through earlier inputs, and which texts the history keeps. The walk
 * feeds each result of `browseInputs` into the next call. The history tests add texts and read
 * them back from storage, with a set clock where age counts.
 */
import '../../../tests/window.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { browseInputs, type Browsing } from './inputBrowsing.ts';
import { InputHistory } from './inputHistory.ts';

const toInput = (text: string) => ({ text, isForeign: false });
const recentTexts = () => InputHistory.getRecentMessages().map(({ content }) => content);

/** What the composer shows after each key; a key without effect leaves it as it is. */
function browse(inputs: { session: string[]; everywhere: string[] }, keys: string): string[] {
  const session = inputs.session.map(toInput);
  const everywhere = inputs.everywhere.map(toInput);
  let browsing: Browsing | undefined;
  let draft = toInput('草稿');
  return keys.split('').map((key) => {
    const found = browseInputs(browsing, key === '↑', draft, { session, everywhere });
    // At the way back's end `browsing` becomes undefined, so the next ↑ saves the draft anew.
    if (found) ({ browsing, input: draft } = found);
    return draft.text;
  });
}

test.each([
  ['↑↑↑↑', ['s1', 's2', 'g1', 'g2'], { session: ['s1', 's2'], everywhere: ['g1', 'g2'] }],
  ['↑↑↑↓↓↓', ['s1', 's2', 'g1', 's2', 's1', '草稿'], { session: ['s1', 's2'], everywhere: ['g1'] }],
  ['↑↑↓↓', ['g1', 'g1', '草稿', '草稿'], { session: [], everywhere: ['g1'] }],
  ['↑↓', ['草稿', '草稿'], { session: [], everywhere: [] }],
])('the keys %s walk the inputs', (keys, shown, inputs) => {
  expect(browse(inputs, keys)).toEqual(shown);
});

// `InputHistory` holds no copy in memory, so emptying the storage is enough to part the tests.
beforeEach(() => localStorage.clear());

test('inputs are kept for a month, 500 at most, without repeats in a row', () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(0);
  InputHistory.addMessage('过期');
  // The limit is now day 1, so the entry stamped 0 falls out.
  now.mockReturnValue(31 * 86_400_000);
  for (const text of ['甲', '甲', ' ', '乙', '甲']) InputHistory.addMessage(text);
  expect(recentTexts()).toEqual(['甲', '乙', '甲']);
  for (let index = 0; index < 500; index++) InputHistory.addMessage(`${index}`);
  const recent = recentTexts();
  expect([recent.length, recent[0], recent.at(-1)]).toEqual([500, '499', '0']);
});

test('a text that is too long is left out, and the list makes room for the latest', () => {
  InputHistory.addMessage('短');
  InputHistory.addMessage('长'.repeat(10_001));
  expect(recentTexts()).toEqual(['短']);
  for (let index = 0; index < 30; index++) InputHistory.addMessage(`${index}`.padEnd(9_000));
  const recent = recentTexts().map((text) => text.trim());
  // 22 texts of 9,000 characters make 198,000; a 23rd would pass 200,000, so 0 to 7 and the short
  // one go.
  expect([recent.length, recent[0], recent.at(-1)]).toEqual([22, '29', '8']);
});

test('a damaged list is an empty one', () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // This parses as JSON, but a number as `content` makes the schema refuse the whole list.
  localStorage.setItem('nimbrel-chat-history', '[{"content":1}]');
  expect(recentTexts()).toEqual([]);
  InputHistory.addMessage('甲');
  expect(recentTexts()).toEqual(['甲']);
});
