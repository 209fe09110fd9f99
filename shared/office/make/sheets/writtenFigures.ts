/** Tells what the figures that are written in a column of a new sheet look like. */
import type { CellValue } from './sheetCells.ts';

type Cells = readonly (CellValue | undefined)[];

export const CLOCK_TIME = /^(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/;
export const ANY_TIME = /^\d{1,4}:[0-5]\d(?::[0-5]\d)?(?:\.\d+)?$/;
/** A runner's "58:12" is no time of a day. */
const SHORT_TIME = /^(?:[01]?\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/;
/**
 * As runners and swimmers write them beside "58:12" and "58.85"; "8:55:12" rather is the time at
 * which somebody came, and who writes "0:25:00" spells out all hours.
 */
const WITH_SECONDS = /^[1-5]:\d\d:\d\d$|:\d\d\.\d+$/;
const DAY = /^\d{4}[-/年]\d/;
/** "0012" names something, and so does "1023" in a column that is compared with it. */
export const CODE = /^0\d+$/;
const MOST_SETTINGS = 100;

/** "3:2" and "1:100" */
export const isRatio = (text: string) => /^\d+:\d+$/.test(text) && !ANY_TIME.test(text);

export const isFigure = (value: CellValue | undefined): value is string =>
  typeof value === 'string' && /^[-+]?[¥￥$€£]?[\d０-９]/.test(value);

const hasFigure = (cells: Cells, form: RegExp) =>
  cells.some((value) => isFigure(value) && form.test(value));

export const holdsDays = (cells: Cells) => hasFigure(cells, DAY);

/** Whether a code, times, shares or days stand beside other figures, so that each is read for itself. */
export function holdsSettings(cells: Cells): boolean {
  if (cells.length >= MOST_SETTINGS) return false;
  const figures = cells.filter((value) => isFigure(value) || typeof value === 'number').map(String);
  if (figures.some((text) => CODE.test(text))) return figures.length > 1;
  const forms = figures.map((text) => [/^\d+:\d/, /%$/, DAY].findIndex((one) => one.test(text)));
  const isMixed = new Set(forms).size > 1;
  if (!mayHoldHours(cells)) return isMixed;
  // "58:12", "1:02.30" and "3:2" are results of a race or a match; a single "55:00" is a limit.
  const [result, ...others] = figures.filter(
    (text, at) => forms[at] === 0 && !SHORT_TIME.test(text),
  );
  const isLimit =
    result !== undefined && ANY_TIME.test(result) && others.length === 0 && !holdsLengths(cells);
  return isLimit ? figures.length > 1 : isMixed && result === undefined;
}

/** "7:30", "8" and "6:45" may be settings as well as the hours of three days. */
export const mayHoldHours = (cells: Cells) => !holdsDays(cells) && !hasFigure(cells, /[%¥￥$€£]/);

/** Whether minutes rather than hours may come first, as they do in "58:12". */
export function mayHoldMinutes(cells: Cells): boolean {
  if (hasFigure(cells, /^(?:2[4-9]|[3-5]\d):\d\d$|:\d\d\.\d+$/)) return true;
  // "1:45:00" beside "0:20" is a show with its break.
  return hasFigure(cells, WITH_SECONDS) && !hasFigure(cells, /^0:\d\d$/);
}

/** Whether it shows that minutes do come first there, and in what it is compared with. */
export const holdsLengths = (cells: Cells) =>
  hasFigure(cells, WITH_SECONDS) && mayHoldMinutes(cells);
