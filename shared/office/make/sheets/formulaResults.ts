/**
 * Previews, and Excel with a file from the internet, show only the results stored with formulas.
 * Those of plain arithmetic are worked out here; any other stays without one until it is opened.
 */
import { parseCellRange } from '../../cellRefs.ts';
import { sum } from '../measure.ts';
import type { Cell } from './sheetCells.ts';

const TOKEN =
  /(?:(?:'[^']+'|[\p{L}\d_]+)!)?\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?(?![\w(])|[A-Z]+\(|\d+(?:\.\d+)?|\S/gu;
const REFERENCE = /^(?:'?([^']+)'?!)?([$A-Z]+\d+(?::.+)?)$/;

function round([value = NaN, digits = NaN]: number[]): number {
  // 1.005 is stored as a little less, yet a spreadsheet rounds it up.
  const scaled = Number((Math.abs(value) * 10 ** digits).toPrecision(15));
  return (Math.sign(value) * Math.round(scaled)) / 10 ** digits;
}

/** These take ranges, and pass over the texts and gaps in them. */
const totals: Readonly<Record<string, (numbers: number[]) => number>> = {
  'SUM(': sum,
  'AVERAGE(': (numbers) => sum(numbers) / numbers.length,
  'MIN(': (numbers) => numbers.reduce((a, b) => Math.min(a, b), numbers[0] ?? 0),
  'MAX(': (numbers) => numbers.reduce((a, b) => Math.max(a, b), numbers[0] ?? 0),
  'COUNT(': (numbers) => numbers.length,
};
const functions: typeof totals = {
  ...totals,
  'ROUND(': round,
  'ABS(': ([value = NaN]) => Math.abs(value),
};

/** From the loosest binding to the tightest. */
const operators: readonly Readonly<Record<string, (a: number, b: number) => number>>[] = [
  { '+': (a, b) => a + b, '-': (a, b) => a - b },
  { '*': (a, b) => a * b, '/': (a, b) => a / b },
  { '^': (a, b) => a ** b },
];

/** The values in a range; null for a gap. */
type ReadRange = (sheet: string | undefined, range: string) => (number | string | null)[];

class UnknownResult extends Error {}

function giveUp(): never {
  throw new UnknownResult();
}

const finite = (value: number) => (Number.isFinite(value) ? value : giveUp());

function evaluate(formula: string, readRange: ReadRange): number {
  const tokens: string[] = formula.match(TOKEN) ?? [];
  const take = (wanted: string) => tokens[0] === wanted && tokens.shift() !== undefined;
  const read = (reference: string) => {
    const [, sheet, range = ''] = REFERENCE.exec(reference) ?? giveUp();
    return readRange(sheet, range.replaceAll('$', ''));
  };
  const argument = (takesRanges: boolean): number[] =>
    takesRanges && REFERENCE.test(tokens[0] ?? '') && /^[,)]$/.test(tokens[1] ?? '')
      ? read(tokens.shift()!).filter((value) => typeof value === 'number')
      : [expression()];
  const closed = (value: number) => (take(')') ? finite(value) : giveUp());
  const operand = (): number => {
    const token = tokens.shift() ?? '';
    if (token === '-') return -operand();
    if (token === '(') return closed(expression());
    if (/^[\d.]+$/.test(token)) return finite(Number(token) / (take('%') ? 100 : 1));
    const work = functions[token];
    if (!work) {
      const [value] = token.includes(':') ? giveUp() : read(token);
      return typeof value === 'string' ? giveUp() : (value ?? 0);
    }
    let numbers = argument(token in totals);
    while (take(',')) numbers = numbers.concat(argument(token in totals));
    return closed(work(numbers));
  };
  const expression = (level = 0): number => {
    const known = operators[level];
    if (!known) return operand();
    let value = expression(level + 1);
    for (let work; (work = known[tokens[0] ?? '']);) {
      tokens.shift();
      value = finite(work(value, expression(level + 1)));
    }
    return value;
  };
  const result = expression();
  return tokens.length === 0 ? Number(result.toPrecision(15)) : giveUp();
}

type Grid = readonly (readonly Cell[])[];

/** A longer chain of formulas that wait for each other would overflow the stack. */
const DEEPEST_CHAIN = 200;

/** The results that are certain, by their cell. */
export function workOutFormulas(sheets: ReadonlyMap<string, Grid>): ReadonlyMap<Cell, number> {
  const results = new Map<Cell, number>();
  const tried = new Set<Cell>();
  const workOut = (cell: Cell, grid: Grid, depth: number) => {
    if (cell.kind !== 'formula' || tried.has(cell) || depth > DEEPEST_CHAIN) return;
    tried.add(cell);
    const readRange: ReadRange = (name, range) => {
      const source = name === undefined ? grid : (sheets.get(name) ?? giveUp());
      return cellsIn(source, range).map((other) => {
        workOut(other, source, depth + 1);
        if (other.kind === 'formula') return results.get(other) ?? giveUp();
        return typeof other.value === 'boolean' ? giveUp() : other.value;
      });
    };
    try {
      results.set(cell, evaluate(cell.value, readRange));
    } catch (error) {
      if (!(error instanceof UnknownResult)) throw error;
    }
  };
  for (const grid of sheets.values()) for (const cell of grid.flat()) workOut(cell, grid, 0);
  return results;
}

function cellsIn(grid: Grid, range: string): Cell[] {
  if (/[A-Z]0/.test(range)) giveUp();
  const [[top, left], [bottom, right]] = parseCellRange(range);
  if (top > bottom || left > right) giveUp();
  return grid.slice(top - 1, bottom).flatMap((row) => row.slice(left - 1, right));
}
