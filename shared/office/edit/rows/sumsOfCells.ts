/** Sums that name each of their cells, such as `B8+B12`, `SUM(B8,B12)` or `1500-B6-B7`. */
import { findReferences } from '../../formulas/formulaSyntax.ts';
import type { ListPlace } from './listOfNewRows.ts';
import type { RowBlock } from './rowNumbers.ts';

/** Spreadsheets write this in place of a reference to cells that have gone. */
export const GONE = '#REF!';

const CELL = String.raw`(?:(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+)!)?\$?[A-Z]+\$?\d+`;
const TERM = String.raw`(?:${CELL}|\d+(?:\.\d+)?)`;
const SUM = new RegExp(`^(?:${TERM}(?:[-+]${TERM})+|SUM\\(${CELL}(?:,${CELL})*\\))$`, 'iu');

export const isSumOfCells = (formula: string): boolean => SUM.test(formula);

/** Leaves the cells out of a sum that have gone. */
export function withoutGone(formula: string): string {
  const sum = /\bSUM\(([^()]*)\)/gi;
  const plain = formula.replace(/'[^'+,()]*'/g, '').replace(sum, '$1');
  // `B9-B2` is a difference, but `B9-B2-B3` is what costs leave.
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

/**
 * Counts what is new beside one of its cells, where all are added up: of `B2-B3` nobody knows which of
 * both it is like. The formula stands on the sheet `home`.
 */
export function withNewTerms(
  formula: string,
  home: string,
  { first, last }: RowBlock,
  place: ListPlace | undefined,
): string {
  if (!place?.isCounted || !isSumOfCells(formula) || /-|(?:^|\+)\d/.test(formula)) return formula;
  const [read, terms] = [findReferences(formula), new RegExp(CELL, 'giu')];
  // A name such as Rate2 looks like a cell.
  if (formula.match(terms)?.length !== read.length) return formula;
  const column = read[0]?.first.column;
  const isOther = (one: (typeof read)[number]) =>
    (one.sheet ?? home) !== place.cells.name || one.first.column !== column;
  if (read.some(isOther)) return formula;
  const isAbove = place.side === 'above';
  const rows = read.map((one) => one.first.row);
  const isWhole = Math.max(...rows, last) - Math.min(...rows, first) === rows.length + last - first;
  const entries = Array.from({ length: isWhole ? last - first + 1 : 0 }, (_, at) => first + at);
  const groups = [...new Set(place.subtotals.map(({ row }) => row))];
  const added = groups.length > 0 ? groups : entries;
  return formula.replace(terms, (cell) => {
    if (Number(/\d+$/.exec(cell)) !== (isAbove ? first - 1 : last + 1)) return cell;
    const more = added.map((row) => cell.replace(/\d+$/, String(row)));
    return (isAbove ? [cell, ...more] : [...more, cell]).join(/^SUM/i.test(formula) ? ',' : '+');
  });
}
