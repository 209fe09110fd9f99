/*
 * Drives the library tools through their public entry with a library held in memory. Records carry
 * real base64 and byte sizes, and Office files are built by helpers and read by the real job, so a
 * case can spoil one property and expect its own message. Listing comes first, then paging through
 * text and documents, and then the choice within archives and the refusals.
 */
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { officeFile, type PartChanges, sheetFile, wordFile } from '../../../tests/officeFiles.ts';
import { runLibraryTool } from './libraryTools.ts';

type Args = Record<string, unknown>;
type Answer = Record<string, any>;

/**
 * Has the form of a file id. All records share it, so the download can ignore which id was asked
 * for.
 */
const ID = 'a'.repeat(32);
const BROKEN = '云文件校验失败，请刷新后重试。';
const WRONG_RANGE = '资料库查询范围无效。';

function recordOf(name: string, content: string | Uint8Array = 'a') {
  // The size is that of the bytes, not of the characters: '周报' has 2 characters but a size of 6.
  const bytes = Buffer.from(content);
  const base64 = bytes.toString('base64');
  return { id: ID, name, size: bytes.length, createdAt: 1, folderId: null, base64 };
}

/** A library of these records, from which the first one can be fetched. */
const libraryOf = (...files: object[]) => ({
  list: async () => ({ files }),
  download: async () => {
    const json = new TextEncoder().encode(JSON.stringify({ success: true, data: files[0] }));
    // Byte 90 lies inside the JSON, so neither piece can be parsed alone and the reader has to
    // join them.
    return [json.slice(0, 90), json.slice(90)];
  },
});

const list = (names: readonly string[], args: Args = {}): Promise<Answer> =>
  runLibraryTool('library_list', args, libraryOf(...names.map((name) => recordOf(name))));
const readRecord = (record: object, args: Args = {}): Promise<Answer> =>
  runLibraryTool('library_read', { file_id: ID, ...args }, libraryOf(record));
const read = (name: string, content: string | Uint8Array, args?: Args) =>
  readRecord(recordOf(name, content), args);

async function zipOf(files: Record<string, string | Uint8Array>): Promise<Uint8Array> {
  const zip = new JSZip();
  for (const [name, content] of Object.entries(files)) zip.file(name, content);
  return zip.generateAsync({ type: 'uint8array' });
}

test('files are found by name in any width and case, page by page', async () => {
  // The first name matches only once full-width letters are folded. The third contains the keyword
  // too, but its slash makes it an invalid record, so the total is 2.
  const names = ['ＰＬＡＮ一.md', 'plan 二.md', 'a/plan.md', '合同.pdf'];
  const found = await list(names, { query: ' Plan ', limit: 1 });
  expect(found).toEqual({
    location: '资料库 / 我的资料',
    total: 2,
    files: [{ id: ID, name: names[0], size: 1, createdAt: 1 }],
    next_offset: 1,
  });
  // Offset 1 plus the default limit of 20 reaches past the 2 matches, so no further page is
  // offered.
  expect(await list(names, { query: 'plan', offset: 1 })).toMatchObject({ next_offset: null });
});

test.each<[Args, string]>([
  [{ limit: 0 }, WRONG_RANGE],
  [{ limit: 51 }, WRONG_RANGE],
  [{ offset: 1_001 }, WRONG_RANGE],
  [{ query: 'a'.repeat(241) }, '资料库文件名关键词过长。'],
])('a list with %j is refused', async (args, reason) => {
  await expect(list([], args)).rejects.toThrow(reason);
});

test('the pages of a text join to the whole and halve no character', async () => {
  // The family emoji takes 8 UTF-16 units and starts at 7,999, so the default page border of 8,000
  // falls inside it. In all there are 7,999 + 8 + 1 + 9,000 + 1 = 17,009 units, which makes three
  // pages.
  const text = `${'字'.repeat(7_999)}👨‍👩‍👧家${'🎉'.repeat(4_500)}末`;
  let [joined, pages, offset] = ['', 0, 0 as number | null];
  while (offset !== null) {
    // The byte order mark belongs neither to the text nor to its length, or the offsets would be
    // one too high.
    const page = await read('笔记.TXT', `\uFEFF${text}`, { offset });
    expect(page).toMatchObject({ offset, total_characters: text.length });
    // Fails when a page begins or ends with half of a surrogate pair.
    expect(page['text'].isWellFormed()).toBe(true);
    joined += page['text'];
    offset = page['next_offset'];
    pages += 1;
  }
  expect([joined, pages]).toEqual([text, 3]);
  // Offset 1 is the second half of the emoji and the limit is smaller than the emoji. The page
  // still holds it whole, and the next offset of 2 moves past it, so paging cannot stand still.
  const inside = { offset: 1, limit: 1 };
  expect(await read('a.txt', '🎉b', inside)).toMatchObject({ text: '🎉', next_offset: 2 });
  // An offset past the end answers an empty last page, not an error.
  expect(await read('a.txt', 'b', { offset: 5 })).toMatchObject({ text: '', next_offset: null });
});

test('Word and Excel files are read as text, or as a reference for new ones', async () => {
  // B1 is left out and C1 has a formula without a stored value; the reference must still give both
  // cells their own addresses.
  const sheet = await sheetFile('<row r="1"><c r="A1"><v>5</v></c><c r="C1"><f>A1</f></c></row>');
  expect((await read('表.xlsx', sheet))['text']).toContain('5');
  expect(await read('表.xlsx', sheet, { reference: true, limit: 1 })).toMatchObject({
    format: 'xlsx',
    total: 3,
    next_offset: 1,
    pages: [
      {
        cells: [
          { address: 'A1', value: '5' },
          { address: 'C1', formula: 'A1' },
        ],
      },
    ],
  });
  const letter = await officeFile('docx');
  expect((await read('信.docx', letter))['text'].length).toBeGreaterThan(20);
  // The largest text limit is valid here as well, because the tool lowers it to its page maximum.
  const summary = await read('信.docx', letter, { reference: true, limit: 16_000 });
  expect(summary).toMatchObject({ format: 'docx', unit: '每组最多 12 个段落' });
  expect(summary['pages'][0].paragraphs[0].text).not.toBe('');
});

test('a presentation is summarised by slides, also out of an archive', async () => {
  const review = await officeFile('pptx');
  // The text file does not count as a candidate, so the presentation is chosen without being
  // named.
  const archive = await zipOf({ '资料/评审.pptx': review, '说明.txt': '' });
  const summary = await read('资料.zip', archive, { limit: 1 });
  expect(summary).toMatchObject({ name: '评审.pptx', format: 'pptx', next_offset: 1 });
  expect(summary['pages']).toHaveLength(1);
  expect(summary['pages'][0]).toMatchObject({ slide: 1, appearance: { aspect_ratio: 1.78 } });
  expect(summary['pages'][0].text.join('')).not.toBe('');
  expect(summary['style'].palette).toMatchObject({ lt1: 'FFFFFF' });
  const last = await read('评审.pptx', review, { offset: summary['total'] - 1 });
  expect(last['next_offset']).toBeNull();
});

test('a small document of more paragraphs than the memory holds is refused, and the next is read', async () => {
  // At 6 characters each these paragraphs make 11.4 million, fewer than the 12,582,912 blanks that
  // a later case uses to exceed the content limit. What is too large here is the parsed document.
  const large = await wordFile('<w:p/>'.repeat(1_900_000));
  // On a busy machine the time for the file may be over first.
  await expect(read('a.docx', large, { reference: true })).rejects.toThrow(
    /^文档(内容过大|处理时间过长)，请拆分后重试。$/,
  );
  // The job that ran out of memory or time must not spoil the one after it.
  expect(await read('b.txt', '周报')).toMatchObject({ text: '周报' });
});

test('which document of an archive is meant must be clear', async () => {
  const letter = await officeFile('docx');
  const two = await zipOf({ 'a.docx': letter, 'b/c.DOCX': letter });
  const choose = '请用 archive_entry 指定压缩包内文件：a.docx、b/c.DOCX';
  await expect(read('a.zip', two)).rejects.toThrow(choose);
  // The bare file name is not enough, even though just one entry ends with it; the full path
  // within the archive is needed.
  await expect(read('a.zip', two, { archive_entry: 'c.DOCX' })).rejects.toThrow(choose);
  const chosen = await read('a.zip', two, { archive_entry: 'b/c.DOCX' });
  expect(chosen['name']).toBe('c.DOCX');
  const climbing = Buffer.from(await zipOf({ 'xx/a.docx': letter }));
  // Both names have three bytes, so the lengths and offsets stored in the archive stay right.
  // Latin-1 maps each byte to one character and back, which keeps the compressed data intact.
  const outside = Buffer.from(climbing.toString('latin1').replaceAll('xx/', '../'), 'latin1');
  // An entry whose path climbs out of the archive is not taken as a document at all.
  await expect(read('a.zip', outside)).rejects.toThrow('参考资料需要是 DOCX、XLSX、PPTX');
});

/**
 * The `$&` puts the matched tag back behind the inserted declaration.
 */
const declared = (text: string) => text.replace(/<p:presentation/, '<!DOCTYPE a>$&');
/**
 * Makes the relations point to another folder while the slides stay where they are. Removing a
 * slide and keeping its relation is a case of its own below, with another message.
 */
const misled = (text: string) => text.replaceAll('slides/slide', 'notes/slide');
test.each<[PartChanges, string]>([
  [{ 'ppt/presentation.xml': declared }, '参考文件含有无法处理的 XML 声明。'],
  [{ 'ppt/_rels/presentation.xml.rels': misled }, '参考文件缺少页面关系。'],
  [{ 'ppt/slides/slide1.xml': null }, '参考文件缺少页面内容。'],
  [{ 'ppt/presentation.xml': '<a>' }, '参考文件的 Office 结构无效。'],
  [{ 'ppt/slides/slide1.xml': `<a>${' '.repeat(12_582_912)}</a>` }, '参考文件中的内容过大'],
])('a presentation with a fault is refused, case %#', async (changes, reason) => {
  await expect(read('a.pptx', await officeFile('pptx', changes))).rejects.toThrow(reason);
});

// Each row breaks one thing. A size of 4 is the length of 'YQ==', the base64 of the single byte,
// so a size taken from the encoded text is refused as well.
test.each<[object, Args, string]>([
  [recordOf('a.txt'), { file_id: 'A'.repeat(32) }, '请使用资料库文件列表返回的文件标识。'],
  [recordOf('a.txt'), { limit: 16_001 }, WRONG_RANGE],
  [{ ...recordOf('a.txt'), id: 'b'.repeat(32) }, {}, BROKEN],
  [recordOf('a/b.txt'), {}, BROKEN],
  [{ ...recordOf('a.txt'), size: 2 }, {}, BROKEN],
  [{ ...recordOf('a.txt'), size: 4 }, {}, BROKEN],
  [recordOf('a.pdf'), {}, '此文件格式暂不能在对话中直接读取'],
  [recordOf('a.zip'), {}, '参考文件的 Office 结构无效。'],
  [recordOf('a.zip'), { archive_entry: 'a'.repeat(501) }, '参考文件在压缩包内的名称无效。'],
])('%j with %j is refused', async (record, args, reason) => {
  await expect(readRecord(record, args)).rejects.toThrow(reason);
});
