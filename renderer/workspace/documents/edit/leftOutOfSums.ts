import { numberTyped } from '../../../../shared/office/cells/amounts.ts';
import { dateInCell } from '../../../../shared/office/cells/typedDates.ts';
import type { EditField, EditPage, Edits } from '../../../../shared/office/edit/editPage.ts';

const AMOUNT = /^[-+]?\s*[¥￥$€£]?\s*[\d.,，]+\s*(?:%|[万亿]?元?)$/;
/** The marks of dates and times, as `typedMarks` gives them. */
const OF_DATES = /[-:]/;
/** 12月30日, 9点半 or "30 Dec", but no address and no note below a list. */
const DATE =
  /^(?=.*\d)(?:[\d\s.,/:：年月日号时点分半上下午-]|\b(?:[ap]m|jan|feb|ma[ry]|apr|ju[nl]|aug|sep|oct|nov|dec)\w*\b)+$/i;

const above = (id: string) => id.replace(/\d+$/, (row) => String(Number(row) - 1));
export const columnOf = (id: string) => id.slice(id.lastIndexOf('#') + 1).replace(/\d+$/, '');

/** Whether `text` is stored as a number in a cell with these marks; dates are numbers too. */
const isNumber = (text: string, marks: string) =>
  numberTyped(text, marks) !== undefined || dateInCell(text, marks) !== undefined;

/** The columns that hold more numbers than texts which look like some. */
function findNumberColumns({ fields }: EditPage): ReadonlySet<string> {
  const weights = new Map<string, number>();
  for (const { id, value, isText, locked } of fields) {
    // Dates and times are no amounts.
    const isNumber =
      !isText &&
      value !== '' &&
      (value.startsWith('=') || (!locked && !Number.isNaN(Number(value))));
    if (!isNumber && !AMOUNT.test(value)) continue;
    const column = columnOf(id);
    weights.set(column, (weights.get(column) ?? 0) + (isNumber ? 1 : -1));
  }
  return new Set(Array.from(weights).flatMap(([column, weight]) => (weight > 0 ? column : [])));
}

/** Whether a cell has, or will have, a text that its reader takes for a number, date or formula. */
export function findLeftOut(page: EditPage): (field: EditField, edits: Edits) => boolean {
  const numberColumns = findNumberColumns(page);
  const dateColumns = new Set<string>();
  const stored = new Map<string, string>();
  for (const { id, value, isText, marks = '' } of page.fields) {
    stored.set(id, marks);
    if (value && !isText && OF_DATES.test(marks)) dateColumns.add(columnOf(id));
  }

  /** What `marksAfter` found with the latest edits, since each new row asks for all those above it. */
  const found = new Map<string, string>();
  let latest: Edits | undefined;
  /**
   * The marks of a cell once it is stored: a date takes over the format of the cell above, and a new
   * cell the one that the two above it share.
   */
  const marksAfter = (edits: Edits, id: string, own = stored.get(id) ?? ''): string => {
    const text = edits.get(id);
    if (!text || own === '@' || isNumber(text, own)) return own;
    if (latest !== edits) found.clear();
    latest = edits;
    const known = found.get(id);
    if (known !== undefined) return known;
    const next = marksAfter(edits, above(id));
    const isShared = !stored.has(id) && next === marksAfter(edits, above(above(id)));
    const takesOver = isShared ? isNumber(text, next) : dateInCell(text, next) !== undefined;
    const marks = takesOver ? next : own;
    found.set(id, marks);
    return marks;
  };

  return (field, edits) => {
    const { id, value, isText = false, locked, marks = '' } = field;
    const text = edits.get(id) ?? value;
    const column = columnOf(id);
    const isAmongDates = OF_DATES.test(marks) || (value === '' && dateColumns.has(column));
    const looksLikeMore =
      /^=./.test(text) ||
      (isAmongDates && (value === '' ? DATE : /\d/).test(text)) ||
      (numberColumns.has(column) && AMOUNT.test(text));
    if (locked || !looksLikeMore) return false;
    return text === value ? isText : !isNumber(text, marksAfter(edits, id, marks));
  };
}
