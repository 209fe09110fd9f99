/*
 * Checks how Word files are read by the text extraction, the preview and the editor, and what the
 * editor writes back. Small builders put together WordprocessingML strings, and wordFile packs
 * them with further parts into a file. One contract with styles and lists is read in all three
 * ways to show that they agree; the later tests each take a short body of their own for tracked
 * changes, notes, charts and prompts.
 */
import { expect, test } from 'vitest';
import { partText, wordFile } from '../../../tests/officeFiles.ts';
import { encodeOfficeDocument, loadOfficeDocument } from '../edit/officeDocument.ts';
import { extractOfficeText } from '../officeText.ts';
import { openOfficePackage } from '../preview/officePreview.ts';
import type { ParagraphLook } from './paragraphLooks.ts';

const BODY = 'word/document.xml';
const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';

const run = (text: string, settings = '') =>
  `<w:r><w:rPr>${settings}</w:rPr><w:t>${text}</w:t></w:r>`;
/**
 * An empty text gives a paragraph without a run.
 */
const paragraph = (text: string, settings = '') =>
  `<w:p><w:pPr>${settings}</w:pPr>${text && run(text)}</w:p>`;
const styled = (text: string, style: string) => paragraph(text, `<w:pStyle w:val="${style}"/>`);
/**
 * Names list and level in the paragraph itself, so no style is needed to find its label.
 */
const inList = (text: string, list: number, depth = 0) =>
  paragraph(text, `<w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="${list}"/></w:numPr>`);

const level = (depth: number, format: string, text: string, more = '') =>
  `<w:lvl w:ilvl="${depth}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`;
/**
 * The first kind links two levels to styles and sets isLgl on the second, so its %1 shows as a
 * digit although chapters count in Chinese. The second kind mixes bullets with a numbered third
 * level.
 */
const kinds = [
  level(0, 'chineseCountingThousand', '第%1章', '<w:pStyle w:val="Chapter"/>') +
    level(1, 'decimal', '%1.%2', '<w:pStyle w:val="Clause"/><w:isLgl/>') +
    level(2, 'lowerLetter', '(%3)'),
  level(0, 'bullet', '\uF0B7').replace(
    '</w:lvl>',
    '<w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr>$&',
  ) +
    level(1, 'bullet', 'o') +
    level(2, 'decimal', '%3.'),
];
/**
 * Lists 1 and 3 share the first kind and so its counts, but list 3 has a startOverride that makes
 * it begin at 1 by itself.
 */
const numbering = `<w:numbering ${WORD}>${kinds
  .map((levels, id) => `<w:abstractNum w:abstractNumId="${id}">${levels}</w:abstractNum>`)
  .join('')}
  <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>
  <w:num w:numId="2"><w:abstractNumId w:val="1"/></w:num>
  <w:num w:numId="3"><w:abstractNumId w:val="0"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride></w:num>
</w:numbering>`;
/**
 * Names no level: it has to come from the numbering, where Chapter belongs to level 0 and Clause
 * to level 1.
 */
const numbered = '<w:numPr><w:numId w:val="1"/></w:numPr>';
const styles = `<w:styles ${WORD}>
  <w:style w:styleId="Top"><w:name w:val="Title"/></w:style>
  <w:style w:styleId="Chapter"><w:name w:val="heading 1"/><w:pPr>${numbered}</w:pPr></w:style>
  <w:style w:styleId="Clause"><w:name w:val="合同条款"/><w:pPr>${numbered}</w:pPr></w:style>
  <w:style w:styleId="Own"><w:name w:val="own"/><w:basedOn w:val="Chapter"/></w:style>
</w:styles>`;

/**
 * Covers a style that inherits its list (Own), a numbered level under bullets that starts again
 * after each new parent (首付, 尾款), a list that restarts on shared counts (附则), and a paragraph
 * whose numId 0 takes away the number of its style (完).
 */
const contract = [
  styled('服务合同', 'Top'),
  styled('服务', 'Chapter'),
  styled('范围', 'Clause'),
  inList('现场', 1, 2),
  inList('远程', 1, 2),
  styled('期限', 'Clause'),
  styled('费用', 'Own'),
  styled('付款', 'Clause'),
  inList('电汇', 2),
  inList('当月', 2, 1),
  inList('首付', 2, 2),
  inList('次月', 2, 1),
  inList('尾款', 2, 2),
  inList('附则', 3),
  paragraph('完', `<w:pStyle w:val="Clause"/><w:numPr><w:numId w:val="0"/></w:numPr>`),
].join('');
/**
 * Builds a new file on each call, so the three readers do not share one.
 */
const contractFile = () =>
  wordFile(contract, { 'word/numbering.xml': numbering, 'word/styles.xml': styles });

/**
 * Keeps the same four properties of preview blocks and editor fields, so that the two can be
 * compared as equals.
 */
const looksOf = ({ text, heading, label, depth }: ParagraphLook & { text: string }) => ({
  text,
  heading,
  label,
  depth,
});

test('headings, clause numbers and bullets are the same for the agent, the preview and the editor', async () => {
  const text = await extractOfficeText(await contractFile(), true);
  expect(text.split('\n')).toEqual([
    '服务合同',
    '第一章 服务',
    '1.1 范围',
    '(a) 现场',
    '(b) 远程',
    '1.2 期限',
    '第二章 费用',
    '2.1 付款',
    '• 电汇',
    '◦ 当月',
    '1. 首付',
    '◦ 次月',
    '1. 尾款',
    '第一章 附则',
    '完',
  ]);
  const { pages } = await openOfficePackage(await contractFile(), 'docx');
  const edited = await loadOfficeDocument(await contractFile(), 'docx');
  const shown = pages[0]!.blocks.flatMap((block) => ('text' in block ? [looksOf(block)] : []));
  // The editor calls the text of a field its value, so it is renamed before the comparison.
  expect(edited.pages[0]!.fields.map((field) => looksOf({ ...field, text: field.value }))).toEqual(
    shown,
  );
  // Title has no digit in its name and counts as 0. The seventh paragraph gets 1 through the style
  // that Own is based on, while clauses and list items are no headings.
  expect(shown.map(({ heading }) => heading).slice(0, 7)).toEqual([
    0,
    1,
    undefined,
    undefined,
    undefined,
    undefined,
    1,
  ]);
});

const moved = (kind: string, text: string) => `<w:${kind} w:id="1">${run(text)}</w:${kind}>`;
/**
 * The pronunciation stands in rt and the word itself in rubyBase.
 */
const ruby = `<w:ruby><w:rubyPr/><w:rt>${run('hàn')}</w:rt><w:rubyBase>${run('汉')}</w:rubyBase></w:ruby>`;

// Moved text is read only at its new place. The two struck runs join into one pair of marks, and a
// strike set to 0 counts as off. Symbol characters are looked up in their font, while the ordinary
// 角 in the same run stays as it is.
test.each([
  [
    'a text that a tracked change moved',
    moved('moveFrom', '甲') + run('乙') + moved('moveTo', '甲'),
    '乙甲',
  ],
  ['a word with its pronunciation', `${run('前')}<w:r>${ruby}</w:r>${run('字')}`, '前汉字'],
  [
    'struck-out text',
    `${run('价 ')}${run('5', '<w:strike/>')}${run('00', '<w:dstrike/>')}${run(' 400', '<w:strike w:val="0"/>')}`,
    '价 ~~500~~ 400',
  ],
  [
    'pictures of a symbol font',
    `<w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r>${run('\uF061 角', '<w:rFonts w:ascii="Symbol"/>')}`,
    '☑α 角',
  ],
])('%s reads as people see it', async (_, content, text) => {
  expect(await extractOfficeText(await wordFile(`<w:p>${content}</w:p>`), true)).toBe(text);
});

// Each save starts from the same unchanged file. The first edit replaces 汉, so hàn must go; the
// second changes only the character before it, so hàn must stay.
test('the editor leaves out what is gone, and a changed word loses its old pronunciation', async () => {
  const file = await wordFile(
    `<w:p>${moved('moveFrom', '甲')}${run('前')}<w:r>${ruby}</w:r></w:p>`,
  );
  const { pages } = await loadOfficeDocument(file, 'docx');
  expect(pages[0]!.fields.map(({ value }) => value)).toEqual(['前汉']);
  // An edit is keyed by the path of the part and the index of the field in it, here the first.
  const save = async (text: string) =>
    partText(await encodeOfficeDocument(file, 'docx', new Map([[`${BODY}#0`, text]])), BODY);
  expect(await save('前文')).not.toContain('hàn');
  expect(await save('后汉')).toContain('hàn');
});

test('notes and comments follow the text that refers to them', async () => {
  const refer = (kind: string, id: number) => `<w:r><w:${kind}Reference w:id="${id}"/></w:r>`;
  const note = (kind: string, id: number, text: string, more = '') =>
    `<w:${kind} w:id="${id}"${more}>${paragraph(text)}</w:${kind}>`;
  // The ids run against the order of reference: footnote 7 comes first in the text and is shown as
  // 注1, footnote 2 as 注2. Footnotes and comments are numbered apart, and the notes are listed in
  // the order of their references, not in that of their part.
  const body = `<w:p>${run('利润')}${refer('footnote', 7)}${run('上升')}${refer('comment', 0)}</w:p><w:p>${refer('footnote', 2)}</w:p>`;
  const file = await wordFile(body, {
    'word/footnotes.xml': `<w:footnotes ${WORD}>${note('footnote', 2, '乙')}${note('footnote', 7, '甲')}</w:footnotes>`,
    'word/comments.xml': `<w:comments ${WORD}>${note('comment', 0, '核对', ' w:author="李"')}</w:comments>`,
  });
  expect(await extractOfficeText(file, true)).toBe(
    '利润[注1]上升[批注1]\n[注2]\n[注1] 甲\n[注2] 乙\n[批注1] 李：核对',
  );
});

test('a chart stands where the text has it, and what all pages bear comes last', async () => {
  const link = (id: string, target: string) => `<Relationship Id="${id}" Target="${target}"/>`;
  const links = [
    link('c', 'charts/chart1.xml'),
    link('h', 'header1.xml'),
    link('h2', 'header2.xml'),
    link('f', 'footer1.xml'),
  ];
  const points = (name: string, ...texts: string[]) =>
    `<c:${name}>${texts.map((text, at) => `<c:pt idx="${at}"><c:v>${text}</c:v></c:pt>`).join('')}</c:${name}>`;
  // The long decimal is what floating-point arithmetic leaves of 12.3, and it is expected back as
  // 12.3.
  const series = `<c:ser><c:tx><c:v>门店</c:v></c:tx>${points('cat', '上海', '北京')}${points('val', '12.300000000000001', '9')}</c:ser>`;
  const header = `<w:hdr ${WORD}>${paragraph('机密')}</w:hdr>`;
  const chart =
    '<w:r><w:drawing><c:chart xmlns:c="urn:c" xmlns:r="urn:r" r:id="c"/></w:drawing></w:r>';
  // Both headers say the same and are expected once. The footer holds nothing but a page number
  // and is expected nowhere. The function adds links to the relationships that the file already
  // has, instead of replacing them.
  const parts = {
    'word/_rels/document.xml.rels': (text: string) =>
      text.replace('</Relationships>', `${links.join('')}$&`),
    'word/charts/chart1.xml': `<c:chartSpace xmlns:c="urn:c">${series}</c:chartSpace>`,
    'word/header1.xml': header,
    'word/header2.xml': header,
    'word/footer1.xml': `<w:ftr ${WORD}>${paragraph('3')}</w:ftr>`,
  };
  const file = await wordFile(`<w:p>${run('见')}${chart}</w:p>`, parts);
  expect(await extractOfficeText(file, true)).toBe(
    '见[图表1]\n[图表1] \t门店\n上海\t12.3\n北京\t9\n页眉：机密',
  );
  const { pages } = await openOfficePackage(file, 'docx');
  expect(pages[0]!.blocks.map(({ kind }) => kind)).toEqual(['paragraph', 'note', 'note']);

  // The chart is still linked here but no drawing refers to it, so only the header is left, and
  // the empty paragraph gives no block.
  const letterhead = await openOfficePackage(await wordFile('<w:p/>', parts), 'docx');
  expect(letterhead.pages[0]!.blocks).toEqual([{ kind: 'note', text: '页眉：机密' }]);
});

test('a prompt that is filled in stops being one', async () => {
  // A content control whose run carries the look of a prompt: a character style and a grey colour.
  const control = (more: string) =>
    `<w:sdt><w:sdtPr>${more}</w:sdtPr><w:sdtContent>${run('单击输入姓名', '<w:rStyle w:val="Prompt"/><w:color w:val="808080"/>')}</w:sdtContent></w:sdt>`;
  const prompt = control('<w:showingPlcHdr/>');
  // The same prompt stands in two paragraphs and only the first is edited, so the second shows
  // that an untouched prompt is kept.
  const file = await wordFile(`<w:p>${run('姓名：')}${prompt}</w:p><w:p>${prompt}</w:p>`);
  const edits = new Map([[`${BODY}#0`, '姓名：王芳']]);
  const saved = await partText(await encodeOfficeDocument(file, 'docx', edits), BODY);
  // Two pieces after the split mean one occurrence. Standing after 王芳, it must be that of the
  // second paragraph.
  expect(saved.split('showingPlcHdr')).toHaveLength(2);
  expect(saved.indexOf('showingPlcHdr')).toBeGreaterThan(saved.indexOf('王芳'));
  // The look of the prompt must go with its mark, or the name would still appear as a grey prompt;
  // the one left belongs to the second paragraph.
  for (const look of ['w:rStyle', 'w:color']) expect(saved.split(look)).toHaveLength(2);
});
