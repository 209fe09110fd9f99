/** Tells how a formula shows what it gives as it stands, such as the price that it looks up. */
import type { Cell, Grid } from '../../cells/cell.ts';
import { givenOn } from '../../cells/formulaKinds.ts';
import { type Expression, parseFormula } from '../../formulas/formulaSyntax.ts';
import { isUnknown, type Value } from '../../formulas/formulaValues.ts';

/**
 * A cell without a `format` key counts as having no look of its own, and so does a place outside
 * the grid.
 */
const ownLook = (cell: Cell | undefined) => (cell && 'format' in cell ? cell.format : undefined);

/** `C2*D2` is told from its text, since there may be many such formulas. */
const IS_WORKED_OUT = /^[^('"]+[-+*/&<>=]/;

/** The number formats in which the results of formulas look as their sources do. */
export function findLooks(
  sheets: ReadonlyMap<string, Grid>,
  results: ReadonlyMap<Cell, Value | undefined>,
): ReadonlyMap<Cell, string | undefined> {
  // Sheet names are matched without regard to case, so `=Prices!A2` finds a sheet named `prices`.
  const grids = new Map(Array.from(sheets, ([name, grid]) => [name.toLowerCase(), grid]));
  // Filled on demand, so many lookups into one column read that column once.
  const ofColumns = new Map<string, ReadonlyMap<Value | undefined, string | undefined>>();
  const known = new Map<Cell, string | undefined>();
  const valueOf = (cell: Cell) => (cell.kind === 'formula' ? results.get(cell) : cell.value);

  /** A column has several looks where "13%" and "¥1,200.00" stand in it. */
  const ofColumn = (sheet: string, column: number) => {
    const place = `${column} ${sheet}`;
    let looks = ofColumns.get(place);
    if (!looks) {
      const cells = (grids.get(sheet) ?? []).map((row) => row[column - 1]);
      // Where a value stands twice in the column, the lower cell decides. A formula cell enters
      // under its text, which a numeric result cannot match.
      looks = new Map(cells.map((cell) => [cell?.value, ownLook(cell)]));
      ofColumns.set(place, looks);
    }
    return looks;
  };
  const ofExpression = (
    expression: Expression | undefined,
    own: string,
    result: Value,
  ): string | undefined => {
    if (expression?.kind === 'call') {
      return givenOn(expression.name, expression.args)
        .map((one) => ofExpression(one, own, result))
        .find(Boolean);
    }
    if (expression?.kind !== 'reference') return undefined;
    const { first, last } = expression;
    const sheet = (expression.sheet ?? own).toLowerCase();
    const grid = grids.get(sheet) ?? [];
    if (first.row === last.row && first.column === last.column) {
      const cell = grid[first.row - 1]?.[first.column - 1];
      // The look is taken over when the cell holds the very result: in `=IF(A2>=30%,A3,"")` with
      // 6.5% in A3, the result 0.065 leads to A3 and its percent format.
      return cell && valueOf(cell) === result ? ofCell(cell, sheet) : undefined;
    }
    // The whole column is searched, not just the rows of the range. The first row's length bounds
    // a reference such as `A:C`.
    return (grid[0] ?? [])
      .slice(first.column - 1, last.column)
      .map((_, at) => ofColumn(sheet, first.column + at).get(result))
      .find(Boolean);
  };
  const ofCell = (cell: Cell, sheet: string): string | undefined => {
    if (cell.kind !== 'formula') return ownLook(cell);
    if (known.has(cell)) return known.get(cell);
    // Set before the sources are followed, so that formulas which refer to each other in a circle
    // end here without a look.
    known.set(cell, undefined);
    const result = results.get(cell);
    if (typeof result !== 'number' || IS_WORKED_OUT.test(cell.value)) return undefined;
    try {
      known.set(cell, ofExpression(parseFormula(cell.value), sheet, result));
    } catch (error) {
      if (!isUnknown(error)) throw error;
    }
    return known.get(cell);
  };
  // Plain cells return early, so the map holds formulas alone.
  for (const [sheet, grid] of sheets) for (const cell of grid.flat()) ofCell(cell, sheet);
  return known;
}
