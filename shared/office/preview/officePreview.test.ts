import { expect, test } from 'vitest';
import { officeFile, sheetFile, wordFile } from '../../../tests/officeFiles.ts';
import type { OfficeKind } from '../edit/editPage.ts';
import { type ImageFormat, validateEmbeddedImage } from './imageHeaders.ts';
import { openOfficePackage } from './officePreview.ts';
import type { PreviewBlock } from './previewModel.ts';
import { spellStruck } from '../struckText.ts';

const SENTENCE = '本州徐汇店的毛利~~持平~~下降，详见周报，损耗约 103 元，请按时题交。';
const TABLE = '门店|漏登天数|补录金额/元;静安店|2|1,860;天河店|2|1,145';

function outline(block: PreviewBlock): string {
  if (block.kind === 'image') return block.src.slice(0, 14);
  if (block.kind === 'table') return block.rows.map((row) => row.join('|')).join(';');
  const text = spellStruck(block.text);
  return block.kind === 'heading' ? `# ${text}` : text;
}

async function preview(file: Promise<Uint8Array>, kind: OfficeKind = 'docx') {
  const { pages } = await openOfficePackage(await file, kind);
  return pages.map(({ name, blocks }) => [name, ...blocks.map(outline)]);
}

const paragraph = (text: string, settings = '') =>
  `<w:p><w:pPr>${settings}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
const cell = (text: string, settings = '') =>
  `<w:tc><w:tcPr>${settings}</w:tcPr>${paragraph(text)}</w:tc>`;

test('a Word file: its text box once, its hyphen, its picture, its pages', async () => {
  expect(await preview(officeFile('docx'))).toEqual([
    [
      '第 1 部分',
      '# 第 38 周毛利说明',
      SENTENCE.replace('，请', '[注1]，请'),
      '心情😀😁不错',
      '电话\t010-1234',
      TABLE,
      '框内提示',
      'data:image/png',
      '[注1] 不含税。',
    ],
    ['第 2 部分', '下周安排另行通知。'],
  ]);
});

test('slides', async () => {
  expect(await preview(officeFile('pptx'), 'pptx')).toEqual([
    ['幻灯片 1', '# 门店周会', SENTENCE, 'data:image/png'],
    ['幻灯片 2', '# 损耗登记', TABLE],
  ]);
});

test('the figures after a cell of two lines stay under their headings', async () => {
  const [first, ...others] = await preview(officeFile('xlsx'), 'xlsx');
  expect(first![1]).toContain('毛利率;徐汇店\n二楼|1001|2025-09-15|42.6|31%;静安店');
  expect(others.map(([name]) => name)).toEqual(['清单', '保护']);
});

test.each([
  ['nothing', '<w:p/>', [['正文']]],
  [
    'a page break before a paragraph, and one switched off',
    paragraph('a') +
      paragraph('b', '<w:pageBreakBefore/>') +
      paragraph('c', '<w:pageBreakBefore w:val="0"/>'),
    [
      ['第 1 部分', 'a'],
      ['第 2 部分', 'b', 'c'],
    ],
  ],
  [
    'outline levels, inside a content control',
    `<w:sdt><w:sdtContent>${paragraph('a', '<w:outlineLvl w:val="1"/>')}${paragraph('b', '<w:outlineLvl w:val="9"/>')}</w:sdtContent></w:sdt>`,
    [['正文', '# a', 'b']],
  ],
  [
    'a merged cell',
    `<w:tbl><w:tr>${cell('合计', '<w:gridSpan w:val="2"/>')}${cell('7')}</w:tr></w:tbl>`,
    [['正文', '合计||7']],
  ],
])('a Word body with %s', async (_, body, pages) => {
  expect(await preview(wordFile(body))).toEqual(pages);
});

test('a signature stays at its side', async () => {
  const sides = ['left', 'center', 'right', 'end'];
  const body = sides.map((side) => paragraph(side, `<w:jc w:val="${side}"/>`)).join('');
  const { pages } = await openOfficePackage(await wordFile(body), 'docx');
  expect(pages[0]!.blocks.map((block) => 'side' in block && block.side)).toEqual([
    false,
    'center',
    'end',
    'end',
  ]);
});

test('a first line begins as far in as it says', async () => {
  const settings = [
    'w:firstLineChars="200" w:firstLine="420"',
    'w:firstLine="420"',
    'w:left="420"',
  ];
  const body = settings.map((ind) => paragraph('a', `<w:ind ${ind}/>`)).join('');
  const { pages } = await openOfficePackage(await wordFile(body), 'docx');
  const isIndented = pages[0]!.blocks.map((block) => 'isIndented' in block);
  expect(isIndented).toEqual([true, true, false]);
});

test('controls around the cells and rows of a form hide none of them', async () => {
  const control = (content: string) =>
    `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
  const rows =
    `<w:tr>${cell('品名')}${control(cell('台灯'))}${cell('450')}</w:tr>` +
    control(`<w:tr>${cell('数量')}${cell('2')}${cell('')}</w:tr>`);
  const form = `<w:customXml w:element="a"><w:tbl>${rows}</w:tbl></w:customXml>`;
  const [page] = await preview(wordFile(form));
  expect(page).toEqual(['正文', '品名|台灯|450;数量|2|']);
});

test.each<[string, OfficeKind, () => Promise<Uint8Array>]>([
  ['文件结构损坏，无法预览。', 'docx', async () => (await officeFile('docx')).subarray(0, 4_000)],
  ['找不到 Word 正文。', 'docx', () => officeFile('pptx')],
  ['找不到 PowerPoint 演示文稿。', 'pptx', () => officeFile('docx')],
  ['文档分节太多', 'docx', () => wordFile(paragraph('a', '<w:pageBreakBefore/>').repeat(121))],
  ['可提取文字太多', 'docx', () => wordFile(paragraph('a'.repeat(120_001)).repeat(2))],
  ['表格超过预览上限。', 'docx', () => wordFile(`<w:tbl>${'<w:tr/>'.repeat(1_001)}</w:tbl>`)],
  ['表格过大', 'xlsx', () => sheetFile('<row r="1"><c r="IW1"><v>1</v></c></row>')],
])('too much or too little is refused: %s', async (refusal, kind, make) => {
  await expect(preview(make(), kind)).rejects.toThrow(refusal);
});

function png(width: number, height: number): Buffer {
  const bytes = Buffer.from('89504e470d0a1a0a0000000d494844520000000000000000', 'hex');
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}
const jpeg = (frame: string) => Buffer.from(`ffd8ffe000040000ff${frame}01011100ffd9`, 'hex');

test.each<[ImageFormat, Buffer, boolean]>([
  ['png', png(4_096, 1_953), true],
  ['png', png(4_096, 1_954), false],
  ['png', png(0, 1), false],
  ['jpeg', png(1, 1), false],
  ['jpeg', jpeg('ffc2000b0800101000'), true],
  ['jpeg', jpeg('c2000b0800101001'), false],
  ['jpeg', jpeg('c3000b0800100010'), false],
  ['jpeg', jpeg('c0ffff0800100010'), false],
])('the header of a %s picture decides (%#)', (format, bytes, isShown) => {
  expect(validateEmbeddedImage(bytes, format)).toBe(isShown);
});

test.each([
  [45, 45, 40],
  [1, 60, 50],
])('of %i pictures placed %i times, %i are shown', async (pictures, placements, shown) => {
  const ids = Array.from({ length: placements }, (_, index) => `i${index % pictures}`);
  const targets = ids.map((id) => `<Relationship Id="${id}" Target="media/${id}.png"/>`);
  const file = wordFile(ids.map((id) => `<w:p><w:blip r:embed="${id}"/></w:p>`).join(''), {
    'word/_rels/document.xml.rels': `<Relationships>${targets.join('')}</Relationships>`,
    ...Object.fromEntries(ids.map((id) => [`word/media/${id}.png`, png(1, 1)])),
  });
  expect((await preview(file))[0]).toHaveLength(1 + shown);
});
