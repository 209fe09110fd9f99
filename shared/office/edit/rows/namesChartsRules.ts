/** Moves whatever names cells outside of them: names, charts, rules, filters, links and merged cells. */
import type { Attr, Document, Element } from '@xmldom/xmldom';
import { findCellPlace, parseCellRange } from '../../cells/cellRefs.ts';
import { childElements } from '../../xmlParts.ts';
import { moveAnchor } from './anchors.ts';
import { formulaAfter, type Home, isSameName } from './whatFormulasRead.ts';
import { touches, movedRange, type RowChange, rowsAfter } from './rowNumbers.ts';
import { GONE } from './sumsOfCells.ts';

/** Attributes that name cells of the sheet to which their part belongs. */
const PLACES = /^(?:ref|r|activeCell|topLeftCell|sqref)$/;
const FORMULA_ATTRIBUTES =
  /^(?:location|textlink|fmlaLink|fmlaRange|linkedCell|listFillRange|cellRange)$/;
const FORMULA_ELEMENTS =
  /^(?:f|formula[12]?|definedName|calculatedColumnFormula|totalsRowFormula|sqref)$/;
/** These elements say what a window shows, and not what a cell is. */
const VIEWS = /^(?:selection|pane|sheetView|dimension)$/;

interface Part {
  readonly change: RowChange;
  /** The name of the sheet to which the part belongs. */
  readonly sheet: string | undefined;
  /** Gets the names of what would lose the cells that it reads. */
  readonly losers: string[];
  isChanged: boolean;
}

/** Takes an element out, and its list with the last of them. */
export function dropElement(element: Element): void {
  const list = element.parentNode as Element | null;
  if (!list) return;
  list.removeChild(element);
  const left = childElements(list).length;
  for (const name of ['count', 'manualBreakCount']) {
    if (list.hasAttribute(name)) list.setAttribute(name, String(left));
  }
  const isNeeded = list.localName === 'commentList' || list === list.ownerDocument?.documentElement;
  // A group of sparklines still has its colours.
  const isEmpty = left === 0 || element.localName === 'sparklines';
  if (isEmpty && !isNeeded) dropElement(list);
}

const isRange = (text: string) => text.split(':').every((cell) => findCellPlace(cell));

/** The cells that a rule or the formula of a table's column holds for. */
function findAreas(element: Element): string {
  if (element.localName === 'sparkline') return '';
  if (element.localName === 'table') return element.getAttribute('ref') ?? '';
  return element.getAttribute('sqref') ?? childElements(element, 'sqref')[0]?.textContent ?? '';
}

/**
 * A rule is written for the first of its cells. Where rows come or go within them, what `$` has not
 * fixed moves only with that one.
 */
function ruleRows(areas: string, change: RowChange): Home['rowOf'] {
  for (const range of areas.trim().split(/\s+/).filter(isRange)) {
    const [[top], [bottom]] = parseCellRange(range);
    const [first] = rowsAfter(change, top, bottom, true);
    const takesIn = change.grows === 'below' && first === top && top === change.blocks[0]!.first;
    if (takesIn || touches(change, top, bottom)) {
      return (row) => row + first - top;
    }
  }
  return undefined;
}

function movedPlaces(part: Part, { localName, parentNode }: Element, places: string): string {
  const owner = parentNode as Element | null;
  if (owner?.localName === 'table' && localName === 'autoFilter') {
    // The table has moved already, and its filter ends above its totals.
    const totals = Number(owner.getAttribute('totalsRowCount'));
    return owner.getAttribute('ref')!.replace(/\d+$/, (row) => String(Number(row) - totals));
  }
  const grows =
    owner?.localName !== 'sparkline' &&
    /^(?:worksheetSource|conditionalFormatting|dataValidation|protectedRange|ignoredError|sqref|autoFilter)$/.test(
      localName ?? '',
    );
  return places
    .trim()
    .split(/\s+/)
    .map((range) => movedRange(range, part.change, grows))
    .filter(Boolean)
    .join(' ');
}

/** Moves what an attribute says. Answers whether its element has gone with its cells. */
function moveAttribute(part: Part, element: Element, attribute: Attr, home: Home): boolean {
  const { localName: name, value } = attribute;
  const isFormula =
    FORMULA_ATTRIBUTES.test(name ?? '') || (name === 'val' && element.localName === 'cfvo');
  // The source of a pivot table names its sheet beside its cells.
  const isOwn = isSameName(element.getAttribute('sheet') ?? part.sheet, part.change.sheet);
  const isPlace = isOwn && PLACES.test(name ?? '');
  if (!isFormula && !isPlace) return false;
  const moved = isFormula
    ? formulaAfter(value, part.change, home)
    : movedPlaces(part, element, value);
  if (moved === value || (!moved && VIEWS.test(element.localName ?? ''))) return false;
  part.isChanged = true;
  attribute.value = moved;
  if (moved.includes(GONE) && !value.includes(GONE)) {
    const place = element.getAttribute('ref');
    part.losers.push(place ? `the link in ${place}` : 'a rule or control');
  }
  const isOneCell = element.localName === 'mergeCell' && new Set(moved.split(':')).size === 1;
  if (moved && !isOneCell) return false;
  if (element.localName === 'worksheetSource') part.losers.push('a pivot table');
  dropElement(element);
  return true;
}

/** What shows only cells that went is dropped, unless it is all that a chart shows. */
function dropShown(element: Element): boolean {
  let shown: Element | null = element;
  while (shown && !/^(?:ser|sparkline)$/.test(shown.localName ?? '')) {
    shown = shown.parentNode as Element | null;
  }
  const list = shown?.parentNode;
  const isLast = list && shown?.localName === 'ser' && childElements(list, 'ser').length === 1;
  if (!shown || isLast) return false;
  dropElement(shown);
  return true;
}

function moveText(part: Part, element: Element, home: Home): void {
  const text = element.textContent ?? '';
  const isPlace = element.localName === 'sqref' && !text.includes('!');
  if (isPlace && !isSameName(part.sheet, part.change.sheet)) return;
  const moved = isPlace ? movedPlaces(part, element, text) : formulaAfter(text, part.change, home);
  if (moved === text) return;
  part.isChanged = true;
  element.textContent = moved;
  if (!moved) dropElement(element.parentNode as Element);
  if (!moved.includes(GONE) || text.includes(GONE) || dropShown(element)) return;
  const name = element.getAttribute('name');
  part.losers.push(name ? `the name ${name}` : 'a chart or rule');
}

/** Moves the breaks between pages, and the edge below the rows that stay in sight. */
function moveView({ change }: Part, element: Element): void {
  if (element.localName === 'brk' && element.parentNode?.localName === 'rowBreaks') {
    const id = change.after(Number(element.getAttribute('id')) + 1) - 1;
    const isDouble = childElements(element.parentNode).some(
      (other) => other !== element && other.getAttribute('id') === String(id),
    );
    element.setAttribute('id', String(id));
    if (id === 0 || (isDouble && !change.isInsertion)) dropElement(element);
  }
  if (element.localName === 'pane' && element.getAttribute('state')?.startsWith('frozen')) {
    const frozen = Number(element.getAttribute('ySplit'));
    const [, left] = rowsAfter(change, 1, frozen);
    if (frozen > 0) element.setAttribute('ySplit', String(Math.max(1, left)));
  }
}

function moveElement(part: Part, element: Element, rowOf: Home['rowOf']): void {
  const { localName } = element;
  if (localName === 'sheetData') return;
  const isOwn = isSameName(part.sheet, part.change.sheet);
  const areas = isOwn ? findAreas(element) : '';
  const isName = localName === 'definedName';
  const ownRowOf = isName ? (row: number) => row : ruleRows(areas, part.change);
  const isChart = element.ownerDocument!.documentElement!.localName === 'chartSpace';
  const home = { sheet: part.sheet, rowOf: ownRowOf ?? rowOf, isChart, isName };
  if (isOwn && moveAnchor(element, part.change)) {
    part.isChanged = true;
    if (!element.parentNode) return;
  }
  for (const attribute of Array.from(element.attributes)) {
    if (moveAttribute(part, element, attribute, home)) return;
  }
  if (isOwn) moveView(part, element);
  const children = childElements(element);
  if (FORMULA_ELEMENTS.test(localName ?? '') && children.length === 0) {
    moveText(part, element, home);
  }
  for (const child of children) moveElement(part, child, home.rowOf);
}

/** Answers whether anything has changed in a part that belongs to `sheet`, if to any. */
export function movePlaces(
  document: Document,
  sheet: string | undefined,
  change: RowChange,
  losers: string[],
): boolean {
  const part: Part = { change, sheet, losers, isChanged: false };
  moveElement(part, document.documentElement!, undefined);
  return part.isChanged;
}
