/** Tells which formulas give a date or a time: in a file, only the format of their cell says so. */
import { type Expression, parseFormula, type Reference } from '../formulas/formulaSyntax.ts';
import { isUnknown } from '../formulas/formulaValues.ts';
import { readNumber } from '../formulas/textNumbers.ts';
import type { Cell, Grid } from './cell.ts';
import { shownTime } from './formatPlaces.ts';
import { findNamedCell } from './namedCells.ts';

export interface SheetFormats {
  readonly name: string;
  readonly columns: readonly { readonly format?: string | undefined }[];
}

/** The kind is undefined where it is not sure. */
export type Kind =
  | 'date'
  /** The time of a clock. */
  | 'time'
  /** The time between two others, or three such together, which is seldom more than a day. */
  | 'span'
  /** A total of times, which may grow past a day. */
  | 'hours'
  | 'number'
  /** A number that a column of times shows as hours, such as what lies between two dates, or 8/24. */
  | 'days'
  /** A time that is taken so often, such as a pace for ten kilometres; or pay, with an hour as a 24th. */
  | 'multiple'
  /** Texts, truths, empty cells and a plain 0. */
  | 'none'
  | undefined;
export type Expressions = readonly (Expression | undefined)[];

const DATES = /^(?:DATE|DATEVALUE|EDATE|EOMONTH|NOW|TODAY|WORKDAY(?:\.INTL)?)$/;
const TIMES = /^(?:TIME|TIMEVALUE)$/;
const NUMBERS =
  /^(?:COLUMNS?|COUNT(?:A|BLANK|IFS?)?|DATEDIF|DAYS?|HOUR|(?:ISO)?WEEKNUM|LEN|MATCH|MINUTE|MONTH|NETWORKDAYS(?:\.INTL)?|RANK(?:\.EQ|\.AVG)?|ROWS?|SECOND|WEEKDAY|YEAR|YEARFRAC)$/;

/** The result of a function may have the kind that some of its arguments have in common. */
interface HandingOn {
  readonly of: (args: Expressions) => Expressions;
  /** Some kinds turn into others on the way, such as dates into days. */
  readonly turns?: Readonly<Partial<Record<NonNullable<Kind>, Kind>>>;
}

const all: HandingOn = { of: (args) => args };
const first: HandingOn = { of: (args) => args.slice(0, 1) };
const valuesOfCondition: HandingOn = { of: (args) => [args[2] ?? args[0]] };
const total = { date: 'days', time: 'hours', span: 'hours' } as const;

const handingOn: Readonly<Record<string, HandingOn>> = {
  ABS: first,
  AVERAGE: all,
  AVERAGEIF: valuesOfCondition,
  AVERAGEIFS: first,
  CEILING: first,
  CHOOSE: { of: (args) => args.slice(1) },
  FLOOR: first,
  HLOOKUP: { of: ([, table, row]) => [lineOf(table, row, 'row')] },
  IF: { of: (args) => args.slice(1) },
  IFERROR: all,
  IFNA: all,
  IFS: { of: (args) => args.filter((_, index) => index % 2 === 1) },
  INDEX: { of: ([table, , column]) => [lineOf(table, column, 'column')] },
  INT: { ...first, turns: { time: 'days', span: 'days', hours: 'days' } },
  LARGE: first,
  LOOKUP: { of: (args) => args.slice(-1) },
  MAX: all,
  MAXIFS: first,
  MEDIAN: all,
  MIN: all,
  MINIFS: first,
  MOD: { ...first, turns: { date: 'days' } },
  MROUND: first,
  ROUND: first,
  ROUNDDOWN: first,
  ROUNDUP: first,
  SMALL: first,
  // The kinds of subtotals that end in 2 and 3 are counts.
  SUBTOTAL: {
    of: ([kind, ...args]) =>
      kind?.kind === 'value' && /[23]$/.test(`${kind.value}`) ? [kind] : args,
    turns: { time: 'hours', span: 'hours' },
  },
  SUM: { ...all, turns: total },
  SUMIF: { ...valuesOfCondition, turns: total },
  SUMIFS: { ...first, turns: total },
  SUMPRODUCT: { ...all, turns: total },
  SWITCH: {
    of: (args) => args.filter((_, at) => at > 0 && (at % 2 === 0 || at === args.length - 1)),
  },
  VLOOKUP: { of: ([, table, column]) => [lineOf(table, column, 'column')] },
  XLOOKUP: { of: (args) => args.slice(2, 4) },
};

const HANDS_ON_AS_IS = /^(?:CHOOSE|IF(?:ERROR|NA|S)?|INDEX|SWITCH|[HVX]?LOOKUP)$/;

/** Answers those arguments of which the function gives one back as it stands. */
export const givenOn = (name: string, args: Expressions): Expressions =>
  HANDS_ON_AS_IS.test(name) ? handingOn[name]!.of(args) : [];

export const givesNumber = (name: string): boolean =>
  [DATES, TIMES, NUMBERS, /^(?:NUMBER)?VALUE$/].some((names) => names.test(name)) ||
  (name in handingOn && !HANDS_ON_AS_IS.test(name));

/** Answers one row or column of a table, or all of it when its number is to be worked out. */
export function lineOf(
  table: Expression | undefined,
  number: Expression | undefined,
  side: 'row' | 'column',
): Expression | undefined {
  if (table?.kind !== 'reference') return table;
  if (number?.kind !== 'value' || !(Number(number.value) >= 1)) return table;
  const line = { [side]: table.first[side] + Number(number.value) - 1 };
  return { ...table, first: { ...table.first, ...line }, last: { ...table.last, ...line } };
}

/** To look at so many cells in ranges takes about a second. */
const MOST_READINGS = 30_000_000;

const cellKinds = {
  date: 'date',
  moment: 'date',
  time: 'time',
  number: 'number',
  truth: 'none',
  empty: 'none',
} as const;

const isTime = (kind: Kind) => kind === 'time' || kind === 'span' || kind === 'hours';
const isDays = (kind: Kind) => kind === 'days' || kind === 'multiple';

/** Formulas show "" or 0 where there is no date. */
function joined(one: Kind, other: Kind): Kind {
  if (one === other || other === 'none') return one;
  if (one === 'none') return other;
  if (isTime(one) && isTime(other)) return one === 'hours' || other === 'hours' ? 'hours' : 'span';
  const areNumbers = [one, other].every((kind) => kind === 'number' || isDays(kind));
  return areNumbers ? 'days' : undefined;
}

/** Days and times go on from a date; what lies between two dates is a number of days. */
function ofSum(operator: string, left: Kind, right: Kind): Kind {
  if (left === 'date') {
    if (operator === '+') return right === 'date' ? undefined : 'date';
    // What is still empty may become a date as well as some days.
    if (right === undefined || right === 'none') return undefined;
    return right === 'date' ? 'days' : 'date';
  }
  if (right === 'date') return operator === '+' ? 'date' : 'days';
  if (isTime(left) && isTime(right)) return ofTimes(operator, left, right);
  if (isTime(left) && right) return left;
  if (operator === '+' && left && isTime(right)) return right;
  return left === 'none' || right === 'none' ? 'none' : joined(left, right);
}

/** A shift begins at a time and ends some hours later, at a time as well. */
function ofTimes(operator: string, left: Kind, right: Kind): Kind {
  const kind = joined(left, right);
  if (kind === 'hours') return kind;
  return operator === '-' || (left === right && left === 'span') ? 'span' : 'time';
}

const isOneOf = (expression: Expression, ...numbers: number[]) =>
  expression.kind === 'value' && numbers.some((number) => expression.value === number);

const PARTS_OF_DAY = [24, 1_440, 86_400];

function ofProduct(operator: string, one: Expression, other: Expression, left: Kind, right: Kind) {
  if (isOneOf(other, 1, -1)) return left;
  if (operator !== '*') {
    if (!isTime(left)) return 'days';
    return isTime(right) || isDays(right) ? 'number' : right ? left : 'days';
  }
  if (left === 'none' || isOneOf(one, 1, -1)) return right;
  if (right === 'none') return left;
  const isCounted = isOneOf(one, ...PARTS_OF_DAY) || isOneOf(other, ...PARTS_OF_DAY);
  if (isCounted || (left === 'number' && right === 'number')) return 'number';
  return isTime(left) !== isTime(right) && [left, right].includes('number') ? 'multiple' : 'days';
}

export function findKinds(
  sheets: ReadonlyMap<string, Grid>,
  contents: readonly SheetFormats[],
): ReadonlyMap<Cell, Kind> {
  const grids = new Map(Array.from(sheets, ([name, grid]) => [name.toLowerCase(), grid]));
  const formats = new Map(
    contents.map(({ name, columns }) => {
      return [name.toLowerCase(), columns.map(({ format = '' }) => format)] as const;
    }),
  );
  const shown = new Map(
    Array.from(formats, ([sheet, codes]) => [sheet, codes.map(shownTime)] as const),
  );
  const known = new Map<Cell, Kind>();
  let readings = 0;

  const ofFormula = (text: string, sheet: string): Kind => {
    try {
      return kindOf(parseFormula(text), sheet);
    } catch (error) {
      if (!isUnknown(error)) throw error;
      return undefined;
    }
  };

  /** `column` counts from 0. */
  const ofCell = (cell: Cell, sheet: string, column: number): Kind => {
    if (cell.kind === 'text') return ofText(cell.value);
    // A number in a format of its own is none of the times or dates of its column.
    if (cell.kind === 'number' && cell.format !== undefined) return 'number';
    const format = shown.get(sheet)?.[column];
    if (cell.kind === 'number' || cell.kind === 'empty') return format ?? cellKinds[cell.kind];
    if (cell.kind !== 'formula') return cellKinds[cell.kind];
    if (known.has(cell)) return known.get(cell);
    known.set(cell, undefined);
    const kind = ofFormula(cell.value, sheet);
    const isHours = isDays(kind) && isTime(format);
    known.set(cell, isHours ? 'hours' : (kind ?? format));
    return known.get(cell);
  };

  const ofRange = ({ sheet: named, first, last }: Reference, own: string): Kind => {
    const sheet = (named ?? own).toLowerCase();
    const grid = grids.get(sheet) ?? [];
    if (first.row === last.row && first.column === last.column) {
      const cell = grid[first.row - 1]?.[first.column - 1];
      return cell ? ofCell(cell, sheet, first.column - 1) : 'none';
    }
    let found: Kind = 'none';
    for (let row = first.row - 1; row < Math.min(last.row, grid.length); row++) {
      const cells = grid[row]!.slice(first.column - 1, last.column);
      readings += 1 + cells.length;
      if (readings > MOST_READINGS) return undefined;
      for (const [index, cell] of cells.entries()) {
        // Functions pass over the texts in a range, and 0 may be the time of somebody who was off.
        const isPlain = cell.kind === 'text' || (cell.kind === 'number' && cell.value === 0);
        const kind = isPlain ? 'none' : ofCell(cell, sheet, first.column - 1 + index);
        found = joined(found, kind);
        if (!found) return undefined;
      }
    }
    return found;
  };

  const shows = (format: RegExp, expression: Expression, own: string): boolean => {
    if (expression.kind === 'operation') return shows(format, expression.left, own);
    if (expression.kind !== 'reference') return false;
    const { sheet = own, first } = expression;
    return format.test(formats.get(sheet.toLowerCase())?.[first.column - 1] ?? '');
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
        if (/[&<>=]/.test(operator)) return 'none';
        const [one, other] = [kindOf(left, sheet), kindOf(right, sheet)];
        if (!/[+-]/.test(operator)) return ofProduct(operator, left, right, one, other);
        const kind = ofSum(operator, one, other);
        const isLongSum = left.kind === 'operation' && left.operator === '+' && isTime(other);
        // Two lengths in `h:mm` behind the time of a clock in `hh:mm` lead to another such time.
        const isClock =
          isLongSum && shows(/^hh:mm$/i, left, sheet) && shows(/^h:mm$/i, right, sheet);
        return isLongSum && !isClock && kind === 'time' ? 'span' : kind;
      }
      case 'call': {
        const { name, args } = expression;
        if (DATES.test(name)) return 'date';
        if (TIMES.test(name)) return 'time';
        if (NUMBERS.test(name)) return 'number';
        const rule = handingOn[name];
        if (!rule) return undefined;
        const named = findNamedCell(expression, (of = sheet, row, column) => {
          return grids.get(of.toLowerCase())?.[row - 1]?.[column - 1]?.value;
        });
        if (named) return ofRange(named, sheet);
        const kind = rule
          .of(args)
          .reduce<Kind>((found, one) => joined(found, kindOf(one, sheet)), 'none');
        return (kind && rule.turns?.[kind]) ?? kind;
      }
      default:
        return undefined;
    }
  };

  for (const [sheet, grid] of sheets) {
    for (const row of grid) {
      for (const [column, cell] of row.entries()) {
        if (cell.kind === 'formula') ofCell(cell, sheet.toLowerCase(), column);
      }
    }
  }
  return known;
}

function ofText(text: string): Kind {
  const { kind, meanings } = readNumber(text);
  if (meanings.length > 1) return undefined;
  return kind === 'text' ? 'none' : kind;
}
