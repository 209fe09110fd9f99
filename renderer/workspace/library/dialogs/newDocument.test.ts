import { expect, test } from 'vitest';
import { type DocumentKind, readNewDocument } from './newDocument.ts';

test.each<[DocumentKind, string, string, string, string]>([
  ['md', ' 笔记.MD ', '正文', '笔记.md', '正文'],
  ['txt', '空', '', '空.txt', ''],
  ['link', '官网', ' https://example.com/a ', '官网.md', '# 官网\n\n<https://example.com/a>\n'],
])('a new %s', (kind, typed, content, name, body) => {
  expect(readNewDocument(kind, typed, content)).toEqual({ kind, name, body });
});

test('an empty web page has its name for a title', () => {
  const { body } = readNewDocument('html', '甲 & 乙', '');
  expect(body).toContain('<title>甲 &amp; 乙</title></head>\n<body>\n');
});

test.each<[string, DocumentKind, string, string]>([
  ['请填写有效的文件名。', 'md', '为什么?', ''],
  ['请填写有效的文件名。', 'md', '.md', ''],
  ['请输入有效的 HTTP 或 HTTPS 链接。', 'link', 'a', 'ftp://example.com'],
  ['请输入有效的 HTTP 或 HTTPS 链接。', 'link', 'a', 'https://lin:secret@example.com'],
])('%s', (refusal, kind, name, content) => {
  expect(() => readNewDocument(kind, name, content)).toThrow(refusal);
});
