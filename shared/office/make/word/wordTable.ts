import { Paragraph, Table, TableCell, TableRow } from 'docx';
import type { Tokens } from 'marked';
import { holdsFigures, shareWidth } from '../measure.ts';
import { plainText } from './markdownTokens.ts';
import { type Room, wordRuns } from './wordRuns.ts';
import { TABLE_POINTS, thinLine, tinted } from './wordStyles.ts';

const EM = TABLE_POINTS * 20;
const PADDING = { top: 60, bottom: 60, left: 110, right: 110 };
const MOST_COLUMNS = 20;
const SIDES = ['top', 'bottom', 'left', 'right', 'insideHorizontal', 'insideVertical'];

export function wordTable(
  { header, rows, align }: Tokens.Table,
  room: Room,
  indent: number,
): Table {
  if (header.length > MOST_COLUMNS) {
    throw new Error(
      `A table has ${header.length} columns; a page holds ${MOST_COLUMNS}. Split it.`,
    );
  }
  const columns = header.map((_, at) => [header, ...rows].map((row) => plainText(row[at]!.tokens)));
  const padding = PADDING.left + PADDING.right;
  const widths = shareWidth(columns, room.width / EM, padding / EM + 0.3).map((width) =>
    Math.floor(width * EM),
  );
  const alignments = columns.map(
    (cells, at) => align[at] ?? (holdsFigures(cells.slice(1)) ? 'right' : 'left'),
  );
  const toCell = ({ tokens, header: isHeading }: Tokens.TableCell, at: number) =>
    new TableCell({
      width: { size: widths[at]!, type: 'dxa' },
      verticalAlign: 'center',
      ...(isHeading && { shading: tinted }),
      children: [
        new Paragraph({
          style: isHeading ? 'TableHeading' : 'TableText',
          alignment: alignments[at]!,
          children: wordRuns(tokens, { ...room, width: widths[at]! - padding }),
        }),
      ],
    });
  return new Table({
    width: { size: room.width, type: 'dxa' },
    indent: { size: indent, type: 'dxa' },
    columnWidths: widths,
    layout: 'fixed',
    margins: PADDING,
    borders: Object.fromEntries(SIDES.map((side) => [side, thinLine])),
    rows: [header, ...rows].map(
      (cells) =>
        new TableRow({
          cantSplit: true,
          ...(cells === header && { tableHeader: true }),
          children: cells.map(toCell),
        }),
    ),
  });
}
