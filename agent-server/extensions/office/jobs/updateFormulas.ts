/** Without this, a preview would show the old total under new numbers. */
import type { Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { columnLetters, parseCellRef } from '../../../../shared/office/cellRefs.ts';
import type { EditPage } from '../../../../shared/office/edit/editPage.ts';
import { createLike, writeXmlPart } from '../../../../shared/office/edit/xmlWriting.ts';
import { workOutFormulas } from '../../../../shared/office/make/sheets/formulaResults.ts';
import type { Cell } from '../../../../shared/office/make/sheets/sheetCells.ts';
import { childElements, parseXml, xmlElements } from '../../../../shared/office/xmlParts.ts';

/** A sheet's name, which stays as it is, or a reference. */
const REFERENCE = /'[^']*'!|[\p{L}\d_]+!|(\$?)([A-Z]{1,3})(\$?)([1-9]\d*)(?![\w(])/gu;

const placeOf = (cell: Element) => parseCellRef(cell.getAttribute('r') ?? '');

/** A formula that was filled down or across is stored once, in its first cell. */
function movedFormula(first: Element, cell: Element): string {
  const [[top, left], [row, column]] = [placeOf(first.parentNode as Element), placeOf(cell)];
  const move = (
    all: string,
    fixedColumn: string,
    letters: string | undefined,
    fixedRow: string,
    digits: string,
  ) => {
    if (!letters) return all;
    const [ownRow, ownColumn] = parseCellRef(letters + digits);
    return (
      columnLetters(ownColumn + (fixedColumn ? 0 : column - left)) +
      (ownRow + (fixedRow ? 0 : row - top))
    );
  };
  return (first.textContent ?? '').replace(REFERENCE, move);
}

function readCell(cell: Element, shared: Map<string | null, Element>): Cell {
  const [formula] = childElements(cell, 'f');
  if (formula) {
    const form = formula.getAttribute('t') || 'normal';
    if (form === 'normal') return { kind: 'formula', value: formula.textContent ?? '' };
    if (form === 'shared' && formula.textContent) shared.set(formula.getAttribute('si'), formula);
    const first = form === 'shared' && shared.get(formula.getAttribute('si'));
    return { kind: 'formula', value: first ? movedFormula(first, cell) : '' };
  }
  const type = cell.getAttribute('t') || 'n';
  if (type === 'b' || type === 'e' || type === 'd') return { kind: 'truth', value: false };
  if (type !== 'n') return { kind: 'text', value: '' };
  const stored = childElements(cell, 'v')[0]?.textContent;
  return stored ? { kind: 'number', value: Number(stored) } : { kind: 'empty', value: null };
}

async function readSheet(
  zip: JSZip,
  { name, prefix = '' }: EditPage,
  added?: ReadonlyMap<string, string>,
) {
  const path = prefix.slice(0, -1);
  const document = parseXml(await zip.file(path)!.async('string'), `${name} cannot be read.`);
  const grid: Cell[][] = [];
  const formulas = new Map<Cell, Element>();
  const shared = new Map<string | null, Element>();
  for (const element of xmlElements(document, 'c')) {
    const formula = added?.get(element.getAttribute('r') ?? '');
    if (formula)
      element.insertBefore(createLike(element, 'f'), element.firstChild).textContent = formula;
    const [row, column] = placeOf(element);
    const cell = readCell(element, shared);
    (grid[row - 1] ??= [])[column - 1] = cell;
    if (cell.kind === 'formula') formulas.set(cell, element);
  }
  return { name, path, document, grid, formulas, isChanged: !!added?.size };
}

/** Answers whether it differs from the one that was stored. */
function storeResult(cell: Element, result: number): boolean {
  const [old] = childElements(cell, 'v');
  if (old?.textContent && Number(Number(old.textContent).toPrecision(15)) === result) return false;
  cell.removeAttribute('t');
  const value =
    old ?? cell.insertBefore(createLike(cell, 'v'), childElements(cell, 'f')[0]!.nextSibling);
  value.textContent = String(result);
  return true;
}

/**
 * Writes new formulas into cells that an edit has emptied, and stores the results that can be
 * worked out here. Answers how many cannot.
 */
export async function updateFormulas(
  zip: JSZip,
  pages: readonly EditPage[],
  added: { sheet: EditPage; formulas: ReadonlyMap<string, string> },
): Promise<number> {
  const sheets = await Promise.all(
    pages.map((page) => readSheet(zip, page, page === added.sheet ? added.formulas : undefined)),
  );
  const results = workOutFormulas(new Map(sheets.map(({ name, grid }) => [name, grid])));
  let unknown = 0;
  for (const sheet of sheets) {
    for (const [cell, element] of sheet.formulas) {
      const result = results.get(cell);
      if (result === undefined) unknown += 1;
      else if (storeResult(element, result)) sheet.isChanged = true;
    }
    if (sheet.isChanged) writeXmlPart(zip, sheet.path, sheet.document);
  }
  return unknown;
}
