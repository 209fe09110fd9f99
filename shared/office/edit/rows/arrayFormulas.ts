/** Formulas that work on whole ranges, such as `MAX(IF(A$2:A$9=A2,B$2:B$9))`: a file marks them. */
import type { Document, Element } from '@xmldom/xmldom';
import { parseCellRef } from '../../cells/cellRefs.ts';
import { childElements, xmlElements } from '../../xmlParts.ts';
import { findOrCreateCell, writeCell } from '../cellWriting.ts';
import type { ListPlace } from './joinedList.ts';

const isArray = (cell: Element | undefined) =>
  cell !== undefined && childElements(cell, 'f')[0]?.getAttribute('t') === 'array';

/** Writes those of `filled` that a list has so into the new rows. Answers the others. */
export function fillArrays(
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
