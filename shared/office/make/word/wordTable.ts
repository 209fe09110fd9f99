import { Paragraph, Table, TableCell, TableRow } from 'docx';
import type { Tokens } from 'marked';
import { holdsFigures, shareWidth } from '../measure.ts';
import { plainText } from './markdownTokens.ts';
import { type Room, wordRuns } from './wordRuns.ts';
import { TABLE_POINTS, TEXT_WIDTH, thinLine, tinted } from './wordStyles.ts';

/** A table with many columns gets smaller, in points, before its words and figures break. */
const USUAL_SIZES = [TABLE_POINTS, 9, 8];
const SIZES = [...USUAL_SIZES, 7];
/** Rows that are filled in by hand are higher. */
const ROOM_TO_WRITE = { value: 520, rule: 'atLeast' } as const;
const IS_OPEN = /(?:^|[:：])\s*$/;
/** A column for remarks is often left empty for good. */
const REMARKS = /备注|说明|notes?$|remarks?|comments?|bemerkung|anmerkung/i;
const MOST_COLUMNS = 20;
const SIDES = ['top', 'bottom', 'left', 'right', 'insideHorizontal', 'insideVertical'];

const columnsOf = ({ header, rows }: Tokens.Table) =>
  header.map((_, at) => [header, ...rows].map((row) => plainText(row[at]!.tokens)));

function fitColumns(columns: readonly string[][], width: number, points: number) {
  const em = points * 20;
  const padding = points * 11;
  const { widths, isCramped } = shareWidth(columns, width / em, (2 * padding) / em + 0.3);
  return { points, padding, isCramped, widths: widths.map((width) => Math.floor(width * em)) };
}

export function needsLandscape(table: Tokens.Table): boolean {
  const columns = columnsOf(table);
  return USUAL_SIZES.every((points) => fitColumns(columns, TEXT_WIDTH.portrait, points).isCramped);
}

/** Markdown leaves out what stands behind the last column. */
function refuseLostCells({ header, raw }: Tokens.Table): void {
  const cellsOf = (line: string) => line.replace(/^\s*\|/, '').split(/(?<!\\)\|/);
  const lines = raw.split('\n');
  const row = lines.find((line) => cellsOf(line).slice(header.length).join('').trim());
  if (!row) return;
  throw new Error(
    `This row has more cells than its table has columns: ${row}\nIf | belongs to a text, write \\|.`,
  );
}

export function wordTable(table: Tokens.Table, room: Room, indent: number): Table {
  const { header, rows, align } = table;
  if (header.length > MOST_COLUMNS) {
    throw new Error(
      `A table has ${header.length} columns; a page holds ${MOST_COLUMNS}. Split it.`,
    );
  }
  refuseLostCells(table);
  const columns = columnsOf(table);
  const fits = (points: number) => !fitColumns(columns, room.width, points).isCramped;
  const points = SIZES.find(fits) ?? SIZES.at(-1)!;
  const { padding, widths } = fitColumns(columns, room.width, points);
  const look = points === TABLE_POINTS ? {} : { size: points * 2 };
  const figures = columns.map((cells) => holdsFigures(cells.slice(1)));
  // Beside texts, the first column only counts the rows.
  const isRight = (at: number) => figures[at] && (at > 0 || figures.every(Boolean));
  const toCell = ({ tokens }: Tokens.TableCell, at: number, isHeading: boolean) =>
    new TableCell({
      width: { size: widths[at]!, type: 'dxa' },
      verticalAlign: 'center',
      ...(isHeading && { shading: tinted }),
      children: [
        new Paragraph({
          style: isHeading ? 'TableHeading' : 'TableText',
          alignment: align[at] ?? (isRight(at) ? 'right' : 'left'),
          run: look,
          children: wordRuns(tokens, { ...room, width: widths[at]! - 2 * padding }, look),
        }),
      ],
    });
  const isForm = columns.some(
    ([heading, ...cells]) => !REMARKS.test(heading!) && cells.every((cell) => IS_OPEN.test(cell)),
  );
  const blank = columns.map(([heading]) => !heading!.trim());
  // A form begins with its first prompt and the room beside it.
  const headings = isForm && blank.includes(true, 1) ? undefined : header;
  const toRow = (cells: Tokens.TableCell[]) => {
    const isHeading = cells === headings;
    const isHigh = !isHeading && (isForm || cells.every(({ text }) => !text.trim()));
    return new TableRow({
      cantSplit: true,
      ...(isHeading && { tableHeader: true }),
      ...(isHigh && { height: ROOM_TO_WRITE }),
      children: cells.map((cell, at) => toCell(cell, at, isHeading)),
    });
  };
  return new Table({
    width: { size: room.width, type: 'dxa' },
    indent: { size: indent, type: 'dxa' },
    columnWidths: widths,
    layout: 'fixed',
    margins: { top: 60, bottom: 60, left: padding, right: padding },
    borders: Object.fromEntries(SIDES.map((side) => [side, thinLine])),
    rows: (blank.includes(false) || rows.length === 0 ? [header, ...rows] : rows).map(toRow),
  });
}
