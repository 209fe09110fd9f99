import type { Element } from '@xmldom/xmldom';
import type { Cell } from '../cells/cell.ts';
import { shownTime } from '../cells/formatPlaces.ts';
import { parseCellRef } from '../cells/cellRefs.ts';
import { findKinds } from '../cells/formulaKinds.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { type CellStyles, styleOf } from './cellStyles.ts';
import { findCellAbove } from './cellWriting.ts';

/** Every spreadsheet knows these formats by their numbers. */
const USUAL = { date: '14', time: '20', hours: '46' };
const EMPTY: Cell = { kind: 'empty', value: null };

/** What a cell holds, as far as its format tells. */
function readKind(cell: Element, styles: CellStyles): Cell {
  const isNumber = /^n?$/.test(cell.getAttribute('t') ?? '') && childElements(cell).length > 0;
  if (!isNumber) return EMPTY;
  const shown = shownTime(styles.formatOf(styleOf(cell)));
  if (!shown) return { kind: 'number', value: Number(childElements(cell, 'v')[0]?.textContent) };
  return { kind: shown === 'date' ? 'date' : 'time', value: 0, format: '' };
}

/** Shows the dates and times that new formulas result in as such, where their cells have no format. */
export function formatResults(
  sheetData: Element,
  formulas: ReadonlySet<Element>,
  styles: CellStyles,
): void {
  const plain = new Map<Cell, Element>();
  const grid: Cell[][] = [];
  for (const cell of xmlElements(sheetData, 'c')) {
    const [row, column] = parseCellRef(cell.getAttribute('r') ?? '');
    const isPlain = formulas.has(cell) && /^(?:general)?$/i.test(styles.formatOf(styleOf(cell)));
    const content: Cell = isPlain
      ? { kind: 'formula', value: cell.textContent ?? '' }
      : readKind(cell, styles);
    if (isPlain) plain.set(content, cell);
    while (grid.length < row) grid.push([]);
    const cells = grid[row - 1]!;
    while (cells.length < column - 1) cells.push(EMPTY);
    cells.push(content);
  }
  if (plain.size === 0) return;
  for (const [content, found] of findKinds(new Map([['', grid]]), [])) {
    const kind = found === 'span' ? 'time' : found;
    if (kind !== 'date' && kind !== 'time' && kind !== 'hours') continue;
    const cell = plain.get(content)!;
    const above = findCellAbove(cell);
    const shown = above && shownTime(styles.formatOf(styleOf(above)));
    const isFitting = shown === kind || (shown === 'hours' && kind === 'time');
    const format = isFitting ? styles.formatIdOf(styleOf(above!)) : USUAL[kind];
    cell.setAttribute('s', styles.withFormat(format, styleOf(cell)));
  }
}
