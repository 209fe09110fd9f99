/*
 * Checks that PDF, Word and plain text files turn into the expected text or are refused with the
 * message that the user reads. The files are made in memory: PDFs by smallPdf, an Office file by
 * JSZip, text files from strings and raw bytes. Documents go to extractDocumentText and text files
 * to decodeTextAttachment, so the name given to each File takes part in choosing how it is read.
 * The refusals sit in tables, one row for each limit or kind of damage.
 */
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { CHINESE_FONT, smallPdf } from '../../../tests/smallPdf.ts';
import { decodeTextAttachment, extractDocumentText } from './documentText.ts';

/**
 * The ending is in capitals on purpose: readDocument compares with 'pdf', so these tests pass only
 * while the case of a name does not matter.
 */
const pdfOf = (...given: Parameters<typeof smallPdf>) => new File([smallPdf(...given)], '文件.PDF');

test('a PDF without fonts of its own, in English and in Chinese', async () => {
  const english = pdfOf('BT /F1 12 Tf 72 700 Td (Net profit) Tj 0 -20 Td (12 million) Tj ET');
  // Eight bytes for four characters, two for each. They can only be read with a character table,
  // as the file carries no font of its own.
  const chinese = pdfOf('BT /F1 12 Tf 72 700 Td <C0FBC8F3B1EDA1AA> Tj ET', { font: CHINESE_FONT });
  const texts = [await extractDocumentText(english), await extractDocumentText(chinese)];
  // Pieces of text are joined by a space or a line break, so the spaces around a break are dropped
  // before comparing.
  expect(texts.map((text) => text.split(/\s*\n\s*/))).toEqual([
    ['Net profit', '12 million'],
    ['利润表—'],
  ]);
});

test('what a form was filled in with is read, but no password', async () => {
  const field = (name: string, value: string) =>
    `/Subtype/Widget/Rect[0 0 9 9]/FT/Tx/T(${name})/V(${value})`;
  const tick = (name: string, value: string) =>
    `/Subtype/Widget/Rect[0 0 9 9]/FT/Btn/T(${name})/V/${value}/AS/${value}`;
  // Seven entries, four lines expected: the empty field, the PIN and the box that is off leave
  // nothing, and the field f1 is listed under its /TU text, Amount.
  const entries = [
    field('Name', 'Wang Fang'),
    `${field('f1', '12')}/TU(Amount)`,
    field('Empty', ''),
    `${field('PIN', '1234')}/Ff 8192`,
    tick('Agreed', 'Yes'),
    tick('Refused', 'Off'),
    '/Subtype/Text/Rect[0 0 9 9]/Contents(Check this)',
  ];
  const text = await extractDocumentText(pdfOf('', { entries }));
  // Sorted, because the order of the entries is not what is tested here.
  expect(text.split('\n').sort()).toEqual([
    'Agreed：✓',
    'Amount：12',
    'Name：Wang Fang',
    '批注：Check this',
  ]);
});

/**
 * 500 characters in one piece. Twenty of them make about 10,000 for a page, far below the limit of
 * 96,000, so the refusal depends on the count running on across ten pages.
 */
const longLine = `(${'word '.repeat(100)}) Tj 0 -2 Td `;
const locked = `/ID[<00><00>]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O<${'11'.repeat(32)}>/U<${'22'.repeat(32)}>>>`;

/** A page that would take 200 MB. */
async function hugePdf(): Promise<File> {
  // 200 pieces of a million spaces each, which deflate packs into very little. The file itself
  // therefore stays below the 8 MB limit and is refused only when it is read.
  const spaces = new Blob(Array.from({ length: 200 }, () => ' '.repeat(1_000_000)));
  const packed = spaces.stream().pipeThrough(new CompressionStream('deflate'));
  const bytes = new Uint8Array(await new Response(packed).arrayBuffer());
  // Hex digits let the packed bytes travel inside a string. The closing > ends the hex data, and
  // the filters are undone in the order given: hex first, then deflate.
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
  return pdfOf(`${hex}>`, { filter: '[/ASCIIHexDecode/FlateDecode]' });
}

// The last two rows expect the general message, which stands for every failure that is not a
// missing password or one of the limits.
test.each([
  ['a scan', pdfOf('0 0 100 100 re f'), 'PDF 没有可提取的文本。扫描件需先在本机进行文字识别。'],
  ['121 pages', pdfOf('', { pages: 121 }), 'PDF 超过 120 页，请拆分后再导入。'],
  [
    'a long text',
    pdfOf(`BT /F1 1 Tf 0 700 Td ${longLine.repeat(20)} ET`, { pages: 10 }),
    'PDF 文本过长，请拆分后再导入。',
  ],
  ['a password', pdfOf('', { trailer: locked }), 'PDF 有密码保护，请解除后重试。'],
  ['a page that unpacks to 200 MB', await hugePdf(), 'PDF 无法读取，请检查文件。'],
  ['another kind of file', new File(['GIF89a'], 'a.pdf'), 'PDF 无法读取，请检查文件。'],
])('a PDF with %s is refused', async (_what, file, message) => {
  await expect(extractDocumentText(file)).rejects.toThrow(message);
});

test('a Word file is read beside the window; the reason for a refusal comes back', async () => {
  // The same bytes are used under two names. As .docx they give their text; as .pptx they fail in
  // the worker, whose message must arrive here unchanged.
  const zip = new JSZip();
  zip.file('word/document.xml', '<w:d xmlns:w="urn:w"><w:p><w:t>正文</w:t></w:p></w:d>');
  const bytes = await zip.generateAsync({ type: 'arraybuffer' });
  expect(await extractDocumentText(new File([bytes], 'a.docx'))).toBe('正文');
  await expect(extractDocumentText(new File([bytes], 'a.pptx'))).rejects.toThrow(
    '无法读取 PowerPoint 演示文稿。',
  );
});

/**
 * The numbers are stored in the byte order of the machine. On a little-endian one the mark becomes
 * FF FE, which decodeStrictly takes for utf-16le.
 */
const utf16 = (text: string) => Uint16Array.from(`\ufeff${text}`, (letter) => letter.charCodeAt(0));

test.each([
  ['UTF-8 with its mark', ['\ufeff你好\n'], '你好\n'],
  ['UTF-16 with its mark', [utf16('你好')], '你好'],
])('a text file in %s', async (_encoding, parts, text) => {
  expect(await decodeTextAttachment(new File(parts, 'a.txt'))).toBe(text);
});

// Each row stops at another check. The GBK bytes are not valid UTF-8; UTF-16 without its mark is,
// but holds zero characters. 384,001 bytes fail before the file is read, while 96,001 letters pass
// that limit and fail after decoding.
test.each([
  ['GBK', new Uint8Array([0xc4, 0xe3, 0xba, 0xc3]), '无法识别编码，请另存为 UTF-8 后重试。'],
  ['UTF-16 without its mark', utf16('hello').subarray(1), '未读到有效文本，请检查文件。'],
  ['nothing', ' \n', '未读到有效文本，请检查文件。'],
  ['384,001 bytes', 'a'.repeat(384_001), '文本过长，请拆分后发送。'],
  ['96,001 characters', 'a'.repeat(96_001), '文本过长，请拆分后发送。'],
])('a text file with %s is refused', async (_what, content, message) => {
  await expect(decodeTextAttachment(new File([content], 'a.log'))).rejects.toThrow(message);
});
