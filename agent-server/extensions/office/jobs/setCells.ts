import type { CellChange } from '../../../../shared/office/edit/changeWorkbook.ts';
import { changeWorkbookFile } from './changeWorkbookFile.ts';

export const setCells = (
  bytes: Uint8Array,
  sheet: string | undefined,
  cells: readonly CellChange[],
) => changeWorkbookFile(bytes, sheet, { cells });
