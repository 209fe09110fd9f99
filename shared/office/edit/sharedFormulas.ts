import type { Document, Element } from '@xmldom/xmldom';
import { parseCellRef } from '../cells/cellRefs.ts';
import { movedFormula } from '../formulas/formulaSyntax.ts';
import { sharedFormulaReader } from '../formulas/storedSheet.ts';
import { xmlElements } from '../xmlParts.ts';

/** Where a formula was filled down, only its first cell holds it. Here the others get theirs. */
export function spellOutFormulas(sheet: Document): void {
  const read = sharedFormulaReader();
  for (const formula of xmlElements(sheet, 'f')) {
    if (formula.getAttribute('t') !== 'shared') continue;
    const place = parseCellRef((formula.parentNode as Element).getAttribute('r') ?? '');
    const found = read(formula, formula.textContent ?? '', place);
    if (!found) continue;
    formula.textContent = movedFormula(found.text, found.down, found.right);
    for (const name of ['t', 'si', 'ref']) formula.removeAttribute(name);
  }
}
