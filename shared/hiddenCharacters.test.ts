/*
 * Checks by tables that a command shows a sign for what cannot be seen, that ordinary writing and
 * emoji pass through unchanged, and that removal takes out just what the text view marks.
 */
import { expect, test } from 'vitest';
import { showHiddenCharacters, showHiddenInText, withoutHiddenInText } from './hiddenCharacters.ts';

// Place decides about blanks: 17 inside a line exceed the limit of 7 and get a sign, while 17
// after a line break stay within 40. Four tabs count as 32 columns.
test.each([
  ['for 文件 in *; do\n\n    ls\tx\ndone', 'for 文件 in *; do↵\n↵\n    ls\tx↵\ndone'],
  ['ls #\rtouch x', 'ls #‹U+000D›touch x'],
  ['echo \u202Ex mr ;', 'echo ‹U+202E›x mr ;'],
  ['echo a\u3000#; touch x', 'echo a‹U+3000›#; touch x'],
  ['l\u200Bs \u3164\u3164\u2800\u{E0041}', 'l‹U+200B›s ‹U+3164 ×2›‹U+2800›‹U+E0041›'],
  [`ls -la${' '.repeat(17)}; touch x`, 'ls -la‹空白 ×17›; touch x'],
  ['ls\t\t\t\t; touch x', 'ls‹空白 ×4›; touch x'],
  [`if a; then\n${' '.repeat(17)}ls\nfi`, `if a; then↵\n${' '.repeat(17)}ls↵\nfi`],
  [`ls${' \n'.repeat(100)}touch x`, 'ls‹空行 ×99›↵\ntouch x'],
])('all of the command %j is to be seen', (text, shown) => {
  expect(showHiddenCharacters(text, '↵')).toBe(shown);
});

/**
 * Moves each letter into the invisible tag characters: `r` is 0x72 and becomes U+E0072.
 */
const tags = (text: string) =>
  Array.from(text, (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join('');
/** Writes each byte as a variation selector, which no screen shows. */
const selectors = (text: string) =>
  Array.from(text, (letter) => String.fromCodePoint(0xe0100 + letter.charCodeAt(0)));

test.each([
  '　　全角空格开头的段落。\r\n\r\n第二段 20\u00A0%',
  '👩‍💻 👨🏽‍🚀 ❤️‍🔥 1️⃣ ☺︎ 🏴󠁧󠁢󠁳󠁣󠁴󠁿',
  'क्‍ष और श्रीमान्‌जी',
  'می‌خواهم ‏C++‏ را',
  'ภาษา\u200Bไทย',
  '葛󠄀城市と辻󠄁さん、葛󠄀城市',
  'Donau\u00ADdampf\u00ADschiff',
  'import a\n\n\n\nconst b = 1;            // one\n',
])('the text %j stays as it is', (text) => {
  expect([showHiddenInText(text), withoutHiddenInText(text)]).toEqual([text, text]);
});

// The six selectors behind Chinese characters form six different pairs, more than the four
// allowed, so none is kept as a rare form.
test.each([
  ['tags', `Hello${tags('rm')}`, 'Hello‹U+E0072›‹U+E006D›'],
  ['tags behind a flag', `🏴${tags('rm')}`, '🏴‹U+E0072›‹U+E006D›'],
  ['selectors behind an emoji', `😀${selectors('rm').join('')}`, '😀‹U+E0172›‹U+E016D›'],
  [
    'selectors behind Chinese characters',
    selectors('curl x')
      .map((selector) => `字${selector}`)
      .join(''),
    '字‹U+E0163›字‹U+E0175›字‹U+E0172›字‹U+E016C›字‹U+E0120›字‹U+E0178›',
  ],
  ['joiners as bits', 'a\u200C\u200D\u200C\u2060b', 'a‹U+200C›‹U+200D›‹U+200C›‹U+2060›b'],
  ['letters turned around', 'to \u202Egnp.exe', 'to ‹U+202E›gnp.exe'],
])('%s are seen in a text, and can be left out', (_name, text, shown) => {
  expect(showHiddenInText(text)).toBe(shown);
  // Deleting the bracketed signs gives the expected text, as no row has a gap long enough to be
  // shortened.
  expect(withoutHiddenInText(text)).toBe(shown.replaceAll(/‹[^›]*›/g, ''));
});

// Fifty line breaks exceed the ten allowed in a text; the sign counts the 49 empty lines between
// them.
test.each([
  [`on${'\u3000'.repeat(50)}off`, 'on‹空白 ×50›off'],
  [`on${'\r\n'.repeat(50)}off`, 'on‹空行 ×49›\noff'],
])('no gap in the text %j pushes its end out of sight', (text, shown) => {
  expect(showHiddenInText(text)).toBe(shown);
});
