import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { extractOfficeText, extractSheetRows } from './officeText.ts';

const XML = '<?xml version="1.0" encoding="UTF-8"?>\n';
const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const SHEET = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';
const OFFICE = 'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';

function pack(parts: Record<string, string>): Promise<Uint8Array> {
  const zip = new JSZip();
  for (const [name, text] of Object.entries(parts)) zip.file(name, XML + text);
  return zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
}

const wordFile = (body: string) => ({
  'word/document.xml': `<w:document ${WORD}><w:body>${body}</w:body></w:document>`,
});
const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;

/** A workbook of sheets, each a list of rows; `path` is where its relationship leads. */
function workbook(sheets: { name: string; rows?: string; state?: string; path?: string }[]) {
  const entries = sheets.map(
    ({ name, state }, index) =>
      `<sheet name="${name}" sheetId="${index + 1}" r:id="rId${index}"${state ? ` state="${state}"` : ''}/>`,
  );
  const relationships = sheets.map(
    ({ path }, index) =>
      `<Relationship Id="rId${index}" Target="${path ?? `worksheets/sheet${index}.xml`}"/>`,
  );
  return {
    'xl/workbook.xml': `<workbook ${SHEET} ${OFFICE}><sheets>${entries.join('')}</sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships>${relationships.join('')}</Relationships>`,
    'xl/sharedStrings.xml': `<sst ${SHEET}><si><t>名称</t></si><si><r><t>净</t></r><r><t>利润</t></r></si></sst>`,
    ...Object.fromEntries(
      sheets.map(({ rows = '' }, index) => [
        `xl/worksheets/sheet${index}.xml`,
        `<worksheet ${SHEET}><sheetData>${rows}</sheetData></worksheet>`,
      ]),
    ),
  };
}

test('the paragraphs of a Word file, empty ones and those in tables too', async () => {
  const table = `<w:tbl><w:tr><w:tc><w:p>${run('单元格')}</w:p></w:tc></w:tr></w:tbl>`;
  const body = `<w:p>${run('第一 ')}${run('段 &amp; 更多')}</w:p><w:p/>${table}<w:p>${run('末')}</w:p>`;
  const bytes = await pack(wordFile(body));
  expect(await extractOfficeText(bytes, true)).toBe('第一 段 & 更多\n\n单元格\n末');
});

test('figures that a tab or a line break parts do not run together', async () => {
  const stops = '<w:pPr><w:tabs><w:tab w:val="left" w:pos="720"/></w:tabs></w:pPr>';
  const figures = `${run('36')}<w:r><w:tab/><w:t>4</w:t><w:br/></w:r>${run('7')}`;
  const bytes = await pack(wordFile(`<w:p>${stops}${figures}</w:p>`));
  expect(await extractOfficeText(bytes, true)).toBe('36\t4\n7');
});

const box = `<w:txbxContent><w:p>${run('框内')}</w:p></w:txbxContent>`;
const twoForms = (newer: string, older: string) =>
  `<w:r><mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice>${newer}</mc:Choice><mc:Fallback>${older}</mc:Fallback></mc:AlternateContent></w:r>`;
const long = 'a'.repeat(200_000);

test.each([
  [
    'a hyphen that must not break',
    `${run('10')}<w:r><w:noBreakHyphen/></w:r>${run('12')}`,
    '10-12',
  ],
  ['a text box', `${run('前')}${twoForms(box, box)}${run('后')}`, '前后\n框内'],
  ['an emoji', twoForms('<w:symEx w:char="1F600"/>', '<w:t>😀</w:t>'), '😀'],
  ['a paragraph deep in others', `<w:p><w:p>${run(long)}</w:p></w:p>`, `\n\n${long}`],
])('%s is read, and once', async (_what, content, text) => {
  expect(await extractOfficeText(await pack(wordFile(`<w:p>${content}</w:p>`)), true)).toBe(text);
});

test('a character that an old paste has garbled does not make a document unreadable', async () => {
  const bytes = await pack(wordFile(`<w:p>${run('旧\uFFFD字')}</w:p>`));
  expect(await extractOfficeText(bytes, true)).toBe('旧\uFFFD字');
});

test('the visible sheets of a workbook, each cell in its column', async () => {
  const rows = [
    '<row><c r="A1" t="s"><v>0</v></c><c r="C1" t="s"><v>1</v></c><c t="s"><v>9</v></c></row>',
    '<row><c r="C2"><f>A1*2</f><v>12.500000000000002</v></c><c t="inlineStr"><is><t>备注</t></is></c></row>',
    '<row><c r="AA3"><v>1</v></c></row>',
  ];
  const bytes = await pack(
    workbook([
      { name: '一月', rows: rows.join('') },
      { name: '隐藏', rows: rows[0]!, state: 'hidden' },
      { name: '图表', rows: rows[0]!, path: 'chartsheets/sheet2.xml' },
      { name: '外面', rows: rows[0]!, path: '../worksheets/sheet3.xml' },
      { name: '空' },
      { name: '二月', rows: '<row><c><v>7</v></c></row>', path: '/xl/worksheets/sheet5.xml' },
    ]),
  );
  expect(await extractOfficeText(bytes, false)).toBe(
    `工作表：一月\n名称\t\t净利润\t\n\t\t12.5\t备注\n${'\t'.repeat(26)}1\n\n工作表：二月\n7`,
  );
});

test('line ends stored as codes, small shares, struck-out prices and comments of a workbook', async () => {
  const text = (content: string) => `<c t="inlineStr"><is>${content}</is></c>`;
  const row = `<row>${text('<t>一_x000D_\n二_x005F_x000D_</t>')}<c s="1"><v>500</v></c><c><v>1.0614725610597661E-3</v></c>${text('<r><rPr><strike/></rPr><t>旧</t></r><r><t>新</t></r>')}</row>`;
  const fonts = `<fonts><font/><font><strike/></font></fonts><cellXfs><xf/><xf fontId="1"/></cellXfs>`;
  const comment = (content: string) =>
    `<comments ${SHEET}><commentList><comment ref="B1"><text><r><t>${content}</t></r></text></comment></commentList></comments>`;
  const bytes = await pack({
    ...workbook([{ name: '价目', rows: row }]),
    'xl/styles.xml': `<styleSheet ${SHEET}>${fonts}</styleSheet>`,
    'xl/worksheets/_rels/sheet0.xml.rels':
      '<Relationships><Relationship Id="a" Target="../comments1.xml"/></Relationships>',
    'xl/comments1.xml': comment('待定'),
  });
  expect(await extractOfficeText(bytes, false)).toBe(
    '工作表：价目\n一\n二_x000D_\t~~500~~\t0.00106147256105977\t~~旧~~新\nB1 批注：待定',
  );
});

test.each([
  ['1900', '', ['2025-09-15', '2025-09-15 08:30:00', '08:30']],
  ['1904', '<workbookPr date1904="1"/>', ['2029-09-16', '2029-09-16 08:30:00', '08:30']],
])(
  'dates and times are read as the workbook shows them, from %s on',
  async (_start, setting, shown) => {
    const codes = ['yyyy"年"m"月"d"日"', 'm/d h:mm', '[Red]#,##0.00" 日"', '[h]:mm'];
    const formats = codes.map((code, index) => {
      return `<numFmt numFmtId="${164 + index}" formatCode="${code.replaceAll('"', '&quot;')}"/>`;
    });
    const ids = [0, 164, 165, 20, 166, 167];
    const styles = ids.map((id) => `<xf numFmtId="${id}"/>`).join('');
    const cells = [
      '45915',
      '45915',
      '45915.3541666667',
      '0.3541666667',
      '45915',
      '1.56944444444444',
    ];
    const row = cells.map((value, style) => `<c s="${style}"><v>${value}</v></c>`).join('');
    const parts = workbook([{ name: '流水', rows: `<row>${row}</row>` }]);
    const book = parts['xl/workbook.xml'].replace('<sheets>', `${setting}<sheets>`);
    const sheetStyles = `<styleSheet ${SHEET}><numFmts>${formats.join('')}</numFmts><cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs>${styles}</cellXfs></styleSheet>`;
    const bytes = await pack({ ...parts, 'xl/workbook.xml': book, 'xl/styles.xml': sheetStyles });
    const line = ['45915', ...shown, '45915', '37:40'].join('\t');
    expect(await extractOfficeText(bytes, false)).toBe(`工作表：流水\n${line}`);
  },
);

test.each([
  ['0', '<f>"310104198512242226"</f>', '310104198512242226'],
  ['yyyy/m/d', '<f>MID("310104198512242226",7,4)</f>', '1985'],
  ['yyyy/m/d', '<f>DATE(1985,12,24)</f>', '1985-12-24'],
  ['0.00', '<f>"012"</f>', '012'],
  ['0.00', '<f>5/2</f>', '2.50'],
  ['0.00', '<f>1=1</f>', 'TRUE'],
  ['[$€-407] #,##0', '<v>1234</v>', '€ 1,234'],
  ['#,##0.00 [$€-40C]', '<v>1234.5</v>', '1,234.50 €'],
  ['[$-804]#,##0.0', '<v>1234.5</v>', '1,234.5'],
])('people see with the format %s for %s: %s', async (format, content, shown) => {
  const formats = `<numFmts><numFmt numFmtId="164" formatCode="${format}"/></numFmts>`;
  const bytes = await pack({
    ...workbook([{ name: '表', rows: `<row><c r="A1" s="0">${content}</c></row>` }]),
    'xl/styles.xml': `<styleSheet ${SHEET}>${formats}<cellXfs><xf numFmtId="164"/></cellXfs></styleSheet>`,
  });
  const [sheet] = await extractSheetRows(bytes, { asShown: true });
  expect(sheet!.rows).toEqual([[shown]]);
});

const manySheets = Array.from({ length: 31 }, () => ({ name: 'x', state: 'hidden' }));
const longCell = `<row><c t="inlineStr"><is><t>${'长'.repeat(96_000)}</t></is></c></row>`;
const nested = (count: number) => '<w:p>'.repeat(count) + '</w:p>'.repeat(count);

test.each([
  ['a picture', new Uint8Array([0x89, 0x50, 0x4e, 0x47]), true, '文档内容无法读取。'],
  ['another program’s file', pack({ 'ppt/a.xml': '<a/>' }), true, '无法读取 Word 正文。'],
  ['a workbook without sheets', pack({ 'xl/a.xml': '<a/>' }), false, '无法读取 Excel 工作簿。'],
  ['broken XML', pack(wordFile('<w:p>')), true, '文档内容无法读取。'],
  [
    'entities',
    pack({ 'word/document.xml': '<!doctype a [<!ENTITY b "c">]><a>&b;</a>' }),
    true,
    '文档包含不支持的 XML 声明。',
  ],
  [
    'a text that unpacks to 5 MiB',
    pack(wordFile(`<w:p>${' '.repeat(5 * 1024 * 1024)}</w:p>`)),
    true,
    '解压后的文档内容过大，请拆分后再导入。',
  ],
  ['thousands of nested paragraphs', pack(wordFile(nested(20_000))), true, '文档内容无法读取。'],
  ['31 sheets', pack(workbook(manySheets)), false, '工作表数量超过 30 张，请拆分后再导入。'],
  [
    'a long workbook',
    pack(workbook([{ name: '长', rows: longCell }])),
    false,
    '提取文本过长，请拆分后再导入。',
  ],
])('%s is refused', async (_what, file, isWord, message) => {
  await expect(extractOfficeText(await file, isWord)).rejects.toThrow(message);
});

test('results that a program has left at 0 for others to work out are worked out', async () => {
  const rows =
    '<row><c><v>5</v></c><c r="B1"><f>A1*2</f><v>0</v></c><c r="C1" t="str"><f>""</f><v/></c></row>';
  const parts = workbook([{ name: '流水', rows: rows.replace('<c>', '<c r="A1">') }]);
  const read = (setting: string) => {
    const book = parts['xl/workbook.xml'].replace('</sheets>', `$&${setting}`);
    return pack({ ...parts, 'xl/workbook.xml': book }).then(extractSheetRows);
  };
  expect((await read('<calcPr fullCalcOnLoad="1"/>'))[0]!.rows).toEqual([['5', '10', '']]);
  expect((await read(''))[0]!.rows).toEqual([['5', '0', '']]);
});

test('a damaged file, and one that lists very many parts, are refused', async () => {
  const damaged = await pack(wordFile(`<w:p>${run('正文'.repeat(500))}</w:p>`));
  damaged.fill(0xff, 100, 110);
  await expect(extractOfficeText(damaged, true)).rejects.toThrow('文档内容无法读取。');

  const listed = new Uint8Array(Array.from({ length: 10_001 }, () => [0x50, 0x4b, 1, 2]).flat());
  await expect(extractOfficeText(listed, true)).rejects.toThrow('解压后的文档内容过大');
});
