import '../../../tests/window.ts';
import { expect, test } from 'vitest';

const { explainSystemErrors } = await import('./systemErrors.ts');

test.each([
  ["ENOENT: no such file or directory, open '/a/周报.md'", 'Not found: /a/周报.md'],
  [
    "Error invoking remote method 'read-file': Error: EACCES: permission denied, scandir 'C:\\a'",
    'No access to C:\\a',
  ],
  ['保存失败：ENOSPC: no space left on device, write', '保存失败：No space left on the disk'],
  ['spawn uvx ENOENT', 'Command not found: uvx'],
  ['connect ECONNREFUSED 127.0.0.1:80', 'Cannot reach 127.0.0.1:80'],
  ['ELSE: is a word, too', 'ELSE: is a word, too'],
])('%s', (text, words) => {
  expect(explainSystemErrors(text)).toBe(words);
});
