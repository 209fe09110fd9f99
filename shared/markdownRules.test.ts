import { expect, test } from 'vitest';
import { createMarked } from './markdownRules.ts';

function findTargets(text: string): string[] {
  const targets: string[] = [];
  const markdown = createMarked();
  void markdown.walkTokens(markdown.lexer(text), (token) => {
    if (token.type === 'link' || token.type === 'image') targets.push(token['href']);
  });
  return targets;
}

test.each([
  ['![首页](截图/屏幕截图 2026-12-30 001500.png)', '截图/屏幕截图 2026-12-30 001500.png'],
  ['见 [a b.md](a b.md)、[c](c.md) 和 [e](e 1.md)', 'a b.md', 'c.md', 'e 1.md'],
  ['[季度回顾 (2).pptx](季度回顾 (2).pptx)', '季度回顾 (2).pptx'],
  ['[[终稿] 合同.docx]((终稿) 合同.docx)', '(终稿) 合同.docx'],
  [String.raw`[图](D:\照片\(2026)\_a.png)`, String.raw`D:\照片\(2026)\_a.png`],
  [String.raw`[图](D:\\照片\\李 明.png)`, String.raw`D:\照片\李 明.png`],
  [String.raw`[a](b\_c.md "d e.md") [f](<g h.md>) [i](j.md (k l.md))`, 'b_c.md', 'g h.md', 'j.md'],
  ['数组[1](见 附录) 和 [注](约 3.5 kg)，`[a b.md](a b.md)`'],
])('the files that are linked in %s', (text, ...targets) => {
  expect(findTargets(text)).toEqual(targets);
});
