import type { TableRows } from '../../../../shared/office/preview/previewModel.ts';
import { STRUCK } from '../../../../shared/office/struckText.ts';

export const FIGURE = /^[-−+]?[¥￥$]?\d[\d,]*(?:\.\d+)?(?:[eE][-+]?\d+)?%?$/;
const WIDE_CHARACTERS = /[\u2E80-\uFFFF]/g;
const NARROWEST_LETTERS = 4;
const WIDEST_LETTERS = 28;

export interface TableColumn {
  /** Room for so many digits. */
  letters: number;
  /** Above 0 when most of its cells under the heading are figures. */
  figures: number;
}

function countLetters(text: string): number {
  const line = text.slice(0, WIDEST_LETTERS).split('\n', 1)[0]!;
  return line.length + (line.match(WIDE_CHARACTERS)?.length ?? 0) * 0.8;
}

/** Looks at all rows, so that no column moves when further rows are drawn. */
export function measureColumns(rows: TableRows): TableColumn[] {
  const columns: TableColumn[] = [];
  for (const [rowIndex, row] of rows.entries()) {
    for (const [index, marked] of row.entries()) {
      const text = marked.replaceAll(STRUCK, '');
      const column = (columns[index] ??= { letters: NARROWEST_LETTERS, figures: 0 });
      if (!text) continue;
      column.letters = Math.min(WIDEST_LETTERS, Math.max(column.letters, countLetters(text)));
      if (rowIndex > 0) column.figures += FIGURE.test(text) ? 1 : -1;
    }
  }
  return columns;
}
