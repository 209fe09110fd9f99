/** Sums that name each of their cells, such as `B8+B12`, `SUM(B8,B12)` or `B5-B6-B7`. */
import { findReferences } from '../../formulas/formulaSyntax.ts';
import type { ListPlace } from './joinedList.ts';
import type { RowBlock } from './newPlaces.ts';

/** What a reference to cells that went becomes. */
export const GONE = '#REF!';

const CELL = String.raw`(?:(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+)!)?\$?[A-Z]+\$?\d+`;
const SUM = new RegExp(`^(?:${CELL}(?:[-+]${CELL})+|SUM\\(${CELL}(?:,${CELL})*\\))$`, 'iu');

export const isSumOfCells = (formula: string): boolean => SUM.test(formula);

/** Does without what is gone. */
export function withoutGone(formula: string): string {
  const sum = /\bSUM\(([^()]*)\)/gi;
  const plain = formula.replace(/'[^'+,()]*'/g, '').replace(sum, '$1');
  // `B9-B2` is a difference, and no sum of what costs leave.
  const isDifference = plain.split('-').length === 2;
  if (isDifference || /[*/^&=<>"'(]|(?:^|[-+,])[\d.]/.test(plain)) return formula;
  const isKept = (part: string) => !part.endsWith(GONE);
  const shorter = formula.replace(sum, (_, parts: string) => {
    const kept = parts.split(',').filter(isKept);
    return kept.length > 0 ? `SUM(${kept.join(',')})` : GONE;
  });
  const terms = shorter.match(/[-+]?(?:'[^']*'|[^-+'])+/g) ?? [];
  const kept = terms.filter(isKept).join('').replace(/^\+/, '');
  return kept && !kept.startsWith('-') ? kept : formula;
}

/** The new rows that belong into a sum of cells beside those in the rows `alike`. */
function findTerms(
  { subtotals }: ListPlace,
  { first, last }: RowBlock,
  column: number,
  alike: readonly number[],
): number[] {
  const own = subtotals.filter((subtotal) => subtotal.column === column);
  if (subtotals.length > 0) return own.map(({ row }) => row);
  const added = Array.from({ length: last - first + 1 }, (_, index) => first + index);
  const [top, bottom] = [Math.min(...alike, first), Math.max(...alike, last)];
  return bottom - top + 1 === alike.length + added.length ? added : [];
}

/** Counts what is new beside one of its cells. The formula stands on the sheet `home`. */
export function withNewTerms(
  formula: string,
  home: string,
  rows: RowBlock,
  place: ListPlace | undefined,
): string {
  if (!place?.isCounted || !isSumOfCells(formula)) return formula;
  const read = findReferences(formula);
  const beside = place.side === 'above' ? rows.first - 1 : rows.last + 1;
  const term = new RegExp(`(^|[-+(,])(${CELL})(?!\\d)`, 'giu');
  const terms = Array.from(formula.matchAll(term), ([, sign, cell]) => ({
    isLess: sign === '-',
    row: Number(/\d+$/.exec(cell!)),
  }));
  // A name such as Rate2 looks like a cell.
  if (terms.length !== read.length) return formula;
  const { column } = read[0]!.first;
  const isOther = ({ sheet = home, first }: (typeof read)[number]) =>
    sheet !== place.cells.name || first.column !== column;
  if (read.some(isOther)) return formula;
  const named = terms.map(({ row }) => row);
  return formula.replace(term, (all: string, sign: string, cell: string) => {
    if (Number(/\d+$/.exec(cell)) !== beside) return all;
    const alike = terms.filter(({ isLess }) => isLess === (sign === '-')).map(({ row }) => row);
    // Of `B2-B3` nobody knows which of both the new rows are like.
    if (alike.length === 1 && named.length > 1) return all;
    const added = findTerms(place, rows, column, alike).map((row) =>
      cell.replace(/\d+$/, String(row)),
    );
    const joint = /^SUM/i.test(formula) ? ',' : sign || '+';
    return sign + (place.side === 'above' ? [cell, ...added] : [...added, cell]).join(joint);
  });
}
