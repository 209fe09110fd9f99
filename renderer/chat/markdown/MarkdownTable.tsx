/*
 * Draws one parsed Markdown table. The body rows come in groups, each with its own tbody, and more
 * than one group makes the table long. A long table takes its column widths from the header and
 * first group alone, so rows added to later groups leave them as they are. Header and body rows
 * pass through the same memoised row, which hands each cell's text to drawText.
 */
import type { Tokens } from 'marked';
import { createElement, type CSSProperties, memo } from 'react';
import { drawText } from './markdownInline.tsx';
import { inGroups, type Reading } from './markdownText.ts';

/** A longer text is not squeezed into a narrow column: the table rather scrolls. */
const SHORT_CELL = 24;

function cellStyle({ text, align }: Tokens.TableCell): CSSProperties {
  return {
    ...(align && { textAlign: align }),
    ...(text.length > SHORT_CELL && { minWidth: 'var(--ov-wide-cell, 160px)' }),
  };
}

interface RowProps {
  as: 'td' | 'th';
  cells: readonly Tokens.TableCell[];
  reading: Reading;
}

/**
 * Cells are compared by their text, not by identity: a table that is read anew redraws only rows
 * whose text or reading changed.
 */
const Row = memo(
  function Row({ as, cells, reading }: RowProps) {
    const drawn = cells.map((cell) => drawText(as, cell.text, reading, cellStyle(cell)));
    return createElement('tr', null, ...drawn);
  },
  (before, after) =>
    before.reading === after.reading &&
    before.cells.length === after.cells.length &&
    before.cells.every((cell, index) => cell.text === after.cells[index]?.text),
);

const CHARACTER_PX = 8;
const CELL_PADDING_PX = 24;
const NARROWEST_PX = 64;
const WIDEST_PX = 320;

/**
 * A browser finds the widths of columns by looking at every row, after each change. Those of a
 * long table are told from its first rows instead.
 */
function fixedColumns(rows: readonly (readonly Tokens.TableCell[])[]) {
  // A cell that a row lacks counts as length 0. With longest texts of 2, 10 and 60 signs the
  // columns get 64 (raised from 40), 104 and 320 (cut from 504).
  const widths = (rows[0] ?? []).map((_, column) => {
    const longest = Math.max(...rows.map((cells) => cells[column]?.text.length ?? 0));
    return Math.min(WIDEST_PX, Math.max(NARROWEST_PX, longest * CHARACTER_PX + CELL_PADDING_PX));
  });
  // The widths serve as shares of the room, and their sum as the least width in pixels. The zero
  // replaces the 160px that cellStyle falls back to.
  return {
    '--ov-columns': widths.map((width) => `minmax(0, ${width}fr)`).join(' '),
    '--ov-wide-cell': 0,
    minWidth: widths.reduce((sum, width) => sum + width, 0),
  };
}

export function MarkdownTable({ table, reading }: { table: Tokens.Table; reading: Reading }) {
  const groups = inGroups(table.rows);
  const [first = []] = groups;
  const isLong = groups.length > 1;
  return (
    <div className="ov-table">
      <table
        data-long={isLong || undefined}
        style={isLong ? fixedColumns([table.header, ...first]) : undefined}
      >
        <thead>
          <Row as="th" cells={table.header} reading={reading} />
        </thead>
        {groups.map((rows, group) => (
          <tbody key={group}>
            {rows.map((cells, index) => (
              <Row key={index} as="td" cells={cells} reading={reading} />
            ))}
          </tbody>
        ))}
      </table>
    </div>
  );
}
