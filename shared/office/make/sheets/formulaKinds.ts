/** Tells which formulas give a date or a time: in a file, only the format of their cell says so. */
import { type Expression, parseFormula, type Reference } from '../../formulas/formulaSyntax.ts';
import { isUnknown } from '../../formulas/formulaValues.ts';
import { readNumber } from '../../formulas/textNumbers.ts';
import type { Cell } from './sheetCells.ts';

/**
 * Rows, then cells, both from index 0, while references count from 1.
 */
export type Grid = readonly (readonly Cell[])[];

/** Undefined where it is not sure; texts, empty cells and a plain 0 are none. */
type Kind = 'date' | 'time' | 'number' | 'none' | undefined;
type Expressions = readonly (Expression | undefined)[];

/**
 * Names are matched whole, so DATEDIF is no date and falls to NUMBERS.
 */
const DATES = /^(?:DATE|DATEVALUE|EDATE|EOMONTH|NOW|TODAY|WORKDAY)$/;
const TIMES = /^(?:TIME|TIMEVALUE)$/;
const NUMBERS =
  /^(?:COLUMN|COUNT(?:A|IFS?)?|DATEDIF|DAY|DAYS|LEN|MOD|MONTH|NETWORKDAYS|ROW|WEEKDAY|YEAR)$/;
/** Their result is of the kind that these arguments have in common. */
const handingOn: Readonly<Record<string, (args: Expressions) => Expressions>> = {
  AVERAGE: (args) => args,
  // The test only chooses, so IF(A2="",0,B2) has the kind of B2.
  IF: (args) => args.slice(1),
  IFERROR: (args) => args,
  IFNA: (args) => args,
  MAX: (args) => args,
  MAXIFS: (args) => args.slice(0, 1),
  MIN: (args) => args,
  MINIFS: (args) => args.slice(0, 1),
  SUM: (args) => args,
};

/** Cells looked at in ranges, together: about a second. */
const MOST_READINGS = 30_000_000;

const cellKinds = {
  date: 'date',
  moment: 'date',
  number: 'number',
  truth: 'number',
  empty: 'none',
} as const;

/** Formulas show "" or 0 where there is no date. */
function common(kinds: readonly Kind[]): Kind {
  // A date and a none give a date, a date and a number give undefined, and an empty list gives
  // none. One undefined makes the whole unsure, even beside a date.
  const [kind = 'none', ...others] = new Set(kinds.filter((one) => one !== 'none'));
  return others.length > 0 || kinds.includes(undefined) ? undefined : kind;
}

/** Days and times go on from a date; what lies between two dates is a number. */
function ofSum(operator: string, left: Kind, right: Kind): Kind {
  if (left === 'date') {
    if (operator === '+') return right === 'date' ? undefined : 'date';
    // What is still empty may become a date as well as some days.
    if (right === undefined || right === 'none') return undefined;
    return right === 'date' ? 'number' : 'date';
  }
  if (right === 'date') return operator === '+' ? 'date' : 'number';
  // A time stays a time beside anything known: TIME(9,0,0)+1/24 is one, as the division counts as
  // a number.
  if (left === 'time') return right && 'time';
  // A number plus a time is a time, but a number minus a time is left unsure, since common finds
  // two kinds.
  return operator === '+' && left && right === 'time' ? 'time' : common([left, right]);
}

/**
 * Goes through every formula and follows its references from cell to cell, keeping each result
 * under the cell object itself. Formulas whose kind is unsure, a number or none are absent from
 * the map.
 */
export function findDatesAndTimes(
  sheets: ReadonlyMap<string, Grid>,
): ReadonlyMap<Cell, 'date' | 'time'> {
  const grids = new Map(Array.from(sheets, ([name, grid]) => [name.toLowerCase(), grid]));
  const known = new Map<Cell, Kind>();
  // Shared by all formulas of one call: past the limit, rows of ranges still to be read make their
  // range unsure, while kinds already found stay.
  let readings = 0;

  const ofCell = (cell: Cell, sheet: string): Kind => {
    if (cell.kind === 'text') return ofText(cell.value);
    if (cell.kind !== 'formula') return cellKinds[cell.kind];
    // This asks for the key and not the value, as undefined is a result too.
    if (known.has(cell)) return known.get(cell);
    // Stands in while the formula is read, so one that leads back to itself finds undefined
    // instead of going round for ever. It also stays when the formula is not understood.
    known.set(cell, undefined);
    try {
      known.set(cell, kindOf(parseFormula(cell.value), sheet));
    } catch (error) {
      if (!isUnknown(error)) throw error;
    }
    return known.get(cell);
  };

  const ofRange = ({ sheet: named, first, last }: Reference, own: string): Kind => {
    const sheet = (named ?? own).toLowerCase();
    const grid = grids.get(sheet) ?? [];
    // A single cell is asked directly, so a text in it that shows a date counts, unlike in a
    // longer range.
    if (first.row === last.row && first.column === last.column) {
      const cell = grid[first.row - 1]?.[first.column - 1];
      return cell ? ofCell(cell, sheet) : 'none';
    }
    let found: Kind = 'none';
    // A reference that reaches below the grid ends with its last row, so whole columns cost no
    // more than what is filled.
    for (let row = first.row - 1; row < Math.min(last.row, grid.length); row++) {
      const cells = grid[row]!.slice(first.column - 1, last.column);
      readings += 1 + cells.length;
      if (readings > MOST_READINGS) return undefined;
      for (const cell of cells) {
        // Functions pass over the texts in a range.
        const kind = cell.kind === 'text' ? 'none' : ofCell(cell, sheet);
        if (kind === 'none') continue;
        if (!kind || (found !== 'none' && found !== kind)) return undefined;
        found = kind;
      }
    }
    return found;
  };

  const kindOf = (expression: Expression | undefined, sheet: string): Kind => {
    switch (expression?.kind) {
      case undefined:
        return 'none';
      case 'reference':
        return ofRange(expression, sheet);
      case 'value':
        if (typeof expression.value === 'string') return ofText(expression.value);
        return expression.value === 0 ? 'none' : 'number';
      case 'operation': {
        const { operator, left, right } = expression;
        if (operator === '&') return 'none';
        if (operator !== '+' && operator !== '-') return 'number';
        return ofSum(operator, kindOf(left, sheet), kindOf(right, sheet));
      }
      case 'call': {
        const { name, args } = expression;
        if (DATES.test(name)) return 'date';
        if (TIMES.test(name)) return 'time';
        if (NUMBERS.test(name)) return 'number';
        // A function in none of the lists hands on a lone undefined, which common keeps.
        const kind = common(
          handingOn[name]?.(args).map((one) => kindOf(one, sheet)) ?? [undefined],
        );
        // Dates added up are no date, but times added up stay a time.
        return name === 'SUM' && kind === 'date' ? 'number' : kind;
      }
      default:
        return undefined;
    }
  };

  const found = new Map<Cell, 'date' | 'time'>();
  for (const [sheet, grid] of sheets) {
    for (const cell of grid.flat()) {
      const kind = cell.kind === 'formula' && ofCell(cell, sheet);
      if (kind === 'date' || kind === 'time') found.set(cell, kind);
    }
  }
  return found;
}

function ofText(text: string): Kind {
  const { kind, meanings } = readNumber(text);
  // A text that can be read in more than one way is left unsure.
  if (meanings.length > 1) return undefined;
  return kind === 'text' ? 'none' : kind;
}
