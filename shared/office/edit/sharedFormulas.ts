import type { Element } from '@xmldom/xmldom';
import { findCellPlace, parseCellRange, parseCellRef } from '../cells/cellRefs.ts';
import { movedFormula } from '../formulas/formulaSyntax.ts';
import { childElements } from '../xmlParts.ts';
import { findCellAbove } from './cellWriting.ts';

const isFilled = (formula: Element) => formula.getAttribute('t') === 'shared';

/** Whether it was filled in one direction only, so that the next cell can take it over. */
function isFilledInLine(formula: Element): boolean {
  const [first, last = first] = (formula.getAttribute('ref') ?? '').split(':').map(findCellPlace);
  return Boolean(first && last && (first[0] === last[0] || first[1] === last[1]));
}

/** Whether a formula can be replaced: it fills no range, or another cell can spell it out. */
export function isReplaceable(formula: Element): boolean {
  if (isFilled(formula)) return !formula.textContent || isFilledInLine(formula);
  return (formula.getAttribute('t') || 'normal') === 'normal';
}

const placeOf = (cell: Element) => parseCellRef(cell.getAttribute('r') ?? '');

/** The formula of a cell, also where the first of those that it was filled into spells it out. */
export function formulaOf(cell: Element | undefined): string {
  const [formula] = cell ? childElements(cell, 'f') : [];
  if (!cell || !formula) return '';
  if (formula.textContent || !isFilled(formula)) return formula.textContent ?? '';
  const id = formula.getAttribute('si');
  for (let row = cell.parentNode; row; row = row.previousSibling) {
    for (const other of childElements(row, 'c')) {
      const [own] = childElements(other, 'f');
      if (!own?.textContent || own.getAttribute('si') !== id) continue;
      const [[down, right], [top, left]] = [placeOf(cell), placeOf(other)];
      return movedFormula(own.textContent, down - top, right - left);
    }
  }
  return '';
}

/** Whether a cell has the formula of the one above it, filled down. */
export function goesOn(cell: Element): boolean {
  const above = formulaOf(findCellAbove(cell));
  return above !== '' && movedFormula(above, 1, 0) === formulaOf(cell);
}

/** The next cell that is filled with the same formula. */
function findHeir(cell: Element, formula: Element): Element | undefined {
  const id = formula.getAttribute('si');
  const [, [bottom]] = parseCellRange(formula.getAttribute('ref') ?? '');
  for (let row = cell.parentNode; row; row = row.nextSibling) {
    const cells = childElements(row, 'c');
    if (cells[0] && placeOf(cells[0])[0] > bottom) return undefined;
    const heir = cells.find((other) => {
      const [own] = childElements(other, 'f');
      return own && !own.textContent && own.getAttribute('si') === id;
    });
    if (heir) return heir;
  }
  return undefined;
}

/** Only the first cell of a filled formula spells it out: before that one changes, the next takes over. */
export function handOnFormula(cell: Element): void {
  const [formula] = childElements(cell, 'f');
  if (!formula?.textContent || !isFilled(formula)) return;
  const heir = findHeir(cell, formula);
  if (!heir) return;
  const [row, column] = placeOf(cell);
  const [heirRow, heirColumn] = placeOf(heir);
  const [own] = childElements(heir, 'f');
  const last = formula.getAttribute('ref')?.split(':').at(-1) ?? '';
  own!.setAttribute('ref', `${heir.getAttribute('r')}:${last}`);
  own!.textContent = movedFormula(formula.textContent, heirRow - row, heirColumn - column);
}
