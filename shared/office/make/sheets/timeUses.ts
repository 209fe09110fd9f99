/** Tells what the formulas of a new workbook do with the times that are written in its columns. */
import { type Expression, parseFormula } from '../../formulas/formulaSyntax.ts';
import { isUnknown } from '../../formulas/formulaValues.ts';
import type { SheetContent } from './sheetCells.ts';

/** Where formulas disagree about a column, the greatest counts: a wrong answer is worse than none. */
export const timeUse = {
  /** As in `D2-C2`, where a text counts like the time that it shows. */
  calculated: 1,
  /** As in `TIMEVALUE(C2)`, which fails with a real time. */
  asText: 2,
  /** As in `C2>TIME(9,0,0)` and `SUM(C2:C9)`, which pass over texts. */
  asNumber: 3,
  /** As in `C2>"09:00"`, which no real time ever is. */
  likeText: 4,
} as const;

/** For each sheet, by its name in lower case, those of its columns. */
export type TimeUses = ReadonlyMap<string, readonly number[]>;

const SHOWN_TIME = /\d:\d/;
const READS_TEXT =
  /^(?:CONCAT(?:ENATE)?|FIND|LEFT|MID|RIGHT|SEARCH|SUBSTITUTE|TEXT(?:AFTER|BEFORE|JOIN)|TIMEVALUE)$/;
const READS_NUMBERS = /^(?:AVERAGE|LARGE|MAX|MEDIAN|MIN|SMALL|SUBTOTAL|SUM|SUMPRODUCT)$/;

type Expressions = readonly (Expression | undefined)[];

function numbersReadBy(name: string, args: Expressions): Expressions {
  if (READS_NUMBERS.test(name)) return args;
  if (/^(?:AVERAGE|SUM)IF$/.test(name)) return [args[2] ?? args[0]];
  return /^(?:AVERAGE|MAX|MIN|SUM)IFS$/.test(name) ? args.slice(0, 1) : [];
}

export function findTimeUses(sheets: readonly SheetContent[]): TimeUses {
  const contents = new Map(sheets.map((sheet) => [sheet.name.toLowerCase(), sheet]));
  const uses = new Map(sheets.map(({ name }) => [name.toLowerCase(), [] as number[]]));

  const note = (sheet: string, use: number, ...expressions: Expressions) => {
    for (const one of expressions) {
      if (one?.kind !== 'reference') continue;
      const place = (one.sheet ?? sheet).toLowerCase();
      const found = uses.get(place) ?? [];
      const end = Math.min(one.last.column, contents.get(place)?.columns.length ?? 0);
      for (let column = one.first.column - 1; column < end; column++) {
        found[column] = Math.max(found[column] ?? 0, use);
      }
    }
  };
  /** Headings are always texts. */
  const isShownTime = (one: Expression, sheet: string): boolean => {
    if (one.kind === 'value') return typeof one.value === 'string' && SHOWN_TIME.test(one.value);
    if (one.kind !== 'reference' || one.last.row > 1) return false;
    const headings = contents.get((one.sheet ?? sheet).toLowerCase())?.columns;
    return SHOWN_TIME.test(headings?.[one.first.column - 1]?.header ?? '');
  };
  const visit = (expression: Expression | undefined, sheet: string): void => {
    if (expression?.kind === 'call') {
      const { name, args } = expression;
      if (READS_TEXT.test(name)) note(sheet, timeUse.asText, ...args);
      note(sheet, timeUse.asNumber, ...numbersReadBy(name, args));
      for (const one of args) visit(one, sheet);
    }
    if (expression?.kind !== 'operation') return;
    const { operator, left, right } = expression;
    const sides = [left, right];
    const isComparison = /[<>=]/.test(operator);
    if (isComparison && sides.some((one) => isShownTime(one, sheet))) {
      note(sheet, timeUse.likeText, ...sides);
    } else if (operator === '&') {
      note(sheet, timeUse.asText, ...sides);
    } else if (!/^(?:=|<>)$/.test(operator)) {
      note(sheet, isComparison ? timeUse.asNumber : timeUse.calculated, ...sides);
    }
    for (const one of sides) visit(one, sheet);
  };

  const hasTimes = sheets.some(({ rows }) =>
    rows.some((row) => row.some((value) => typeof value === 'string' && /^\d+:/.test(value))),
  );
  for (const { name, rows } of hasTimes ? sheets : []) {
    for (const value of rows.flat()) {
      if (typeof value !== 'string' || !value.startsWith('=')) continue;
      try {
        visit(parseFormula(value.slice(1)), name);
      } catch (error) {
        if (!isUnknown(error)) throw error;
      }
    }
  }
  return uses;
}
