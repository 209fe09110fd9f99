import { columnLetters, findCellPlace, LAST_COLUMN, LAST_ROW } from '../cells/cellRefs.ts';
import { CellError, UnknownResult, type Value } from './formulaValues.ts';

/** A part of a reference that `$` has fixed does not move with a copied formula. */
export interface Corner {
  readonly row: number;
  readonly column: number;
  readonly isRowFixed: boolean;
  readonly isColumnFixed: boolean;
}

export interface Reference {
  readonly kind: 'reference';
  /** A reference without a sheet means that of its formula. */
  readonly sheet: string | undefined;
  readonly first: Corner;
  readonly last: Corner;
}

export type Expression =
  | Reference
  | { readonly kind: 'value'; readonly value: Value }
  | { readonly kind: 'name'; readonly name: string }
  /** An argument that was left out is undefined. */
  | { readonly kind: 'call'; readonly name: string; readonly args: (Expression | undefined)[] }
  | {
      readonly kind: 'operation';
      readonly operator: string;
      readonly left: Expression;
      readonly right: Expression;
    };

const CELL = String.raw`\$?[A-Za-z]{1,3}\$?[1-9]\d*`;
const COLUMN = String.raw`\$?[A-Za-z]{1,3}`;
const ROW = String.raw`\$?[1-9]\d*`;
const WORD = String.raw`[\p{L}_\\][\p{L}\p{N}_.]*`;
const TOKEN = new RegExp(
  [
    String.raw`\s+`,
    `(?<text>"(?:[^"]|"")*")`,
    `(?<reference>(?:(?:'(?:[^']|'')+'|[\\p{L}\\p{N}_.]+)!)?(?:${CELL}(?::${CELL})?|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?![\\p{L}\\p{N}_.(!:]))`,
    String.raw`(?<number>(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][-+]?\d+)?)`,
    String.raw`(?<error>#(?:N\/A|DIV\/0!|VALUE!|REF!|NAME\?|NUM!|NULL!))`,
    `(?<call>${WORD})\\(`,
    `(?<name>${WORD})`,
    // The columns of a table stand behind its name.
    String.raw`\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]`,
    String.raw`(?<sign><=|>=|<>|[-+*\/^&=<>%(),])`,
  ].join('|'),
  'uy',
);

const ANY_TOKEN = new RegExp(TOKEN, 'gu');

/** The loosest binding comes first. */
const levels = [['=', '<>', '<', '>', '<=', '>='], ['&'], ['+', '-'], ['*', '/'], ['^']];

type Token = Readonly<Record<string, string | undefined>>;

function readTokens(formula: string): Token[] {
  const tokens: Token[] = [];
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < formula.length) {
    const found = TOKEN.exec(formula);
    if (!found) throw new UnknownResult();
    if (found[0].trim()) tokens.push(found.groups!);
  }
  return tokens;
}

/** Texts, names and what stands in brackets may look like references but are none. */
const NAME = String.raw`[\p{L}\p{N}_.\\?]+`;
const REFERENCES = new RegExp(
  [
    `"(?:[^"]|"")*"`,
    `(?<sheet>(?:'(?:[^']|'')+'|(?:\\[\\d+\\])?${NAME}(?::${NAME})?)!)?(?<cells>${CELL}(?::${CELL})?|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?![\\p{L}\\p{N}_.(!])`,
    String.raw`\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]`,
    NAME,
  ].join('|'),
  'gu',
);

/**
 * The formula with other cells in it, also one that is not understood. `change` gets those of each
 * reference, such as `B$2:B9`, with the sheet that it names, and whether a range begins there whose
 * end is worked out, as in `OFFSET(B2,0,0,9)` and `B2:INDEX(B:B,9)`.
 */
export function replaceReferences(
  formula: string,
  change: (cells: string, sheet: string | undefined, isBeginning: boolean) => string,
): string {
  return formula.replace(REFERENCES, (whole: string, ...found: unknown[]) => {
    const { sheet = '', cells } = found.at(-1) as Token;
    if (!cells || readReference(cells).kind !== 'reference') return whole;
    const name = sheet.slice(0, -1).replace(/^'(.*)'$/su, '$1');
    const start = found.at(-3) as number;
    const isBeginning =
      formula[start + whole.length] === ':' || /OFFSET\($/i.test(formula.slice(0, start));
    return sheet + change(cells, name.replaceAll("''", "'") || undefined, isBeginning);
  });
}

export const movedFormula = (formula: string, down: number, right: number): string =>
  replaceReferences(formula, (cells) =>
    cells
      .replace(/(?<![$A-Z])[A-Z]+/gi, (letters) => {
        const [, column = 0] = findCellPlace(`${letters.toUpperCase()}1`) ?? [];
        return columnLetters(column + right);
      })
      .replace(/(?<![$\d])\d+/g, (row) => String(Number(row) + down)),
  );

/** Whether a formula is the one above it, filled down. */
export const goesOnFrom = (above: string, formula: string): boolean =>
  above !== '' && formula !== '' && movedFormula(above, 1, 0) === formula;

function readCorner(text: string, edge: 'first' | 'last'): Corner {
  const [, fixedColumn, letters = '', fixedRow, digits = ''] =
    /^(\$?)([A-Z]*)(\$?)(\d*)$/.exec(text.toUpperCase()) ?? [];
  const end = edge === 'first' ? 1 : undefined;
  const [, column = 0] = findCellPlace(`${letters || 'A'}1`) ?? [];
  return {
    row: digits ? Number(digits) : (end ?? LAST_ROW),
    column: letters ? column : (end ?? LAST_COLUMN),
    // A whole column has no rows that could move.
    isRowFixed: !digits || (letters ? Boolean(fixedRow) : Boolean(fixedColumn)),
    isColumnFixed: !letters || Boolean(fixedColumn),
  };
}

const isOnSheet = ({ row, column }: Corner) => row <= LAST_ROW && column <= LAST_COLUMN;

function readReference(text: string): Reference | { kind: 'name'; name: string } {
  const [, quoted, plain, range = ''] = /^(?:(?:'(.+)'|([^!']+))!)?([^!]+)$/su.exec(text) ?? [];
  const [start = '', end = start] = range.split(':');
  const [first, last] = [readCorner(start, 'first'), readCorner(end, 'last')];
  // No cell lies beyond XFD1048576, so YTD2026 is a name.
  if (!isOnSheet(first) || !isOnSheet(last)) return { kind: 'name', name: text };
  return { kind: 'reference', sheet: quoted?.replaceAll("''", "'") ?? plain, first, last };
}

/** Also a formula that is not understood names its cells and ranges. */
export function findReferences(formula: string): (Reference & { readonly isRange: boolean })[] {
  return Array.from(formula.matchAll(ANY_TOKEN)).flatMap(({ groups }) => {
    const text = groups!['reference'] ?? '';
    const found = text && readReference(text);
    return found && found.kind === 'reference' ? { ...found, isRange: text.includes(':') } : [];
  });
}

/** Fails with `UnknownResult` where a formula is not understood. */
export function parseFormula(formula: string): Expression {
  const tokens = readTokens(formula);
  let next = 0;
  const take = (...signs: string[]): string | undefined => {
    const sign = tokens[next]?.['sign'];
    if (sign === undefined || !signs.includes(sign)) return undefined;
    next += 1;
    return sign;
  };

  const expression = (level = 0): Expression => {
    const known = levels[level];
    if (!known) return signed();
    let left = expression(level + 1);
    for (let operator; (operator = take(...known));) {
      left = { kind: 'operation', operator, left, right: expression(level + 1) };
    }
    return left;
  };
  const signed = (): Expression => {
    const sign = take('-', '+');
    if (sign === '+') return signed();
    if (sign) {
      const left: Expression = { kind: 'value', value: -1 };
      return { kind: 'operation', operator: '*', left, right: signed() };
    }
    let value = operand();
    while (take('%')) {
      const right: Expression = { kind: 'value', value: 100 };
      value = { kind: 'operation', operator: '/', left: value, right };
    }
    return value;
  };
  const list = (): (Expression | undefined)[] => {
    if (take(')')) return [];
    const args: (Expression | undefined)[] = [];
    for (;;) {
      const sign = tokens[next]?.['sign'];
      args.push(sign === ',' || sign === ')' ? undefined : expression());
      if (take(')')) return args;
      if (!take(',')) throw new UnknownResult();
    }
  };
  const operand = (): Expression => {
    if (take('(')) {
      const inner = expression();
      if (!take(')')) throw new UnknownResult();
      return inner;
    }
    const token = tokens[next];
    next += 1;
    if (token?.['reference']) return readReference(token['reference']);
    if (token?.['call']) return { kind: 'call', name: functionName(token['call']), args: list() };
    if (token?.['name']) return { kind: 'name', name: token['name'] };
    return { kind: 'value', value: readValue(token) };
  };

  const whole = expression();
  if (next < tokens.length) throw new UnknownResult();
  return whole;
}

/** In a file, later functions carry a prefix. */
const functionName = (name: string) => name.toUpperCase().replace(/^_XLFN\.(?:_XLWS\.)?/, '');

function readValue(token: Token | undefined): Value {
  if (token?.['text']) return token['text'].slice(1, -1).replaceAll('""', '"');
  if (token?.['number']) return Number(token['number']);
  if (token?.['error']) return new CellError(token['error']);
  throw new UnknownResult();
}
