/** Merged cells of a list: the name of a group over its rows, and wide cells in each row. */
import type { Document, Element } from '@xmldom/xmldom';
import { columnLetters, parseCellRange } from '../../cells/cellRefs.ts';
import { dateTyped } from '../../cells/typedDates.ts';
import { findReferences, movedFormula, replaceReferences } from '../../formulas/formulaSyntax.ts';
import { childElements, xmlElements } from '../../xmlParts.ts';
import { findOrCreateCell } from '../cellWriting.ts';
import type { ListPlace, NewCell, NewRows } from './listOfNewRows.ts';
import { type RowChange, touches } from './rowNumbers.ts';
import type { SheetCells } from '../sheetCells.ts';

const coveredError = ({ row, column }: NewCell) =>
  new Error(`Leave out ${columnLetters(column)}${row}: a merged cell covers it.`);

/** Dates are stored as numbers, and long names are often spread over several lines. */
const meaningOf = (name: string) =>
  dateTyped(name, '-:') ?? (Number(name) || name.replace(/\s/g, ''));

type MergedRange = ReturnType<typeof parseCellRange>;

/** The new rows that name another group than the one above them, in the column of a merged name. */
function findNewNames(cells: SheetCells, top: number, column: number, given: readonly NewCell[]) {
  const merged = cells.text(top, column) || (cells.in(top).get(column)?.textContent ?? '');
  const named = given.filter((cell) => cell.column === column);
  const names = [merged, ...named.map(({ text }) => text)].map(meaningOf);
  return named.filter((_, at) => names[at] !== names[at + 1]).map((cell) => cell.row);
}

/** The new rows that do not go on in a merged cell, whether it holds a name or a total. */
function findStarts(
  cells: SheetCells,
  ranges: readonly MergedRange[],
  [[top, left], [bottom]]: MergedRange,
  given: readonly NewCell[],
): number[] {
  const isText = (column: number) => cells.kinds(top).get(column) === 'text';
  // What is merged behind the first text of an entry is no name: "Ann | 500" has 500 of her own.
  const entry = Array.from(cells.kinds(bottom)).find(([, kind]) => kind === 'text')?.[0] ?? left;
  const own =
    left <= entry
      ? findNewNames(cells, top, left, given)
      : given.filter(({ column }) => column === left).map(({ row }) => row);
  // A total belongs to the group that is named to its left, over the same rows: by the first text,
  // and by the numbers before it.
  const names = ranges
    .filter(([[first, column], [last]]) => first === top && last === bottom && column < left)
    .map(([[, column]]) => column)
    .filter((column) => column <= entry || isText(column))
    .sort((one, other) => one - other);
  const owners = names.slice(0, names.findIndex(isText) + 1 || undefined);
  return [...own, ...owners.flatMap((column) => findNewNames(cells, top, column, given))];
}

function addMerged(merge: Element, range: string): void {
  const added = merge.cloneNode(false) as Element;
  added.setAttribute('ref', range);
  merge.parentNode!.appendChild(added);
}

/** Merges the groups that begin at `starts` and end at `end`. New ones get the formula of the first. */
function mergeGroups(
  merge: Element,
  end: number,
  starts: readonly number[],
  { cells, goesOn }: ListPlace,
  texts: Map<string, string>,
): void {
  const range = merge.getAttribute('ref')!.replace(/\d+$/, String(end));
  const [[top, left]] = parseCellRange(range);
  const cell = cells.in(top).get(left);
  const [formula] = cell ? childElements(cell, 'f') : [];
  // From below, since each group ends right above the next one.
  let last = end;
  for (const first of [...new Set(starts), top].sort((one, other) => other - one)) {
    // `SUM(C2:C9)` is `SUM(C2:C4)` in the first group, and `SUM(C5:C9)` in the next.
    const movedEnd = new RegExp(`(?<=[A-Z])${end + first - top}$`);
    const inGroup = (text: string) =>
      replaceReferences(movedFormula(text, first - top, 0), (read, sheet) =>
        sheet ? read : read.replace(movedEnd, String(last)),
      );
    if (first < last) addMerged(merge, inGroup(range));
    const place = columnLetters(left) + first;
    const text = inGroup(formula?.textContent ?? '');
    // How one goes on that reads the group above, such as a balance, nobody knows.
    const isOwn = findReferences(text).every(({ first: at }) => at.isRowFixed || at.row >= first);
    if (first === top && formula) formula.textContent = text;
    else if (text && goesOn && isOwn && !texts.has(place)) texts.set(place, `=${text}`);
    last = first - 1;
  }
  merge.parentNode!.removeChild(merge);
}

/**
 * New rows are merged like those that they take after, and join a merged group that ends above, until
 * one names another. `texts` are still to be written: covered cells lose theirs.
 */
export function mergeNewRows(
  sheet: Document,
  { below, count, given }: NewRows,
  place: ListPlace,
  texts: Map<string, string>,
): void {
  const merges = xmlElements(sheet, 'mergeCell');
  const ranges = merges.map((merge) => parseCellRange(merge.getAttribute('ref') ?? ''));
  for (const [at, merge] of merges.entries()) {
    const [[top, left], [bottom, right]] = ranges[at]!;
    const within = given.find(({ column }) => left <= column && column <= right);
    if (within && top <= below && below + count < bottom) throw coveredError(within);
    // A heading may fill several rows, too. At most a title stands above it.
    const isHeading = () => place.side === 'below' && place.cells.kinds(top - 1).size <= 1;
    if (bottom === below && top < bottom && !isHeading()) {
      const starts = findStarts(place.cells, ranges, ranges[at]!, given);
      mergeGroups(merge, below + count, starts, place, texts);
    }
    if (top !== bottom) continue;
    for (let row = below + 1; row <= below + count; row++) {
      const model = place.modelOf(row);
      if (top !== (model > below ? model + count : model)) continue;
      const covered = given.find(
        (cell) => cell.row === row && left < cell.column && cell.column <= right,
      );
      if (covered) throw coveredError(covered);
      addMerged(merge, merge.getAttribute('ref')!.replace(/\d+/g, String(row)));
    }
  }
  for (const list of xmlElements(sheet, 'mergeCells')) {
    list.setAttribute('count', `${childElements(list).length}`);
  }
  for (const merge of xmlElements(sheet, 'mergeCell')) {
    const [[top, left], [bottom]] = parseCellRange(merge.getAttribute('ref') ?? '');
    for (let row = top + 1; row <= Math.min(bottom, below + count); row++) {
      texts.delete(columnLetters(left) + row);
    }
  }
}

/** The columns that are merged where rows come or go: their cells belong to groups, not to rows. */
export const findGroupColumns = (sheet: Document, change: RowChange): ReadonlySet<number> =>
  new Set(
    xmlElements(sheet, 'mergeCell').flatMap((merge) => {
      const [[top, column], [bottom]] = parseCellRange(merge.getAttribute('ref') ?? '');
      return top < bottom && touches(change, top, bottom) ? column : [];
    }),
  );

/** A merged group keeps its content when its first rows go. Answers where it lies now, as `heirs`. */
export function keepMerged(sheet: Document, cells: SheetCells, change: RowChange) {
  const kept = new Map<string, number>();
  const [sheetData] = xmlElements(sheet, 'sheetData');
  for (const merge of xmlElements(sheet, 'mergeCell')) {
    const [[top, left], [bottom]] = parseCellRange(merge.getAttribute('ref') ?? '');
    if (!change.isGone(top)) continue;
    let next = top;
    while (next <= bottom && change.isGone(next)) next += 1;
    const first = cells.in(top).get(left);
    if (next > bottom || !first || !cells.rows.has(next)) continue;
    const place = columnLetters(left) + next;
    // Some programs store no covered cells.
    const [covered] = findOrCreateCell(sheetData!, place);
    covered.parentNode!.replaceChild(first, covered);
    first.setAttribute('r', place);
    kept.set(`${left} ${top}`, change.after(top));
  }
  return kept;
}
