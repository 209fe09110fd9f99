/** Tells how a formula shows what it gives as it stands, such as the price that it looks up. */
import type { Cell, Grid } from '../../cells/cell.ts';
import { givenOn } from '../../cells/formulaKinds.ts';
import { type Expression, parseFormula } from '../../formulas/formulaSyntax.ts';
import { isUnknown } from '../../formulas/formulaValues.ts';

/** That with the most places: "6.4%" would be 6% in the look of "5%". */
const fullest = (looks: readonly (string | undefined)[]): string | undefined =>
  looks.reduce(
    (best, look) => ((look?.length ?? 0) > (best?.length ?? 0) ? look : best),
    undefined,
  );

const ownLook = (cell: Cell | undefined) =>
  cell?.kind === 'number' || cell?.kind === 'time' ? cell.format : undefined;

/** As in `C2*D2`; told from the text, since there may be many. */
const IS_WORKED_OUT = /^[^('"]+[-+*/&<>=]/;

/** Answers the number format in which a cell of that sheet looks as its source does. */
export function readLooks(sheets: ReadonlyMap<string, Grid>) {
  const grids = new Map(Array.from(sheets, ([name, grid]) => [name.toLowerCase(), grid]));
  const ofColumns = new Map<string, string | undefined>();
  const known = new Map<Cell, string | undefined>();

  const ofColumn = (sheet: string, column: number): string | undefined => {
    const place = `${column} ${sheet}`;
    if (!ofColumns.has(place)) {
      const cells = (grids.get(sheet) ?? []).map((row) => row[column - 1]);
      ofColumns.set(place, fullest(cells.map(ownLook)));
    }
    return ofColumns.get(place);
  };
  const ofExpression = (expression: Expression | undefined, own: string): string | undefined => {
    if (expression?.kind === 'call') {
      return fullest(
        givenOn(expression.name, expression.args).map((one) => ofExpression(one, own)),
      );
    }
    if (expression?.kind !== 'reference') return undefined;
    const { first, last } = expression;
    const sheet = (expression.sheet ?? own).toLowerCase();
    if (first.column !== last.column) return undefined;
    if (first.row !== last.row) return ofColumn(sheet, first.column);
    const cell = grids.get(sheet)?.[first.row - 1]?.[first.column - 1];
    return cell && ofCell(cell, sheet);
  };
  const ofCell = (cell: Cell, sheet: string): string | undefined => {
    if (cell.kind !== 'formula') return ownLook(cell);
    if (known.has(cell)) return known.get(cell);
    known.set(cell, undefined);
    if (IS_WORKED_OUT.test(cell.value)) return undefined;
    try {
      known.set(cell, ofExpression(parseFormula(cell.value), sheet));
    } catch (error) {
      if (!isUnknown(error)) throw error;
    }
    return known.get(cell);
  };
  return ofCell;
}
