/** Rows and columns count from 1. */
export type CellPlace = readonly [row: number, column: number];

export const LAST_ROW = 1_048_576;
export const LAST_COLUMN = 16_384;

export function findCellPlace(reference: string): CellPlace | undefined {
  const [, letters, row] = /^([A-Z]{1,3})([1-9]\d*)$/.exec(reference) ?? [];
  if (!letters) return undefined;
  const column = letters.split('').reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
  return [Number(row), column];
}

export function parseCellRef(reference: string): CellPlace {
  const place = findCellPlace(reference);
  if (!place) throw new Error('暂不支持缺少单元格坐标的表格。');
  return place;
}

/** Answers the corners of a range such as A1:C3; a single cell is both. */
export function parseCellRange(range: string): [first: CellPlace, last: CellPlace] {
  const references = range.split(':');
  return [parseCellRef(references[0] ?? ''), parseCellRef(references.at(-1) ?? '')];
}

export function columnLetters(column: number): string {
  if (column <= 0) return '';
  const last = String.fromCharCode(65 + ((column - 1) % 26));
  return columnLetters(Math.floor((column - 1) / 26)) + last;
}
