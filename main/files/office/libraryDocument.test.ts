/*
 * Makes real documents with `createOfficeDocument` and reads them back with the shared readers, or
 * looks into their XML parts. The generators are built once into a temporary folder before the
 * tests; `make` passes that folder along and decodes the base64 answer. Limits are tested from
 * both sides, with texts just over them and texts that still fit.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { extractOfficeText, extractSheetRows } from '../../../shared/office/officeText.ts';
import { extractPptxText } from '../../../shared/office/slideText.ts';
import { partText } from '../../../tests/officeFiles.ts';
import { buildOfficeFiles } from '../../../tools/buildOfficeFiles.ts';
import { createOfficeDocument } from './libraryDocument.ts';

const folder = mkdtempSync(join(tmpdir(), 'library-document-'));
beforeAll(() => buildOfficeFiles(folder));
afterAll(() => rmSync(folder, { recursive: true }));

const make = async (name: string, text: string) =>
  Buffer.from(await createOfficeDocument(folder, name, text), 'base64');
const lines = (count: number, line = '') => Array.from({ length: count }, () => line).join('\n');

test('a document has a paragraph for each line, whatever ends it', async () => {
  // `\r\n` is one line end and the lone `\r` after it another, which leaves an empty paragraph
  // between.
  const bytes = await make('周报.DOCX', '研发 & <设计>\r\n\r甲\t乙');
  expect(await extractOfficeText(bytes, true)).toBe('研发 & <设计>\n\n甲\t乙');
  expect(await partText(bytes, 'docProps/core.xml')).toContain('<dc:creator>Orvane</dc:creator>');
});

test('a workbook has a text cell for each piece between tabs', async () => {
  // The tab at the end of the first line opens a third cell that stays empty; the dimension
  // `A1:B2` does not count it.
  const bytes = await make('表.xlsx', '甲\t007\t\n=1+1\t2026-03-01');
  const [sheet] = await extractSheetRows(bytes);
  expect(sheet).toMatchObject({
    name: '工作表1',
    rows: [
      ['甲', '007'],
      ['=1+1', '2026-03-01'],
    ],
  });
  const xml = await partText(bytes, 'xl/worksheets/sheet1.xml');
  // What looks like a formula or a number stays text, so `007` keeps its zeros.
  expect(xml).not.toMatch(/<f>|t="n"/);
  expect(xml).toContain('<dimension ref="A1:B2"/>');
  expect(await partText(bytes, 'docProps/core.xml')).toContain('<dc:creator>Orvane</dc:creator>');
  expect(await extractSheetRows(await make('空.xlsx', ''))).toEqual([]);
});

test('a presentation goes on with a new slide after a line of three hyphens', async () => {
  // Only the third line parts slides; the first and the last are hyphens too, but stand at the
  // edge of the text.
  const bytes = await make('R&D.pptx', '---\n正文 & 说明\n \t---\n第二页\n---');
  expect(await extractPptxText(bytes)).toBe('第 1 页\n---\n正文 & 说明\n\n第 2 页\n第二页\n---');
  expect(await partText(bytes, 'docProps/core.xml')).toContain('<dc:title>R&amp;D</dc:title>');
});

test('long texts are seen whole, before anybody edits them', async () => {
  const slides = await make('a.pptx', `标题\n${lines(40, '要点')}\n---\n标题\n要点`);
  const scaleOf = async (slide: number) =>
    Number(/fontScale="(\d+)"/.exec(await partText(slides, `ppt/slides/slide${slide}.xml`))?.[1]);
  expect([await scaleOf(1), await scaleOf(2)]).toEqual([30_000, NaN]);

  const sheet = await make('a.xlsx', `序号\t${'说明'.repeat(10)}\t${'备注'.repeat(50)}`);
  const xml = await partText(sheet, 'xl/worksheets/sheet1.xml');
  const widths = Array.from(xml.matchAll(/<col [^>]*width="(\d+)"/g), ([, width]) => Number(width));
  // The text of 20 characters gets 41; that of 100 characters stops at 50 and needs a higher row
  // instead.
  expect(widths).toEqual([9, 41, 50]);
  expect(Number(/ht="(\d+)"/.exec(xml)![1])).toBeGreaterThan(4 * 15);
});

// The long texts are just over a limit: 16,384 tabs make 16,385 cells, and 100 lines of hyphens
// make 101 slides.
test.each([
  ['a.docx', 'a'.repeat(32_001), '初始内容过长或含有无效字符。'],
  ['a.docx', lines(1_001), '初始内容过长或含有无效字符。'],
  ['a.docx', 'a\fb', '初始内容过长或含有无效字符。'],
  ['a.docx', 'a\uFFFEb', '初始内容过长或含有无效字符。'],
  ['a.xlsx', '\t'.repeat(16_384), '表格列数过多。'],
  ['a.pptx', `a\n${lines(100, '---')}\nb`, '新建演示文稿最多支持 100 页。'],
  ['a.doc', '', '不支持此文档类型。'],
  ['docx', '', '不支持此文档类型。'],
])('%s: case %# is refused', async (name, text, reason) => {
  await expect(make(name, text)).rejects.toThrow(reason);
});

test('the largest texts that are taken become files', async () => {
  // 1,000 lines of 31 characters with 999 line ends are 31,999 characters, one below the limit;
  // 16,383 tabs make 16,384 cells, and 99 lines of hyphens make 100 slides.
  const texts: [string, string][] = [
    ['a.docx', lines(1_000, '汉'.repeat(31))],
    ['a.xlsx', '\t'.repeat(16_383)],
    ['a.pptx', `a\n${lines(99, '---')}\nb`],
  ];
  for (const [name, text] of texts) expect((await make(name, text)).length).toBeGreaterThan(1_000);
});
