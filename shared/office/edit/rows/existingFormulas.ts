/** What the formulas say that stood in a sheet before rows came or went. */
import type { Element } from '@xmldom/xmldom';
import { columnLetters, parseCellRange } from '../../cells/cellRefs.ts';
import { findReferences, movedFormula } from '../../formulas/formulaSyntax.ts';
import { childElements } from '../../xmlParts.ts';
import { writeCell } from '../cellWriting.ts';
import { textInColumn } from './formulasOfNewRows.ts';
import { formulaAfter } from './whatFormulasRead.ts';
import type { ListPlace } from './listOfNewRows.ts';
import { movedRange, type RowChange, rowsAfter, touches } from './rowNumbers.ts';
import type { RunningColumn } from './filledColumns.ts';
import { rowNumber, type SheetCells } from '../sheetCells.ts';
import { GONE, withNewTerms } from './sumsOfCells.ts';

/** Moves the cells that a formula fills, and those that a table of trials puts its values into. */
function moveFilled(formula: Element, cell: string, change: RowChange): void {
  const range = formula.getAttribute('ref');
  if (!range) return;
  const [[top], [bottom]] = parseCellRange(range);
  // What a table of trials tries out stands right above it.
  const first = top - Number(formula.getAttribute('t') === 'dataTable');
  const isOne = /^(?:array|dataTable)$/.test(formula.getAttribute('t') ?? '');
  const [start, end] = rowsAfter(change, first, bottom);
  if (isOne && start <= end && touches(change, first, bottom)) {
    throw new Error(`No row can come or go there: the formula in ${cell} fills ${range}.`);
  }
  for (const name of ['ref', 'r1', 'r2']) {
    const cells = formula.getAttribute(name);
    if (cells) formula.setAttribute(name, movedRange(cells, change));
  }
}

export function moveCellFormulas(
  cells: SheetCells,
  change: RowChange,
  running: readonly RunningColumn[],
  place?: ListPlace,
) {
  const isOwn = cells.name === change.sheet;
  // Their results hang on the number of their row, or they read something else than before.
  const stale: Element[] = [];
  // These formulas would lose what they read.
  const losers: string[] = [];
  let isChanged = false;
  for (const { cell, row, column, text: old } of cells.formulas) {
    const reference = columnLetters(column) + row;
    const [formula] = childElements(cell, 'f');
    if (isOwn) moveFilled(formula!, reference, change);
    // A merged cell may have moved to a row that stays.
    if (isOwn && change.isGone(rowNumber(cell.parentNode as Element))) continue;
    const now = isOwn ? change.after(row) : row;
    const own = running.find(
      (one) => isOwn && one.column === column && one.start <= now && now <= one.end,
    );
    const isFilled = change.grows !== 'below' || cells.isFilled(row, column);
    const moved = own
      ? textInColumn(cells, own, change, now)
      : `=${formulaAfter(old, change, { sheet: cells.name, ...(isOwn && { row, column, isFilled }) })}`;
    if (!moved.startsWith('=')) {
      writeCell(cell, 'v', moved);
      continue;
    }
    const text = withNewTerms(moved.slice(1), cells.name, change.blocks[0]!, place);
    if (text.includes(GONE) && !old.includes(GONE)) losers.push(reference);
    const isShorter =
      text.length < old.length && findReferences(text).length < findReferences(old).length;
    // The first entry that stays may go on from the opening balance now.
    const isOther = own && movedFormula(old, now - row, 0) !== text;
    if (isShorter || isOther || (isOwn && /\bROWS?\(/i.test(old))) stale.push(cell);
    isChanged ||= text !== old;
    if (formula!.textContent !== text) formula!.textContent = text;
  }
  return { isChanged, stale, losers };
}
