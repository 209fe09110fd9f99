import type { Document, Element } from '@xmldom/xmldom';
import { type CellPlace, findCellPlace } from '../cells/cellRefs.ts';
import { childElements, xmlElements, xmlText } from '../xmlParts.ts';
import {
  type CalculatedSheet,
  type CellRange,
  type FilledRange,
  isSubtotal,
  type StoredCell,
  type StoredFormula,
} from './calculation.ts';
import { CellError, type LeftOut, type Value } from './formulaValues.ts';
import { SpillRooms } from './spillRooms.ts';
import { type NamedTables, spellOutTables } from './tableNames.ts';
import { readNumber } from './textNumbers.ts';

/** This formula stands for one that nobody can work out. */
const UNREADABLE: StoredFormula = { text: '', down: 0, right: 0 };
/** The results of such a formula fill a range, though only its first cell holds it. */
const RANGE_FORMULA = /^(?:array|dataTable)$/;

export interface FormulaCell {
  readonly formula: StoredFormula;
  /** Where the results lie or may come to lie, beginning with the formula's own cell. */
  readonly room: CellRange;
  /** The cells that hold the results, the formula's own first. */
  readonly elements: readonly Element[];
}

export interface StoredSheet extends CalculatedSheet {
  readonly formulas: readonly FormulaCell[];
}

interface PlacedCell {
  readonly element: Element;
  readonly place: CellPlace;
}

/** Some programs write an empty result with formulas that nobody has worked out: it counts as none. */
export function findStoredValue(cell: Element): Element | undefined {
  const [stored] = childElements(cell, 'v');
  return stored?.textContent || cell.getAttribute('t') === 'str' ? stored : undefined;
}

function readValue(cell: Element, stored: string, strings: readonly string[]): Value {
  const type = cell.getAttribute('t') ?? 'n';
  // Some programs give empty cells a type too.
  if (stored === '' && !/str$/i.test(type)) return null;
  switch (type) {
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
    case 'd': {
      const [date, ...others] = readNumber(stored.replace(/[TZ]/g, ' ')).meanings;
      return date === undefined || others.length > 0 ? stored : date;
    }
    default:
      return Number(stored);
  }
}

const isHidden = (row: Element) => /^(?:1|true)$/.test(row.getAttribute('hidden') ?? '');

function readFilledRange(cell: Element, written: Element, [top, left]: CellPlace): FilledRange {
  const last = written.getAttribute('ref')?.split(':').at(-1) ?? '';
  const [bottom, right] = findCellPlace(last) ?? [top, left];
  return {
    top,
    left,
    bottom: Math.max(top, bottom),
    right: Math.max(left, right),
    // Only the cell of such a formula refers to a record beside the sheets.
    isSpilled: cell.hasAttribute('cm'),
  };
}

/** Wants formulas in their order: one that was filled is spelled out only in its first cell. */
export function sharedFormulaReader() {
  const firsts = new Map<string | null, { text: string; place: CellPlace }>();
  return (written: Element, text: string, place: CellPlace): StoredFormula | undefined => {
    if (written.getAttribute('t') !== 'shared') return { text, down: 0, right: 0 };
    const id = written.getAttribute('si');
    if (text) firsts.set(id, { text, place });
    const first = firsts.get(id);
    return (
      first && {
        text: first.text,
        down: place[0] - first.place[0],
        right: place[1] - first.place[1],
      }
    );
  };
}

function formulaReader(tables: NamedTables) {
  const read = sharedFormulaReader();
  return (cell: Element, written: Element, place: CellPlace): StoredFormula => {
    const type = written.getAttribute('t') ?? '';
    const text = spellOutTables(written.textContent ?? '', place[0], tables);
    if (RANGE_FORMULA.test(type)) {
      const filled = readFilledRange(cell, written, place);
      return { ...UNREADABLE, text: type === 'array' ? text : '', filled };
    }
    return read(written, text, place) ?? UNREADABLE;
  };
}

/** Stored results of formulas count as values. */
export function readStoredSheet(
  sheet: Document,
  strings: readonly string[],
  tables: NamedTables = new Map(),
): StoredSheet {
  const cells: (StoredCell | undefined)[][] = [];
  const formulas: FormulaCell[] = [];
  const readFormula = formulaReader(tables);
  const hasFilter = ['autoFilter', 'tablePart'].some((name) => xmlElements(sheet, name).length > 0);
  const hidden: LeftOut = hasFilter ? 'filtered' : 'hidden';
  const placed = xmlElements(sheet, 'c').flatMap((element): PlacedCell[] => {
    const place = findCellPlace(element.getAttribute('r') ?? '');
    return place ? [{ element, place }] : [];
  });
  const rooms = new SpillRooms();
  const resultsOf = new Map<Element, StoredFormula>();
  for (const [index, { element, place }] of placed.entries()) {
    const [row, column] = place;
    const [written] = childElements(element, 'f');
    const stored = findStoredValue(element);
    if (written || stored || element.getAttribute('t') === 'inlineStr') rooms.endAt(row, column);
    if (written) {
      const formula = readFormula(element, written, place);
      const { filled = { top: row, left: column, bottom: row, right: column } } = formula;
      const elements = cellsWithin(filled, placed, index);
      // Results in cells that are not stored could be taken for empty cells.
      const isWhole = countCells(filled) === elements.length;
      for (const one of elements) resultsOf.set(one, isWhole ? formula : UNREADABLE);
      const room = formula.filled?.isSpilled ? rooms.open(formula.text, filled) : filled;
      formulas.push({ formula, room, elements });
    }
    const formula = resultsOf.get(element);
    const content =
      formula && !stored
        ? { formula }
        : { value: readValue(element, stored?.textContent ?? '', strings) };
    const unseen = isHidden(element.parentNode as Element) ? hidden : undefined;
    const leftOut = formula && isSubtotal(formula.text) ? 'subtotal' : unseen;
    (cells[row] ??= [])[column] = leftOut ? { ...content, leftOut } : content;
  }
  const unsettled = formulas.flatMap(({ room, elements }) => {
    const isStored = 'value' in cells[room.top]![room.left]!;
    return isStored || countCells(room) === elements.length ? [] : room;
  });
  return { cells, formulas, unsettled };
}

const countCells = ({ top, left, bottom, right }: CellRange) =>
  (bottom - top + 1) * (right - left + 1);

/** Looks only from the cell at `start` on, since the cells come row by row. */
function cellsWithin(
  { left, bottom, right }: CellRange,
  placed: readonly PlacedCell[],
  start: number,
): readonly Element[] {
  const found: Element[] = [];
  for (let at = start; at < placed.length; at++) {
    const [row, column] = placed[at]!.place;
    if (row > bottom || (row === bottom && column > right)) break;
    if (left <= column && column <= right) found.push(placed[at]!.element);
  }
  return found;
}

/** Answers the formulas that a workbook has given names, as `findNamed` looks them up. */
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
