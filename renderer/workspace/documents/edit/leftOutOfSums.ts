import { numberTyped } from '../../../../shared/office/cells/amounts.ts';
import type { EditField, EditPage } from '../../../../shared/office/edit/editPage.ts';

const AMOUNT = /^[-+]?\s*[¥￥$€£]?\s*[\d.,，]+\s*(?:%|[万亿]?元?)$/;

/** The columns that hold more numbers than texts which look like some. */
export function findNumberColumns({ fields, prefix = '' }: EditPage): ReadonlySet<string> {
  const weights = new Map<string, number>();
  for (const { id, value, isText, locked } of fields) {
    // Dates and times are no amounts.
    const isNumber =
      !isText &&
      value !== '' &&
      (value.startsWith('=') || (!locked && !Number.isNaN(Number(value))));
    if (!isNumber && !AMOUNT.test(value)) continue;
    const column = id.slice(prefix.length).replace(/\d+$/, '');
    weights.set(column, (weights.get(column) ?? 0) + (isNumber ? 1 : -1));
  }
  return new Set(Array.from(weights).flatMap(([column, weight]) => (weight > 0 ? column : [])));
}

/** Whether a cell holds as a text what its reader takes for a number or a formula. */
export function isLeftOutOfSums(
  { value, isText = false, locked, marks = '' }: EditField,
  text: string,
  isAmongNumbers: boolean,
): boolean {
  if (locked || text === '') return false;
  const staysText = text === value ? isText : numberTyped(text, marks) === undefined;
  return staysText && (/^=./.test(text) || (isAmongNumbers && AMOUNT.test(text)));
}
