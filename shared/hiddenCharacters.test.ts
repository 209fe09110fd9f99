import { expect, test } from 'vitest';
import { showHiddenCharacters } from './hiddenCharacters.ts';

test.each([
  ['for 文件 in *; do\n\n    ls\tx\ndone', 'for 文件 in *; do↵\n↵\n    ls\tx↵\ndone'],
  ['ls #\rtouch x', 'ls #‹U+000D›touch x'],
  ['echo \u202Ex mr ;', 'echo ‹U+202E›x mr ;'],
  ['echo a\u3000#; touch x', 'echo a‹U+3000›#; touch x'],
  ['l\u200Bs \u3164\u3164\u2800\u{E0041}', 'l‹U+200B›s ‹U+3164 ×2›‹U+2800›‹U+E0041›'],
  [`ls${' '.repeat(900)}; touch x`, 'ls‹空白 ×900›; touch x'],
  [`ls${' \n'.repeat(100)}touch x`, 'ls‹空行 ×99›↵\ntouch x'],
])('all of %j is to be seen', (text, shown) => {
  expect(showHiddenCharacters(text, '↵')).toBe(shown);
});
