import { expect, test } from 'vitest';
import { parseXml } from '../xmlParts.ts';
import { Calculation } from './calculation.ts';
import { findDependents } from './dependents.ts';
import { readDefinedNames, readStoredSheet } from './storedSheet.ts';

const readRows = (rows: string) => readStoredSheet(parseXml(`<sheet>${rows}</sheet>`, ''), []);

test.each([
  ['t="d"', '<v>2026-01-31T06:00:00</v>', 46_053.25],
  ['t="d"', '<v>1/2/2026</v>', '1/2/2026'],
  ['t="d"', '', null],
  ['t="s"', '', null],
  ['t="s"', '<v>0</v>', '品名'],
])('a cell with %s and %j holds %j', (type, stored, value) => {
  const sheet = parseXml(`<sheet><row><c r="A1" ${type}>${stored}</c></row></sheet>`, '');
  expect(readStoredSheet(sheet, ['品名']).cells[1]?.[1]).toEqual({ value });
});

test('an array formula holds the results of its whole range', () => {
  const { formulas } = readRows(
    '<row><c r="A1"><f t="array" ref="A1:B2">X</f><v>1</v></c><c r="B1"><v>2</v></c><c r="C1"/></row>' +
      '<row><c r="A2"><v>3</v></c></row>',
  );
  expect(formulas[0]?.elements.map((cell) => cell.getAttribute('r'))).toEqual(['A1', 'B1', 'A2']);
});

test('a sheet of array formulas, as newer programs write them, is read at once', () => {
  const rows = Array.from({ length: 20_000 }, (_, index) => {
    const cell = `A${index + 1}`;
    return `<c r="${cell}"><f t="array" ref="${cell}">1+1</f><v>2</v></c>`;
  });
  expect(readRows(rows.join('')).formulas).toHaveLength(rows.length);
});

test('an empty result is none, unless it is a text, and one without a cell is not taken for 0', () => {
  const sheet = readRows(
    '<row><c r="A1"><f>1+2</f><v/></c><c r="B1"><f>A1*2</f><v></v></c>' +
      '<c r="C1" t="str"><f>ZZZ()</f><v></v></c><c r="D1"><f>SUM(E1:E2)</f></c>' +
      '<c r="E1"><f t="array" ref="E1:E2">1+1</f></c></row>',
  );
  const calculation = new Calculation(new Map([['a', sheet]]), new Map());
  const results = [1, 2, 3, 4].map((column) =>
    calculation.resultAt({ sheet: 'a', row: 1, column }),
  );
  expect(results).toEqual([3, 6, '', undefined]);
});

/** Rows 1 to 4 are 1, 2 (hidden), a subtotal of both, and 10. */
test.each([
  ['SUBTOTAL(9,A1:A4)', '', 13],
  ['SUBTOTAL(109,A1:A4)', '', 11],
  ['SUBTOTAL(9,A1:A4)', '<autoFilter ref="A1:A4"/>', undefined],
])('%s with %j counts nothing twice: %j', (total, filter, result) => {
  const rows =
    '<row r="1"><c r="A1"><v>1</v></c></row><row r="2" hidden="1"><c r="A2"><v>2</v></c></row>' +
    '<row r="3"><c r="A3"><f>SUBTOTAL(9,A1:A2)</f><v>3</v></c></row>' +
    `<row r="4"><c r="A4"><v>10</v></c></row><row r="5"><c r="A5"><f>${total}</f></c></row>`;
  const calculation = new Calculation(new Map([['a', readRows(rows + filter)]]), new Map());
  expect(calculation.resultAt({ sheet: 'a', row: 5, column: 1 })).toBe(result);
});

test('on the copy of a sheet, a name stands for the cells of the copy', () => {
  const book =
    '<book><sheet name="A"/><sheet name="B"/><definedName name="Rate">A!$A$2</definedName>' +
    '<definedName name="Rate" localSheetId="1">B!$A$2</definedName></book>';
  const sheetWith = (rate: number) =>
    readRows(`<row><c r="A1"><f>Rate*2</f></c></row><row><c r="A2"><v>${rate}</v></c></row>`);
  const sheets = new Map([
    ['A', sheetWith(1)],
    ['B', sheetWith(5)],
  ]);
  const names = readDefinedNames(parseXml(book, ''));
  const calculation = new Calculation(sheets, names);
  const results = ['A', 'B'].map((sheet) => calculation.resultAt({ sheet, row: 1, column: 1 }));
  expect(results).toEqual([2, 10]);
  const rate = { sheet: 'B', top: 2, left: 1, bottom: 2, right: 1 };
  const found = findDependents(sheets, names, [rate]);
  expect(found).toEqual(sheets.get('B')!.formulas);
});

test.each([
  ['A!$A$2', 0],
  ['A!$A1', 1],
])('a formula that names %s may change with A7: %j', (named, found) => {
  const names = new Map([['price', named]]);
  const sheets = new Map([['A', readRows('<row><c r="B7"><f>Price*2</f><v>4</v></c></row>')]]);
  const edited = { sheet: 'A', top: 7, left: 1, bottom: 7, right: 1 };
  expect(findDependents(sheets, names, [edited])).toHaveLength(found);
});
