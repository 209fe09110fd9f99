import type { Element } from '@xmldom/xmldom';
import { findCellPlace } from '../cells/cellRefs.ts';
import { movedRight } from '../formulas/formulaSyntax.ts';
import { childElements } from '../xmlParts.ts';

const isFilled = (formula: Element) => formula.getAttribute('t') === 'shared';

/** Whether it was filled to the right, as a row of totals is. */
function isFilledAcross(formula: Element): boolean {
  const places = (formula.getAttribute('ref') ?? '').split(':').map(findCellPlace);
  const [row] = places[0] ?? [];
  const isOneRow = row !== undefined && places.every((place) => place?.[0] === row);
  return isOneRow && movedRight(formula.textContent ?? '', 0) !== undefined;
}

/** Whether a formula can be replaced: it fills no range, and no cells below are filled with it. */
export function isReplaceable(formula: Element): boolean {
  if (isFilled(formula)) return !formula.textContent || isFilledAcross(formula);
  return (formula.getAttribute('t') || 'normal') === 'normal';
}

/** Only the first cell of a filled formula spells it out: before that one changes, the next takes over. */
export function handOnFormula(cell: Element): void {
  const [formula] = childElements(cell, 'f');
  if (!formula?.textContent || !isFilled(formula)) return;
  const columnOf = (one: Element) => findCellPlace(one.getAttribute('r') ?? '')?.[1] ?? 0;
  const next = childElements(cell.parentNode!, 'c').find((other) => {
    const [own] = childElements(other, 'f');
    return own && own !== formula && own.getAttribute('si') === formula.getAttribute('si');
  });
  if (!next) return;
  const [heir] = childElements(next, 'f');
  const last = formula.getAttribute('ref')?.split(':').at(-1) ?? '';
  heir!.setAttribute('ref', `${next.getAttribute('r')}:${last}`);
  heir!.textContent = movedRight(formula.textContent, columnOf(next) - columnOf(cell)) ?? '';
}
