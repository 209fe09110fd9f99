/** Tells how the formulas of a new workbook read what is written in its columns. */
import { showsDay, shownTime, showsNumbers } from '../../cells/formatPlaces.ts';
import { type Expressions, givenOn, givesNumber } from '../../cells/formulaKinds.ts';
import { findNamedCell } from '../../cells/namedCells.ts';
import { type Expression, parseFormula, type Reference } from '../../formulas/formulaSyntax.ts';
import { isUnknown, type Value } from '../../formulas/formulaValues.ts';
import { readNumber } from '../../formulas/textNumbers.ts';
import {
  comparisonsOf,
  conditionsOf,
  COUNTS_WITH,
  GIVES_TEXT,
  numbersReadBy,
  READS_TEXT,
} from './columnReaders.ts';
import type { CellValue, SheetContent } from './sheetCells.ts';
import {
  ANY_TIME,
  CLOCK_TIME,
  CODE,
  holdsDays,
  holdsLengths,
  holdsSettings,
  isFigure,
  isRatio,
  mayHoldHours,
} from './writtenFigures.ts';

/** Where formulas disagree about a column, the greatest counts: a wrong answer is worse than none. */
export const columnUse = {
  /** Beside "1:02:33" minutes come first in "58:12". This says nothing of how formulas read it. */
  forLengths: -1,
  unknown: 0,
  /** As in `D2-C2`, where a text counts like the number or time that it shows. */
  calculated: 1,
  /** As in `LEN(C2)`, which often only asks whether the cell is empty. */
  measured: 2,
  /** As in `TIMEVALUE(C2)`, which fails with a real time. */
  asText: 3,
  /** As in `COUNT(C2:C9)`: a score such as "31:28" that is also read as text stays one. */
  counted: 4,
  /** As in `C2>TIME(9,0,0)` and `SUM(C2:C9)`, which pass over texts. */
  asNumber: 5,
  /** As in `C2="09:00"`, which no real time ever is. */
  mustBeText: 6,
} as const;

/** All uses of what is written in a column, and of its heading where that is a number. */
interface Uses {
  readonly cells: ReadonlySet<number>;
  /** The uses of each cell, from the heading on, where each is read for itself. */
  readonly each: readonly ReadonlySet<number>[] | undefined;
  readonly heading: ReadonlySet<number>;
}

/** The uses of the columns of each sheet, by its name in lower case. */
export type ColumnUses = ReadonlyMap<string, readonly Uses[]>;

/** Whether formulas need numbers there. */
export function isCounted(uses: ReadonlySet<number>): boolean {
  const use = Math.max(...uses);
  return use === columnUse.calculated || use === columnUse.counted || use === columnUse.asNumber;
}

/** Columns that are compared with each other are read alike. */
interface Alike {
  readonly columns: Column[];
  readonly uses: Set<number>;
}

class Column {
  readonly sheet: string;
  /** A year as a heading is compared like the cells of a column. */
  readonly heading: Column | undefined;
  /** The first cell is the heading. */
  readonly cells: readonly (CellValue | undefined)[];
  /** Each cell of a column of settings is read as a column of its own. */
  settings: readonly Column[] | undefined;
  readonly holdsDays: boolean;
  /** The source of what is written in the column. */
  readonly own: Source;
  /** The sources of single cells by their row, once they were asked for. */
  readonly sources: (Source | undefined)[] = [];
  /** The source of all cells, once it was asked for. */
  source: Source | undefined;
  alike: Alike;

  constructor(sheet: string, cells: Column['cells'], format = '') {
    this.sheet = sheet;
    this.cells = cells;
    const isYear = cells.length > 1 && /^[1-9]\d*$/.test(String(cells[0]));
    this.heading = isYear ? new Column(sheet, cells.slice(0, 1)) : undefined;
    const written = cells.slice(1);
    this.settings =
      !format && holdsSettings(written)
        ? cells.map((cell) => new Column(sheet, ['', cell]))
        : undefined;
    this.holdsDays = showsDay(format) || holdsDays(written);
    // Beside a number, "1002" is found as a number only.
    const hasNumbers = cells.some((value) => typeof value === 'number');
    const ownUse = hasNumbers ? columnUse.calculated : columnUse.unknown;
    this.own = { columns: new Set([this]), use: ownUse };
    const uses = new Set<number>([useOfContent(format, written)]);
    if (holdsLengths(written)) uses.add(columnUse.forLengths);
    this.alike = { columns: [this], uses };
  }
}

/** Where a value comes from: the columns in which it is written, and what else it may be. */
interface Source {
  readonly columns: ReadonlySet<Column>;
  readonly use: number;
}

const given = (use: number): Source => ({ columns: new Set(), use });

function join(sources: readonly Source[]): Source {
  if (sources.length === 1) return sources[0]!;
  const columns = new Set<Column>();
  let use: number = columnUse.unknown;
  for (const source of sources) {
    use = Math.max(use, source.use);
    for (const column of source.columns) columns.add(column);
  }
  return { columns, use };
}

/** A formula or a heading may hold the value itself. */
function useOfValue(value: Value | undefined): number {
  // `C2=0` asks for an empty cell.
  if (typeof value === 'number') return value ? columnUse.asNumber : columnUse.calculated;
  const isFigureText = typeof value === 'string' && readNumber(value).kind !== 'text';
  return isFigureText ? columnUse.mustBeText : columnUse.unknown;
}

/** What a column says of itself. */
function useOfContent(format: string, cells: Column['cells']): number {
  if (format === '@') return columnUse.mustBeText;
  // As a text, a date looks as it was written.
  if (showsDay(format) && !/^yyyy-mm-dd$/i.test(format)) return columnUse.asNumber;
  if (format) {
    return showsNumbers(format) || shownTime(format) ? columnUse.calculated : columnUse.unknown;
  }
  const figures = cells.filter(isFigure);
  if (figures.some((text) => CODE.test(text))) return columnUse.mustBeText;
  if (figures.some(isRatio)) return columnUse.asText;
  const areTimes = figures.every((text) => ANY_TIME.test(text));
  return areTimes && figures.some((text) => CLOCK_TIME.test(text))
    ? columnUse.calculated
    : columnUse.unknown;
}

function readAlike([first, ...others]: Iterable<Column>, use: number): void {
  if (!first) return;
  const { alike } = first;
  alike.uses.add(use);
  for (const { alike: joined } of others) {
    if (joined === alike) continue;
    for (const other of joined.uses) alike.uses.add(other);
    alike.columns.push(...joined.columns);
    for (const column of joined.columns) column.alike = alike;
  }
}

/** Undefined for a formula that is not understood, or is too long for the stack. */
function ifKnown<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    if (!isUnknown(error)) throw error;
    return undefined;
  }
}

function parseCell(cell: CellValue | undefined): Expression | undefined {
  if (typeof cell !== 'string' || !cell.startsWith('=')) return undefined;
  return ifKnown(() => parseFormula(cell.slice(1)));
}

/** `">="&C2` begins with ">=". */
function startOf(condition: Expression | undefined): string {
  if (condition?.kind === 'operation') return startOf(condition.left);
  return condition?.kind === 'value' ? String(condition.value) : '';
}

const isJoined = (expression: Expression | undefined) =>
  expression?.kind === 'operation' && expression.operator === '&';

/** A sign at the end is no piece: the last one of `A2&"-"` is A2. */
function lastPiece(text: Expression): Expression {
  if (text.kind !== 'operation' || text.operator !== '&') return text;
  const isSign =
    text.right.kind === 'value' && /^[^\p{L}\p{N}\s()（）]*$/u.test(`${text.right.value}`);
  return isSign ? lastPiece(text.left) : text.right;
}

class Columns {
  readonly #sheets: ReadonlyMap<string, readonly Column[]>;
  /** Columns whose days stand in keys, each with what else is known of them. */
  readonly #daysInKeys: [Column, use: number][] = [];
  #seeksKeys = false;
  /** Thousands of formulas may read the same range, so its source is kept. */
  readonly #ranges = new Map<string, Source>();
  readonly #knownUses = new WeakMap<Source, Set<number>>();

  constructor(sheets: readonly SheetContent[]) {
    this.#sheets = new Map(
      sheets.map(({ name, columns, rows }) => {
        const sheet = name.toLowerCase();
        const own = columns.map(({ header, format = '' }, at) => {
          const cells = rows.map((row) => row[at]);
          return new Column(sheet, [header, ...cells], format);
        });
        return [sheet, own] as const;
      }),
    );
  }

  get uses(): ColumnUses {
    return new Map(
      Array.from(this.#sheets, ([sheet, columns]) => [
        sheet,
        columns.map(({ alike, heading, settings }) => ({
          cells: alike.uses,
          each: settings?.map((one) => one.alike.uses),
          heading: heading?.alike.uses ?? new Set([columnUse.unknown]),
        })),
      ]),
    );
  }

  readFormulas(): void {
    for (const { sheet, cells } of Array.from(this.#sheets.values()).flat()) {
      for (const cell of cells) ifKnown(() => this.#visit(parseCell(cell), sheet));
    }
    const [[first] = []] = this.#daysInKeys;
    if (!first || !this.#seeksKeys) return;
    for (const [column, use] of this.#daysInKeys) readAlike([first, column], use);
  }

  #visit(expression: Expression | undefined, sheet: string, isCondition = false): void {
    if (expression?.kind === 'call') {
      const { name, args } = expression;
      if (READS_TEXT.test(name)) this.#read(columnUse.asText, args, sheet);
      if (COUNTS_WITH.test(name)) this.#read(columnUse.calculated, args, sheet);
      if (name === 'LEN') this.#read(columnUse.measured, args, sheet);
      if (name === 'COUNT') this.#read(columnUse.counted, args, sheet);
      this.#read(columnUse.asNumber, numbersReadBy(name, args), sheet);
      for (const [operator, ...sides] of comparisonsOf(name, args)) {
        this.#compare(operator, sides, sheet);
      }
      const conditions = conditionsOf(name, args);
      for (const [range, condition] of conditions) this.#choose(range, condition, sheet);
      for (const one of args) {
        this.#visit(
          one,
          sheet,
          conditions.some(([, condition]) => condition === one),
        );
      }
    }
    if (expression?.kind !== 'operation') return;
    const { operator, left, right } = expression;
    const sides = [left, right];
    if (/[<>=]/.test(operator)) this.#compare(operator, sides, sheet);
    else if (operator !== '&') this.#read(columnUse.calculated, sides, sheet);
    else {
      if (!isCondition) this.#read(columnUse.asText, sides, sheet);
      this.#readKey([lastPiece(left), right], sheet);
    }
    for (const one of sides) this.#visit(one, sheet);
  }

  #read(use: number, expressions: Expressions, sheet: string): void {
    for (const one of expressions) {
      const source = this.#sourceOf(one, sheet);
      const known = this.#knownUses.get(source) ?? new Set();
      const isNew = !known.has(use);
      if (isNew) for (const { alike } of source.columns) alike.uses.add(use);
      this.#knownUses.set(source, known.add(use));
      const isTotal = use === columnUse.asNumber || use === columnUse.counted;
      if (!isTotal || one?.kind !== 'reference') continue;
      this.#keepHeadings(one, sheet);
      if (isNew && one.first.row < one.last.row) this.#joinSettings(one, sheet);
    }
  }

  /** What a formula adds up are no settings. */
  #joinSettings(one: Reference, own: string): void {
    for (const column of this.#columnsOf(one, own)) {
      const { settings, cells } = column;
      if (!settings || !mayHoldHours(cells)) continue;
      readAlike([column, ...settings], columnUse.unknown);
      column.settings = undefined;
    }
  }

  /** `SUM(C:C)` would add up a year above the column as well. */
  #keepHeadings(one: Reference, own: string): void {
    const { first, last } = one;
    if (first.row > 1 || last.row === 1) return;
    for (const { heading } of this.#columnsOf(one, own)) {
      heading?.alike.uses.add(columnUse.mustBeText);
    }
  }

  /**
   * A key such as `A2&"-"&B2` is found on another sheet only if the days in both are read alike. A
   * period such as `B2&"~"&C2` is none.
   */
  #readKey(pieces: readonly Expression[], own: string): void {
    const references = pieces.filter((one) => one.kind === 'reference');
    const days = references.map((one) =>
      this.#columnsOf(one, own).filter(({ holdsDays }) => holdsDays),
    );
    if (references.length < pieces.length || days.every(({ length }) => length > 0)) return;
    for (const [at, columns] of days.entries()) {
      const { use } = this.#sourceOf(references[at], own);
      for (const column of columns) this.#daysInKeys.push([column, use]);
    }
  }

  #compare(operator: string, sides: Expressions, sheet: string): void {
    this.#seeksKeys ||= sides.some(isJoined);
    const sources = sides.map((one) => this.#sourceOf(one, sheet));
    const isOrder = /^[<>]=?$/.test(operator) && sources.every(({ columns }) => columns.size > 0);
    const { columns, use } = join(sources);
    readAlike(columns, isOrder ? Math.max(use, columnUse.asNumber) : use);
  }

  /** A condition finds numbers by their texts too, but puts only numbers in order. */
  #choose(range: Expression | undefined, condition: Expression | undefined, sheet: string): void {
    const isOrder = /^[<>](?!>)/.test(startOf(condition));
    this.#seeksKeys ||= !isOrder && isJoined(condition);
    if (isOrder) this.#read(columnUse.asNumber, [range], sheet);
    else if (condition?.kind !== 'value') {
      const sources = [range, condition].map((one) => this.#sourceOf(one, sheet));
      readAlike(join(sources).columns, columnUse.unknown);
    }
  }

  #sourceOf(expression: Expression | undefined, sheet: string): Source {
    switch (expression?.kind) {
      case 'reference':
        return this.#sourceOfCells(expression, sheet);
      case 'value':
        return given(useOfValue(expression.value));
      case 'operation':
        if (/[<>=]/.test(expression.operator)) return given(columnUse.unknown);
        return given(expression.operator === '&' ? columnUse.mustBeText : columnUse.asNumber);
      case 'call': {
        const { name, args } = expression;
        if (GIVES_TEXT.test(name)) return given(columnUse.mustBeText);
        if (givesNumber(name)) return given(columnUse.asNumber);
        const named = findNamedCell(expression, (of = sheet, row, column) => {
          return this.#sheets.get(of.toLowerCase())?.[column - 1]?.cells[row - 1];
        });
        if (named) return this.#sourceOfCells(named, sheet);
        return join(givenOn(name, args).map((one) => this.#sourceOf(one, sheet)));
      }
      default:
        return given(columnUse.unknown);
    }
  }

  #columnsOf({ sheet, first, last }: Reference, own: string): readonly Column[] {
    const columns = this.#sheets.get((sheet ?? own).toLowerCase()) ?? [];
    return columns.slice(first.column - 1, last.column);
  }

  #sourceOfCells(one: Reference, own: string): Source {
    const { sheet = own, first, last } = one;
    const columns = this.#columnsOf(one, own);
    if (first.row === last.row) {
      return join(
        columns.map((column) =>
          last.row === 1
            ? (column.heading?.own ?? given(useOfValue(column.cells[0])))
            : this.#sourceOfCell(column, first.row - 1),
        ),
      );
    }
    const place = `${first.column} ${last.column} ${sheet.toLowerCase()}`;
    const source =
      this.#ranges.get(place) ?? join(columns.map((column) => this.#sourceOfColumn(column)));
    // While a column is being read, its source is not known yet.
    if (columns.every((column) => column.source !== column.own)) this.#ranges.set(place, source);
    return source;
  }

  #sourceOfCell(column: Column, row: number): Source {
    const known = column.sources[row];
    if (known) return known;
    const expression = parseCell(column.cells[row]);
    if (!expression) return (column.sources[row] = (column.settings?.[row] ?? column).own);
    // Until it is known: a formula that reads itself has no source there.
    const unknown = given(columnUse.unknown);
    column.sources[row] = unknown;
    // Tens of thousands of cells that hand on one value fill the stack.
    const source = ifKnown(() => this.#sourceOf(expression, column.sheet)) ?? unknown;
    column.sources[row] = source;
    return source;
  }

  #sourceOfColumn(column: Column): Source {
    if (!column.source) {
      column.source = column.own;
      column.source = join(column.cells.map((_, row) => this.#sourceOfCell(column, row)));
    }
    return column.source;
  }
}

export function findColumnUses(sheets: readonly SheetContent[]): ColumnUses {
  const columns = new Columns(sheets);
  const hasFigures = sheets.some(
    (sheet) =>
      sheet.columns.some(({ header }) => isFigure(header)) ||
      sheet.rows.some((row) => row.some(isFigure)),
  );
  if (hasFigures) columns.readFormulas();
  return columns.uses;
}
