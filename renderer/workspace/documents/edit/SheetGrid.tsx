import { useMemo, useState } from 'react';
import { columnLetters } from '../../../../shared/office/cells/cellRefs.ts';
import type { EditField, EditPage } from '../../../../shared/office/edit/editPage.ts';
import { useStore } from '../../../lib/store.ts';
import { classes } from '../../../shell/classes.ts';
import { Pager } from '../Pager.tsx';
import { FIGURE } from '../preview/tableColumns.ts';
import { columnOf, findLeftOut } from './leftOutOfSums.ts';
import { type Editing, useFieldText } from './pageEditing.ts';

const ROWS_SHOWN = 40;
const COLUMNS_SHOWN = 12;

const cellStyle =
  'block size-full resize-none bg-transparent px-2 py-1 text-ellipsis caret-accent-ink ' +
  'read-only:bg-background-secondary read-only:text-text-tertiary ' +
  'focus-visible:shadow-none focus-visible:-outline-offset-1 data-edited:bg-attention data-edited:font-semibold';
const headingStyle =
  'sticky border-r border-b bg-background-secondary text-xs font-normal text-text-secondary';

const KEPT_AS_TEXT = '按文本保存，不参与计算';

interface CellProps extends Editing {
  field: EditField;
  reference: string;
  /** Whether the cell stands in a column of figures. */
  isFigure: boolean;
  isLeftOut: ReturnType<typeof findLeftOut>;
}

function Cell({ field, reference, isFigure, isLeftOut, ...editing }: CellProps) {
  const text = useFieldText(field, editing);
  const hasSign = useStore(editing.edits, (edits) => isLeftOut(field, edits));
  const shared = {
    ...text,
    'aria-label': reference,
    'aria-description': hasSign ? KEPT_AS_TEXT : undefined,
    title: hasSign ? undefined : text.value,
    className: classes(cellStyle, isFigure && 'text-end'),
  };
  // An input would join the lines at the first key.
  const input = /[\r\n]/.test(field.value) ? (
    <textarea
      {...shared}
      className={classes(shared.className, 'field-sizing-content h-auto max-h-32 min-h-full')}
    />
  ) : (
    <input {...shared} />
  );
  // The same elements with and without the sign, or the cell would lose the focus.
  return (
    <div className="group relative size-full">
      {input}
      {hasSign && (
        // A date is none until it is typed to its end.
        <div key={text.value} className="transition-opacity delay-700 starting:opacity-0">
          <span
            aria-hidden
            className="pointer-events-none absolute top-0 left-0 size-1.5 bg-background-warning [clip-path:polygon(0_0,100%_0,0_100%)]"
          />
          <span
            aria-hidden
            className="pointer-events-none absolute top-full left-0 z-3 hidden w-full rounded-sm bg-background-inverse px-2 py-1 text-xs text-text-inverse group-focus-within:block group-hover:block"
          >
            {KEPT_AS_TEXT}
          </span>
        </div>
      )}
    </div>
  );
}

/** The numbers of one group of rows or columns, from 1. */
function listGroup(group: number, size: number, total: number): number[] {
  const offset = group * size;
  return Array.from({ length: Math.min(size, total - offset) }, (_, index) => offset + index + 1);
}

/** Columns of which most cells under the heading are figures, which also the preview puts at their end. */
function findFigures({ fields }: EditPage): ReadonlySet<string> {
  const figures = new Map<string, number>();
  for (const { id, value, result = FIGURE.test(value) ? 'number' : 'text' } of fields) {
    if (!value || result === 'nothing' || /\D1$/.test(id)) continue;
    const column = columnOf(id);
    figures.set(column, (figures.get(column) ?? 0) + (result === 'number' ? 1 : -1));
  }
  return new Set(Array.from(figures).flatMap(([column, count]) => (count > 0 ? column : [])));
}

/** An empty field for each cell of the window, unless the sheet stores one. */
function pickFields(
  { fields, columns: looks = [], prefix = '' }: EditPage,
  rows: number[],
  columns: number[],
) {
  const picked = new Map<string, EditField>();
  for (const column of columns) {
    const { marks = '' } = looks.find(({ min, max }) => min <= column && column <= max) ?? {};
    for (const row of rows) {
      const id = prefix + columnLetters(column) + row;
      picked.set(id, { id, value: '', marks });
    }
  }
  for (const field of fields) if (picked.has(field.id)) picked.set(field.id, field);
  return (reference: string) => picked.get(prefix + reference)!;
}

interface SheetGridProps extends Editing {
  page: EditPage;
  grid: NonNullable<EditPage['grid']>;
}

export function SheetGrid({ page, grid, ...editing }: SheetGridProps) {
  const isLeftOut = useMemo(() => findLeftOut(page), [page]);
  const figures = useMemo(() => findFigures(page), [page]);
  const rowGroups = Math.ceil(grid.rows / ROWS_SHOWN);
  const columnGroups = Math.ceil(grid.cols / COLUMNS_SHOWN);
  const [chosenRows, setRowGroup] = useState(0);
  const [chosenColumns, setColumnGroup] = useState(0);
  // A sheet that has become smaller may have lost the chosen group.
  const rowGroup = Math.min(chosenRows, rowGroups - 1);
  const columnGroup = Math.min(chosenColumns, columnGroups - 1);
  const { rows, columns, fieldAt } = useMemo(() => {
    const rows = listGroup(rowGroup, ROWS_SHOWN, grid.rows);
    const columns = listGroup(columnGroup, COLUMNS_SHOWN, grid.cols);
    const fieldAt = pickFields(page, rows, columns);
    return { rows, columns: columns.map(columnLetters), fieldAt };
  }, [page, grid, rowGroup, columnGroup]);
  return (
    <>
      <div className="flex shrink-0 justify-between gap-3 px-3.5 pb-1">
        <Pager unit="组行" index={rowGroup} count={rowGroups} go={setRowGroup}>
          行 {rows[0]}–{rows.at(-1)}
        </Pager>
        <Pager unit="组列" index={columnGroup} count={columnGroups} go={setColumnGroup}>
          列 {columns[0]}–{columns.at(-1)}
        </Pager>
      </div>
      <div
        key={`${rowGroup} ${columnGroup}`}
        className="mx-3 mt-px mb-3 min-h-0 flex-1 scroll-pt-7 scroll-pl-12 overflow-auto rounded-[8px] bg-background-primary ring-1 ring-border-primary"
      >
        <table className="w-0 table-fixed border-separate border-spacing-0 text-sm tabular-nums">
          <thead>
            <tr className="h-7">
              <td aria-hidden className={`${headingStyle} top-0 left-0 z-2 w-12`} />
              {columns.map((column) => (
                <th key={column} scope="col" className={`${headingStyle} top-0 z-1 w-26`}>
                  {column}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row) => (
              <tr key={row}>
                <th scope="row" className={`${headingStyle} left-0 z-1 whitespace-nowrap`}>
                  {row}
                </th>
                {columns.map((column) => (
                  <td key={column} className="h-px border-r border-b p-0">
                    <Cell
                      field={fieldAt(column + row)}
                      reference={column + row}
                      isFigure={figures.has(column)}
                      isLeftOut={isLeftOut}
                      {...editing}
                    />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </>
  );
}
