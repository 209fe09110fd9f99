/*
 * Checks that the first `--dir` wins and that one without a value falls back to the terminal's
 * folder.
 */
import { expect, test } from 'vitest';
import { parseDirArgument } from './startArguments.ts';

test.each([
  [['--dir', '/a', '--dir', '/b'], '/a'],
  [['orvane://x', '--dir'], '/terminal'],
  [[], '/terminal'],
])('started with %j the folder is %s', (args, dirPath) => {
  expect(parseDirArgument(args, () => '/terminal')).toEqual({ dirPath });
});
