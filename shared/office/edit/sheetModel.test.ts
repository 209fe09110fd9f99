import { expect, test } from 'vitest';
import { findChangedParts, officeFile, partText, sheetFile } from '../../../tests/officeFiles.ts';
import { makeWorkbook } from '../make/sheets/makeWorkbook.ts';
import { extractSheetRows } from '../officeText.ts';
import { dateTyped } from '../cells/typedDates.ts';
import { numberTyped, typedMarks } from '../cells/amounts.ts';
import { encodeOfficeDocument, loadOfficeDocument } from './officeDocument.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const LIST = 'xl/worksheets/sheet2.xml';

const inline = (text: string) => `t="inlineStr"><is><t xml:space="preserve">${text}</t></is></c>`;
const type = async (id: string, text: string, bytes?: Uint8Array) =>
  encodeOfficeDocument(bytes ?? (await officeFile('xlsx')), 'xlsx', new Map([[id, text]]));

test('what the cells show and which are locked; hidden and protected sheets are no pages', async () => {
  const { pages } = await loadOfficeDocument(await officeFile('xlsx'), 'xlsx');
  const shown = pages.map(({ name, fields }) => [
    name,
    fields.map(({ value, locked }) => (locked ? `[${value}]` : value)).join('|'),
  ]);
  expect(shown).toEqual([
    [
      '门店',
      '门店|编号|日期|营收|毛利率|徐汇店\n二楼|1001|2025-09-15|42.6|0.31|' +
        '静安店|1002|2025-09-16|58.3|0.37|合计|[]|[]|[=SUM(D2:D3)]|',
    ],
    ['清单', '[品名]|[数量]|冷饮|12'],
  ]);
});

test.each([
  ['D2', '-12.50', '<c r="D2" s="0"><v>-12.50</v></c>'],
  ['D2', '0123', `<c r="D2" s="0" ${inline('0123')}`],
  ['D2', '1234567890123456', `<c r="D2" s="0" ${inline('1234567890123456')}`],
  ['D2', '=B2*2 <&', `<c r="D2" s="0" ${inline('=B2*2 &lt;&amp;')}`],
  // The grid shows truth values as they are stored, and doesn't change them.
  ['D2', 'TRUE', `<c r="D2" s="0" ${inline('TRUE')}`],
  ['A2', '', '<c r="A2" s="4"/>'],
  ['A2', '上\n下', `<c r="A2" s="4" ${inline('上\n下')}`],
  ['A2', '_x000D_', `<c r="A2" s="4" ${inline('_x005F_x000D_')}`],
  ['B2', '1003', `<c r="B2" s="5" ${inline('1003')}`],
  ['C2', '2025-10-01', '<c r="C2" s="6"><v>45931</v></c>'],
  ['C2', '2025.10.1', '<c r="C2" s="6"><v>45931</v></c>'],
  ['C2', '2025-10', `<c r="C2" s="6" ${inline('2025-10')}`],
  ['B2', '2025-10-01', `<c r="B2" s="5" ${inline('2025-10-01')}`],
  ['E6', '0.2', '</row><row r="6"><c r="E6" s="1"><v>0.2</v></c></row></sheetData>'],
  ['G2', '1', '<v>0.31</v></c><c r="G2"><v>1</v></c></row>'],
  ['G9', '1', '<dimension ref="A1:G9"/>'],
])('%s typed as %j is stored rightly', async (reference, text, expected) => {
  expect(await partText(await type(`${SHEET}#${reference}`, text), SHEET)).toContain(expected);
});

test.each([
  ['1,280', '', '1280'],
  ['-1,234,567.5', '', '-1234567.5'],
  ['12,80', '', undefined],
  ['１，２８０', '', '1280'],
  ['００１', '', undefined],
  ['5²', '', undefined],
  ['6.4%', '%', '0.064'],
  ['6.4%', '', undefined],
  ['¥1,280', '¥￥', '1280'],
  ['¥5', '', undefined],
  ['001', '', undefined],
  ['2026-01-05', '', undefined],
  ['5', '@', undefined],
])('%s typed into a cell whose format shows %j means %s', (text, marks, number) => {
  expect(numberTyped(text, marks)).toBe(number);
});

test.each([
  ['9', undefined, '%'],
  ['44', undefined, '¥￥$'],
  ['14', undefined, '-'],
  ['22', undefined, '-:'],
  ['47', undefined, ':m'],
  ['164', 'm"月"', '-'],
  ['164', '[h]"h "mm', ':'],
])('what is typed into the number format %s %s may have %j', (id, code, marks) => {
  expect(typedMarks(id, code)).toBe(marks);
});

test.each([
  ['2026-12-01', '-', 46_357],
  ['2026/12/1', '-', 46_357],
  ['2026年12月1日', '-:', 46_357],
  ['2026-12-01 18:00', '-', 46_357.75],
  ['2026-12-01', ':', undefined],
  ['2026-12', '-', undefined],
  ['2026-02-30', '-', undefined],
  ['3-2', '-', undefined],
  ['9:00', ':', 0.375],
  ['下午6:00', ':', 0.75],
  ['9：00', ':', 0.375],
  ['36:00', ':', 1.5],
  ['9:00', '-', undefined],
  ['3:2', ':', undefined],
  ['9:00', '', undefined],
  ['1:45', ':m', 105 / 86_400],
  ['0:01:45', ':m', 105 / 86_400],
  ['75:30', ':m', undefined],
])('%s typed into a cell whose format shows %j is day %s', (text, marks, day) => {
  expect(dateTyped(text, marks)).toBe(day);
});

test('a date or a time below others becomes one, in their format and its own look', async () => {
  const before = await sheetFile(
    '<row r="1"><c r="A1" s="6"><v>46357</v></c><c r="B1" s="5"/></row><row r="3"><c r="A3" s="3"/></row>',
  );
  const typed = { A3: '2026-12-03', A2: '2026-12-02', B2: '2026-12-02', A5: '2026-12-05' };
  const edits = new Map(Object.entries(typed).map(([cell, text]) => [`${SHEET}#${cell}`, text]));
  const after = await encodeOfficeDocument(before, 'xlsx', edits);
  expect(await partText(after, SHEET)).toContain(
    `<row r="2"><c r="A2" s="7"><v>46358</v></c><c r="B2" ${inline('2026-12-02')}</row>` +
      '<row r="3"><c r="A3" s="8"><v>46359</v></c></row>' +
      `<row r="5"><c r="A5" ${inline('2026-12-05')}</row>`,
  );
  const styles = await partText(after, 'xl/styles.xml');
  expect(styles).toMatch(
    /<cellXfs count="9">.*numFmtId="167" fontId="4"[^>]*>(?:(?!<xf).)*<\/cellXfs>/s,
  );
  // The next row needs no other style.
  const again = await type(`${SHEET}#A4`, '2026-12-04', after);
  expect(await findChangedParts(after, again)).toEqual([SHEET]);
});

test('new formulas show dates and times as such, and totals of times past a day', async () => {
  const before = await sheetFile('<row r="1"><c r="A1" s="6"><v>46357</v></c></row>');
  const typed = {
    A2: '=A1+30',
    B2: '=A2-A1',
    C2: '=TIME(18,0,0)',
    C3: '=SUM(C1:C2,C2)',
    D2: '=A1',
  };
  const edits = new Map(Object.entries(typed).map(([cell, text]) => [`${SHEET}#${cell}`, text]));
  const { zip } = await loadOfficeDocument(before, 'xlsx', edits, true);
  const [sheet] = await extractSheetRows(await zip.generateAsync({ type: 'uint8array' }));
  expect(sheet!.rows).toEqual([
    ['2026-12-01'],
    ['2026-12-31', '30', '18:00', '2026-12-01'],
    ['', '', '36:00:00'],
  ]);
});

test('a new total of times in a workbook shows as a time, with a 0 among them too', async () => {
  const columns = [{ header: '工时', format: 'h:mm' }, { header: '合计' }];
  const bytes = await makeWorkbook([{ name: 'a', columns, rows: [['9:00'], ['8:30'], ['', 0]] }]);
  const edits = new Map([[`${SHEET}#B2`, '=SUM(A2:A4,B3:B4)']]);
  const { zip } = await loadOfficeDocument(bytes, 'xlsx', edits, true);
  const [sheet] = await extractSheetRows(await zip.generateAsync({ type: 'uint8array' }));
  expect(sheet!.rows[1]![1]).toBe('17:30:00');
});

/** The font, fill, border and number format of each style in `listFile`. */
const looks = {
  plain: [0, 0, 0, 0],
  heading: [1, 1, 1, 0],
  entry: [0, 0, 1, 0],
  amount: [0, 0, 1, 7],
  date: [0, 0, 1, 14],
  share: [0, 0, 1, 9],
  text: [0, 0, 1, 49],
  count: [0, 0, 1, 1],
  striped: [0, 1, 1, 0],
  link: [2, 0, 1, 0],
  total: [1, 0, 1, 0],
  columnC: [0, 0, 0, 0],
};
const names = Object.keys(looks);

/** A workbook whose rows have cells that look like that and hold a number each. */
function listFile(rows: readonly string[]): Promise<Uint8Array> {
  const styles = Object.values(looks).map(
    ([font, fill, border, format]) =>
      `<xf fontId="${font}" fillId="${fill}" borderId="${border}" numFmtId="${format}" applyNumberFormat="1"/>`,
  );
  const cells = rows.map((row, at) => {
    const stored = row.split(' ').map((name, right) => {
      const kind = name === 'text' ? ' t="str"' : '';
      return `<c r="${'ABC'[right]}${at + 1}" s="${names.indexOf(name)}"${kind}><v>1</v></c>`;
    });
    return `<row r="${at + 1}">${stored.join('')}</row>`;
  });
  return officeFile('xlsx', {
    [SHEET]: (text) =>
      text
        .replace('max="5" min="5" style="1"', `max="3" min="3" style="${names.indexOf('columnC')}"`)
        .replace(/(?<=<sheetData>).*<\/mergeCells>/s, () => `${cells.join('')}</sheetData>`),
    'xl/styles.xml': (text) =>
      text
        .replace(/<fonts.*<\/fonts>/s, '<fonts><font/><font><b/></font><font><u/></font></fonts>')
        .replace(/<cellXfs.*<\/cellXfs>/s, `<cellXfs>${styles.join('')}</cellXfs>`),
  });
}

/** How the cells of a column look that stand in `sheet`. */
const looksIn = (sheet: string, column: string) =>
  Array.from(sheet.matchAll(new RegExp(`<c r="${column}\\d"(?: s="(\\d+)")?`, 'g'))).map(
    ([, style = 0]) => names[Number(style)],
  );

test.each([
  ['heading entry entry', '茶', 'entry'],
  ['heading', '茶', 'plain'],
  ['heading heading', '茶', 'plain'],
  ['entry entry entry total', '茶', 'plain'],
  ['heading striped entry striped entry', '茶', 'striped'],
  ['heading entry link entry link', '茶', 'entry'],
  ['heading link entry link entry', '茶', 'entry'],
  ['heading entry entry striped', '茶', 'entry'],
  ['amount amount', '12.5', 'amount'],
  ['amount amount', '=SUM(A1:A2)', 'amount'],
  ['amount amount', '=A2/A1', 'entry'],
  ['date date', '2026-01-05', 'date'],
  ['date date', '3', 'entry'],
  ['date date', '=COUNT(A1:A2)', 'entry'],
  ['date date', '=A2+30', 'date'],
  ['share share', '5%', 'share'],
  ['share share', '5', 'entry'],
  ['text text', '=SUM(A1:A2)', 'entry'],
  ['text text text text', '15', 'text'],
  ['entry entry text text', '15', 'entry'],
  ['count count', '0.2', 'entry'],
  ['count count', '=SUM(A1:A2)', 'count'],
  ['count count', '=AVERAGE(A1:A2)', 'entry'],
])('below %s, a new cell with %s looks like: %s', async (above, typed, expected) => {
  const rows = above.split(' ');
  const edits = new Map([[`${SHEET}#A${rows.length + 1}`, typed]]);
  const { zip } = await loadOfficeDocument(await listFile(rows), 'xlsx', edits, true);
  expect(looksIn(await zip.file(SHEET)!.async('string'), 'A')).toEqual([...rows, expected]);
});

test('digits among article numbers stored as texts are a text, but not in place of one', async () => {
  const text = (cell: string) => `<c r="${cell}" ${inline('100')}`;
  const before = await sheetFile(
    `<row r="1"><c r="A1" t="str"><v>100</v></c>${text('B1')}${text('C1')}</row>` +
      `<row r="2">${text('A2')}<c r="B2"><v>7</v></c>${text('C2')}</row><row r="3">${text('C3')}</row>`,
  );
  const edits = new Map(['C2', 'A3', 'B3'].map((cell) => [`${SHEET}#${cell}`, '200']));
  const { zip } = await loadOfficeDocument(before, 'xlsx', edits, true);
  const after = await zip.file(SHEET)!.async('string');
  const stored = Array.from(after.matchAll(/<c r="(\w+)"([^>]*)>(?:(?!<\/c>).)*200/g));
  expect(stored.map(([, cell, kind]) => cell! + kind)).toEqual(['C2', 'A3 t="inlineStr"', 'B3']);
});

test.each([false, true])(
  'a year above the heading makes no number of an article number, by the agent: %s',
  async (takesFormulas) => {
    const code = (cell: string) => `<c r="${cell}" s="5" ${inline('100')}`;
    const before = await sheetFile(
      `<row r="1"><c r="A1"><v>2026</v></c></row><row r="2"><c r="A2" ${inline('货号')}</row>` +
        `<row r="3">${code('A3')}</row><row r="4">${code('A4')}</row>`,
    );
    const edits = new Map([[`${SHEET}#A5`, '200']]);
    const { zip } = await loadOfficeDocument(before, 'xlsx', edits, takesFormulas);
    expect(await zip.file(SHEET)!.async('string')).toContain(`<c r="A5" s="5" ${inline('200')}`);
  },
);

test.each([
  ['C1', true, ['heading', 'entry', 'total']],
  ['C1', false, ['columnC']],
  ['C2', true, ['columnC']],
])('with a text in %s, by the agent: %s, column C looks like: %j', async (...given) => {
  const [cell, takesFormulas, expected] = given;
  const before = await listFile(['heading heading', 'entry amount', 'total total']);
  const edits = new Map([[`${SHEET}#${cell}`, '备注']]);
  const { zip } = await loadOfficeDocument(before, 'xlsx', edits, takesFormulas);
  expect(looksIn(await zip.file(SHEET)!.async('string'), 'C')).toEqual(expected);
});

test.each([
  [4, '5%', /<v>0.05</],
  [3, '5%', /<v>0.05</],
  // This would read as 1500%.
  [4, '15', /s="0"><v>15</],
])('below shares, from row %i on without a format, %s stays what it is', async (...given) => {
  const [from, typed, expected] = given;
  const before = await officeFile('xlsx', {
    [SHEET]: (text) => text.replaceAll(new RegExp(`(?<=r="E[${from}-4]" s=)"1"`, 'g'), '"0"'),
  });
  const after = await partText(await type(`${SHEET}#E5`, typed, before), SHEET);
  expect(/<c r="E5".*?<\/c>/.exec(after)?.[0]).toMatch(expected);
});

test('a note beside a list whose last column has no heading begins no column', async () => {
  const before = await listFile(['heading heading', 'entry entry entry', 'entry entry entry']);
  expect(looksIn(await partText(await type(`${SHEET}#D2`, '备注', before), SHEET), 'D')).toEqual([
    'plain',
  ]);
});

test.each([
  ['A2:C2', 'SUM(A1:A$1,$A1)', 'SUM(B1:B$1,$A1)'],
  ['A2:A3', 'SUM(A1:A$1,$A1)*T[[#This Row],[Q4]]', 'SUM(A2:A$1,$A2)*T[[#This Row],[Q4]]'],
  ['A2:A3', 'A1+YTD2026', 'A2+YTD2026'],
])('the first cell of %s hands on its formula %s', async (range, formula, handedOn) => {
  const filled = (cell: string) => `<c r="${cell}"><f t="shared" si="0"/><v>4</v></c>`;
  const isRow = range === 'A2:C2';
  const before = await sheetFile(
    '<row r="1"><c r="A1"><v>1</v></c><c r="B1"><v>2</v></c><c r="C1"><v>3</v></c></row>' +
      `<row r="2"><c r="A2"><f t="shared" ref="${range}" si="0">${formula}</f><v>2</v></c>` +
      `${isRow ? filled('B2') + filled('C2') : ''}</row><row r="3">${isRow ? '' : filled('A3')}</row>`,
  );
  const edits = new Map([[`${SHEET}#A2`, '9']]);
  const { zip } = await loadOfficeDocument(before, 'xlsx', edits, true);
  const after = await zip.file(SHEET)!.async('string');
  expect(after).toContain('<c r="A2"><v>9</v></c>');
  expect(after).toContain(`<f>${handedOn}</f>`);
});

test.each([
  [{ A3: '茶', B3: '5' }, 'A1:B3'],
  [{ A4: '茶', B4: '5', A3: '水', B3: '=Goods[[#This Row],[数量]]+1' }, 'A1:B4'],
  [{ A3: '最高法院', B3: '5' }, 'A1:B3'],
  [{ A3: 'Total Wine', B3: '5' }, 'A1:B3'],
  [{ A3: '=B3/SUM(Goods[数量])', B3: '5' }, 'A1:B3'],
  [{ A3: '=MAX(A2:A2)+1', B3: '5' }, 'A1:B3'],
  [{ A3: '冷饮', B3: '=VLOOKUP(A3,A$2:B$2,2,0)' }, 'A1:B3'],
  [{ A3: '十二月', B3: '=SUM(门店!B2:B3)' }, 'A1:B3'],
  [{ A3: '十二月', B3: '=VLOOKUP("茶",$D$1:$E$2,2,0)' }, 'A1:B3'],
  [{ A3: 'Average', B3: '12' }, 'A1:B2'],
  [{ A3: '总工时', B3: '12' }, 'A1:B2'],
  [{ A3: '总公司', B3: '12' }, 'A1:B3'],
  [{ A3: '12月31日', B3: '本月合计（元）' }, 'A1:B2'],
  [{ A3: '甲公司', B3: '累计' }, 'A1:B3'],
  [{ A3: '数据汇总', B3: '李四', A4: '发邮件', B4: '王五' }, 'A1:B4'],
  [{ A3: '数据汇总', B3: '销售3部' }, 'A1:B3'],
  [{ A3: 'Average price', B3: 'iPhone 15' }, 'A1:B3'],
  [{ A3: '甲公司', B3: '合计' }, 'A1:B2'],
  [{ A3: '全年合计', B3: '已核对' }, 'A1:B2'],
  [{ A3: 'Totals', B3: 'checked' }, 'A1:B2'],
  [{ A3: 'Q1总额', B3: '16 hrs' }, 'A1:B2'],
  [{ A3: 'Dec 31, 2026', B3: 'Total sales' }, 'A1:B2'],
  [{ A3: '毛利', B3: '=LEN(A3)', A4: '总成本', B4: '=LEN(A4)' }, 'A1:B4'],
  [{ A3: '二月', B3: '=LEN(A3)', A4: '三月', B4: '=COUNTA(A3:A3)' }, 'A1:B4'],
  [{ A3: '二月', B3: '=LEN(A3)', A4: '三月', B4: '=COUNTA(A2:A3)' }, 'A1:B3'],
  [{ A3: '十二月', B3: '=AVERAGE(B2:B2)' }, 'A1:B2'],
  [{ A3: '冷饮', B3: '=SUMIF(A2:A2,A3,B2:B2)' }, 'A1:B2'],
  [{ A3: '十二月', B3: '=SUMIF(A2:A2,"<"&D1+1,B2:B2)' }, 'A1:B2'],
  [{ A3: '=COUNTIF(Goods[数量],">5")', B3: '5' }, 'A1:B2'],
  [{ A3: '备注：含税' }, 'A1:B2'],
  [{ A4: '茶', B4: '5' }, 'A1:B2'],
])('with %j under it, the table reaches over %s', async (typed, range) => {
  const edits = new Map(Object.entries(typed).map(([cell, text]) => [`${LIST}#${cell}`, text]));
  const { zip } = await loadOfficeDocument(await officeFile('xlsx'), 'xlsx', edits, true);
  const table = await zip.file('xl/tables/table1.xml')!.async('string');
  expect(table.match(/(?<= ref=")[^"]+/g)).toEqual([range, range]);
});

test.each([
  ['[h]:mm', '1.5', '36:00', '37:30', '1.5625'],
  ['mm:ss', '0.00125', '00:01:48', '1:30', '0.0010416666666666667'],
  ['mm:ss.00', '0.0006761574074074074', '00:00:58.42', '1:30', '0.0010416666666666667'],
  ['m"月"', '45915', '2025-09-15', '2025-10-01', '45931'],
])('a cell in the format %s shows %s as %s, and takes %s as %s', async (...given) => {
  const [format, stored, shown, typed, taken] = given;
  const before = await officeFile('xlsx', {
    'xl/styles.xml': (text) => text.replace('yyyy\\-mm\\-dd', format.replaceAll('"', '&quot;')),
    [SHEET]: (text) => text.replace('45915', stored),
  });
  const { pages } = await loadOfficeDocument(before, 'xlsx');
  expect(pages[0]!.fields.find(({ id }) => id.endsWith('#C2'))?.value).toBe(shown);
  const after = await type(`${SHEET}#C2`, typed, before);
  expect(await partText(after, SHEET)).toContain(`<c r="C2" s="6"><v>${taken}</v></c>`);
});

test('where days count from 1904, dates stay as they are', async () => {
  const before = await officeFile('xlsx', {
    'xl/workbook.xml': (text) => text.replace(/<workbookPr/, '$& date1904="1"'),
  });
  await expect(type(`${SHEET}#C2`, '2025-10-01', before)).rejects.toThrow('无法保存单元格 C2');
});

test("new cells and rows go between the others, and a row's style goes before the column's", async () => {
  const rows =
    '<row r="2" spans="1:6" s="5" customFormat="1"><c r="A2"/><c r="F2"/></row><row r="9"/>';
  const edits = new Map(['E2', 'A10', 'A1'].map((reference) => [`${SHEET}#${reference}`, '7']));
  const saved = await encodeOfficeDocument(await sheetFile(rows), 'xlsx', edits);
  expect(await partText(saved, SHEET)).toContain(
    '<row r="1"><c r="A1"><v>7</v></c></row>' +
      `<row r="2" s="5" customFormat="1"><c r="A2"/><c r="E2" s="5" ${inline('7')}<c r="F2"/></row>` +
      '<row r="9"/><row r="10"><c r="A10"><v>7</v></c></row>',
  );
});

test('only the sheet changes, and the workbook asks for its formulas to be worked out anew', async () => {
  const before = await officeFile('xlsx');
  const after = await type(`${SHEET}#D2`, '50', before);
  expect(await findChangedParts(before, after)).toEqual(['xl/workbook.xml', SHEET]);
  expect(await partText(after, 'xl/workbook.xml')).toMatch(/<calcPr [^>]*fullCalcOnLoad="1"/);
  expect(await partText(after, SHEET)).toContain('SUM(D2:D3)</f></c>');
});

test('no reader meets a total from before an edit; results that it does not touch stay', async () => {
  const sheet = (cells: string) => (text: string) =>
    text.replace(/(?<=<sheetData>).*<\/sheetData>/s, () => `${cells}</sheetData>`);
  const before = await officeFile('xlsx', {
    [SHEET]: (text) =>
      sheet(
        '<row r="1"><c r="A1"><v>320</v></c><c r="B1"><v>1</v></c></row>' +
          '<row r="2"><c r="A2"><v>280</v></c><c r="B2"><f>B1+1</f><v>2</v></c></row>' +
          '<row r="3"><c r="A3"><f>SUM(A1:A2)</f><v>600</v></c></row>',
      )(text).replace(/<mergeCells.*<\/mergeCells>/s, ''),
    [LIST]: sheet(
      '<row r="1"><c r="A1" t="str"><f>IF(门店!A3&gt;650,"高","低")</f><v>低</v></c>' +
        '<c r="B1"><f>ZZZ(门店!A1)</f><v>7</v></c></row>',
    ),
    'xl/workbook.xml': (text) => text.replace(/<calcPr[^>]*>/, ''),
  });
  const after = await type(`${SHEET}#A1`, '420', before);
  expect(await partText(after, SHEET)).toContain('<f>B1+1</f><v>2</v>');
  expect(await partText(after, 'xl/workbook.xml')).toMatch(/<calcPr [^>]*fullCalcOnLoad="1"/);
  const rows = (await extractSheetRows(after)).map((read) => read.rows);
  expect(rows.slice(0, 2)).toEqual([[['420', '1'], ['280', '2'], ['700']], [['高', '未计算']]]);
});

/** C1 fills what is below it; A5 to A8 read its results, one of them, and the cells below and beside. */
test.each([
  ['A1:A3*2', '', 'C1:C3', ['26', '18', '7', '7']],
  ['A1:A3*2', 'cm="1"', 'C1:C3', ['26', '18', '0', '7']],
  ['SUM(IF(A1:A3&gt;1,A1:A3))', 'cm="1"', 'C1', ['12', '0', '0', '7']],
  ['_xlfn.UNIQUE(A1:A3)', 'cm="1"', 'C1:C3', ['未计算', '未计算', '未计算', '7']],
  ['_xlfn.SEQUENCE(A2,A2)', 'cm="1"', 'C1:C3', ['未计算', '未计算', '未计算', '未计算']],
])('after an edit, what reads the results of %s %s is right or unknown', async (...given) => {
  const [formula, record, range, expected] = given;
  const isAlone = !range.includes(':');
  const result = (cell: string) => (isAlone ? '' : `<c r="${cell}"><v>7</v></c>`);
  const readers = ['SUM(C1:C3)', 'C2', 'C4', 'D1'];
  const before = await sheetFile(
    `<row r="1"><c r="A1"><v>1</v></c><c r="C1" ${record}><f t="array" ref="${range}">${formula}</f><v>7</v></c></row>` +
      `<row r="2"><c r="A2"><v>2</v></c>${result('C2')}</row><row r="3"><c r="A3"><v>3</v></c>${result('C3')}</row>` +
      readers
        .map((text, at) => `<row r="${at + 5}"><c r="A${at + 5}"><f>${text}</f><v>7</v></c></row>`)
        .join(''),
  );
  const [sheet] = await extractSheetRows(await type(`${SHEET}#A2`, '9', before));
  expect(sheet!.rows.slice(3).map(([total]) => total)).toEqual(expected);
});

test('a total over as many cells as its condition has, though it names only the first, is not kept', async () => {
  const total = '<f>SUMIF(A1:A2,"&gt;0",B1)</f><v>3</v>';
  const before = await sheetFile(
    `<row r="1"><c r="A1"><v>1</v></c><c r="B1"><v>1</v></c><c r="C1">${total}</c></row>` +
      '<row r="2"><c r="A2"><v>1</v></c><c r="B2"><v>2</v></c></row>',
  );
  const [sheet] = await extractSheetRows(await type(`${SHEET}#B2`, '9', before));
  expect(sheet!.rows[0]).toEqual(['1', '1', '10']);
});

test('a list that had no room may spill once the cell in its way is empty', async () => {
  const list = '<f t="array" ref="A1">_xlfn.UNIQUE(D1:D9)</f><v>#VALUE!</v>';
  const before = await sheetFile(
    `<row r="1"><c r="A1" t="e" cm="1">${list}</c><c r="B1"><f>A3*2</f><v>0</v></c></row>` +
      '<row r="2"><c r="A2"><v>5</v></c></row>',
  );
  const [sheet] = await extractSheetRows(await type(`${SHEET}#A2`, '', before));
  expect(sheet!.rows[0]).toEqual(['未计算', '未计算']);
});

test('formulas that name the columns of a table keep their results, and get new ones', async () => {
  const before = await officeFile('xlsx', {
    [SHEET]: (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/mergeCells>/s,
        '<row r="1"><c r="A1"/><c r="B1"><f>SUM(goods[数量])&amp;"Goods[数量]"</f><v>7</v></c></row></sheetData>',
      ),
    [LIST]: (text) =>
      text.replace(
        /<row r="2".*?<\/row>/s,
        '<row r="2"><c r="B2"><v>12</v></c><c r="C2"><f>Goods[[#This Row],[数量]]*2</f><v>24</v></c></row>',
      ),
  });
  const elsewhere = await type(`${SHEET}#A1`, '1', before);
  expect(await partText(elsewhere, SHEET)).toContain('<v>7</v>');
  const inside = await extractSheetRows(await type(`${LIST}#B2`, '5', before));
  expect(inside.map(({ rows }) => rows.at(-1)).slice(0, 2)).toEqual([
    ['', '5Goods[数量]'],
    ['', '5', '10'],
  ]);
});

test('a hidden sheet that is too large to be read keeps no edit from being stored', async () => {
  const before = await officeFile('xlsx', {
    [SHEET]: (text) => text.replace('SUM(D2:D3)</f>', '隐藏!A1+1</f>'),
    'xl/worksheets/sheet3.xml': (text) => text.replace('<sheetData', `${' '.repeat(9e6)}$&`),
  });
  const after = await partText(await type(`${SHEET}#B2`, '9', before), SHEET);
  expect(after).toContain('<v>9</v>');
  // It may depend on the edit by way of that sheet.
  expect(after).toContain('隐藏!A1+1</f></c>');
});

test.each([
  [`${SHEET}#D4`, '1', '公式单元格只读。'],
  [`${SHEET}#B4`, '1', '无法保存单元格 B4'],
  [`${LIST}#A1`, '名称', '无法保存单元格 A1'],
  [`${SHEET}#XFE1`, '1', '无法保存单元格 XFE1'],
  [`${SHEET}#A1`, 'x'.repeat(32_768), '无法保存单元格 A1'],
  [`${SHEET}#A1`, '\v', '内容中含有不支持的字符。'],
])('%s is not written', async (id, text, refusal) => {
  await expect(type(id, text)).rejects.toThrow(refusal);
});

test('the cells that an array formula fills are locked, stored or not', async () => {
  const rows = '<row r="1"><c r="A1"><f t="array" ref="A1:B1">X</f></c></row>';
  const { pages } = await loadOfficeDocument(await sheetFile(rows), 'xlsx');
  expect(pages[0]!.fields).toContainEqual({ id: `${SHEET}#B1`, value: '', locked: true });
});
