/** Finds the cell that a formula looks up by a name it spells out, as those of settings often are. */
import type { Expression, Reference } from '../formulas/formulaSyntax.ts';

type Call = Extract<Expression, { kind: 'call' }>;
/** What is written in a cell; without a sheet, in one of the formula's own. */
type ValueAt = (sheet: string | undefined, row: number, column: number) => unknown;

const MOST_NAMES = 100;

function findRow(key: Expression | undefined, names: Expression | undefined, valueAt: ValueAt) {
  if (key?.kind !== 'value' || typeof key.value !== 'string') return undefined;
  if (names?.kind !== 'reference') return undefined;
  const { sheet, first, last } = names;
  const name = key.value.toLowerCase();
  for (let row = first.row; row <= Math.min(last.row, first.row + MOST_NAMES); row++) {
    if (String(valueAt(sheet, row, first.column)).toLowerCase() === name) return row;
  }
  return undefined;
}

/** That of the `number`th column of a table. */
function cellIn(table: Expression | undefined, row: number | undefined, number = 1) {
  if (row === undefined || table?.kind !== 'reference') return undefined;
  const corner = { ...table.first, row, column: table.first.column + number - 1 };
  return { ...table, first: corner, last: corner };
}

export function findNamedCell({ name, args }: Call, valueAt: ValueAt): Reference | undefined {
  const [one, two, three] = args;
  if (name === 'VLOOKUP' && three?.kind === 'value') {
    return cellIn(two, findRow(one, two, valueAt), Number(three.value));
  }
  if (name === 'XLOOKUP') return cellIn(three, findRow(one, two, valueAt));
  if (name === 'INDEX' && two?.kind === 'call' && two.name === 'MATCH' && !three) {
    return cellIn(one, findRow(two.args[0], two.args[1], valueAt));
  }
  return undefined;
}
