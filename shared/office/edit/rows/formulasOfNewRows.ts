/** Which formulas new rows get from their list. */
import type { Document, Element } from '@xmldom/xmldom';
import { columnLetters, parseCellRef } from '../../cells/cellRefs.ts';
import { findReferences, movedFormula } from '../../formulas/formulaSyntax.ts';
import { childElements, xmlElements } from '../../xmlParts.ts';
import { findOrCreateCell, writeCell } from '../cellWriting.ts';
import { formulaAfter, formulaInRow } from './whatFormulasRead.ts';
import type { ListPlace, NewRows } from './listOfNewRows.ts';
import type { RowChange } from './rowNumbers.ts';
import { type RunningColumn, sourceOf } from './filledColumns.ts';
import { isOfRow, type SheetCells } from '../sheetCells.ts';

/** A running column has a formula in this row afterwards, or the number that it begins with. */
export function textInColumn(
  cells: SheetCells,
  running: RunningColumn,
  change: RowChange,
  row: number,
): string {
  const { column, reach } = running;
  const from = sourceOf(running, row);
  const formula = cells.formula(from, column);
  if (formula) return `=${formulaInRow(formula, from, row, change, reach)}`;
  const cell = cells.in(from).get(column);
  return (cell && childElements(cell, 'v')[0]?.textContent) ?? '';
}

/** The formula of a new row, as the row has it that it takes after. */
function textInRow(
  cells: SheetCells,
  { modelOf }: ListPlace,
  change: RowChange,
  row: number,
  column: number,
): string {
  const model = modelOf(row);
  const formula = cells.formula(model, column);
  if (cells.isFilled(model, column)) {
    const moved = formulaAfter(formula, change, { sheet: change.sheet, row: model });
    return `=${movedFormula(moved, row - change.after(model), 0)}`;
  }
  // How one goes on that begins with another list, such as with its last balance, nobody knows.
  const isPlain = findReferences(formula).every(
    ({ sheet, isRange, first }) => isRange || first.isRowFixed || (!sheet && first.row === model),
  );
  return isPlain && isOfRow(formula, model) ? `=${formulaInRow(formula, model, row, change)}` : '';
}

/** The first entry so far gets a formula too, where it now has one before it to go on from. */
export function continueFormulas(
  cells: SheetCells,
  { given, below, count }: NewRows,
  place: ListPlace,
  change: RowChange,
  running: readonly RunningColumn[],
): Map<string, string> {
  const filled = new Map<string, string>();
  const known = new Set(given.map(({ row, column }) => columnLetters(column) + row));
  const fill = (column: number, row: number, text: string) => {
    const cell = columnLetters(column) + row;
    if (text && !known.has(cell)) filled.set(cell, text);
  };
  for (const column of place.goesOn ? place.columns : []) {
    const own = running.find((one) => one.column === column);
    for (let row = below + 1; row <= below + count; row++) {
      const text = own
        ? textInColumn(cells, own, change, row)
        : textInRow(cells, place, change, row, column);
      fill(column, row, text);
    }
    for (let row = own?.first ?? 1; own && row <= own.last; row++) {
      const next = cells.formula(sourceOf(own, change.after(row)), column);
      if (!cells.formula(row, column) && next)
        fill(column, change.after(row), textInColumn(cells, own, change, change.after(row)));
    }
  }
  return filled;
}

/** A file marks formulas that work on whole ranges, such as `MAX(IF(A$2:A$9=A2,B$2:B$9))`. */
const isArray = (cell: Element | undefined) =>
  cell !== undefined && childElements(cell, 'f')[0]?.getAttribute('t') === 'array';

/** Writes such formulas among `filled` into the new rows, and answers the others. */
export function writeArrays(
  sheet: Document,
  { cells, modelOf }: ListPlace,
  filled: ReadonlyMap<string, string>,
): Map<string, string> {
  const others = new Map(filled);
  const [sheetData] = xmlElements(sheet, 'sheetData');
  for (const [reference, text] of filled) {
    const [row, column] = parseCellRef(reference);
    const model = cells.in(modelOf(row)).get(column);
    if (!isArray(model)) continue;
    const [cell] = findOrCreateCell(sheetData!, reference);
    writeCell(cell, 'f', text.slice(1));
    const [formula] = childElements(cell, 'f');
    formula!.setAttribute('t', 'array');
    formula!.setAttribute('ref', reference);
    const marks = model!.getAttribute('cm');
    if (marks) cell.setAttribute('cm', marks);
    others.delete(reference);
  }
  return others;
}
