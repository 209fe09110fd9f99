import { expect, test } from 'vitest';
import { officeFile, type PartChanges, partText } from '../../../tests/officeFiles.ts';
import { extractOfficeText } from '../officeText.ts';
import type { OfficeKind } from './editPage.ts';
import { loadOfficeDocument } from './officeDocument.ts';

const BODY = 'word/document.xml';
const SHEET = 'xl/worksheets/sheet1.xml';
const NOT_PLAIN = '无法编辑带数字签名、宏或复杂路径的文件。';
const GUARDED = '请在 Word 中编辑受保护或开启修订的文档。';
const NOTHING = '未找到可编辑内容，请使用本地 Office 打开。';

const swap = (old: string | RegExp, text: string) => (xml: string) => xml.replace(old, text);
const setting = (xml: string) => ({ 'word/settings.xml': swap('</w:settings>', `${xml}$&`) });
const manyParts = Object.fromEntries(
  Array.from({ length: 2_500 }, (_, index) => [`p${index}`, '']),
);

test.each<[string, OfficeKind, PartChanges, string]>([
  ['a signature', 'docx', { '_xmlsignatures/sig1.xml': '' }, NOT_PLAIN],
  ['macros', 'xlsx', { 'xl/VBAProject.bin': '' }, NOT_PLAIN],
  ['a name that climbs', 'docx', { 'word/../a.xml': '' }, NOT_PLAIN],
  ['a name from the root', 'docx', { '/a.xml': '' }, NOT_PLAIN],
  ['too many parts', 'docx', manyParts, NOT_PLAIN],
  ['protection', 'docx', setting('<w:documentProtection/>'), GUARDED],
  ['tracked changes', 'docx', setting('<w:trackRevisions/>'), GUARDED],
  ['no body', 'docx', { [BODY]: null }, '缺少文档内容。'],
  [
    'a damaged list of its parts',
    'xlsx',
    { '[Content_Types].xml': swap('</Types>', '') },
    '文件结构损坏，无法预览。',
  ],
  ['a body that breaks off', 'docx', { [BODY]: swap('</w:body>', '') }, '文件结构损坏，无法预览。'],
  [
    'a document type',
    'docx',
    { [BODY]: swap('?>', '?><!doctype a>') },
    '文件包含不受支持的 XML 声明。',
  ],
  ['too much XML', 'docx', { [BODY]: ' '.repeat(9_000_000) }, '解压后的内容超过预览上限。'],
  ['another encoding', 'docx', { [BODY]: swap('UTF-8', 'GBK') }, NOTHING],
  [
    'bytes that are no UTF-8',
    'docx',
    { [BODY]: Buffer.from('<p><r><t>\xE9</t></r></p>', 'latin1') },
    NOTHING,
  ],
  [
    'slides outside their folder',
    'pptx',
    { 'ppt/_rels/presentation.xml.rels': swap(/"slides/g, '"../slides') },
    NOTHING,
  ],
  [
    'a huge merged area',
    'xlsx',
    { [SHEET]: swap('A4:C4', 'A1:Z9999') },
    '合并区域过大，请在 Excel 中编辑。',
  ],
])('a file with %s is not edited', async (_, kind, changes, refusal) => {
  await expect(loadOfficeDocument(await officeFile(kind, changes), kind)).rejects.toThrow(refusal);
});

test('a file is known by the part that it names as its main one', async () => {
  const body = await partText(await officeFile('docx'), BODY);
  const moved = await officeFile('docx', {
    [BODY]: null,
    'word/document2.xml': body,
    'word/_rels/document.xml.rels': null,
    '_rels/.rels': swap('word/document.xml', 'word/document2.xml'),
  });
  const { pages } = await loadOfficeDocument(moved, 'docx');
  expect(pages[0]!.fields.length).toBeGreaterThan(3);
  expect(await extractOfficeText(moved, true)).toBe(
    await extractOfficeText(await officeFile('docx'), true),
  );
});

test.each([
  ['EncryptedPackage', '密码保护'],
  ['WordDocument', '旧版 Office 格式'],
])('an old container with %s is called %s, not damaged', async (stream, reason) => {
  const head = Buffer.from([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1, 0, 0]);
  const bytes = Buffer.concat([head, Buffer.from(stream, 'utf16le')]);
  await expect(loadOfficeDocument(bytes, 'docx')).rejects.toThrow(reason);
  await expect(extractOfficeText(bytes, true)).rejects.toThrow(reason);
});

test('nor is one with two parts of one name, of which one would be lost', async () => {
  const bytes = await officeFile('docx', { 'twin-a': '1', 'twin-b': '2' });
  const twins = Buffer.from(
    Buffer.from(bytes).toString('latin1').replaceAll('twin-b', 'twin-a'),
    'latin1',
  );
  await expect(loadOfficeDocument(twins, 'docx')).rejects.toThrow(NOT_PLAIN);
});

test.each<[OfficeKind, PartChanges, string[]]>([
  ['docx', setting('<w:documentProtection w:enforcement="0"/>'), ['Word 正文']],
  [
    'pptx',
    { 'ppt/_rels/presentation.xml.rels': swap(/"slides/g, '"/ppt/./slides') },
    ['第 1 页', '第 2 页'],
  ],
  ['xlsx', { [SHEET]: swap(/(?<=<(?:row|c)) r="\w+"/g, '') }, ['门店', '清单']],
])('a %s file that only looks unusual is edited', async (kind, changes, names) => {
  const { pages } = await loadOfficeDocument(await officeFile(kind, changes), kind);
  expect(pages.map(({ name }) => name)).toEqual(names);
});
