import type { Document, Element } from '@xmldom/xmldom';
import { type CellPlace, findCellPlace } from '../cellRefs.ts';
import { childElements, xmlElements, xmlText } from '../xmlParts.ts';
import { isSubtotal, type SheetCells, type StoredCell, type StoredFormula } from './calculation.ts';
import { CellError, type LeftOut, numberIn, type Value } from './formulaValues.ts';
import { type NamedTables, spellOutTables } from './tableNames.ts';

/** Nobody can work this out. */
const UNREADABLE: StoredFormula = { text: '', down: 0, right: 0 };
/** Its results fill a range, though only its first cell holds it. */
const RANGE_FORMULA = /^(?:array|dataTable)$/;

export interface FormulaCell {
  readonly row: number;
  readonly column: number;
  readonly formula: StoredFormula;
  /** Those that hold its results; one formula can fill a range. */
  readonly elements: readonly Element[];
}

export interface StoredSheet {
  readonly cells: SheetCells;
  readonly formulas: readonly FormulaCell[];
}

interface PlacedCell {
  readonly element: Element;
  readonly place: CellPlace;
}

function readValue(cell: Element, stored: string, strings: readonly string[]): Value {
  switch (cell.getAttribute('t')) {
    case 'inlineStr':
      return xmlText(cell);
    case 's':
      return strings[Number(stored)] ?? '';
    case 'b':
      return stored === '1';
    case 'e':
      return new CellError(stored);
    case 'str':
      return stored;
    case 'd':
      return numberIn(stored.replace(/[TZ]/g, ' ')) ?? stored;
    default:
      return stored === '' ? null : Number(stored);
  }
}

const isHidden = (row: Element) => /^(?:1|true)$/.test(row.getAttribute('hidden') ?? '');

/** A sheet as its part holds it. Stored results of formulas count as values. */
export function readStoredSheet(
  sheet: Document,
  strings: readonly string[],
  tables: NamedTables = new Map(),
): StoredSheet {
  const cells: (StoredCell | undefined)[][] = [];
  const formulas: FormulaCell[] = [];
  /** A formula that was filled down or across is spelled out only in its first cell. */
  const firsts = new Map<string | null, { text: string; place: CellPlace }>();

  const readFormula = (element: Element, place: CellPlace): StoredFormula => {
    const text = spellOutTables(element.textContent ?? '', place[0], tables);
    if (element.getAttribute('t') !== 'shared') return { text, down: 0, right: 0 };
    const id = element.getAttribute('si');
    if (text) firsts.set(id, { text, place });
    const first = firsts.get(id);
    if (!first) return UNREADABLE;
    return { text: first.text, down: place[0] - first.place[0], right: place[1] - first.place[1] };
  };

  const hasFilter = ['autoFilter', 'tablePart'].some((name) => xmlElements(sheet, name).length > 0);
  const hidden: LeftOut = hasFilter ? 'filtered' : 'hidden';
  const placed = xmlElements(sheet, 'c').flatMap((element): PlacedCell[] => {
    const place = findCellPlace(element.getAttribute('r') ?? '');
    return place ? [{ element, place }] : [];
  });
  for (const cell of placed) {
    const { element, place } = cell;
    const [row, column] = place;
    const [written] = childElements(element, 'f');
    const [stored] = childElements(element, 'v');
    const formula = written && readFormula(written, place);
    const range = written && RANGE_FORMULA.test(written.getAttribute('t') ?? '');
    if (formula) {
      const filled = range
        ? cellsWithin(written.getAttribute('ref') ?? '', cell, placed)
        : [element];
      formulas.push({ row, column, formula, elements: filled });
    }
    const content =
      formula && !stored
        ? { formula: range ? UNREADABLE : formula }
        : { value: readValue(element, stored?.textContent ?? '', strings) };
    const unseen = isHidden(element.parentNode as Element) ? hidden : undefined;
    const leftOut = formula && isSubtotal(formula.text) ? 'subtotal' : unseen;
    (cells[row] ??= [])[column] = leftOut ? { ...content, leftOut } : content;
  }
  return { cells, formulas };
}

function cellsWithin(
  range: string,
  own: PlacedCell,
  placed: readonly PlacedCell[],
): readonly Element[] {
  // Newer programs write nearly every formula in this way.
  if (range === own.element.getAttribute('r')) return [own.element];
  const [first, last = first] = range.split(':').map(findCellPlace);
  if (!first || !last) return [];
  return placed.flatMap(({ element, place: [row, column] }) =>
    first[0] <= row && row <= last[0] && first[1] <= column && column <= last[1] ? element : [],
  );
}

/** The formulas that a workbook has given a name, as `findNamed` looks them up. */
export function readDefinedNames(workbook: Document): ReadonlyMap<string, string> {
  const sheets = xmlElements(workbook, 'sheet').map((sheet) => sheet.getAttribute('name'));
  return new Map(
    xmlElements(workbook, 'definedName').map((element) => {
      const own = element.getAttribute('localSheetId');
      const name = `${own ? `${sheets[Number(own)]}!` : ''}${element.getAttribute('name')}`;
      return [name.toLowerCase(), element.textContent ?? ''];
    }),
  );
}
