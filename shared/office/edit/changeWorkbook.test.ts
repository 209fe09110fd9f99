import { expect, test } from 'vitest';
import { officeFile, partText, sheetFile } from '../../../tests/officeFiles.ts';
import { columnLetters } from '../cells/cellRefs.ts';
import { extractSheetRows } from '../officeText.ts';
import { changeWorkbook, type WorkbookChange } from './changeWorkbook.ts';
import { openEditablePackage } from './editablePackage.ts';
import { moveShapes } from './rows/anchors.ts';
import { insertion } from './rows/rowNumbers.ts';

const SHEET = '门店';

/** A cell is a formula, a number or a text. */
function cellXml(text: string, place: string): string {
  if (text.startsWith('=')) return `<c r="${place}"><f>${text.slice(1)}</f></c>`;
  if (/^\d+$/.test(text)) return `<c r="${place}"><v>${text}</v></c>`;
  return text && `<c r="${place}" t="inlineStr"><is><t>${text}</t></is></c>`;
}

/** A sheet whose rows are given as "one | two", from the first on. */
function sheetOf(rows: readonly string[], merged?: readonly string[]): Promise<Uint8Array> {
  const xml = rows.map((row, index) => {
    const cells = row.split('|').map((text, column) => {
      return cellXml(text.trim(), columnLetters(column + 1) + (index + 1));
    });
    return `<row r="${index + 1}">${cells.join('')}</row>`;
  });
  return sheetFile(xml.join(''), merged);
}

/** What stands in each row afterwards: formulas as they are stored. */
async function formulasIn(bytes: Uint8Array): Promise<string[]> {
  const [sheet] = await extractSheetRows(bytes, { withFormulas: true });
  return sheet!.rows.map((row) =>
    row
      .map((cell) => /\[(=.*)]$/.exec(cell)?.[1] ?? cell)
      .join(' | ')
      .replace(/[ |]+$/, ''),
  );
}

async function change(before: Uint8Array, change: WorkbookChange) {
  const file = await openEditablePackage(before);
  const answer = await changeWorkbook(file, SHEET, change);
  return { ...answer, bytes: await file.zip.generateAsync({ type: 'uint8array' }) };
}

const values = (row: string) => row.split('|').map((text) => text.trim() || null);

test.each<[string, string[], below: number, rows: string[], after: string[]]>([
  [
    'the last entry counts in the totals, and a total so far stays one',
    ['Km | So far', '5 | =SUM(A$2:A2)', '6 | =SUM(A$2:A3)', '=SUM(A2:A3) | =B3'],
    3,
    ['7'],
    ['5 | =SUM(A$2:A2)', '6 | =SUM(A$2:A3)', '7 | =SUM(A$2:A4)', '=SUM(A2:A4) | =B4'],
  ],
  [
    'a new total does not count in others',
    ['Km', '5', '6', 'All | =SUM(A2:A3)'],
    3,
    ['=SUM(A2:A3) | Total'],
    ['5', '6', '=SUM(A2:A3) | Total', 'All | =SUM(A2:A3)'],
  ],
  [
    'a heading may be called a total',
    ['Item | Total', 'Rent | 5', 'Food | 6', 'Total | =SUM(B2:B3)'],
    1,
    ['Car | 7'],
    ['Car | 7', 'Rent | 5', 'Food | 6', 'Total | =SUM(B2:B4)'],
  ],
  [
    'a count of names may stand in another column',
    ['Name | Town', 'Ann | Kiel', 'Members | =COUNTA(A2:A2)'],
    2,
    ['Bob | Ulm'],
    ['Ann | Kiel', 'Bob | Ulm', 'Members | =COUNTA(A2:A3)'],
  ],
  [
    'a number below names is no entry',
    ['Km | Who | Twice', '5 | Ann | =A2*2', '6 | Bob | =A3*2', 'Price | 7'],
    3,
    ['8 | Cid'],
    ['6 | Bob | =A3*2', '8 | Cid | =A4*2', 'Price | 7'],
  ],
  [
    'a sum above its items counts a new first one',
    ['All | =SUM(B2:B3)', 'Rent | 5', 'Food | 6'],
    1,
    ['Car | 7'],
    ['All | =SUM(B2:B4)', 'Car | 7', 'Rent | 5', 'Food | 6'],
  ],
  [
    'a balance goes on behind the one carried over',
    ['In | Balance', ' | 100', '5 | =B2+A3', '6 | =B3+A4', '=SUM(A3:A4) | =B4'],
    2,
    ['7'],
    [' | 100', '7 | =B2+A3', '5 | =B3+A4', '6 | =B4+A5', '=SUM(A3:A5) | =B5'],
  ],
  [
    'a balance goes on before its first entry',
    ['In | Balance', '5 | =A2', '6 | =B2+A3', '7 | =B3+A4'],
    1,
    ['8'],
    ['8 | =A2', '5 | =B2+A3', '6 | =B3+A4', '7 | =B4+A5'],
  ],
  [
    'what comes before an opening balance has none',
    ['In | Balance', ' | 100', '5 | =B2+A3', '6 | =B3+A4'],
    1,
    ['8'],
    ['In | Balance', '8', ' | 100', '5 | =B3+A4', '6 | =B4+A5'],
  ],
  [
    'who lists two balances entry by entry means each of them',
    [
      '=B4 | =B5 | =D4 | =D5',
      'Cash | Balance | Bank | Balance',
      '5 | =A3 | 1 | =C3',
      '6 | =B3+A4 | 2 | =D3+C4',
      '7 | =B4+A5 | 3 | =D4+C5',
    ],
    5,
    ['8 | | 4'],
    [
      '=B4 | =B5 | =D4 | =D5',
      'Cash | Balance | Bank | Balance',
      '5 | =A3 | 1 | =C3',
      '6 | =B3+A4 | 2 | =D3+C4',
      '7 | =B4+A5 | 3 | =D4+C5',
      '8 | =B5+A6 | 4 | =D5+C6',
    ],
  ],
  [
    'the last balance and growth are read from elsewhere',
    ['=B5 | =C5', 'In | Sum | Growth', '5 | =A3', '6 | =B3+A4 | =A4/A3', '7 | =B4+A5 | =A5/A4'],
    5,
    ['8'],
    [
      '=B6 | =C6',
      'In | Sum | Growth',
      '5 | =A3',
      '6 | =B3+A4 | =A4/A3',
      '7 | =B4+A5 | =A5/A4',
      '8 | =B5+A6 | =A6/A5',
    ],
  ],
  [
    'a total of single cells and a range of changing length begin with a new first entry',
    ['Km', '5', '6', '=A2+A3 | =SUM(OFFSET(A2,0,0,2))'],
    1,
    ['4'],
    ['4', '5', '6', '=A2+A3+A4 | =SUM(OFFSET(A2,0,0,2))'],
  ],
  [
    'an older entry ends a balance with the newest on top',
    ['Now | =B3', 'In | Balance', '5 | =B4+A3', '6 | =B5+A4', '7 | =A5'],
    5,
    ['8'],
    ['In | Balance', '5 | =B4+A3', '6 | =B5+A4', '7 | =B6+A5', '8 | =A6'],
  ],
  [
    'below weights, the first entry takes after the others',
    ['Test', '3 | =A2', '5 | =A3*A$2', '6 | =A4*A$2', '=MAX(A3:A4)'],
    2,
    ['7'],
    ['3 | =A2', '7 | =A3*A$2', '5 | =A4*A$2', '6 | =A5*A$2', '=MAX(A3:A5)'],
  ],
  [
    'what is left of a budget at the end',
    ['5 | =SUM(A$1:A1) | =90-B1', '6 | =SUM(A$1:A2) | =90-B2', 'Left | =C2'],
    2,
    ['7'],
    ['7 | =SUM(A$1:A3) | =90-B3', 'Left | =C3'],
  ],
  [
    'a new group joins the grand total beside the one above, in each column',
    [
      'Rent | 5',
      'Sum | =SUM(B1:B1) | =B2*2',
      'Food | 6',
      'Tea | 7',
      'Sum | =SUM(B3:B4) | =B5*2',
      'All | =B2+B5 | =C2+C5',
    ],
    5,
    ['Bus | 8', 'Taxi | 9', 'Sum | =SUM(B6:B7) | =B8*2'],
    [
      'Sum | =SUM(B3:B4) | =B5*2',
      'Bus | 8',
      'Taxi | 9',
      'Sum | =SUM(B6:B7) | =B8*2',
      'All | =B2+B5+B8 | =C2+C5+C8',
    ],
  ],
  [
    'a plan of formulas gets its next row from nothing',
    ['No | Left', '1 | 100', '=A2+1 | =B2-10', '=A3+1 | =B3-10'],
    4,
    [''],
    ['=A3+1 | =B3-10', '=A4+1 | =B4-10'],
  ],
  [
    'a typed first year stays one when another comes above it',
    ['Year | Sales', '2026 | 100', '2027 | =B2*2', '2028 | =B3*2'],
    1,
    ['2025'],
    ['2025', '2026 | 100', '2027 | =B3*2', '2028 | =B4*2'],
  ],
  [
    'a total beside the list counts a new last entry, and that of a week none of the next',
    ['Km | Week', '5', '6 | =SUM(A2:A3)', '7', '8 | =SUM(A4:A5) |  | =SUM(A2:A5)'],
    5,
    ['9'],
    ['8 | =SUM(A4:A5) |  | =SUM(A2:A6)', '9'],
  ],
  [
    'a name with digits is no cell',
    ['5', '6', '=SUM(Rate2,A2)', '=Table1'],
    2,
    ['7'],
    ['7', '=SUM(Rate2,A2)', '=Table1'],
  ],
  [
    'the next name is taken over from another list',
    ['Ann', 'Bob', 'Cid', 'Dan', '=A1 | 5', '=A2 | 6', '=A3 | 7'],
    7,
    [' | 8'],
    ['=A1 | 5', '=A2 | 6', '=A3 | 7', '=A4 | 8'],
  ],
  [
    'the list beside gets no formulas',
    ['In | Half |  | Out | Half', '4 | =A2/2 |  | 6 | =D2/2'],
    2,
    [' |  |  | 8'],
    ['4 | =A2/2 |  | 6 | =D2/2', ' |  |  | 8 | =D3/2'],
  ],
  [
    'formulas go on beside the total of another list',
    ['4 | =A1/2 |  | 6', '5 | =A2/2 |  | =SUM(D1:D1)'],
    2,
    ['7'],
    ['5 | =A2/2 |  | =SUM(D1:D1)', '7 | =A3/2'],
  ],
  [
    'below a list of names stands a number',
    ['Ann | Kiel', 'Bob | Ulm', 'Cid | Bonn', 'Fee | 20', 'Members | =COUNTA(A1:A3)'],
    3,
    ['Dan | Hof'],
    ['Cid | Bonn', 'Dan | Hof', 'Fee | 20', 'Members | =COUNTA(A1:A4)'],
  ],
  [
    'means of the next rows stay theirs beside the list',
    ['Km', '5 |  | =SUM(A2:A3)', '6 |  | =SUM(A3:A4)', '7'],
    1,
    ['4'],
    ['Km', '4', '5 |  | =SUM(A3:A4)', '6 |  | =SUM(A4:A5)', '7'],
  ],
  [
    'a total beside the first entry counts a newer one above it',
    ['Km', '5 |  | =SUM(A2:A3)', '6'],
    1,
    ['4'],
    ['Km', '4', '5 |  | =SUM(A2:A4)', '6'],
  ],
  [
    'a total so far that stands beside the last entry of a month stays that of the month',
    ['5', '6 |  | =SUM(A$1:A2)', '7', '8 |  | =SUM(A$1:A4)'],
    4,
    ['9'],
    ['8 |  | =SUM(A$1:A4)', '9'],
  ],
  [
    'with the newest on top, the total so far of the first entry is its own',
    ['Km | So far', '5 | =SUM(A2:A$2)'],
    1,
    ['6'],
    ['6', '5 | =SUM(A3:A$3)'],
  ],
  [
    'a mean of two entries may name its own sheet',
    ['5', '6 | =AVERAGE(门店!A1:A2)', '7 | =AVERAGE(门店!A2:A3)'],
    3,
    ['8'],
    ['7 | =AVERAGE(门店!A2:A3)', '8 | =AVERAGE(门店!A3:A4)'],
  ],
  [
    'the balance after a fee is read from elsewhere',
    ['=B4', '5 | 9', '6 | =B2+A3', '7 | =B3+A4-2', '8 | =B4+A5', '9 | =B5+A6'],
    4,
    ['1'],
    ['=B4', '5 | 9', '6 | =B2+A3', '7 | =B3+A4-2', '1 | =B4+A5', '8 | =B5+A6', '9 | =B6+A7'],
  ],
  [
    'the tax of the last one on a list is read from elsewhere',
    ['=D3', 'Ann | 5 | =B2*9 | =C2*2', 'Smith | 6 | =B3*9 | =C3*2'],
    3,
    ['Cid | 7'],
    ['=D3', 'Ann | 5 | =B2*9 | =C2*2', 'Smith | 6 | =B3*9 | =C3*2', 'Cid | 7 | =B4*9 | =C4*2'],
  ],
  [
    'a title may be called a total',
    ['Total sales', 'May | 5 | =B2*2', 'June | 6 | =B3*2'],
    1,
    ['April | 4'],
    ['Total sales', 'April | 4 | =B2*2', 'May | 5 | =B3*2', 'June | 6 | =B4*2'],
  ],
  [
    'a balance in a table adds up those above',
    ['In | Left', '5 | =SUM(B$1:B1)+T[[#This Row],[In]]', '6 | =SUM(B$1:B2)+T[[#This Row],[In]]'],
    3,
    ['7'],
    ['6 | =SUM(B$1:B2)+T[[#This Row],[In]]', '7 | =SUM(B$1:B3)+T[[#This Row],[In]]'],
  ],
  [
    'new numbers count those above',
    ['1 | Ann'],
    1,
    ['=MAX(A$1:A1)+1 | Bob', '=MAX(A$1:A2)+1 | Cid'],
    ['1 | Ann', '=MAX(A$1:A1)+1 | Bob', '=MAX(A$1:A2)+1 | Cid'],
  ],
])('%s', async (_, before, below, rows, after) => {
  const { bytes } = await change(await sheetOf(before), { below: below, rows: rows.map(values) });
  expect((await formulasIn(bytes)).slice(-after.length)).toEqual(after);
});

test.each<[string, string[], rows: string, after: string[]]>([
  [
    'a balance without two of its entries',
    ['5 | =A1', '6 | =B1+A2', '7 | =B2+A3', '8 | =B3+A4', '=SUM(A1:A4) | =B4'],
    '4, 2',
    ['5 | =A1', '7 | =B1+A2', '=SUM(A1:A2) | =B2'],
  ],
  [
    'the first entry of a numbered list with growth rates',
    ['1 | 5', '=A1+1 | 6 | =B2/B1-1', '=A2+1 | 7 | =B3/B2-1', '=A3+1 | 8 | =B4/B3-1'],
    '1',
    ['1 | 6', '=A1+1 | 7 | =B2/B1-1', '=A2+1 | 8 | =B3/B2-1'],
  ],
  [
    'the oldest entry of a balance with the newest on top',
    ['=B2', '5 | =B3+A2', '6 | =B4+A3', '7 | =A4'],
    '4',
    ['=B2', '5 | =B3+A2', '6 | =A3'],
  ],
  [
    'the names of the others, taken over from another list,',
    ['Ann', 'Bob', 'Cid', 'Dan', '=A1 | 5', '=A2 | 6', '=A3 | 7'],
    '6',
    ['Ann', 'Bob', 'Cid', 'Dan', '=A1 | 5', '=A3 | 7'],
  ],
  [
    'the rest without one of three costs',
    ['90', '5', '6', '7', '=A1-A2-A3-A4'],
    '3',
    ['90', '5', '7', '=A1-A2-A3'],
  ],
  [
    'a group and its part of the grand total',
    ['5', '=SUM(A1:A1)', '6', '=SUM(A3:A3)', '=A2+A4'],
    '3-4',
    ['5', '=SUM(A1:A1)', '=A2'],
  ],
  [
    'the other row of a list with an empty column',
    ['Rent | 5 |  | 6 |  | =D1-B1', 'Food | 7 |  | 8 |  | =D2-B2'],
    '1',
    ['Food | 7 |  | 8 |  | =D1-B1'],
  ],
  [
    'each value typed before a column of means',
    ['5 | 5', '6 | 6', '7 | =AVERAGE(A2:A3)', '8 | =AVERAGE(A3:A4)'],
    '2',
    ['5 | 5', '7 | =AVERAGE(A2:A2)', '8 | =AVERAGE(A2:A3)'],
  ],
])('%s is left', async (_, before, rows, after) => {
  const { bytes } = await change(await sheetOf(before), { removed: rows });
  expect(await formulasIn(bytes)).toEqual(after);
});

test.each<[string, string[], rows: string, error: string]>([
  ['a value that is read alone', ['Rent | 5', 'Food | 6', 'Twice | =B1*2'], '1', 'B3 would lose'],
  ['the first year of a forecast', ['2026 | 9', '2027 | =B1*2', '2028 | =B2*2'], '1', 'B2 would'],
  [
    'a trip that began elsewhere',
    ['1 | 5', '=B1 | 8', '20 | 22', '=B3 | 25'],
    '3',
    'A4 would lose',
  ],
  ['one side of a difference', ['5', '6', '=A2-A1'], '1', 'A3 would lose'],
  ['the balance carried over', ['9 | 9', '1 | =B1+A2', '2 | =B2+A3'], '1', 'B2 would lose'],
  ['an entry of the list beside', ['Ann | 5 |  | Bob | 6', 'Cid | 5'], '1', 'D1 seems to belong'],
  ['a number of the list beside', ['Ann | 5 |  | 7 | =D1*2'], '1', 'D1 seems to belong'],
])('%s does not go', async (_, before, rows, error) => {
  await expect(change(await sheetOf(before), { removed: rows })).rejects.toThrow(error);
});

test.each<[string, string[], below: number, rows: string[], error: string]>([
  ['a total of old and new rows', ['5', '=SUM(A1:A1)'], 1, ['6', '=SUM(A1:A2)'], 'A3 sums up old'],
  ['what a total further down would miss', ['5', '', '=SUM(A1:A1)'], 2, ['6'], 'ends in row 1'],
  [
    'what a total of sums further down would miss',
    ['Tea | 5 | =B1*2', '', ' | Net | =SUM(C1:C1)'],
    2,
    ['Pen | 6'],
    'ends in row 1',
  ],
])('%s is not added', async (_, before, below, rows, error) => {
  const given = rows.map(values);
  await expect(change(await sheetOf(before), { below: below, rows: given })).rejects.toThrow(error);
});

test.each<[string, string[], WorkbookChange, remarks: string[]]>([
  [
    'one value is changed',
    ['Item | Km', 'Tea | 5', 'All | =SUM(B2:B2)'],
    { cells: [{ cell: 'B2', value: 6 }] },
    [],
  ],
  [
    'totals of all kinds end above a new entry',
    ['Km | =SUM(A2:A3) | =A2+A3 | =SUMIF($A$2:$A$3,D1)', '5 | | =A2*2', '6 | | =A3*2'],
    { cells: [{ cell: 'A4', value: 7 }] },
    [
      '| 4 | 7 |',
      'Not counted in: B1 =SUM(A2:A3), C1 =A2+A3, D1 =SUMIF($A$2:$A$3,D1)',
      'Without formula: C4 (C3 =A3*2)',
    ],
  ],
  [
    'the last balance is shown above the list',
    ['Now | =B4', 'In | Balance', '5 | =A3', '6 | =B3+A4'],
    {
      cells: [
        { cell: 'A5', value: 7 },
        { cell: 'B5', value: '=B4+A5' },
      ],
    },
    ['| 5 | 7 | 18 [=B4+A5] |', 'Not counted in: B1 =B4'],
  ],
  [
    'the balance of a list with one entry begins elsewhere',
    ['50', 'In | Out | Balance', '7 | 0 | =A1+A3-B3'],
    { below: 3, rows: [[0, 2]] },
    ['| 4 | 0 | 2 |', 'Without formula: C4 (C3 =A1+A3-B3)'],
  ],
  [
    'years head the columns',
    ['Item | 2025 | 2026 | Both', 'Rent | 5 | 6 | =B2+C2', 'Food | 7 | 8 | =B3+C3'],
    { below: 1, rows: [['Car', 9, 10]] },
    ['| 2 | Car | 9 | 10 |', 'Without formula: D2 (D3 =B3+C3)'],
  ],
  [
    'the next part of a list begins below an empty row',
    ['Tea | 5 | =B1*2', '', 'Pen | 6 | =B3*2', 'Ink | 7 | =B4*2', 'All |  | =SUM(C1:C4)'],
    { below: 2, rows: [['Cup', 8]] },
    ['| 3 | Cup | 8 |', 'Without formula: C3 (C4 =B4*2)'],
  ],
  [
    'entries have two rows, of which one has a formula',
    ['Plan | 5', 'Done | 6 | =B2-B1', 'Plan | 7', 'Done | 8 | =B4-B3'],
    {
      below: 4,
      rows: [
        ['Plan', 9],
        ['Done', 4],
      ],
    },
    ['| 5 | Plan | 9 |', '| 6 | Done | 4 |', 'Without formula: C6 (C4 =B4-B3)'],
  ],
  [
    'costs are taken off a fixed amount one by one',
    ['Rent | 5', 'Food | 6', 'Left | =90-B1-B2'],
    { below: 2, rows: [['Car', 7]] },
    ['| 3 | Car | 7 |', 'Not counted in: B4 =90-B1-B2'],
  ],
  [
    'what is left of a fixed amount stands beside its first cost',
    ['Rent | 5 | Left | =90-B1-B2', 'Food | 6'],
    { below: 2, rows: [['Car', 7]] },
    ['| 3 | Car | 7 |', 'Not counted in: D1 =90-B1-B2'],
  ],
  [
    'an entry came under the totals of its list',
    [
      'Fees',
      'Name | May | June | Both',
      'Ann | 5 | 6 | =B3+C3',
      'Bob | 7 | 8 | =B4+C4',
      'All | =SUM(B3:B4) | =SUM(C3:C4) | =SUM(D3:D4)',
    ],
    { below: 5, rows: [['Cid', 7, 8]] },
    ['| 6 | Cid | 7 | 8 |', 'Not counted in: B5 =SUM(B3:B4), C5 =SUM(C3:C4), D5 =SUM(D3:D4)'],
  ],
  [
    'income and costs have columns of their own',
    ['=SUM(B2:B3) | =SUM(C2:C3)', 'Tea | | 5', 'Job | 90'],
    {
      cells: [
        { cell: 'A4', value: 'Bus' },
        { cell: 'C4', value: 3 },
      ],
    },
    ['| 4 | Bus |  | 3 |', 'Not counted in: B1 =SUM(C2:C3)'],
  ],
  [
    'the sum of two totals stands below a new entry',
    ['Tea | 5', '', 'Net | =SUM(B1:B1)', 'Tax | 1', 'All | =B3+B4'],
    { cells: [{ cell: 'B2', value: 6 }] },
    ['| 2 |  | 6 |', 'Not counted in: B3 =SUM(B1:B1)'],
  ],
  [
    'figures of another kind stand below a list',
    ['Tea | 5 | =B1*2', 'Pen | 6 | =B2*2', '', 'Staff | 7'],
    {
      cells: [
        { cell: 'A3', value: 'Office' },
        { cell: 'B3', value: 'Count' },
      ],
    },
    ['| 3 | Office | Count |'],
  ],
  [
    'each row counts its own texts',
    ['Ann | x | x | =COUNTA(B1:C1)', 'Bob | x | | =COUNTA(B2:C2)'],
    { below: 2, rows: [['Cid', null, 'x']] },
    ['| 3 | Cid |  | x | 1 [=COUNTA(B3:C3)] |'],
  ],
  [
    'each week has its total, and the second one is filled in',
    ['5', '6 | =SUM(A1:A2)', '', ' | =SUM(A3:A4)'],
    { cells: [{ cell: 'A3', value: 7 }] },
    ['| 3 | 7 |'],
  ],
  [
    'an entry takes the place of a total that is read elsewhere',
    ['Km | | =100-A3', '5', '=SUM(A2:A2)'],
    {
      cells: [
        { cell: 'A3', value: 6 },
        { cell: 'A4', value: '=SUM(A2:A3)' },
      ],
    },
    ['| 4 | 11 [=SUM(A2:A3)] |', 'Also read by: C1 =100-A3'],
  ],
  [
    'each month ends with what is left',
    [
      'a | 5 | 1',
      'Total | =SUM(B1:B1) | =SUM(C1:C1) | =B2-C2',
      'b | 6 | 2',
      'Total | =SUM(B3:B3) | =SUM(C3:C3) | =B4-C4',
      'Both |  |  | =D2+D4',
    ],
    { below: 1, rows: [['c', 7, 3]] },
    ['| 2 | c | 7 | 3 |', 'Without formula: D2 (D3 =B3-C3)'],
  ],
  [
    'a balance stands beside the list',
    ['a | Ann |  | 5 | =D1', 'b | Bob |  | 6 | =E1+D2', ' |  |  | =SUM(D1:D2)'],
    {
      cells: [
        { cell: 'A3', value: 'c' },
        { cell: 'B3', value: 'Cid' },
      ],
    },
    [],
  ],
  [
    'sums by name stand beside the list',
    [
      'Ann | 5 |  | Ann | =SUMIF(A$1:A$2,D1,B$1:B$2)',
      'Bob | 6 |  | Bob | =SUMIF(A$1:A$2,D2,B$1:B$2)',
    ],
    { below: 2, rows: [['Ann', 7]] },
    ['| 3 | Ann | 7 |'],
  ],
  [
    'another month comes before the sums, which are read elsewhere',
    [
      '=C4 | =MAX(D3:D3)',
      'May | June | Sum | Twice',
      '5 | 6 | =SUM(A3:B3) | =C3*2',
      ' |  | =SUM(C3:C3)',
    ],
    {
      cells: [
        { cell: 'C2', value: 'July' },
        { cell: 'D2', value: 'Sum' },
        { cell: 'E2', value: 'Twice' },
        { cell: 'C3', value: 7 },
        { cell: 'D3', value: '=SUM(A3:C3)' },
        { cell: 'E3', value: '=D3*2' },
        { cell: 'D4', value: '=SUM(D3:D3)' },
      ],
    },
    ['Results: D3 18, E3 36, D4 18', 'Also read by: A1 =C4, B1 =MAX(D3:D3)'],
  ],
  [
    'an amount is written as no cell there shows it',
    ['Item | 2025', 'Tea | 5', 'Pen | 6', 'All | =SUM(B2:B3)'],
    {
      cells: [
        { cell: 'B1', value: '04.12.2026' },
        { cell: 'B2', value: '6,50 €' },
      ],
    },
    ['Text among numbers: B2 6,50 €'],
  ],
  [
    'all amounts of a column are written so',
    ['Item | Cost', 'Tea | 5', 'Pen | 6', 'All | =SUM(B2:B3)'],
    {
      cells: [
        { cell: 'B2', value: '640,00 €' },
        { cell: 'B3', value: '550,00 €' },
      ],
    },
    ['Text among numbers: B2 640,00 €, B3 550,00 €'],
  ],
  [
    'numbers have been texts before',
    ['Shoe | Size', 'Low | 38.5', 'High | 40.5'],
    { cells: [{ cell: 'B2', value: '39,5' }] },
    [],
  ],
  [
    'a date heads a column of numbers',
    ['Item | 04.12.2026', 'Tea | 5'],
    { cells: [{ cell: 'B1', value: '05.12.2026' }] },
    [],
  ],
  [
    'an amount above the new one was typed in place of its formula',
    ['Tea | 5 | =B1*2', 'Pen | 6 | =B2*2', 'Ink | 7 | 15'],
    {
      cells: [
        { cell: 'A4', value: 'Cup' },
        { cell: 'B4', value: 8 },
      ],
    },
    ['| 4 | Cup | 8 |', 'Without formula: C4 (C2 =B2*2)'],
  ],
  [
    'a meter is read for the first time',
    ['Day | Meter | Used', '', '2 | 9 | =B3-B2'],
    {
      cells: [
        { cell: 'A2', value: 1 },
        { cell: 'B2', value: 7 },
      ],
    },
    ['| 2 | 1 | 7 |'],
  ],
  [
    'a note stands below a numbered list',
    ['1 | Ann | 5', '=A1+1 | Bob | 6', '=A2+1 | Cid | 7'],
    { cells: [{ cell: 'B4', value: 'As of May' }] },
    ['| 4 |  | As of May |'],
  ],
  [
    'a discount stands below the total',
    ['Tea | 5', 'Pen | 6', 'All | =SUM(B1:B2)'],
    {
      cells: [
        { cell: 'A4', value: 'Discount' },
        { cell: 'B4', value: 2 },
      ],
    },
    ['| 4 | Discount | 2 |'],
  ],
  [
    'an average stands below a total that is read elsewhere',
    ['=B3+B6', 'Tea | 5', 'All | =SUM(B2:B2)', '', 'Pen | 6', 'All | =SUM(B5:B5)'],
    {
      cells: [
        { cell: 'A7', value: 'Average' },
        { cell: 'B7', value: '=AVERAGE(B5:B5)' },
      ],
    },
    ['| 7 | Average | 6 [=AVERAGE(B5:B5)] |'],
  ],
])('the answer tells what is to be told where %s', async (_, before, wanted, remarks) => {
  expect((await change(await sheetOf(before), wanted)).remarks).toEqual(remarks);
});

test.each<[string, list: string[], remark: string]>([
  ['repeats a list', ['=门店!A3', '=门店!A4', '=门店!A5'], 'D5 =门店!A5'],
  ['takes costs off a budget', ['=C3-门店!A4-门店!A5'], 'D3 =C3-门店!A4-门店!A5'],
])('the answer tells that another sheet %s without the new entry', async (_, list, remark) => {
  const cellsIn = (column: string, texts: readonly string[]) =>
    texts
      .map((text, at) => `<row r="${at + 3}">${cellXml(text, column + (at + 3))}</row>`)
      .join('');
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/mergeCells>/s,
        `${cellsIn('A', ['5', '6', '7'])}</sheetData>`,
      ),
    'xl/worksheets/sheet2.xml': (text) =>
      text.replace(/(?<=<sheetData>).*<\/sheetData>/s, `${cellsIn('D', list)}</sheetData>`),
  });
  const { remarks } = await change(before, { below: 5, rows: [[8]] });
  expect(remarks).toEqual(['| 6 | 8 |', `Not counted in: 清单!${remark}`]);
});

test('the answer does not name a filter as what misses the entry below it', async () => {
  const filter =
    '<definedName name="_xlnm._FilterDatabase" localSheetId="0" hidden="1">门店!$A$1:$A$3</definedName>';
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/mergeCells>/s,
        `${['Km', '5', '6'].map((text, at) => `<row r="${at + 1}">${cellXml(text, `A${at + 1}`)}</row>`).join('')}</sheetData>`,
      ),
    'xl/workbook.xml': (text) =>
      text.replace('</sheets>', `$&<definedNames>${filter}</definedNames>`),
  });
  const { remarks } = await change(before, { cells: [{ cell: 'A4', value: 7 }] });
  expect(remarks).toEqual(['| 4 | 7 |']);
});

test('a hidden sheet that cannot be read keeps no entry from being added', async () => {
  const before = await officeFile('xlsx', { 'xl/worksheets/sheet3.xml': '<worksheet>' });
  const { bytes } = await change(before, { cells: [{ cell: 'A9', value: 'new' }] });
  expect(await partText(bytes, 'xl/worksheets/sheet1.xml')).toContain('>new<');
});

test('a sheet is changed whose protection is off, and a table with alternative text', async () => {
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace('</sheetData>', '$&<sheetProtection formatCells="0"/>'),
    'xl/tables/table1.xml': (text) =>
      text.replace('</table>', '<extLst><ext><x:table xmlns:x="x" altText="a"/></ext></extLst>$&'),
  });
  const file = await openEditablePackage(before);
  await changeWorkbook(file, SHEET, { cells: [{ cell: 'A9', value: true }] });
  await changeWorkbook(file, '清单', { below: 2, rows: [['茶', 5]] });
  const bytes = await file.zip.generateAsync({ type: 'uint8array' });
  expect(await partText(bytes, 'xl/worksheets/sheet1.xml')).toMatch(/"A9"[^>]* t="b"><v>1</);
  // Its filter ends with it.
  expect((await partText(bytes, 'xl/tables/table1.xml')).match(/ ref="[^"]*"/g)).toEqual([
    ' ref="A1:B3"',
    ' ref="A1:B3"',
  ]);
});

test('what names cells goes with them, and back again', async () => {
  const named = [
    '<mergeCells count="1"><mergeCell ref="A5:B5"/></mergeCells>',
    '<conditionalFormatting sqref="A2:A3"><cfRule type="expression" priority="1"><formula>A2&gt;$A$5+A$3</formula></cfRule></conditionalFormatting>',
    '<dataValidations count="1"><dataValidation type="list" sqref="A4 B2:B3"><formula1>$B$2:$B$3</formula1></dataValidation></dataValidations>',
    '<hyperlinks><hyperlink ref="A5" location="门店!B5"/></hyperlinks>',
    '<extLst><ext uri="x"><x14:dataValidations xmlns:x14="x" xmlns:xm="y"><x14:dataValidation><x14:formula1><xm:f>门店!$B$2:$B$3</xm:f></x14:formula1><xm:sqref>C2:C3</xm:sqref></x14:dataValidation></x14:dataValidations><x14:sparkline xmlns:x14="x" xmlns:xm="y"><xm:f>门店!A3:B3</xm:f><xm:sqref>C3</xm:sqref></x14:sparkline></ext></extLst>',
  ];
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/worksheet>/s,
        '<row r="1"><c r="A1" t="str"><v>In</v></c></row><row r="2"><c r="A2"><v>1</v></c></row>' +
          `<row r="3"><c r="A3"><v>2</v></c></row></sheetData>${named.join('')}</worksheet>`,
      ),
    'xl/charts/chart1.xml':
      '<c:chartSpace xmlns:c="c"><c:ser><c:f>门店!$A$2:$A$3</c:f><c:f>门店!$E$2:$E$3</c:f></c:ser></c:chartSpace>',
    'xl/workbook.xml': (text) =>
      text.replace(
        '</sheets>',
        '$&<definedNames><definedName name="n">门店!$A$2:$A$3+门店!A3+门店!$A$3:$A$3</definedName></definedNames>',
      ),
  });
  const read = async (bytes: Uint8Array) =>
    (await partText(bytes, 'xl/worksheets/sheet1.xml')).replace(/.*<\/sheetData>/s, '') +
    /<definedName .*?<\//.exec(await partText(bytes, 'xl/workbook.xml'))![0];
  const { bytes: longer } = await change(before, { below: 3, rows: [[3]] });
  const shown = await read(longer);
  expect(shown.match(/[$A-C]+\$?\d(?::[$A-C]+\$?\d)?/g)!.join(' ')).toBe(
    'A6:B6 A2:A4 A2 $A$6 A$3 A5 B2:B4 $B$2:$B$4 A6 B6 $B$2:$B$4 C2:C4 A3:B3 C3 $A$2:$A$4 A3 $A$3:$A$3',
  );
  // An empty row would show in the chart of another list beside.
  expect(await partText(longer, 'xl/charts/chart1.xml')).toMatch(/A\$2:\$A\$4.*E\$2:\$E\$3/);
  const { bytes } = await change(longer, { removed: '4' });
  expect(await read(bytes)).toBe(await read(before));
});

test('rules for cells and breaks between pages keep theirs when a row comes', async () => {
  const rule = (cells: string, formula: string) =>
    `<conditionalFormatting sqref="${cells}"><cfRule type="expression" priority="1"><formula>${formula}</formula></cfRule></conditionalFormatting>`;
  const named = (last: number, breaks: number[]) =>
    rule(`B3:B${last}`, 'B3=0') +
    rule('A3:A1048576', 'A4=A3') +
    `<rowBreaks count="2">${breaks.map((id) => `<brk id="${id}"/>`).join('')}</rowBreaks>`;
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/worksheet>/s,
        `<row r="2">${cellXml('9', 'B2')}</row><row r="3">${cellXml('5', 'A3')}${cellXml('=B2+A3', 'B3')}</row>` +
          `</sheetData>${named(99, [5, 6])}</worksheet>`,
      ),
  });
  const { bytes } = await change(before, { below: 3, rows: [[6]] });
  expect(await partText(bytes, 'xl/worksheets/sheet1.xml')).toContain(named(100, [6, 7]));
});

test('the first of a plan is worked out anew when the one before it goes', async () => {
  const before = await sheetFile(
    '<row r="1"><c r="A1"><v>100</v></c></row><row r="5"><c r="A5"><f>A$1</f><v>100</v></c></row>' +
      '<row r="6"><c r="A6"><f>A5-10</f><v>90</v></c></row><row r="7"><c r="A7"><f>A6-10</f><v>80</v></c></row>',
  );
  const { bytes } = await change(before, { removed: '5' });
  const [sheet] = await extractSheetRows(bytes);
  expect(sheet!.rows).toEqual([['100'], ['100'], ['90']]);
});

test('a note moves with its cell, whatever its program calls the elements', () => {
  const note = (row: number) => `<a:shape><b:Row>${row}</b:Row><b:Column>1</b:Column></a:shape>`;
  const moved = moveShapes(note(1) + note(4), insertion(SHEET, 3, 2));
  expect(moved).toBe(note(1) + note(6));
});

test('a formula that works on whole ranges is still one in a new row, and goes with its row', async () => {
  const array = (row: number) =>
    `<row r="${row}"><c r="A${row}"><v>${row}</v></c><c r="B${row}" cm="1"><f t="array" ref="B${row}">MAX(A$1:A${row}*2)</f></c></row>`;
  const before = await sheetFile(array(1) + array(2));
  const { bytes: longer } = await change(before, { below: 2, rows: [[3]] });
  const read = (bytes: Uint8Array) => partText(bytes, 'xl/worksheets/sheet1.xml');
  expect(await read(longer)).toContain(array(3));
  const { bytes } = await change(longer, { removed: '2' });
  expect(await read(bytes)).toContain(array(1) + array(2).replace('<v>2', '<v>3'));
});

test('a new row belongs to the merged group above unless it names one, and what is covered is told', async () => {
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/worksheet>/s,
        `<row r="1">${cellXml('Club', 'A1')}${cellXml('Ann', 'B1')}</row><row r="2">${cellXml('Bob', 'B2')}</row>` +
          '</sheetData><mergeCells count="1"><mergeCell ref="A1:A2"/></mergeCells></worksheet>',
      ),
  });
  const { bytes } = await change(before, {
    below: 2,
    rows: [
      [null, 'Cid'],
      ['Team', 'Dan'],
    ],
  });
  expect(await formulasIn(bytes)).toEqual(['Club | Ann', ' | Bob', ' | Cid', 'Team | Dan']);
  expect(await partText(bytes, 'xl/worksheets/sheet1.xml')).toContain('<mergeCell ref="A1:A3"/>');
  await expect(change(before, { below: 1, rows: [['Team']] })).rejects.toThrow('Leave out A2');
});

test('what is merged over a group stays when its first entry goes, and counts the others', async () => {
  const before = await officeFile('xlsx', {
    'xl/worksheets/sheet1.xml': (text) =>
      text.replace(
        /(?<=<sheetData>).*<\/worksheet>/s,
        `<row r="1">${cellXml('5', 'B1')}${cellXml('=SUM(B1:B2)', 'C1')}${cellXml('=C1*2', 'D1')}</row>` +
          `<row r="2">${cellXml('6', 'B2')}</row><row r="3">${cellXml('7', 'B3')}</row>` +
          '</sheetData><mergeCells><mergeCell ref="C1:C2"/><mergeCell ref="D1:D2"/></mergeCells></worksheet>',
      ),
  });
  const { bytes } = await change(before, { removed: '1' });
  expect(await formulasIn(bytes)).toEqual([' | 6 | =SUM(B1:B1) | =C1*2', ' | 7']);
});

test.each<[string, string[], merged: string[], WorkbookChange, after: string[]]>([
  [
    'a new group has its own total, and a name that is repeated joins its group',
    ['Team | Name | Pay | All', 'Bar | Ann | 5 | =SUM(C2:C3)', ' | Bob | 6'],
    ['A2:A3', 'D2:D3'],
    { below: 3, rows: ['Bar | Cid | 7', 'Spa | Dan | 8', 'Spa | Eve | 9'].map(values) },
    [
      'Bar | Ann | 5 | =SUM(C2:C4)',
      ' | Bob | 6',
      ' | Cid | 7',
      'Spa | Dan | 8 | =SUM(C5:C6)',
      ' | Eve | 9',
    ],
  ],
  [
    'a total belongs to the first name, and not to each within it',
    ['Team | Head | Pay | All', 'Bar | Ann | 5 | =SUM(C2:C3)', ' |  | 6'],
    ['A2:A3', 'B2:B3', 'D2:D3'],
    { below: 3, rows: [values(' | Cid | 7')] },
    ['Bar | Ann | 5 | =SUM(C2:C4)', ' |  | 6', ' | Cid | 7'],
  ],
  [
    'who gets as much as others share has an amount of her own',
    ['Name | Bonus', 'Ann | 500', 'Bob', 'All | =SUM(B2:B3)'],
    ['B2:B3'],
    { below: 3, rows: [values('Cid | 500')] },
    ['Ann | 500', 'Bob', 'Cid | 500', 'All | =SUM(B2:B4)'],
  ],
  [
    'the last entry of a group is not the heading of the next one',
    ['Team | Name | All', 'Bar | Ann | =COUNTA(B2:B3)', ' | Bob', 'Spa | Cid | =COUNTA(B4:B4)'],
    ['A2:A3', 'C2:C3'],
    { below: 3, rows: [values(' | Dan')] },
    ['Bar | Ann | =COUNTA(B2:B4)', ' | Bob', ' | Dan', 'Spa | Cid | =COUNTA(B5:B5)'],
  ],
  [
    'a numbered group takes in a new entry',
    ['No | Name', '=MAX(A$1:A1)+1 | Ann', ' | Bob', '=MAX(A$1:A3)+1 | Cid'],
    ['A2:A3'],
    { below: 2, rows: [values(' | Dan')] },
    ['=MAX(A$1:A1)+1 | Ann', ' | Dan', ' | Bob', '=MAX(A$1:A4)+1 | Cid'],
  ],
  [
    'a heading over two rows covers no first entry',
    ['Km | Twice', 'May', '5 | =A3*2'],
    ['B1:B2'],
    { below: 2, rows: [values('4')] },
    ['May', '4 | =A3*2', '5 | =A4*2'],
  ],
  [
    'a group has the totals of those that stay when its first entry goes',
    ['Pay | All | So far', '5 | =SUM(A2:A$4)-SUM(B3:B$5) | =SUM(B$2:B2)', '6', '7'],
    ['B2:B3', 'C2:C3'],
    { removed: '2' },
    ['6 | =SUM(A2:A$3)-SUM(B3:B$4) | =SUM(B$2:B2)', '7'],
  ],
  [
    'a group keeps its total when its last entry goes',
    ['Pay | All', '5 | =SUM(A2:A$4)-SUM(B3:B$5)', '6 | =SUM(A3:A$4)-SUM(B4:B$5)', '7'],
    ['B3:B4'],
    { removed: '4' },
    ['5 | =SUM(A2:A$3)-SUM(B3:B$4)', '6 | =SUM(A3:A$3)-SUM(B4:B$4)'],
  ],
])('in a list with merged cells %s', async (_, rows, merged, wanted, after) => {
  const { bytes } = await change(await sheetOf(rows, merged), wanted);
  expect((await formulasIn(bytes)).slice(1)).toEqual(after);
});
