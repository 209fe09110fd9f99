import { type ComponentProps, type ReactNode, useRef, useState } from 'react';
import { classes } from '../classes.ts';
import { moveByArrows } from './arrowKeys.ts';
import { useNearRows } from './useNearRows.ts';

const ROW_PX = 34;

interface LongTableProps {
  label?: string;
  /** The classes that lay out the cells of a row. */
  columns: string;
  /** The heads of the columns. */
  children: ReactNode;
  rowPx?: number;
  count: number;
  drawRow: (place: number) => ReactNode;
}

/** However many rows there are, only those near the window are drawn. */
export function LongTable({
  label,
  columns,
  children,
  rowPx = ROW_PX,
  count,
  drawRow,
}: LongTableProps) {
  const body = useRef<HTMLTableSectionElement>(null);
  const places = useNearRows(body, rowPx, count);
  return (
    <table
      aria-label={label}
      aria-rowcount={count + 1}
      className="@container block text-sm tabular-nums"
    >
      <thead className="sticky top-0 z-1 block border-b bg-background-primary text-xs text-text-tertiary">
        <tr
          aria-rowindex={1}
          className={classes(columns, 'h-8 items-center text-left [&>th]:font-normal')}
        >
          {children}
        </tr>
      </thead>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys are those of its buttons */}
      <tbody
        ref={body}
        className="relative mt-1 block"
        style={{ height: count * rowPx }}
        onKeyDown={(event) => moveByArrows(event, '[data-row-name]')}
      >
        {places.map(drawRow)}
      </tbody>
    </table>
  );
}

interface LongTableRowProps {
  columns: string;
  /** Which row it is, from 0. */
  place: number;
  rowPx?: number;
  /**
   * Draws the buttons over the end of the row while the mouse or the keyboard is there. Where the
   * last column must stay free, `columns` sets `--row-actions-end`.
   */
  actions?: (() => ReactNode) | undefined;
  children: ReactNode;
}

export function LongTableRow({
  columns,
  place,
  rowPx = ROW_PX,
  actions,
  children,
}: LongTableRowProps) {
  // Most rows are never used: their buttons would be most of what the table draws.
  const [isUsed, setUsed] = useState(false);
  const use = () => setUsed(true);
  return (
    <tr
      aria-rowindex={place + 2}
      style={{ top: place * rowPx, height: rowPx }}
      className={classes(
        columns,
        'group/row absolute inset-x-0 items-center rounded-md text-text-secondary hover:bg-background-secondary has-focus-visible:bg-background-secondary',
      )}
      // React misses "enter" when the row under the mouse has just given way to this one.
      onPointerOver={use}
      onFocus={use}
    >
      {children}
      {isUsed && actions && (
        <td className="absolute inset-y-0 right-(--row-actions-end,0px) flex items-center rounded-md bg-background-secondary px-1 opacity-0 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100">
          {actions()}
        </td>
      )}
    </tr>
  );
}

/** The first cell, whose button opens the row. The arrows go from one to the next. */
export const LongTableName = ({ className, ...rest }: ComponentProps<'button'>) => (
  <td className="h-full min-w-0 text-text-primary">
    <button
      type="button"
      data-row-name
      className={classes(
        'flex h-full w-full min-w-0 cursor-pointer items-center gap-2 rounded-md text-left disabled:cursor-default',
        className,
      )}
      {...rest}
    />
  </td>
);
