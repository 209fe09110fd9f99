/*
 * Checks which local files the knowledge and the report reader accept, and the exact message for
 * those they refuse. A row holds a file name, its content and the expected outcome.
 */
import { expect, test } from 'vitest';
import { readReportFile } from '../reports/reportFile.ts';
import { readLocalKnowledgeFile } from './knowledgeFile.ts';

/**
 * No valid UTF-8, as the byte 0xc0 never occurs in it.
 */
const gbk = new Uint8Array([0xc0, 0xfb, 0xc8, 0xf3]);
const UNSUPPORTED = '当前不支持此文件格式。';

/**
 * Turns a rejection into its message, so that a row can expect either a result or a refusal.
 */
async function outcomeOf(answer: Promise<unknown>): Promise<unknown> {
  return answer.catch((error: unknown) => (error as Error).message);
}

// The byte order mark goes but the spaces stay. 256,000 bytes pass, one more does not.
test.each<[string, BlobPart, unknown]>([
  ['说明.V2.TXT', '\ufeff 正文 ', { title: '说明.V2', source: '说明.V2.TXT', text: ' 正文 ' }],
  ['a.txt', 'x'.repeat(256_000), expect.objectContaining({ title: 'a' })],
  ['a.txt', 'x'.repeat(256_001), '文本文件过大，请拆分后重试。'],
  ['a.csv', gbk, '无法识别编码，请另存为 UTF-8 后重试。'],
  ['a.md', ' \n', '文件没有可导入的文本。'],
  ['a.md', 'a\0', '文件没有可导入的文本。'],
  ['a.pptx', 'x', UNSUPPORTED],
  ['txt', 'x', UNSUPPORTED],
])('the file %j is read or refused', async (name, content, expected) => {
  expect(await outcomeOf(readLocalKnowledgeFile(new File([content], name)))).toEqual(expected);
});

// The first row has 24,003 characters and passes: the surrounding line breaks do not count.
test.each<[string, BlobPart, string]>([
  ['a.CSV', `\n\n${'x'.repeat(24_000)}\n`, 'x'.repeat(24_000)],
  ['a.csv', 'x'.repeat(24_001), '报表正文超过 24,000 字符，请拆分后再导入。'],
  ['a.csv', ' '.repeat(256_001), 'CSV 超过 250 KB，请拆分后再导入。'],
  ['a.csv', gbk, '请将 CSV 另存为 UTF-8 编码后重试。'],
  ['a.csv', 'a\tb\r\n1\f2', '文件没有可用的报表正文。'],
  ['a.txt', 'x', '请选择 CSV 或 XLSX 报表。'],
])('the report %j is read or refused', async (name, content, expected) => {
  expect(await outcomeOf(readReportFile(new File([content], name)))).toBe(expected);
});
