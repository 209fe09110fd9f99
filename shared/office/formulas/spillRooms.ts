import { LAST_COLUMN, LAST_ROW } from '../cells/cellRefs.ts';
import type { CellRange } from './calculation.ts';
import { formulaFunctions } from './formulaFunctions.ts';
import { type Expression, parseFormula } from './formulaSyntax.ts';
import { isUnknown } from './formulaValues.ts';

/** However many rows they find, these have the columns of what they are given. */
const FINDS_ROWS = /^(?:ANCHORARRAY|FILTER|SINGLE|SORT|SORTBY|UNIQUE)$/;

function mayWiden(expression: Expression): boolean {
  switch (expression.kind) {
    case 'value':
      return false;
    case 'reference': {
      // What is found in a single row lies side by side.
      const { first, last } = expression;
      return first.row === last.row && first.column !== last.column;
    }
    case 'operation':
      return mayWiden(expression.left) || mayWiden(expression.right);
    case 'call': {
      const { name, args } = expression;
      const isByColumn = name === 'UNIQUE' && args[1] !== undefined;
      const isKnown = FINDS_ROWS.test(name) || formulaFunctions.has(name);
      return !isKnown || isByColumn || args.some((argument) => argument && mayWiden(argument));
    }
    default:
      return true;
  }
}

function formulaMayWiden(text: string): boolean {
  try {
    return mayWiden(parseFormula(text));
  } catch (error) {
    if (isUnknown(error)) return true;
    throw error;
  }
}

type Room = { -readonly [Side in keyof CellRange]: CellRange[Side] };
interface OpenRoom {
  readonly room: Room;
  readonly filled: CellRange;
}

/** How far spilled results may reach: to the next cell in use. Wants the cells in their order. */
export class SpillRooms {
  readonly #below = new Map<number, OpenRoom>();
  #beside: OpenRoom | undefined;

  open(text: string, filled: CellRange): CellRange {
    const { top, left, right } = filled;
    const room = { top, left, bottom: LAST_ROW, right };
    this.#below.set(left, { room, filled });
    if (formulaMayWiden(text)) {
      room.right = LAST_COLUMN;
      this.#beside = { room, filled };
    }
    return room;
  }

  endAt(row: number, column: number): void {
    const above = this.#below.get(column);
    if (above && row > above.filled.bottom) {
      above.room.bottom = row - 1;
      this.#below.delete(column);
    }
    const before = this.#beside;
    if (!before || (row === before.room.top && column <= before.filled.right)) return;
    if (row === before.room.top) before.room.right = column - 1;
    this.#beside = undefined;
  }
}
