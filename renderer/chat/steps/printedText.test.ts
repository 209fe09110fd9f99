/*
 * Checks that `printedText` drops terminal codes, keeps an overwritten line's last state and
 * redacts a secret behind a colour code.
 */
import { expect, test } from 'vitest';
import { printedText } from './printedText.ts';

test.each([
  ['\u001b[1;31mred\u001b[0m [1] \u001b]0;title\u0007text', 'red [1] text'],
  ['10%\r 50%\r100%\r\nready\r\n', '100%\nready\n'],
  ['10%\r 50%\r', ' 50%\r'],
  ['token=\u001b[32mhunter2', 'token=•••'],
])('%j reads %j', (text, shown) => {
  expect(printedText(text)).toBe(shown);
});
