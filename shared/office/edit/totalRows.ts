/** Tells whether a row sums up those above it, or says so. */
import { SUMMARY, TOTAL } from '../cells/totalLabels.ts';
import { findReferences, goesOnFrom } from '../formulas/formulaSyntax.ts';
import { type NamedTables, spellOutTables } from '../formulas/tableNames.ts';
import type { SheetCells } from './sheetCells.ts';

/** A single letter, and what follows a number as in "8小时" and "16 hrs", is a unit. */
const WORD = /(?<!\d ?[a-z]{0,9})\p{L}{2}/iu;
const MONTH =
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';
/** "Dec 31, 2026", "Week 48", FY2026 and 2026年第四季度 name no entry. */
const PERIOD = new RegExp(
  String.raw`^(?:(?:${MONTH}|week|fy)\.? ?[\d ,]+|\d+年?.*(?:季度|半年))$`,
  'i',
);
const DATE = /^\d{4}([-/.])\d{1,2}\1\d{1,2}\b/;
/** Only inside a table a formula can name its own row. */
const THIS_ROW = /\[#This Row]/i;

/** The first and the last column of a list. */
type Sides = readonly [left: number, right: number];

export interface RowCell {
  readonly row: number;
  readonly column: number;
  readonly text: string;
  /** The formula with plain references in place of the names of tables. */
  readonly formula: string;
  /** The formula of the cell above, with plain references too. */
  readonly above: string;
}

/** Whether the texts of a row name it a sum of those above. 数据汇总 beside a name is a task. */
function isNamedSummary(cells: readonly RowCell[]): boolean {
  const texts = cells.map(({ text }) => text);
  const [label = '', ...others] = texts.filter(
    (text) => SUMMARY.test(text) || (WORD.test(text) && !PERIOD.test(text)),
  );
  const isEntry = ({ text, formula, above }: RowCell) =>
    DATE.test(text) || THIS_ROW.test(formula) || goesOnFrom(above, formula);
  const isSummary = others.length === 0 && SUMMARY.test(label) && !cells.some(isEntry);
  return isSummary || texts.some((text) => TOTAL.test(text));
}

/**
 * Whether a formula right under a list sums it up, so that inside it would count itself. What also
 * reads its own row, such as a share or a rank, belongs to that row unless it adds up its own column.
 */
function sumsUp(cell: RowCell, sheet: string, top: number, [left, right]: Sides): boolean {
  const { row, column, formula, above } = cell;
  const read = findReferences(formula).filter((one) => (one.sheet ?? sheet) === sheet);
  const isOfRow =
    THIS_ROW.test(formula) || read.some(({ first, last }) => first.row <= row && row <= last.row);
  // The next number of a list belongs to its row, and so does what is looked up for it.
  if (/\)\s*\+\s*1\b(?!\.)/.test(formula)) return false;
  if (isOfRow && /(?:LOOKUP|INDEX)\(/i.test(formula)) return false;
  return read.some(({ isRange, first, last }) => {
    const isOwnColumn = first.column <= column && column <= last.column;
    // `B$2:B9` is written to grow with each row.
    const isRunning = first.isRowFixed && !last.isRowFixed;
    const isBeside = last.column < left || right < first.column;
    if (!isRange || isBeside || first.row >= row || last.row <= top) return false;
    if (isOwnColumn) return !isOfRow || !isRunning;
    // Under another formula, `AVERAGE(B7:B9)` is the mean of the last three months.
    return (
      !isOfRow && !goesOnFrom(above, formula) && (!above || (first.row <= top + 1 && !isRunning))
    );
  });
}

export const rowCells = (
  cells: SheetCells,
  row: number,
  columns: Iterable<number> = cells.kinds(row).keys(),
  tables: NamedTables = new Map(),
): RowCell[] =>
  Array.from(columns, (column) => ({
    row,
    column,
    text: cells.text(row, column),
    formula: spellOutTables(cells.formula(row, column), row, tables),
    above: spellOutTables(cells.formula(row - 1, column), row - 1, tables),
  }));

/** The list above begins below the row `top` at the earliest. */
export const isTotal = (
  cells: readonly RowCell[],
  sheet: string,
  top = (cells[0]?.row ?? 0) - 2,
  sides: Sides = [1, Infinity],
): boolean => isNamedSummary(cells) || cells.some((cell) => sumsUp(cell, sheet, top, sides));
