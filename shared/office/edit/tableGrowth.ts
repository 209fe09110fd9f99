import type { Document, Element } from '@xmldom/xmldom';
import { type CellPlace, columnLetters, parseCellRange } from '../cells/cellRefs.ts';
import { SUMMARY, TOTAL } from '../cells/totalLabels.ts';
import { findReferences } from '../formulas/formulaSyntax.ts';
import { readTable, spellOutTables } from '../formulas/tableNames.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { SheetCells } from './sheetCells.ts';

type Range = ReturnType<typeof parseCellRange>;

/** A single letter, and what follows a number as in "8小时" and "16 hrs", is a unit. */
const WORD = /(?<!\d ?[a-z]{0,9})\p{L}{2}/iu;
const MONTH =
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';
/** As in "Dec 31, 2026", "Week 48", FY2026 and 2026年第四季度. */
const PERIOD = new RegExp(
  String.raw`^(?:(?:${MONTH}|week|fy)\.? ?[\d ,]+|\d+年?.*(?:季度|半年))$`,
  'i',
);
/** Only inside a table a formula can name its own row. */
const THIS_ROW = /\[#This Row]/i;

interface NewCell {
  readonly place: CellPlace;
  readonly text: string;
  /** With plain references. */
  readonly formula: string;
  /** That of the cell above. */
  readonly above: string;
}

/** The cells that a formula in this row reads, told from there. */
const readFrom = (row: number, formula: string) =>
  findReferences(formula)
    .flatMap(({ first, last }) => [first, last])
    .map((corner) => `${corner.column} ${corner.row - (corner.isRowFixed ? 0 : row)}`)
    .join();

/** As `C6/B6` does under `C5/B5`. */
function goesOn({ place: [row], formula, above }: NewCell): boolean {
  if (THIS_ROW.test(formula)) return true;
  const read = readFrom(row, formula);
  return read !== '' && read === readFrom(row - 1, above);
}

/** Whether the texts of a row name it a sum of those above. 数据汇总 beside a name is a task. */
function isNamedSummary(cells: readonly NewCell[]): boolean {
  const texts = cells.map(({ text }) => text);
  const [label = '', ...others] = texts.filter(
    (text) => SUMMARY.test(text) || (WORD.test(text) && !PERIOD.test(text)),
  );
  return (
    texts.some((text) => TOTAL.test(text)) ||
    (others.length === 0 && SUMMARY.test(label) && !cells.some(goesOn))
  );
}

/**
 * Whether a formula right under a table sums it up, so that inside it would count itself. What also
 * reads its own row, such as a share or a rank, belongs to that row unless it adds up its own column.
 */
function sumsUp({ formula, above, place }: NewCell, table: Range, sheet: string): boolean {
  const [row, column] = place;
  const [[top, left], [, right]] = table;
  const read = findReferences(formula).filter((one) => (one.sheet ?? sheet) === sheet);
  const isOfRow =
    THIS_ROW.test(formula) || read.some(({ first, last }) => first.row <= row && row <= last.row);
  // The next number of a list, and what is looked up for this row.
  if (/\)\s*\+\s*1\b(?!\.)/.test(formula)) return false;
  if (isOfRow && /(?:LOOKUP|INDEX)\(/i.test(formula)) return false;
  return read.some(({ isRange, first, last }) => {
    const isOfTable =
      isRange && first.row < row && top < last.row && first.column <= right && left <= last.column;
    const isOwnColumn = first.column <= column && column <= last.column;
    // `B$2:B9` is written to grow with each row.
    const isRunning = first.isRowFixed && !last.isRowFixed;
    if (!isOfTable) return false;
    if (isOwnColumn) return !isOfRow || !isRunning;
    // Under another formula, `AVERAGE(B7:B9)` is the mean of the last three months.
    return !isOfRow && (!above || (first.row <= top + 1 && !isRunning));
  });
}

const overlap = ([[top, left], [bottom, right]]: Range, row: number, other: Range) =>
  top <= row && row <= bottom && left <= other[1][1] && other[0][1] <= right;

const rangesOf = (elements: readonly Element[]) =>
  elements.map((element) => parseCellRange(element.getAttribute('ref') ?? ''));

/**
 * Takes the rows that edits have put right under a table into it, as spreadsheets do, so that its
 * totals count them. A note or a row of totals stays outside. Answers the tables that have grown.
 */
export function growTables(
  sheet: Document,
  sheetName: string,
  tables: readonly Document[],
  isEdited: (reference: string) => boolean,
): Document[] {
  if (tables.length === 0) return [];
  const cells = new SheetCells(sheetName, sheet, []);
  const merged = rangesOf(xmlElements(sheet, 'mergeCell'));
  return tables.filter((part) => {
    const table = part.documentElement!;
    if (Number(table.getAttribute('totalsRowCount')) > 0) return false;
    const range = parseCellRange(table.getAttribute('ref') ?? '');
    const [[top, left], [last, right]] = range;
    const named = new Map(readTable(part, sheetName));
    const others = rangesOf(
      tables.filter((one) => one !== part).map((one) => one.documentElement!),
    );

    const isNewRow = (row: number) => {
      const columns = Array.from(cells.kinds(row).keys()).filter(
        (column) => left <= column && column <= right,
      );
      const filled = columns.map((column) => ({
        place: [row, column] as const,
        text: cells.text(row, column),
        formula: spellOutTables(cells.formula(row, column), row, named),
        above: spellOutTables(cells.formula(row - 1, column), row - 1, named),
      }));
      return (
        filled.length >= Math.min(2, right - left + 1) &&
        columns.every((column) => isEdited(columnLetters(column) + row)) &&
        !isNamedSummary(filled) &&
        !filled.some((cell) => sumsUp(cell, range, sheetName)) &&
        ![...merged, ...others].some((other) => overlap(other, row, range))
      );
    };

    let bottom = last;
    while (isNewRow(bottom + 1)) bottom += 1;
    const grown = `${columnLetters(left)}${top}:${columnLetters(right)}${bottom}`;
    for (const element of [table, ...childElements(table, 'autoFilter')]) {
      if (bottom > last) element.setAttribute('ref', grown);
    }
    return bottom > last;
  });
}
