/*
 * Builds small workbooks with `makeWorkbook` and checks them in two ways: some tests read the
 * cells back through `extractSheetRows`, others look into the XML parts for stored types, styles,
 * formulas and element order. Most of the tables put one value or formula in A2 of the first sheet
 * through `workbookWith`, whose other sheets are there to be referred to. Since how a typed text
 * is stored depends on the formulas that read it, several tests build their own sheets, so that
 * nothing else touches the column in question.
 */
import { getFormatFromId } from 'numfmt';
import { expect, test } from 'vitest';
import { findMisplaced, partText } from '../../../../tests/officeFiles.ts';
import { readCellFormats } from '../../cells/cellDates.ts';
import { extractSheetRows } from '../../officeText.ts';
import { childElements, parseXml, xmlElements } from '../../xmlParts.ts';
import { makeWorkbook } from './makeWorkbook.ts';
import type { CellValue } from './sheetCells.ts';

/**
 * The name holds what needs care on the way into a file: `&` is escaped in XML, an apostrophe is
 * doubled within a quoted sheet name, and `$1` stands for a group in a replacement string. The
 * rows mix numbers with a text and an empty cell, so `AVERAGE` over A2:A5 has to give (1.5 + 4) /
 * 2 = 2.75.
 */
const numbers = {
  name: "R&D's $1",
  columns: [{ header: 'n' }],
  rows: [[1.5], [4], ['文字'], [null]],
};
/**
 * The same rows under a name that formulas can give without quotes.
 */
const other = { ...numbers, name: '明细' };
/**
 * The hours are parts of a day: 0.75 is 18:00 and 0.875 is 21:00, so their sum shows as 39:00. The
 * last row is empty on purpose, for ranges and references that reach past the data.
 */
const shifts = {
  name: '班次',
  columns: [
    { header: '姓名' },
    { header: '日期' },
    { header: '工时', format: 'h:mm' },
    { header: '上班', format: 'hh:mm' },
  ],
  rows: [
    ['甲', '2026-05-01', 0.75, '22:30'],
    ['乙', '2026-06-01', 0.875],
    [null, null, null],
  ],
};

/**
 * The value under test stands in A2 of sheet `a`, with 3 beside it in B2. Column C of that sheet
 * stays empty, and a formula that reads A2 refers to itself.
 */
function workbookWith(value: CellValue, format?: string): Promise<Uint8Array> {
  return makeWorkbook([
    { name: 'a', columns: [{ header: 'h', format }, { header: 'i' }], rows: [[value, 3]] },
    numbers,
    other,
    shifts,
  ]);
}

test.each<[CellValue, string | undefined, string, string]>([
  [12.5, '0.0"元"', 'number', '12.5'],
  ['12.5', '0.00', 'number', '12.5'],
  ['007', undefined, 'text', '007'],
  ['110101199003071234', '0', 'text', '110101199003071234'],
  ['2026-03-01', undefined, 'number', '2026-03-01'],
  ['2026-03-01 14:30', '0.00', 'number', '2026-03-01 14:30:00'],
  ['2026-02-30', undefined, 'text', '2026-02-30'],
  ["'=1+1", undefined, 'text', '=1+1'],
  ['=1+1', '@', 'text', '=1+1'],
])('%j in a column of format %j is a %s', async (value, format, type, shown) => {
  const bytes = await workbookWith(value, format);
  // `t="s"` marks a cell whose content is an index into the shared strings, so it tells a text
  // from a number that looks the same once read back.
  const isText = /<c r="A2"[^>]*t="s"/.test(await partText(bytes, 'xl/worksheets/sheet1.xml'));
  const [sheet] = await extractSheetRows(bytes);
  expect([isText ? 'text' : 'number', sheet!.rows[1]![0]]).toEqual([type, shown]);
  // The format code is stored in an attribute, where a bare quotation mark would end the value
  // early.
  expect(await partText(bytes, 'xl/styles.xml')).not.toContain('"元"');
});

/** What the second row of the first sheet stores, each with its number format. */
async function storedRow(bytes: Uint8Array): Promise<string[]> {
  // A style names its format by id. Custom codes stand in the file, while built-in ones have just
  // the id and are looked up with `numfmt`.
  const formats = readCellFormats(
    parseXml(await partText(bytes, 'xl/styles.xml'), ''),
    (id, code) => code ?? getFormatFromId(Number(id)),
  );
  const sheet = parseXml(await partText(bytes, 'xl/worksheets/sheet1.xml'), '');
  return childElements(xmlElements(sheet, 'row')[1]!).map((cell) => {
    const isText = cell.getAttribute('t') === 's';
    // The content of a text cell is its index among the shared strings, so the word `text` stands
    // in for it. An empty cell leaves nothing before the space, as in ` hh:mm`.
    return `${isText ? 'text' : cell.textContent} ${formats.get(cell.getAttribute('s')!)}`;
  });
}

// The column's format settles what a typed text means, and the text can change the format in turn.
// `37:30` under `h:mm` is 37.5 / 24 = 1.5625 days and needs `[h]:mm` to show more than a day;
// `03:25` under `mm:ss` is 205 of 86,400 seconds. What stays ambiguous remains text, such as
// `1:50` without a format, or dollars in a column of yuan.
test.each([
  ['09:00', undefined, '0.375 hh:mm'],
  ['9:00', undefined, 'text General'],
  ['9:00', '[h]:mm', '0.375 [h]:mm'],
  ['37:30', 'h:mm', '1.5625 [h]:mm'],
  ['03:25', 'mm:ss', '0.002372685185185185 mm:ss'],
  ['09:00', 'yyyy-mm-dd', '0.375 hh:mm'],
  ['06:00', 'mm:ss', `${6 / 1440} mm:ss`],
  ['0:06:00', '[m]:ss', `${6 / 1440} [m]:ss`],
  ['1:30:00', 'mm:ss', '0.0625 h:mm:ss'],
  ['1:30', '[m]', '0.0625 [m]'],
  ['09:00', '@', 'text @'],
  ['2026-12-01', 'hh:mm', '46357 yyyy-mm-dd'],
  ['2026/12/1', 'yyyy/m/d', '46357 yyyy/m/d'],
  ['2026/12/1', undefined, 'text General'],
  ['2026-12', 'yyyy-mm', 'text General'],
  ['1,280.00', '#,##0.00', '1280 #,##0.00'],
  ['¥3,000', '#,##0.00', '3000 ¥#,##0.00'],
  ['¥3,000', '[Color10]#,##0;[Red]-#,##0', '3000 [Color10]¥#,##0;[Red]-¥#,##0'],
  ['58.85', 'm:ss.00', `${58.85 / 86_400} m:ss.00`],
  ['01:12.30', 'ss.00', `${72.3 / 86_400} mm:ss.00`],
  ['7:45', '0.00', `${7.75 / 24} h:mm`],
  ['7:45', 'General', 'text General'],
  ['$3,000', '¥#,##0', 'text General'],
  ['1,280.00', undefined, 'text General'],
  ['6.4%', '0.0%', '0.064 0.0%'],
  ['6.4%', '0.0', 'text General'],
  ['202612280001', '0', 'text General'],
  ['13800138000', undefined, 'text General'],
  ['1:50', undefined, 'text General'],
  ['1.10', undefined, 'text General'],
  ['3-2', 'yyyy-mm-dd', 'text General'],
  [45, 'hh:mm', '45 General'],
  [0.5, 'hh:mm', '0.5 hh:mm'],
  [3, 'yyyy-mm-dd', '3 General'],
  [46357, 'yyyy-mm-dd', '46357 yyyy-mm-dd'],
  [null, 'hh:mm', ' hh:mm'],
  ['', '@', ' @'],
])('%j in a column of format %j is stored as %j', async (value, format, stored) => {
  expect((await storedRow(await workbookWith(value, format)))[0]).toBe(stored);
});

test('an hourly rate below hours is a number, and so is the pay', async () => {
  const columns = [{ header: '工时', format: '[h]:mm' }];
  // 8:00 is stored as a third of a day, so the pay is 1/3 × 24 × 20 = 160. Under the column's
  // `[h]:mm` that number would read as 3840:00.
  const bytes = await makeWorkbook([{ name: 'a', columns, rows: [['8:00'], [20], ['=A2*24*A3']] }]);
  const [sheet] = await extractSheetRows(bytes);
  expect(sheet!.rows.slice(1)).toEqual([['8:00'], ['20'], ['160']]);
});

test('a time and two lengths lead to the time of a clock', async () => {
  // 22:30 and the two lengths add up to 0.9375 + 0.75 + 0.875 = 2.5625 days, which a clock shows
  // as 13:30.
  const [stored] = await storedRow(await workbookWith('=班次!D2+班次!C2+班次!C3', 'hh:mm'));
  // The space in the pattern matters: it rules out `[hh]:mm`, which would go on counting past a
  // day.
  expect(stored).toMatch(/ hh:mm$/);
});

/** Whether "8:55" in the second column is a time hangs on what else is known of that column. */
test.each<[CellValue[], string]>([
  [['', '17:30'], '0.371'],
  [['', '1:120'], 'text'],
  [['', '=SUM(A2:B2)'], '0.371'],
  [['=TIME(9,0,0)<B2', ''], '0.371'],
  [['=B2<>""', ''], 'text'],
  [['=COUNTIF(B2:B9,"1:50")', ''], 'text'],
])('below 8:55, %j makes it %s', async (row, stored) => {
  const columns = [{ header: 'h' }, { header: 'i' }];
  // `8:55` stands in B2 and the row under test is the third, so its formulas reach the time
  // through B2 and its plain values share the column with it.
  const bytes = await makeWorkbook([{ name: 'a', columns, rows: [['', '8:55'], row] }]);
  // 8:55 is 535 of 1,440 minutes, or 0.3715…; the first digits are enough to tell it from `text`.
  expect((await storedRow(bytes))[1]).toMatch(new RegExp(`^${stored}`));
});

/** The first two are real times only where formulas can do with those. */
test.each([
  ['=IF(A2>"08:30","迟到","准时")&COUNT(A2)&MAX(A2)', '迟到00'],
  ['=(TIMEVALUE(B2)-TIMEVALUE(A2))*24', '8.5'],
  ['=A2&"-"&B2', '08:55-17:25'],
  ['=VALUE(LEFT(B2,FIND(":",B2)-1))', '17'],
  ['=SUMPRODUCT((班次!A2:A3=D$1)*1)', '1'],
  ['=IF(A2>TIME(9,0,0),"迟到","准时")&IF(LEFT(A2,1)="0","早","晚")', '准时早'],
  ['=(LEN(A2)=5)&LEFT(B2,2)', 'TRUE17'],
  ['=(LEN(A2)=0)&COUNT(A2)', 'FALSE1'],
  ['=SUM(A2:B2)', '26:20'],
  ['=SUM(班次!B2:B3)', '1:25'],
  ['=MATCH(D$1,班次!A2:A3,0)', '1'],
  ['=INDEX(班次!B2:B2,MATCH("下班",班次!B1:B1,0))>TIME(8,0,0)', 'FALSE'],
  ['=VLOOKUP("10:00",班次!A2:B3,2,FALSE)', '0:40'],
  ['=VLOOKUP(B2,班次!A2:B3,2)', '0:40'],
  ['=COUNTIF(班次!A2:A3,">="&TIME(9,0,0))', '1'],
  ['=INDEX(班次!A2:A3,2)&"起"', '10:00起'],
  ['=IF(YEAR(DATE(2026,1,1))=E$1,"今年","")', '今年'],
  ['=(YEAR(DATE(2026,1,1))=E$1)&SUM(E:E)', 'FALSE0'],
])('times are written so that %s gives %j', async (formula, shown) => {
  // The last two headings are there to be compared with: D1 looks like a time and E1 like a year.
  // E1 must equal the number 2026 in one case, yet count as text in the other, where the
  // comparison is FALSE and the sum of the column 0.
  const headers = ['上班', '下班', '结果', '08:55', '2026'];
  const columns = headers.map((header) => ({ header }));
  // These stand in for the outer `shifts` within this test: A holds times of day and B lengths, so
  // `SUM(班次!B2:B3)` is 0:45 + 0:40 = 1:25.
  const shifts = [
    ['08:55', '0:45'],
    ['10:00', '0:40'],
  ];
  // The formula stands in C2, beside the two times that it reads as A2 and B2.
  const bytes = await makeWorkbook([
    { name: '考勤', columns, rows: [['08:55', '17:25', formula]] },
    { name: '班次', columns: columns.slice(0, 2), rows: shifts },
  ]);
  // With `asShown` the result comes back in its number format, so a wrong format fails here as
  // well as a wrong value.
  const [sheet] = await extractSheetRows(bytes, { asShown: true });
  expect(sheet!.rows[1]![2]).toBe(shown);
});

/** What a formula reads from a column without a format; its first value stands in A2. */
test.each([
  [['12,000.00', '¥1,830.50'], '=SUM(A2:A3)', '13830.5'],
  [['1,200', '1,400'], '=STDEVP(A2:A3)', '100'],
  [['35%', '6.5%'], '=IF(A2>=30%,A3,"")', '6.5%'],
  [['¥1,200', '13%'], '=INDEX(A2:A3,MATCH(13%,A2:A3,0))', '13%'],
  [['+12.5%', '-7.5%'], '=SUM(A2:A3)', '0.05'],
  [['9,900', '(8,200)'], '=SUM(A2:A3)', '1700'],
  [['$1,000', '€500'], '=A3*8', '4000'],
  [['0012', '8'], '=SUM(A2:A3)', '0'],
  [['1002', 1001], '=A2=1002', 'TRUE'],
  [['58:12', '1:02:33'], '=RANK(A2,A2:A3,1)', '1'],
  [['58.42', '1:02.11'], '=RANK(A2,A2:A3,1)', '1'],
  [['9:02', '8:55:12'], '=MAX(A2:A3)', '9:02'],
  [['0:20', '1:45:00'], '=A2+A3', '2:05'],
  [['08:50', '001'], '=IF(A2>TIME(9,0,0),"迟到","准时")', '准时'],
  [['28.50', '0:04:30'], '=A2*2', '57'],
  [['22:25', '31:28'], '=LEFT(A2,2)&COUNT(A2:A3)', '220'],
  [['5:49', '10:00'], '=A2*10', '58:10'],
  [['1002', '1003A'], '=MATCH(1002,A2:A3,0)', '1'],
  [['2026-12-25', ''], '=NETWORKDAYS(DATE(2026,12,24),DATE(2026,12,25),A2:A3)+LEFT(A2,1)', '5'],
  [['2016/1/5', ''], '=IF(A2<TODAY(),"逾期","进行中")', '逾期'],
  [['2026-12-01', ''], '=LEFT(A2,7)', '2026-12'],
  [['2026-12-01', ''], '=IF(A2="2026-12-01",YEAR(A2),"")', '2026'],
  [['2026-12-01', ''], '=IF(A2<TODAY(),A2&"","")', '46357'],
])('with %j, %s gives %j', async ([first, second], formula, shown) => {
  const columns = ['值', '结果'].map((header) => ({ header }));
  // The formula stands in B2. The second row may be shorter than the columns, while a longer one
  // is refused.
  const rows = [[first!, formula], [second!]];
  const [sheet] = await extractSheetRows(await makeWorkbook([{ name: 'a', columns, rows }]), {
    asShown: true,
  });
  expect(sheet!.rows[1]![1]).toBe(shown);
});

test('a date that a text quotes is still found under another format', async () => {
  const columns = ['日期', '事项', '说明'].map((header) => ({ header }));
  const days = { name: 'a', columns, rows: [['2026-12-01', '开会', '=A2&B2']] };
  const dates = [{ header: '日期', format: 'm月d日' }, { header: '事项' }];
  // The key in A2 has a format for days and the column it is sought in has none, though a formula
  // there joins it to a text. An exact lookup does not match a number with a text, so both sheets
  // have to store the day in the same way.
  const asked = { name: 'b', columns: dates, rows: [['2026-12-01', '=VLOOKUP(A2,a!A:B,2,0)']] };
  const [, sheet] = await extractSheetRows(await makeWorkbook([days, asked]));
  expect(sheet!.rows[1]![1]).toBe('开会');
});

test('a key with a day is found on another sheet, where other formulas read the day too', async () => {
  const columns = ['日期', '姓名', '键'].map((header) => ({ header }));
  // Row 2 of sheet `a` holds the joined key, and row 3 reads the same day as a number through
  // `MAX`.
  const hours = ['=A2&"-"&B2', '=MAX(A2:A2)'].map((key) => ['2026-12-01', '张三', key]);
  // The key is joined anew on the second sheet and must come out letter for letter as on the
  // first. It is then found in row 2 of column C, hence the expected 2.
  const asked = [['2026-12-01', '张三', '=MATCH(A2&"-"&B2,a!C:C,0)']];
  const sheets = [hours, asked].map((rows, at) => ({ name: 'ab'[at]!, columns, rows }));
  const [, sheet] = await extractSheetRows(await makeWorkbook(sheets));
  expect(sheet!.rows[1]![2]).toBe('2');
});

// The sign binds more tightly than the power, as in Excel: `-B2^2/(1-$B$2)` is 9 / -2 = -4.5.
// Halves are rounded away from zero, and 1.005 as if it were exact: 1.01 - 3 = -1.99. `=A2+1`
// stands in A2 itself, so it has no result, and the reader gives 未计算 for it.
test.each([
  ['=1+B2*2^2-50%', '12.5'],
  ['=-B2^2/(1-$B$2)', '-4.5'],
  ['=SUM(明细!A2:A9, B2)', '8.5'],
  ["=AVERAGE('明细'!A2:A5)", '2.75'],
  ['=ROUND(1.005,2)+ROUND(-2.5,0)', '-1.99'],
  ['=0.1+0.2', '0.3'],
  ['=明细!A4+1', '#VALUE!'],
  ['=B2/0', '#DIV/0!'],
  ['=A2+1', '未计算'],
  ['=B2&"元 <&"', '3元 <&'],
  ['=B2>1', 'TRUE'],
  ['=OFFSET(B2,0,0)', '未计算'],
])('the stored result of %s is %j', async (formula, result) => {
  const [sheet] = await extractSheetRows(await workbookWith(formula));
  expect(sheet!.rows[1]![0]).toBe(result);
});

/**
 * A format for money makes it visible when a result sets the column's format aside: a date plus 3
 * shows as a day, while the difference of two dates keeps the dollars as `$30.00`.
 */
const amounts = '$#,##0.00';

/** B2 is 3, and C9 is empty. */
test.each([
  ['=DATE(2026,1,31)+B2', amounts, '2026-02-03'],
  ['=EDATE("2026-01-31",1)', amounts, '2026-02-28'],
  ['=IF(B2="","",DATE(2026,1,31)-WEEKDAY(DATE(2026,1,31),2)+1)', undefined, '2026-01-26'],
  ['=DATE(2026,1,31)+TIME(9,30,0)', amounts, '2026-01-31 09:30:00'],
  ['="17:30"-"9:00"+"20:00"', undefined, '28:30'],
  ['=("17:30"-"9:00")*24', undefined, '8.5'],
  ['=DATE(2026,1,31)-DATE(2026,1,1)', amounts, '$30.00'],
  ['=YEAR(DATE(2026,1,31))', amounts, '$2,026.00'],
  ['=DATEDIF(DATE(2026,1,31),DATE(2026,3,1),"D")', undefined, '29'],
  ['=DATE(2026,1,31)-VLOOKUP(3,B2:B2,1,0)', amounts, '2026-01-28'],
  ['=DATE(2026,1,31)-VALUE("3")', amounts, '$46,050.00'],
  ['=DATE(2026,1,31)-C9', amounts, '$46,053.00'],
  ['=C9-DATE(2026,1,31)+50000', undefined, '3947'],
  ['=VLOOKUP("乙",班次!A:C,2,0)', undefined, '2026-06-01'],
  ['=INDEX(班次!B2:B9,MATCH("乙",班次!A2:A9,0))', undefined, '2026-06-01'],
  ['=XLOOKUP("丙",班次!A2:A9,班次!B2:B9,SMALL(班次!B2:B9,1))', undefined, '2026-05-01'],
  ['=班次!B3-班次!B2', 'yyyy-mm-dd', '31'],
  ['=COUNT(班次!B2:B9)', 'yyyy-mm-dd', '2'],
  ['=--TEXT("19490307","0-00-00")', 'yyyy-mm-dd', '1949-03-07'],
  ['=1772000000/86400+25569', 'yyyy-mm-dd', '2026-02-25 06:13:20'],
  ['=班次!B4+30', 'yyyy-mm-dd', '1900-01-29'],
  ['=SUM(班次!C2:C9)', 'h:mm', '39:00'],
  ['=SUMIF(班次!A:A,"乙",班次!C:C)+班次!C2', 'h:mm AM/PM', '39:00'],
  ['=SUM(班次!C2:C9)*24', 'h:mm', '39'],
  ['=AVERAGE(班次!C2:C9)', undefined, '19:30'],
  ['=TIME(0,55,0)/10', undefined, '0:05:30'],
  ['=8/24', 'h:mm', '8:00'],
  ['=班次!C2+班次!C3+班次!C2', 'h:mm', '57:00'],
  ['=班次!C3-班次!C2', '0.00', '3:00'],
])('%s in a column of format %j shows %j', async (formula, format, shown) => {
  // The formula is in A2, under a column of the given format. The sheet 班次 supplies the dates in B
  // and the lengths in C.
  const [sheet] = await extractSheetRows(await workbookWith(formula, format), { asShown: true });
  expect(sheet!.rows[1]![0]).toBe(shown);
});

test.each([
  ['=SUM(B2', 'unbalanced'],
  ['=[@数量]*2', 'write the cell itself'],
  ['=SUM（B2）', 'stray （'],
  ['=IF(B2;1;2)', 'commas'],
  ['=B2+', 'incomplete'],
  ['=== 备注 ===', 'incomplete'],
  ["=cmd|' /c calc'!A1", 'stray |'],
  ['=SUM(_xlfn.TextSplit(B2))', 'uses TEXTSPLIT'],
])('%s would damage the workbook and is refused', async (formula, reason) => {
  // The message has to name the sheet and the cell before the reason. An unescaped `|` would split
  // the pattern into alternatives and let the test pass on the first half alone.
  await expect(workbookWith(formula)).rejects.toThrow(
    new RegExp(`a!A2.*${reason.replace('|', '\\|')}`),
  );
});

test('a formula of thousands of terms is read as far as the stack allows', async () => {
  // Each repeated term takes three characters: 2,700 of them make a formula of 8,103, just below
  // the limit of 8,192, while 10,000 make 30,003.
  const total = (terms: number) => workbookWith(`=${'B2+'.repeat(terms)}B2`);
  expect((await total(2_700)).length).toBeGreaterThan(0);
  await expect(total(10_000)).rejects.toThrow('is too long');
});

test('functions that came after 2007 are stored with their prefix', async () => {
  // Covers a name in mixed case, one that already has the prefix and must not get a second, the
  // older `DAY`, and a `DAYS(` that stands inside a quoted text and must stay as it is.
  const formula = '=Norm.Dist(B2,1,1,TRUE)+_xlfn.FORECAST.LINEAR(DAY(B2),B2,B2)&"DAYS("';
  const stored = '_xlfn.NORM.DIST(B2,1,1,TRUE)+_xlfn.FORECAST.LINEAR(DAY(B2),B2,B2)&amp;"DAYS("';
  expect(await partText(await workbookWith(formula), 'xl/worksheets/sheet1.xml')).toContain(
    `<f>${stored}</f>`,
  );
});

test('what the format orders stands in that order', async () => {
  // The lists give the children of an element in the order that the format prescribes; the same
  // elements in another order make the file invalid.
  const misplaced = await findMisplaced(await workbookWith('=1/3'), {
    font: ['b', 'sz', 'color', 'name', 'family'],
    styleSheet: ['numFmts', 'fonts', 'fills', 'borders', 'cellXfs'],
    workbook: ['workbookPr', 'bookViews', 'sheets', 'definedNames', 'calcPr'],
    worksheet: ['sheetPr', 'dimension', 'sheetViews', 'cols', 'sheetData', 'pageSetup'],
  });
  expect(misplaced).toEqual([]);
});

test.each([
  [['项目', '预算', '实际'], [['差旅', '甲', '乙']], 1],
  [
    ['2027年预算', '', ''],
    [
      ['项目', '预算', '实际'],
      ['差旅', 5, 4],
    ],
    2,
  ],
  [['Firma', '', ''], [['Weg 5'], [], ['An:', 'Weber'], ['Pos.', 'Leistung', 'Betrag']], 5],
  [['Settings', ''], [['Currency', 'EUR']], 1],
  [
    ['报价单', '', ''],
    [
      ['客户：', '绿野酒店', '徐明'],
      ['序号', '品名', '金额'],
      [1, '椅', 5],
    ],
    3,
  ],
  [
    ['RACI', '', ''],
    [
      ['', 'Anna', 'Ben'],
      ['Plan', 'R', 'A'],
    ],
    2,
  ],
  [['To do', '', ''], [['Shop'], ['Paint', 'Ben'], ['Move', 'Anna', 'soon'], ['Rest']], 1],
  [['a', '', ''], [['b', 1, 2]], 1],
])('below %j, the headings on each page are those of the table', async (headers, rows, row) => {
  const columns = headers.map((header) => ({ header }));
  // The expected number is the row in the sheet, where the headers are row 1. In the letterhead of
  // `Firma` the headings come fifth: the row above them begins with `An:`, which ends the
  // letterhead. In `To do`, the full row `Move` follows `Paint`, so it is an entry of a list and
  // row 1 stays the heading.
  const bytes = await makeWorkbook([{ name: 'a', columns, rows }]);
  // Headings that repeat on printed pages are stored as a defined name that covers whole rows,
  // such as `'a'!$5:$5`. The `<` makes sure that the reference ends there.
  expect(await partText(bytes, 'xl/workbook.xml')).toContain(`'a'!$${row}:$${row}<`);
});

test.each([
  ['本月合计', true],
  ['Grand total', true],
  ['Zwischensumme', true],
  ['Gesamtbetrag:', true],
  ['Gesamtschule', false],
])('whether the row of %s looks like a total: %s', async (label, isTotal) => {
  // Both rows hold the same number in the same column, so a difference in style between B2 and B3
  // can come from the label alone.
  const rows = [
    ['a', 1],
    [label, 1],
  ];
  const columns = [{ header: 'b' }, { header: 'c' }];
  const xml = await partText(
    await makeWorkbook([{ name: 'a', columns, rows }]),
    'xl/worksheets/sheet1.xml',
  );
  const looks = Array.from(xml.matchAll(/<c r="B[23]" s="(\d+)"/g), ([, look]) => look);
  expect(looks[0] !== looks[1]).toBe(isTotal);
});

test('sheets that cannot be stored are refused', async () => {
  await expect(makeWorkbook([{ ...other, name: '1/2' }])).rejects.toThrow('cannot be named');
  await expect(makeWorkbook([other, other])).rejects.toThrow('Two sheets');
  // `other` has one column, so a row of two cells has no place for the second.
  await expect(makeWorkbook([{ ...other, rows: [[1, 2]] }])).rejects.toThrow(
    '2 cells for 1 columns',
  );
});
