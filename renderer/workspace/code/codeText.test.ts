import { expect, test } from 'vitest';
import { formatCodeQuote, loadCode } from './codeText.ts';

const load = (content: BlobPart) => loadCode(new File([content], 'a.py'));

test.each<[string, BlobPart, string]>([
  ['too large', 'a'.repeat(2 * 1024 * 1024 + 1), '文件超过 2 MB，请在外部编辑器中打开。'],
  ['GBK', Uint8Array.of(0xd6, 0xd0, 0xce, 0xc4), '仅可编辑 UTF-8 编码的代码文件。'],
  ['binary', 'a\0b', '该文件含二进制内容，无法编辑。'],
])('a file that is %s is refused', async (_case, content, refusal) => {
  expect(await load(content)).toEqual({ refusal });
});

test.each([
  ['a\nb\n', false],
  ['a\r\nb\r\n', false],
  ['a\r\nb\nc', true],
  ['\na\r\n', true],
  ['a\rb', true],
])('the line ends of %j are mixed: %s', async (text, hasMixedLineEnds) => {
  expect(await load(text)).toMatchObject({ text, hasMixedLineEnds });
});

test.each([
  ['a = "```"', '````python\na = "```"\n````'],
  ['token = "abc"\nprint(1)', '```python\ntoken = •••\nprint(1)\n```'],
  ['return password', '```python\nreturn password\n```'],
  ['-----BEGIN PRIVATE KEY-----\nMIIE', '```python\n-----BEGIN PRIVATE KEY----- …\n```'],
])('a quotation of %j stays inside its fences', (text, fenced) => {
  expect(formatCodeQuote('src/a.py', 3, 5, text)).toBe(`src/a.py L3–5\n${fenced}`);
});
