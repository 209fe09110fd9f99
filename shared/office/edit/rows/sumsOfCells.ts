/** Sums that name each of their cells, such as `B8+B12` or `SUM(B8,B12)`. */
import { findReferences } from '../../formulas/formulaSyntax.ts';
import type { ListPlace } from './newRows.ts';
import type { RowBlock } from './rowChange.ts';

/** What a reference to cells that went becomes. */
export const GONE = '#REF!';

const CELL = String.raw`(?:(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+)!)?\$?[A-Z]+\$?\d+`;
const SUM = new RegExp(`^(?:${CELL}(?:\\+${CELL})+|SUM\\(${CELL}(?:,${CELL})*\\))$`, 'iu');

/** Does without what is gone. */
export function withoutGone(formula: string): string {
  const sum = /\bSUM\(([^()]*)\)/gi;
  const plain = formula.replace(/'[^'+,()]*'/g, '').replace(sum, '$1');
  if (/[-*/^&=<>"'(]|(?:^|[+,])[\d.]/.test(plain)) return formula;
  const isKept = (part: string) => !part.endsWith(GONE);
  const shorter = formula.replace(sum, (_, parts: string) => {
    const kept = parts.split(',').filter(isKept);
    return kept.length > 0 ? `SUM(${kept.join(',')})` : GONE;
  });
  return shorter.split('+').filter(isKept).join('+') || formula;
}

/** The new rows that belong into a sum of cells in these rows. */
function findTerms(
  { cells, side, subtotals }: ListPlace,
  { first, last }: RowBlock,
  column: number,
  named: readonly number[],
): number[] {
  const own = subtotals.filter((subtotal) => subtotal.column === column);
  if (subtotals.length > 0) return own.map(({ row }) => row);
  const added = Array.from({ length: last - first + 1 }, (_, index) => first + index);
  const [top, bottom] = [Math.min(...named, first), Math.max(...named, last)];
  // A part of the list, such as net and tax, gets no more to it.
  const isPart =
    side === 'above' && bottom === last && cells.kinds(top - 1).get(column) === 'number';
  return bottom - top + 1 === named.length + added.length && !isPart ? added : [];
}

/** Counts what is new beside one of its cells. The formula stands on the sheet `home`. */
export function withNewTerms(
  formula: string,
  home: string,
  rows: RowBlock,
  place: ListPlace | undefined,
): string {
  if (!place?.isCounted || !SUM.test(formula)) return formula;
  const named = findReferences(formula);
  const { column } = named[0]!.first;
  if (
    named.some(({ sheet = home, first }) => sheet !== place.cells.name || first.column !== column)
  ) {
    return formula;
  }
  const terms = findTerms(
    place,
    rows,
    column,
    named.map(({ first }) => first.row),
  );
  const beside = place.side === 'above' ? rows.first - 1 : rows.last + 1;
  return formula.replace(new RegExp(`${CELL}(?!\\d)`, 'giu'), (cell) => {
    if (Number(/\d+$/.exec(cell)) !== beside) return cell;
    const added = terms.map((row) => cell.replace(/\d+$/, String(row)));
    const all = place.side === 'above' ? [cell, ...added] : [...added, cell];
    return all.join(formula.includes('+') ? '+' : ',');
  });
}
