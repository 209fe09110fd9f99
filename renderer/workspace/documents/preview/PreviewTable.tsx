import { useMemo } from 'react';
import type { TableRows } from '../../../../shared/office/preview/previewModel.ts';
import { LongList } from '../LongList.tsx';
import { MarkedText } from './MarkedText.tsx';
import { measureColumns } from './tableColumns.ts';

const CELLS_PER_BATCH = 300;
/** The padding of a cell and a little air, in the width of a digit. */
const PADDING_LETTERS = 2.5;

export function PreviewTable({ rows }: { rows: TableRows }) {
  const columns = useMemo(() => measureColumns(rows), [rows]);
  const widths = columns.map(({ letters }) => letters + PADDING_LETTERS);
  const total = widths.reduce((sum, width) => sum + width, 0);
  const drawRow = (row: readonly string[], rowIndex: number) => (
    <tr
      key={rowIndex}
      className={rowIndex === 0 ? 'border-border-secondary text-text-secondary' : ''}
    >
      {row.map((text, index) => (
        <td key={index} className={columns[index]!.figures > 0 ? 'text-end' : undefined}>
          <MarkedText text={text} />
        </td>
      ))}
      {row.length < columns.length && <td aria-hidden colSpan={columns.length - row.length} />}
    </tr>
  );
  return (
    <div className="my-4 overflow-x-auto">
      <table
        style={{ width: `${total}ch` }}
        className="min-w-full table-fixed text-sm whitespace-pre-wrap tabular-nums [&_td]:h-[33px] [&_td]:px-2 [&_td]:py-1.5 [&_td]:align-top [&_td:first-child]:ps-0 [&_td:last-child]:pe-0 [&_tr]:border-b"
      >
        <colgroup>
          {widths.map((width, index) => (
            <col key={index} style={{ width: `${width}ch` }} />
          ))}
        </colgroup>
        <LongList
          isTable
          items={rows}
          batchSize={Math.ceil(CELLS_PER_BATCH / Math.max(1, columns.length))}
          itemHeight={33}
          draw={drawRow}
        />
      </table>
    </div>
  );
}
