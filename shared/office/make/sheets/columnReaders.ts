/** Tells how the functions of spreadsheets read their arguments. */
import { type Expressions, lineOf } from '../../cells/formulaKinds.ts';
import type { Expression } from '../../formulas/formulaSyntax.ts';

/** These functions fail with a number, or read how it is stored instead of what is shown. */
export const READS_TEXT =
  /^(?:CONCAT(?:ENATE)?|DATEVALUE|EXACT|FIND|LEFT|MID|REPLACE|RIGHT|SEARCH|SUBSTITUTE|TEXT(?:AFTER|BEFORE|JOIN|SPLIT)|TIMEVALUE|TRIM)$/;
export const GIVES_TEXT =
  /^(?:CONCAT(?:ENATE)?|LEFT|LOWER|MID|REPLACE|RIGHT|SUBSTITUTE|TEXT\w*|TRIM|UPPER)$/;
const READS_NUMBERS =
  /^(?:AVERAGE|CORREL|FORECAST|ISNUMBER|LARGE|MAX|MEDIAN|MIN|MODE|PERCENT(?:ILE|RANK)|PRODUCT|QUARTILE|RANK|SLOPE|SMALL|STDEVP?|SUBTOTAL|SUM|SUMPRODUCT|TREND|VARP?|X?IRR|X?NPV)(?:\.\w+)?$/;

/** Some programs find no date or time in a text. */
export const COUNTS_WITH =
  /^(?:DATEDIF|DAYS?|EDATE|EOMONTH|HOUR|(?:ISO)?WEEKNUM|MINUTE|MONTH|NETWORKDAYS|SECOND|TEXT|WEEKDAY|WORKDAY|YEAR(?:FRAC)?)(?:\.INTL)?$/;

/** The arguments in which a function passes over texts. */
export function numbersReadBy(name: string, args: Expressions): Expressions {
  if (READS_NUMBERS.test(name)) return args;
  if (/^(?:AVERAGE|SUM)IF$/.test(name)) return [args[2] ?? args[0]];
  // The third argument holds the holidays.
  if (/^(?:NETWORKDAYS|WORKDAY)$/.test(name)) return args.slice(2);
  if (/^(?:NETWORKDAYS|WORKDAY)\.INTL$/.test(name)) return args.slice(3);
  return /^(?:AVERAGE|MAX|MIN|SUM)IFS$/.test(name) ? args.slice(0, 1) : [];
}

/** The ranges of `COUNTIFS` and its like, each with its condition. */
export function conditionsOf(name: string, args: Expressions): Expressions[] {
  if (/^(?:AVERAGE|COUNT|SUM)IF$/.test(name)) return [args.slice(0, 2)];
  if (!/^(?:AVERAGE|COUNT|MAX|MIN|SUM)IFS$/.test(name)) return [];
  const pairs = name === 'COUNTIFS' ? args : args.slice(1);
  return pairs.flatMap((_, at) => (at % 2 === 0 ? [pairs.slice(at, at + 2)] : []));
}

const FIRST: Expression = { kind: 'value', value: 1 };
const firstColumn = (table: Expression | undefined) => lineOf(table, FIRST, 'column');

interface Search {
  readonly place?: (table: Expression | undefined) => Expression | undefined;
  /** The argument that tells whether the next best is taken too. */
  readonly modeAt: number;
  readonly isExact?: true;
}

const searches: Readonly<Record<string, Search>> = {
  HLOOKUP: { place: (table) => lineOf(table, FIRST, 'row'), modeAt: 3 },
  LOOKUP: { modeAt: Infinity },
  MATCH: { modeAt: 2 },
  VLOOKUP: { place: firstColumn, modeAt: 3 },
  XLOOKUP: { modeAt: 4, isExact: true },
  XMATCH: { modeAt: 2, isExact: true },
};

/** What the function compares, and how: the key of a lookup with the cells among which it is sought. */
export function comparisonsOf(
  name: string,
  args: Expressions,
): [operator: string, ...Expressions][] {
  const [key, ...others] = args;
  // Its cases stand before their results, and what else it gives stands alone at the end.
  if (name === 'SWITCH') {
    return others.flatMap((one, at) => (at % 2 === 0 && others[at + 1] ? [['=', key, one]] : []));
  }
  const search = searches[name];
  if (!search) return [];
  const { place = (table) => table, modeAt, isExact = false } = search;
  const mode = args[modeAt];
  const isNo =
    mode?.kind === 'name' ? /^false$/i.test(mode.name) : mode?.kind === 'value' && !mode.value;
  return [[(mode ? isNo : isExact) ? '=' : '<', key, place(others[0])]];
}
