import type { Element } from '@xmldom/xmldom';
import { findCellPlace, parseCellRange, parseCellRef } from '../cells/cellRefs.ts';
import { movedFormula } from '../formulas/formulaSyntax.ts';
import { childElements } from '../xmlParts.ts';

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
