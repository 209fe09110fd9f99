/*
 * Checks splitting and quoting of command lines under both POSIX and Windows rules, first on
 * chosen lines and then as a round trip over many generated words. The rules are passed in as a
 * flag, so the results don't depend on the platform that runs the tests.
 */
import { expect, test } from 'vitest';
import { quoteCommandLine, splitCommandLine } from './commandLine.ts';

const { raw } = String;

test.each([
  [false, 'npx  -y "my pkg"', ['npx', '-y', 'my pkg']],
  [false, raw`a\ b "a\nb" "\$HOME" '\' ""`, ['a b', raw`a\nb`, '$HOME', '\\', '']],
  [false, 'x\\', ['x\\']],
  [false, `a 'b "c`, ['a', 'b "c']],
  [false, 'a "b c\\', ['a', 'b c\\']],
  [true, "'a b'", ["'a", "b'"]],
  [true, raw`"C:\Program Files\node.exe" --x`, [raw`C:\Program Files\node.exe`, '--x']],
  [true, raw`a\\\"b c\\"d e" \\host\share`, [raw`a\"b`, raw`c\d e`, raw`\\host\share`]],
  [true, 'a "b c', ['a', 'b c']],
])('by Windows rules (%s), %s is split', (windows, line, words) => {
  expect(splitCommandLine(line, windows)).toEqual(words);
});

test.each([
  [false, `npx pkg/x 'a b' 'it'"'"'s' ''`, ['pkg/x', 'a b', "it's", '']],
  [true, raw`npx dir\ "my dir\\" "a\"b" ""`, ['dir\\', 'my dir\\', 'a"b', '']],
])('by Windows rules (%s), %s is quoted no more than needed', (windows, line, args) => {
  expect(quoteCommandLine('npx', args, windows)).toBe(line);
});

test.each([false, true])('any words outlast being edited (Windows: %s)', (windows) => {
  const signs = ['', 'a', ' ', '\\', '"', "'", '$', '\n', '\u3000'];
  const longer = (words: string[]) => words.flatMap((word) => signs.map((sign) => word + sign));
  // Each pass appends each of the 9 signs to each word: 9, 81, 729, then 6561 words of up to four
  // signs, joined into a single line.
  const words = longer(longer(longer(signs)));
  expect(splitCommandLine(quoteCommandLine('', words, windows), windows)).toEqual(['', ...words]);
});
