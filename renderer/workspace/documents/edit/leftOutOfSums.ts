import { numberTyped } from '../../../../shared/office/cells/amounts.ts';
import { dateInCell } from '../../../../shared/office/cells/typedDates.ts';
import type { EditField, EditPage, Edits } from '../../../../shared/office/edit/editPage.ts';

const AMOUNT = /^[-+]?\s*[¥￥$€£]?\s*[\d.,，]+\s*(?:%|[万亿]?元?)$/;
/** The marks of dates and times, as `typedMarks` gives them. */
const OF_DATES = /[-:]/;
/** 12月30日, 9点半 or "30 Dec", but no address and no note below a list. */
const DATE =
  /^(?=.*\d)(?:[\d\s.,/:：年月日号时点分半上下午-]|\b(?:[ap]m|jan|feb|ma[ry]|apr|ju[nl]|aug|sep|oct|nov|dec)\w*\b)+$/i;

const columnOf = (id: string) => id.slice(id.lastIndexOf('#') + 1).replace(/\d+$/, '');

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

/**
 * Tells whether a cell of the sheet holds, or will hold, as a text what its reader takes for a
 * number, a date or a formula.
 */
export function findLeftOut(page: EditPage): (field: EditField, edits: Edits) => boolean {
  const numberColumns = findNumberColumns(page);
  const dateColumns = new Set<string>();
  const marksOf = new Map<string, string>();
  for (const { id, value, isText, marks } of page.fields) {
    if (!marks) continue;
    marksOf.set(id, marks);
    if (value && !isText && OF_DATES.test(marks)) dateColumns.add(columnOf(id));
  }

  /** What `marksAfter` found with the latest edits, since each new row asks for all those above it. */
  const found = new Map<string, string>();
  let latest: Edits | undefined;
  /** The marks of a cell once it is stored: a date takes over the format of the cell above. */
  const marksAfter = (edits: Edits, id: string, own = marksOf.get(id) ?? ''): string => {
    const text = edits.get(id);
    if (!text || own === '@' || dateInCell(text, own) !== undefined) return own;
    if (latest !== edits) found.clear();
    latest = edits;
    const known = found.get(id);
    if (known !== undefined) return known;
    const above = marksAfter(
      edits,
      id.replace(/\d+$/, (row) => String(Number(row) - 1)),
    );
    const marks = dateInCell(text, above) === undefined ? own : above;
    found.set(id, marks);
    return marks;
  };
  const staysText = (text: string, { id, marks = '' }: EditField, edits: Edits) =>
    numberTyped(text, marks) === undefined &&
    dateInCell(text, marksAfter(edits, id, marks)) === undefined;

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
    return text === value ? isText : staysText(text, field, edits);
  };
}
