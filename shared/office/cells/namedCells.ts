/** Finds the cell that a formula looks up by a name it spells out, as those of settings often are. */
import type { Expression, Reference } from '../formulas/formulaSyntax.ts';

type Call = Extract<Expression, { kind: 'call' }>;
/** Answers what is written in a cell. Without a sheet, that of the formula is meant. */
type ValueAt = (sheet: string | undefined, row: number, column: number) => unknown;

const MOST_NAMES = 100;

/** Answers how many rows below the first one the name stands. */
function findName(key: Expression | undefined, names: Expression | undefined, valueAt: ValueAt) {
  if (key?.kind !== 'value' || typeof key.value !== 'string') return undefined;
  if (names?.kind !== 'reference') return undefined;
  const { sheet, first, last } = names;
  const name = key.value.toLowerCase();
  for (let row = first.row; row <= Math.min(last.row, first.row + MOST_NAMES); row++) {
    if (String(valueAt(sheet, row, first.column)).toLowerCase() === name) return row - first.row;
  }
  return undefined;
}

function cellIn(table: Expression | undefined, down: number | undefined, number = 1) {
  if (down === undefined || table?.kind !== 'reference') return undefined;
  const { first } = table;
  const corner = { ...first, row: first.row + down, column: first.column + number - 1 };
  return { ...table, first: corner, last: corner };
}

export function findNamedCell({ name, args }: Call, valueAt: ValueAt): Reference | undefined {
  const [one, two, three] = args;
  if (name === 'VLOOKUP' && three?.kind === 'value') {
    return cellIn(two, findName(one, two, valueAt), Number(three.value));
  }
  if (name === 'XLOOKUP') return cellIn(three, findName(one, two, valueAt));
  if (name === 'INDEX' && two?.kind === 'call' && two.name === 'MATCH' && !three) {
    return cellIn(one, findName(two.args[0], two.args[1], valueAt));
  }
  return undefined;
}
