import { expect, test } from 'vitest';
import { findChangedParts, officeFile, partText, wordFile } from '../../../tests/officeFiles.ts';
import { encodeOfficeDocument, loadOfficeDocument } from './officeDocument.ts';

const BODY = 'word/document.xml';
const SLIDE = 'ppt/slides/slide1.xml';
const SENTENCE = '本州徐汇店的毛利持平下降，详见周报，损耗约 103 元，请按时题交。';

const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
/** Without what a serialiser may spell in its own way. */
const plain = (xml: string) =>
  xml
    .replaceAll(' xml:space="preserve"', '')
    .replace(/<([\w:]+)([^<>]*)(?<!\/)><\/\1>/g, '<$1$2/>');

async function readValues(bytes: Uint8Array): Promise<string[]> {
  const { pages } = await loadOfficeDocument(bytes, 'docx');
  return pages[0]!.fields.map(({ value }) => value);
}

test.each([
  ['docx', BODY],
  ['pptx', SLIDE],
] as const)(
  'two corrections in a paragraph of a %s file change nothing else',
  async (kind, path) => {
    const correct = (text: string) => text.replace('本州', '本周').replace('题交', '提交');
    const before = await officeFile(kind);
    const after = await encodeOfficeDocument(
      before,
      kind,
      new Map([[`${path}#1`, correct(SENTENCE)]]),
    );
    expect(await findChangedParts(before, after)).toEqual([path]);
    expect(plain(await partText(after, path))).toBe(correct(plain(await partText(before, path))));
  },
);

const PASTED = 'Please both read and sign, then hand it in. '.repeat(100);

test.each([
  ['the last word', 'Hello |world', 'Hello there', 'Hello |there'],
  ['an addition at the end', 'ab|cd', 'abcd!', 'ab|cd!'],
  ['an addition between two runs', 'ab|cd', 'ab-cd', 'ab|-cd'],
  ['a whole run deleted', 'ab|cd|ef', 'abef', 'ab||ef'],
  ['everything deleted', 'ab|cd', '', '|'],
  ['a text for empty runs', '|', 'new', 'new|'],
  ['one of two faces deleted', 'a😀|😁b', 'a😁b', 'a|😁b'],
  ['a face for another', 'a😀|b', 'a😁b', 'a😁|b'],
  ['both neighbours of a power', 'x|2|y', 'a2b', 'a|2|b'],
  [
    'a long paste before a word and a correction after it',
    'A |bold phrase| here, teh end',
    `${PASTED}bold phrase here, the end`,
    `${PASTED}|bold phrase| here, the end`,
  ],
  [
    'new sentences round a name that stays',
    '上周业绩最好的是|徐汇店|，请大家学习',
    '关于徐家汇商圈，只有徐汇店还没交报表',
    '关于徐家汇商圈，只有|徐汇店|还没交报表',
  ],
  [
    'a rewritten paragraph',
    'Sales in the |northern shops| fell again last week',
    'Nobody hands in the report before Monday!',
    'Nobody hands in the report before Monday!||',
  ],
  [
    'a paragraph with nothing but chance in common',
    '本周的|门店|毛利继续下降了不少',
    '请各位在闭店以前把新的表格交给财务',
    '请各位在闭店以前把新的表格交给财务||',
  ],
  [
    'characters that only look like breaks',
    'a\u2028b\u0085|c&#13;|d',
    'a\u2028b\u0085c\rd!',
    'a\u2028b\u0085|c&#13;|d!',
  ],
  ['a line feed that was stored as text', 'a\nb|c', 'A\nbc', 'A\nb|c'],
])('%s lands in the right runs', async (_, runs, typed, expected) => {
  const paragraph = (texts: string) => `<w:p>${texts.split('|').map(run).join('')}</w:p>`;
  const edits = new Map([[`${BODY}#0`, typed]]);
  const saved = await encodeOfficeDocument(await wordFile(paragraph(runs)), 'docx', edits);
  expect(plain(await partText(saved, BODY))).toContain(plain(paragraph(expected)));
});

test('a paragraph too long to compare is still saved as it was typed', async () => {
  const noise = (seed: number) =>
    Array.from(
      { length: 200_000 },
      (_, at) => 'abc'[Math.floor(Math.sin(at * at + seed) + 1.5)],
    ).join('');
  const before = await wordFile(`<w:p>${run(noise(1))}${run('end')}</w:p>`);
  const saved = await encodeOfficeDocument(before, 'docx', new Map([[`${BODY}#0`, noise(2)]]));
  expect(await readValues(saved)).toEqual([noise(2)]);
});

test.each([
  [
    'docx',
    BODY,
    /<w:t xml:space="preserve">本<\/w:t><w:br\/><w:t xml:space="preserve"> 州<\/w:t><\/w:r>/,
  ],
  [
    'pptx',
    SLIDE,
    /<a:r>(<a:rPr(?:(?!<a:t>).)*)<a:t>本<\/a:t><\/a:r><a:br\/><a:r>\1<a:t> 州<\/a:t>/,
  ],
] as const)('a typed line break in a %s file', async (kind, path, expected) => {
  const edits = new Map([[`${path}#1`, SENTENCE.replace('本', '本\n ')]]);
  const saved = await encodeOfficeDocument(await officeFile(kind), kind, edits);
  expect(await partText(saved, path)).toMatch(expected);
});

test.each(['\v', '\0', '\x1B', '\uD83D', '\uDE00', '\uFFFE', '\uFFFF'])(
  'the character %j, with which the file would not open, is refused',
  async (character) => {
    const edits = new Map([[`${BODY}#0`, `a${character}b`]]);
    await expect(encodeOfficeDocument(await officeFile('docx'), 'docx', edits)).rejects.toThrow(
      '内容中含有不支持的字符。',
    );
  },
);

test('a text box is one field, and both its stored forms change', async () => {
  const before = await officeFile('docx');
  const values = await readValues(before);
  expect(values.slice(3, 6)).toEqual(['电话', '010', '1234']);
  expect(values.slice(-3)).toEqual(['1,145', '框内提示', '下周安排另行通知。']);
  const edits = new Map([[`${BODY}#${values.length - 2}`, '框内说明']]);
  const saved = await partText(await encodeOfficeDocument(before, 'docx', edits), BODY);
  expect(saved.match(/框内../g)).toEqual(['框内说明', '框内说明']);
});

test('text that Word fills in by itself takes no typed text from around it', async () => {
  const field = `<w:fldSimple w:instr="PAGE">${run('7')}</w:fldSimple>`;
  const bound = `<w:sdt><w:sdtPr><w:dataBinding/></w:sdtPr><w:sdtContent>${run('标题')}</w:sdtContent></w:sdt>`;
  const bytes = await wordFile(`<w:p>${run('第')}${field}${run('页')}${bound}${run('末')}</w:p>`);
  expect(await readValues(bytes)).toEqual(['第', '7', '页', '末']);
});
