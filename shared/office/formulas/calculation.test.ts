import { expect, test } from 'vitest';
import { type CalculatedSheet, Calculation } from './calculation.ts';
import { CellError, type Value, wildcardPattern } from './formulaValues.ts';

/** A text that begins with "=" is a formula. */
function sheetOf(rows: readonly (readonly Value[])[]): CalculatedSheet {
  const cells = rows.map((row) => [
    undefined,
    ...row.map((value) =>
      typeof value === 'string' && value.startsWith('=')
        ? { formula: { text: value.slice(1), down: 0, right: 0 } }
        : { value },
    ),
  ]);
  return { cells: [[], ...cells] };
}

const sales = sheetOf([
  ['区域', '产品', '金额', '数量', '日期'],
  ['华东', '苹果', 1280, 3, 46_027],
  ['华北', '梨', 420.5, 5, 46_063],
  ['华东-上海', '苹果', 99, 1, 46_081],
  ['华南', '香蕉', -30, 0, 46_112],
  ['华东', '梨', '1,280', 2, 46_113],
  [null, null, null, null, null],
  ['华北', '苹果', 7.25, 9, 46_387],
]);

/** As they were typed or pasted; only the last column holds real times. */
const texts = sheetOf([
  ['上班', '下班', '到期', '时间', '品名'],
  ['09:00', '17:30', '05/02/2026', 0.375, '可乐'],
  ['1:30 PM', '22:15', '02/05/2026', 0.5, 'U盘'],
  ['午前', '', '05/02/2026', 0.75, '雪碧'],
]);

/** From nine to five, and the shares of three. */
const hours = sheetOf([
  [9 / 24, 17 / 24, '=B1-A1', '=C1*24'],
  [7, 7, 7, '=SUM(A3:C3)'],
  ['=A2/SUM(A2:C2)', '=B2/SUM(A2:C2)', '=C2/SUM(A2:C2)', '=0.1+0.2'],
]);

function resultOf(formula: string, names: [string, string][] = []): Value | undefined {
  const sheets = new Map([
    ['式', sheetOf([[`=${formula}`]])],
    ['数据', sales],
    ['文本', texts],
    ['工时', hours],
  ]);
  const result = new Calculation(sheets, new Map(names)).resultAt({
    sheet: '式',
    row: 1,
    column: 1,
  });
  return result instanceof CellError ? result.code : result;
}

/** As Excel and LibreOffice answer, and Excel where they differ. */
test.each<[string, Value | undefined]>([
  ['SUM(数据!C2:C8)', 1776.75],
  ['SUM(数据!C:C)', 1776.75],
  ['COUNTBLANK(数据!A2:A9)', 2],
  ['COUNT(数据!C2:C9,"3",TRUE,"无")', 7],
  ['COUNT(SEARCH("北",数据!A3))+COUNT(SEARCH("北",数据!A2))', 1],
  ['SUMIF(数据!A:A,"华东*",数据!C:C)', 1379],
  ['SUMIF(数据!A2:A9,"<>华东",数据!C2:C9)', 496.75],
  ['SUMIFS(数据!C2:C9,数据!A2:A9,"华东",数据!B2:B9,"苹果")', 1280],
  ['SUMIFS(数据!C:C,数据!E:E,">="&DATE(2026,2,1),数据!E:E,"<="&DATE(2026,3,31))', 489.5],
  ['COUNTIF(数据!A2:A9,"")', 2],
  ['COUNTIF(数据!C2:C9,1280)', 2],
  ['COUNTIFS(数据!A2:A9,"华*",数据!D2:D9,">1")', 4],
  ['VLOOKUP("梨",数据!B2:D8,3,0)', 5],
  ['IFERROR(VLOOKUP("无",数据!B2:D8,2,FALSE),"没有")', '没有'],
  ['INDEX(数据!A2:A8,MATCH(99,数据!C2:C8,0))', '华东-上海'],
  ['VLOOKUP(3,数据!D2:E3,1,TRUE)', 3],
  ['VLOOKUP(3,数据!D2:E4,1,TRUE)', undefined],
  ['VLOOKUP(46100,数据!$E:$E,1)', 46_081],
  ['MATCH(46000,数据!E:E)', '#N/A'],
  ['MATCH(100,数据!C2:C4,-1)', 2],
  ['MATCH(9E+307,数据!C:C)', 8],
  ['MATCH(90,数据!C2:C8)', undefined],
  ['MATCH("座",文本!E:E)', 4],
  ['IF("U盘">"可乐",1,2)', 2],
  ['COUNTIF(文本!E2:E4,"<="&文本!E2)', 2],
  ['RANK(99,数据!C2:C8)', 3],
  ['SUMPRODUCT((数据!A2:A8="华东")*(数据!B2:B8="苹果")*数据!D2:D8)', 3],
  ['SUMPRODUCT((MONTH(数据!E2:E8)=2)*数据!C2:C8)', 519.5],
  ['SUMPRODUCT(1/COUNTIF(数据!A2:A6,数据!A2:A6))', 4],
  ['SUMPRODUCT(1/COUNTIF(数据!A2:A60,数据!A2:A60))', '#DIV/0!'],
  ['SUMPRODUCT(ISNUMBER(SEARCH("苹",数据!B2:B8))*数据!D2:D8)', 13],
  ['SUMPRODUCT(IF(数据!D2:D8>2,数据!D2:D8,1))', undefined],
  ['SUMPRODUCT(IF(数据!D2=3,数据!D2:D8,0)*IFERROR(数据!D2/2,0))', 30],
  ['SUMPRODUCT((MOD(ROW(数据!D2:D6),2)=0)*数据!D2:D6)', 6],
  ['SUMPRODUCT(MAX((数据!A2:A8="华北")*数据!D2:D8))', 9],
  ['SUMPRODUCT((数据!A2:A60="")*1)', 53],
  ['SUMPRODUCT(SUM((数据!A2:A60="")*1))', 53],
  ['MATCH(TRUE,ISBLANK(数据!A8:A60),0)', 2],
  ['MATCH(1,(数据!A:A="华北")*(数据!B:B="苹果"),0)', 8],
  ['MATCH(1,(数据!A:A="华北")*(数据!B:B="香蕉"),0)', '#N/A'],
  ['SUMIFS(数据!C2:C8,数据!A2:A7,"华东")', '#VALUE!'],
  ['LARGE(数据!C2:C8,0)', '#NUM!'],
  ['IF(数据!C2>1000,"高",IF(数据!C2>100,"中","低"))', '高'],
  ['ROUND(1.005,2)', 1.01],
  ['ROUND(-2.5,0)', -3],
  ['-2^2', 4],
  ['1-0.9-0.1', 0],
  ['IF(工时!D1>=8,"到","缺")&INT(工时!D1)&"/"&工时!C1', '到8/0.333333333333333'],
  ['工时!C1', 17 / 24 - 9 / 24],
  ['INT((13/24-6/24)*24)&":"&ROUND(MOD((13/24-6/24)*24,1)*60,0)', '7:0'],
  ['MOD(700000000000699,700)&MOD(-7,3)&MOD(7,-3)&MOD(0.3,0.1)', '6992-20'],
  ['工时!D2=1', true],
  ['工时!C1-8/24+1-工时!A3-工时!B3-工时!C3', 0],
  ['工时!D3', 0.3],
  ['"12"+1', 13],
  ['"a"+1', '#VALUE!'],
  ['1/0', '#DIV/0!'],
  ['(文本!B2-文本!A2)*24+(文本!B3-文本!A3)*24', 17.25],
  ['IFERROR(文本!B4-文本!A4,"缺")', '缺'],
  ['SUM(文本!A2:B4)', 0],
  ['SUM(INDEX(数据!C2:C8,5))+SUM(CHOOSE(2,数据!C2:C3,数据!D2:D3))', 8],
  ['COUNTIF(文本!D2:D4,">9:00")', 2],
  ['COUNTIF(文本!A2:A4,">9:00")', undefined],
  ['COUNTIF(文本!A2:A4,">23:00")', 0],
  ['COUNTIF(数据!C1:C8,">1000")+COUNTIF(文本!C2:C4,">5")', 1],
  ['COUNTIF(文本!C2:C4,">="&DATE(2026,1,1))', undefined],
  ['COUNTIF(文本!C2:C4,文本!C2)', 2],
  ['COUNTIF(文本!C2:C4,DATE(2026,5,2))', undefined],
  ['COUNTIF(文本!A2:A4,0.375)', undefined],
  ['SUMIFS(数据!C:C,数据!E:E,">=1/1/2026",数据!E:E,"<=2/28/2026")', 1799.5],
  ['SUMIFS(数据!C:C,数据!E:E,">=1/2/2026")', undefined],
  ['MATCH("9:00",文本!D2:D4,0)', '#N/A'],
  ['"10">5', true],
  ['"$1,234.50"+"¥1,200"+"(500)"+"15%"', 1934.65],
  ['"1/31/2026"-"2026年1月30日"+"下午6:00"', 1.75],
  ['("120:30"+"9:30:00")*24', 130],
  ['IFERROR("1/2/2026"+1,0)', undefined],
  ['IF(DAY("31.1.2026")=31,1,0)', undefined],
  ['IFERROR("3-4"+0,0)', undefined],
  ['"１２"*1', undefined],
  ['"2026-02-30"+1', '#VALUE!'],
  ['"4月31日"+1', '#VALUE!'],
  ['"5月13日"-DATE(YEAR(TODAY()),5,13)+"2026年3月"-DATE(2026,3,1)', 0],
  ['DATEVALUE("1/31/2026 9:00")+TIMEVALUE("9:00 AM")', 46_053.375],
  ['TIME(27,30,0)*24', 3.5],
  ['HOUR(文本!A2-文本!B2)', '#NUM!'],
  ['DATE(数据!A7,数据!A7,数据!A7)', '#NUM!'],
  ['IFERROR(PMT(数据!A7,数据!A7,数据!A7),"缺")', '缺'],
  ['LOG(数据!A7)', '#NUM!'],
  ['LOG(5,数据!A7)', '#NUM!'],
  ['POWER(-8,1/3)', '#NUM!'],
  ['0^0', '#NUM!'],
  ['POWER(0,-1)', '#DIV/0!'],
  ['NPV(-1,100)', '#DIV/0!'],
  ['TEXT(数据!A7,"0.00")&TEXT("17:30","h:mm AM/PM")', '0.005:30 PM'],
  ['TEXT(0.256,"0.0%")&TEXT(DATE(2026,3,5),"yyyy年m月d日")', '25.6%2026年3月5日'],
  ['TEXT(DATE(2026,3,5),"mmm dddd")&TEXT(DATE(2026,3,5),"aaaa")', 'Mar Thursday星期四'],
  ['TEXT(1234.5,"#,##0.00 [$€-407]")', '1,234.50 €'],
  ['TEXT(128,"[DBNum2]")', undefined],
  ['EDATE(DATE(2026,1,31),1)-DATE(2026,2,28)', 0],
  ['DATEDIF(DATE(2025,1,31),DATE(2026,3,1),"M")', 13],
  ['NETWORKDAYS(DATE(2026,1,1),DATE(2026,1,31))', 22],
  ['WORKDAY(DATE(2026,1,2),10)-DATE(2026,1,16)', 0],
  ['WORKDAY(DATE(2026,1,3),-1,DATE(2026,1,2))-DATE(2026,1,1)', 0],
  ['WORKDAY(DATE(2026,1,3),0)-DATE(2026,1,3)', 0],
  ['SUM(营业额)*税率', 106.605],
  ['ZZS13*100+YTD2026', 1293],
  ['XFD1048576+1', 1],
  ['SUM(A1048577:B1048578)', undefined],
  ['本行*2', undefined],
  ['SUM(营业额', undefined],
  ['OFFSET(数据!A1,1,2)', undefined],
  ['IFERROR(WEBSERVICE("x"),0)', undefined],
  ['SUM(别处!A1)', undefined],
])('%s gives %j', (formula, result) => {
  const names: [string, string][] = [
    ['营业额', '数据!$C$2:$C$8'],
    ['税率', '6%'],
    ['zzs13', '13%'],
    ['本行', '数据!$C2'],
    ['ytd2026', '数据!$C$2'],
  ];
  expect(resultOf(formula, names)).toBe(result);
});

test.each([
  ['names that stand for each other many times', 'n.0'],
  [
    'parts that are nested deeper than anybody writes them',
    `${'('.repeat(20_000)}1${')'.repeat(20_000)}`,
  ],
])('%s have no result, and hold nobody up', (_what, formula) => {
  const names = Array.from({ length: 60 }, (_, at): [string, string] => [
    `n.${at}`,
    `n.${at + 1}+n.${at + 1}`,
  ]);
  expect(resultOf(formula, [...names, ['n.60', '1']])).toBeUndefined();
});

test('a text that grows from cell to cell ends where a cell is full', () => {
  const rows = Array.from({ length: 40 }, (_, at): Value[] => [at ? `=A${at}&A${at}` : 'text']);
  const calculation = new Calculation(new Map([['a', sheetOf(rows)]]), new Map());
  expect(calculation.resultAt({ sheet: 'a', row: 40, column: 1 })).toMatchObject({
    code: '#VALUE!',
  });
});

test.each([
  ['a*b?d', 'aXXbcd', true],
  ['a*b', 'abab', true],
  ['*a*b*', 'xba', false],
  ['~*.(*', '*.(x', true],
  [`${'*a'.repeat(12)}*b`, 'a'.repeat(60), false],
])('%s as a pattern for %s: %j', (pattern, text, isFound) => {
  expect(wildcardPattern(pattern).test(text)).toBe(isFound);
});

test('a formula in each row may look into a long list', () => {
  const rows = 10_000;
  const levels = Array.from({ length: rows }, (_, index): Value[] => [
    index,
    '=MATCH(9999,A:A)-9999',
  ]);
  const sheet = sheetOf([...levels, [null, `=SUM(B1:B${rows})`]]);
  const calculation = new Calculation(new Map([['a', sheet]]), new Map());
  expect(calculation.resultAt({ sheet: 'a', row: rows + 1, column: 2 })).toBe(rows);
});

test('long chains are followed from either end, and a circle has no result', () => {
  const rows = 5_000;
  const totals = Array.from({ length: rows }, (_, index): Value[] => [
    index === 0 ? 1 : `=A${index}+1`,
    index === rows - 1 ? 1 : `=B${index + 2}+1`,
  ]);
  const sheet = sheetOf([...totals, ['=A5002', '=A5001']]);
  const calculation = new Calculation(new Map([['a', sheet]]), new Map());
  const at = (row: number, column: number) => calculation.resultAt({ sheet: 'a', row, column });
  expect([at(rows, 1), at(1, 2)]).toEqual([rows, rows]);
  const circle = sheetOf([['=B1', '=A1+1']]);
  const turning = new Calculation(new Map([['a', circle]]), new Map());
  expect(turning.resultAt({ sheet: 'a', row: 1, column: 1 })).toBeUndefined();
});
