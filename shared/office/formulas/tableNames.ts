/** Formulas can name the columns of a table instead of their cells, as in `SUM(订单[金额])`. */
import type { Document } from '@xmldom/xmldom';
import { type CellPlace, columnLetters, findCellPlace } from '../cells/cellRefs.ts';
import { type OfficePackage, readPartRelationships, readXmlPart } from '../officePackage.ts';
import { cellText, xmlElements } from '../xmlParts.ts';

interface NamedTable {
  readonly sheet: string;
  /** Headings and totals lie outside of these corners. */
  readonly first: CellPlace;
  readonly last: CellPlace;
  readonly columns: readonly string[];
}

/** The names of tables and of their columns are in lower case. */
export type NamedTables = ReadonlyMap<string, NamedTable>;

export function readTable(part: Document, sheet: string): [name: string, table: NamedTable][] {
  const table = part.documentElement;
  const [first, last = first] = (table?.getAttribute('ref') ?? '').split(':').map(findCellPlace);
  if (!table || !first || !last) return [];
  const headings = table.getAttribute('headerRowCount') === '0' ? 0 : 1;
  const totals = Number(table.getAttribute('totalsRowCount')) || 0;
  const columns = xmlElements(table, 'tableColumn').map((column) =>
    cellText(column.getAttribute('name') ?? '').toLowerCase(),
  );
  const name = table.getAttribute('displayName') || table.getAttribute('name') || '';
  const cells = {
    first: [first[0] + headings, first[1]] as const,
    last: [last[0] - totals, last[1]] as const,
  };
  return [[name.toLowerCase(), { sheet, columns, ...cells }]];
}

/** A table that cannot be read has no name. */
export async function readNamedTables(
  file: OfficePackage,
  sheets: Iterable<readonly [path: string, name: string]>,
): Promise<NamedTables> {
  const tables: [string, NamedTable][] = [];
  for (const [path, name] of sheets) {
    const targets = await readPartRelationships(file, path).catch(() => new Map<string, string>());
    for (const target of targets.values()) {
      if (!target.startsWith('xl/tables/')) continue;
      const part = await readXmlPart(file, target).catch(() => null);
      if (part) tables.push(...readTable(part, name));
    }
  }
  return new Map(tables);
}

const LETTER = String.raw`(?:'.|[^'[\]])`;
/** Texts and quoted names of sheets stay as they are. */
const TABLE_CELLS = new RegExp(
  String.raw`"(?:[^"]|"")*"|'(?:[^']|'')*'|(?<![\p{L}\p{N}_.\\])([\p{L}_\\][\p{L}\p{N}_.]*)\[((?:${LETTER}|\[${LETTER}*\])*)\]`,
  'gu',
);
const INNER = new RegExp(String.raw`\[(${LETTER}*)\]`, 'gu');

function findCells(
  { sheet, first, last, columns }: NamedTable,
  inner: string,
  row: number,
): string | undefined {
  const parts = inner.startsWith('[')
    ? Array.from(inner.matchAll(INNER), ([, part = '']) => part)
    : [inner];
  const isThisRow = parts.some((part) => /^#this row$/i.test(part));
  const named = parts.filter((part) => part && !/^#(?:this row|data)$/i.test(part));
  const places = named.map((part) =>
    columns.indexOf(part.replaceAll(/'(.)/g, '$1').trim().toLowerCase()),
  );
  const isInside = !isThisRow || (first[0] <= row && row <= last[0]);
  if (!isInside || places.includes(-1)) return undefined;
  const [left, right] = places.length > 0 ? places : [0, columns.length - 1];
  const corner = (place: number, line: number) =>
    `$${columnLetters(first[1] + place)}${isThisRow ? row : `$${line}`}`;
  const range = `${corner(left!, first[0])}:${corner(right ?? left!, last[0])}`;
  return `'${sheet.replaceAll("'", "''")}'!${range}`;
}

/** Gives the formula of a cell in this row plain references, as far as its tables are known. */
export function spellOutTables(formula: string, row: number, tables: NamedTables): string {
  if (tables.size === 0 || !formula.includes('[')) return formula;
  return formula.replace(TABLE_CELLS, (whole, name: string | undefined, inner: string) => {
    const table = name && tables.get(name.toLowerCase());
    return (table && findCells(table, inner, row)) || whole;
  });
}
