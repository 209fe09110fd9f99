/*
 * Turns sheets of columns and rows into the bytes of an Excel workbook. `makeWorkbook` checks the
 * names, reads the given values into grids of cells, works out the formulas and lays out each
 * sheet; `write-excel-file` then writes the file, and `finishWorkbook` revises it with facts such
 * as the stored results. The results are kept by cell object, not by position, so the grids that
 * were worked out must be the very ones that are laid out. `formatOf` decides the number format
 * wherever one is needed, so that widths, alignment and the written cells agree.
 */
import writeExcelFile, { type CellObject } from 'write-excel-file/universal';
import type { Cell } from '../../cells/cell.ts';
import { columnLetters } from '../../cells/cellRefs.ts';
import { showsDate } from '../../cells/formatPlaces.ts';
import { TOTAL } from '../../cells/totalLabels.ts';
import { CellError } from '../../formulas/formulaValues.ts';
import { colours, FONT } from '../design.ts';
import { sum, textWidth } from '../measure.ts';
import { formatOfResult, type FormulaResult, workOutFormulas } from './formulaResults.ts';
import { DIGITS_PER_EM, heightFor, linesIn, widthFor } from './cellSizes.ts';
import { sheetCells, type SheetColumn, type SheetContent } from './sheetCells.ts';
import { findColumnUses } from './columnUses.ts';
import { finishWorkbook, type SheetFacts, workbookRevisions } from './workbookParts.ts';

type Results = ReadonlyMap<Cell, FormulaResult>;

const FONT_POINTS = 10;
/**
 * Both are widths of columns: the least for a formula without a usable result, and the sum above
 * which a sheet counts as wide.
 */
const WIDTH = { unknownResult: 14, ofPortraitPage: 90 };
/**
 * Excel refuses these characters, an apostrophe at either end, and the name History, which it
 * keeps for itself.
 */
const BAD_NAME = /[\\/?*[\]:]|^'|'$|^history$/i;

/**
 * Dates, moments and times are already counted in days here, so they are written as plain numbers,
 * and their format makes them readable.
 */
const types = {
  text: String,
  formula: 'Formula',
  truth: Boolean,
  number: Number,
  date: Number,
  moment: Number,
  time: Number,
  // The library wants a type wherever there is a format.
  empty: Number,
} as const;

function formatOf(cell: Cell, column: SheetColumn, results: Results): string | undefined {
  // A format that came with the cell goes before the column's, even where it is undefined.
  if ('format' in cell) return cell.format;
  if (cell.kind === 'empty') return column.format;
  // `@` keeps a text a text when someone edits the cell; a number format would do nothing for it.
  if (cell.kind === 'text') return column.format === '@' ? column.format : undefined;
  if (cell.kind === 'truth') return undefined;
  const result = results.get(cell);
  const format = result ? formatOfResult(result, column.format) : column.format;
  // Without a result this is the text of the formula, so the next line returns the column's
  // format.
  const number = result?.value ?? cell.value;
  if (format || typeof number !== 'number') return format;
  // Left to itself, a long number turns into 1.2E+11 and a third fills its column with digits.
  if (Number.isInteger(number)) return Math.abs(number) >= 1e11 ? '0' : undefined;
  if (cell.kind !== 'formula' || !/\.\d{5}|e-/.test(String(number))) return undefined;
  const size = Math.abs(number);
  if (size > 0.01) return '0.00';
  // Keeps three significant digits: for 0.004567 the logarithm rounds down to -3, which gives five
  // decimals and shows 0.00457. Zero never gets here, since it is an integer.
  return size < 1e-8 ? '0.00E+00' : `0.${'0'.repeat(2 - Math.floor(Math.log10(size)))}`;
}

/** A number in too narrow a column shows as ###. */
function neededWidth(cell: Cell, format: string | undefined, results: Results): number {
  const value = cell.kind === 'formula' ? results.get(cell)?.value : cell.value;
  if (value === undefined || value instanceof CellError)
    return Math.max(WIDTH.unknownResult, format?.length ?? 0);
  if (typeof value !== 'number' || !format) return textWidth(String(value ?? '')) * DIGITS_PER_EM;
  // What the format adds around the digits: `$#,##0.00` leaves `$0.00`. Only the section for
  // positive numbers is measured.
  const marks = textWidth(format.split(';')[0]!.replace(/\[[^\]]*]|["#,\\]/g, '')) * DIGITS_PER_EM;
  // A date is as wide as its format. A number adds its whole part with separators, so 1234.5 adds
  // the five characters of `1,234`.
  return showsDate(format) ? marks : marks + Math.trunc(value).toLocaleString('en').length;
}

function columnWidth(column: SheetColumn, cells: readonly Cell[], results: Results): number {
  const widest = (some: readonly Cell[]) =>
    some.reduce(
      (most, cell) => Math.max(most, neededWidth(cell, formatOf(cell, column, results), results)),
      0,
    );
  const numbers = widest(cells.filter(({ kind }) => kind !== 'text'));
  // Texts wrap, so a width given with the column is enough for them. Numbers cannot, and widen the
  // column beyond it where they must.
  return Math.ceil(Math.max(column.width ?? widthFor(widest(cells)), numbers + 2));
}

/** Dates stand like texts, whether they are given or worked out. */
function isFigure(cell: Cell, column: SheetColumn, results: Results): boolean {
  if (cell.kind !== 'number' && cell.kind !== 'formula') return false;
  // A plain number has no entry among the results, and a formula may have no value; both count as
  // numbers here.
  const isNumber = typeof (results.get(cell)?.value ?? 0) === 'number';
  return isNumber && !showsDate(formatOf(cell, column, results) ?? '');
}

const isEmpty = ({ kind }: Cell) => kind === 'empty';
/** "Bill to:" is a prompt, not a heading. */
const isHeading = ({ kind, value }: Cell) => kind === 'text' && !/[:：]\s*$/.test(value);
/** Other rows are a list without headings. */
const endsLetterhead = ([first]: readonly Cell[]) => /^$|[:：]/.test(String(first!.value ?? ''));

/** The row of headings: where a title stands alone in the first one, the next that is full of them. */
function findHeadings([first, ...others]: readonly Cell[][]): number {
  // Fewer than three columns, or anything beside the first cell, means that the first row is the
  // headings itself.
  if (first!.length < 3 || !first!.slice(1).every(isEmpty)) return 0;
  const found = others.findIndex(
    ([corner, ...row], index) =>
      row.every(isHeading) &&
      (isEmpty(corner!) || isHeading(corner!)) &&
      (index === 0 || endsLetterhead(others[index - 1]!)),
  );
  // Where none is found, -1 becomes 0 and the first row serves as headings. Otherwise the 1 makes
  // up for the title row, which `others` leaves out.
  return 1 + found;
}

const letterhead = {
  height: heightFor([1]),
  align: 'left',
  alignVertical: 'center',
  indent: 1,
} as const;
const title = {
  fontWeight: 'bold',
  fontSize: 14,
  textColor: `#${colours.heading}`,
  height: 28,
} as const;

/**
 * The index counts from the headings, not from the top of the sheet.
 */
function rowLook(row: readonly Cell[], index: number): CellObject {
  if (index === 0) {
    return {
      fontWeight: 'bold',
      textColor: `#${colours.paper}`,
      backgroundColor: `#${colours.heading}`,
    };
  }
  // The first cell that is not empty decides, so a total whose label stands further right is still
  // found.
  const isTotal = TOTAL.test(String(row.find(({ kind }) => kind !== 'empty')?.value));
  return isTotal ? { fontWeight: 'bold', backgroundColor: `#${colours.tint}` } : {};
}

function layOutSheet({ name, columns }: SheetContent, grid: readonly Cell[][], results: Results) {
  const headings = findHeadings(grid);
  const above = grid.slice(0, headings);
  const table = grid.slice(headings);
  // Needs as many cells in a row as there are columns.
  const byColumn = columns.map((_, at) => table.map((row) => row[at]!));
  const widths = columns.map((column, at) => {
    // Above the table, texts run on over the empty cells beside them, which numbers never do.
    const labels = above
      .filter((row) => row[at]!.kind !== 'text' || !isEmpty(row[at + 1] ?? row[at]!))
      .map((row) => row[at]!);
    return columnWidth(column, [...labels, ...byColumn[at]!], results);
  });
  // The heading is left out of the count, and figures need more than half of the filled cells: two
  // of four keep the column to the left, as does a column without entries. The heading is aligned
  // with its column.
  const alignments = byColumn.map((cells, at) => {
    const filled = cells.slice(1).filter(({ kind }) => kind !== 'empty');
    const figures = filled.filter((cell) => isFigure(cell, columns[at]!, results));
    return figures.length > filled.length / 2 ? 'right' : 'left';
  });
  // An empty cell gets no `value` at all, but keeps its format for what is typed into it later.
  const contentOf = (cell: Cell, at: number): CellObject => {
    const format = formatOf(cell, columns[at]!, results);
    return {
      type: types[cell.kind],
      ...(cell.value !== null && { value: cell.value }),
      ...(format && { format }),
    };
  };
  // The order of the spreads counts: the title replaces the height of the letterhead.
  const rowsAbove = above.map((row, index) =>
    row.map((cell, at) => ({ ...letterhead, ...(index === 0 && title), ...contentOf(cell, at) })),
  );
  const rows = table.map((row, index) => {
    const lines = row.map(({ kind, value }, at) =>
      kind === 'text' ? linesIn(value, widths[at]!) : 1,
    );
    // One height for the whole row, from the lines that its texts take in the final widths; this
    // is why the widths are settled first.
    const height = heightFor(lines);
    const look = rowLook(row, index);
    return row.map((cell, at): CellObject => ({
      ...look,
      ...contentOf(cell, at),
      height,
      wrap: cell.kind === 'text',
      align: alignments[at]!,
      alignVertical: 'center',
      indent: 1,
      borderStyle: 'thin',
      borderColor: `#${colours.line}`,
    }));
  });
  // The rows above the table stay in view together with the headings, so this count is also the
  // row number of the headings.
  return {
    sheet: name,
    data: [...rowsAbove, ...rows],
    columns: widths.map((width) => ({ width })),
    stickyRowsCount: headings + 1,
  };
}

function checkNames(sheets: readonly SheetContent[]): void {
  const seen = new Set<string>();
  for (const { name } of sheets) {
    if (BAD_NAME.test(name)) {
      throw new Error(
        `A sheet cannot be named ${name}. Leave out \\ / ? * [ ] : and outer quotes.`,
      );
    }
    // Excel does not tell sheet names apart by case, so `Plan` and `plan` clash.
    if (seen.has(name.toLowerCase())) throw new Error(`Two sheets are named ${name}.`);
    seen.add(name.toLowerCase());
  }
}

function resultsByReference(grid: readonly Cell[][], results: Results): SheetFacts['results'] {
  return new Map(
    grid.flatMap((row, index) =>
      row.flatMap((cell, at) => {
        // Formulas without a certain result are left out instead of being given an empty one.
        const result = results.get(cell)?.value;
        return result === undefined
          ? []
          : [[`${columnLetters(at + 1)}${index + 1}`, result] as const];
      }),
    ),
  );
}

/** "General" is what a column without a format has. */
const withoutGeneral = (sheet: SheetContent): SheetContent => ({
  ...sheet,
  columns: sheet.columns.map(({ format, ...column }) => ({
    ...column,
    format: /^general$/i.test(format ?? '') ? undefined : format,
  })),
});

export async function makeWorkbook(given: readonly SheetContent[]): Promise<Uint8Array> {
  // Comes first because the grids are kept by name, where a second sheet of the same name would
  // replace the first.
  checkNames(given);
  const sheets = given.map(withoutGeneral);
  // Looks at all sheets before any cell is made, since a formula on one sheet can decide how a
  // column on another is stored.
  const uses = findColumnUses(sheets);
  const grids = new Map(sheets.map((sheet) => [sheet.name, sheetCells(sheet, uses)]));
  const results = workOutFormulas(grids, sheets);
  const laidOut = sheets.map((sheet) => layOutSheet(sheet, grids.get(sheet.name)!, results));
  const file = await writeExcelFile(laidOut, { fontFamily: FONT, fontSize: FONT_POINTS }).toBlob();
  const facts = laidOut.map(({ sheet, columns, stickyRowsCount }) => ({
    name: sheet,
    headingRow: stickyRowsCount,
    isWide: sum(columns.map(({ width }) => width)) > WIDTH.ofPortraitPage,
    results: resultsByReference(grids.get(sheet)!, results),
  }));
  return finishWorkbook(await file.arrayBuffer(), workbookRevisions(facts));
}
