import type { Element } from '@xmldom/xmldom';
import type { Cell } from '../cells/cell.ts';
import { shownTime } from '../cells/formatPlaces.ts';
import { parseCellRef } from '../cells/cellRefs.ts';
import { findKinds, type Kind } from '../cells/formulaKinds.ts';
import { findReferences, type Reference } from '../formulas/formulaSyntax.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { type CellStyles, styleOf } from './cellStyles.ts';
import { findCellAbove } from './cellWriting.ts';

/** Every spreadsheet knows these formats by their numbers. */
const USUAL = { date: '14', time: '20', hours: '46' };
const EMPTY: Cell = { kind: 'empty', value: null };

function readKind(cell: Element, styles: CellStyles): Cell {
  const isNumber = /^n?$/.test(cell.getAttribute('t') ?? '') && childElements(cell).length > 0;
  if (!isNumber) return EMPTY;
  const shown = shownTime(styles.formatOf(styleOf(cell)));
  if (!shown) return { kind: 'number', value: Number(childElements(cell, 'v')[0]?.textContent) };
  return { kind: shown === 'date' ? 'date' : 'time', value: 0, format: '' };
}

const COUNT = /^(?:COUNT|SUBTOTAL\((?:10)?[23],)/i;
const WHOLE_NUMBERS = /^0(?:_.)?(?:;|$)/;

/** A margin may stand below the amounts that it is worked out from. */
function isShare(formula: string, column: number): boolean {
  const [, divisor = ''] = /\/([^/"']+)$/.exec(formula) ?? [];
  const isOfColumn = ({ first }: Reference) => first.column === column;
  return !/\b(?:COUNT|ROWS)/i.test(divisor) && findReferences(divisor).some(isOfColumn);
}

/** Whether a result that is no date or time would show as something else in the format of its column. */
function isUnlikeColumn(cell: Element, kind: Kind, format: string): boolean {
  const formula = cell.textContent ?? '';
  return (
    format === '@' ||
    (shownTime(format) !== undefined && (kind === 'number' || kind === 'days')) ||
    (WHOLE_NUMBERS.test(format) && /AVERAGE|MEDIAN|\//i.test(formula)) ||
    COUNT.test(formula) ||
    isShare(formula, parseCellRef(cell.getAttribute('r') ?? '')[1])
  );
}

/** The number format that a result needs instead of the one of its cell. */
function findFormat(cell: Element, found: Kind, styles: CellStyles): string | undefined {
  const own = styleOf(cell);
  const kind = found === 'span' ? 'time' : found;
  if (kind !== 'date' && kind !== 'time' && kind !== 'hours') {
    const isUnlike =
      !styles.showsAnyNumber(own) && isUnlikeColumn(cell, kind, styles.formatOf(own));
    return isUnlike ? '0' : undefined;
  }
  const above = findCellAbove(cell);
  const fitting = [own, above ? styleOf(above) : own].find((style) => {
    const shown = shownTime(styles.formatOf(style));
    return shown === kind || (shown === 'hours' && kind === 'time');
  });
  return fitting ? styles.formatIdOf(fitting) : USUAL[kind];
}

/** Gives new formulas another number format where their results would not show as what they are. */
export function formatResults(
  sheetData: Element,
  formulas: ReadonlySet<Element>,
  styles: CellStyles,
): void {
  const written = new Map<Cell, Element>();
  const grid: Cell[][] = [];
  for (const cell of xmlElements(sheetData, 'c')) {
    const [row, column] = parseCellRef(cell.getAttribute('r') ?? '');
    const content: Cell = formulas.has(cell)
      ? { kind: 'formula', value: cell.textContent ?? '' }
      : readKind(cell, styles);
    if (formulas.has(cell)) written.set(content, cell);
    while (grid.length < row) grid.push([]);
    const cells = grid[row - 1]!;
    while (cells.length < column - 1) cells.push(EMPTY);
    cells.push(content);
  }
  for (const [content, kind] of findKinds(new Map([['', grid]]), [])) {
    const cell = written.get(content)!;
    const format = findFormat(cell, kind, styles);
    if (format) cell.setAttribute('s', styles.withFormat(format, styleOf(cell)));
  }
}
