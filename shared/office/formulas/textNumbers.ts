/** Reads the numbers, amounts, dates and times that texts stand for, as spreadsheets read typed ones. */
import { parseDate, parseNumber, parseTime } from 'numfmt';
import { inPlainWidth } from '../plainWidth.ts';

/**
 * What a text is as a number: one meaning where all agree. Otherwise one for each of `REGIONS`, and
 * undefined for a program that leaves it a text.
 */
export type Meanings = readonly (number | undefined)[];

interface TextReading {
  readonly kind: 'text' | 'number' | 'date' | 'time';
  readonly meanings: Meanings;
}

/** In dates, these have the month, the day or the year first, or dots between them. */
const REGIONS = ['en-US', 'en-GB', 'zh-CN', 'de-DE'];
/** The library's number for a date without a year. */
const YEARLESS = 16;

const HAS_DIGIT = /[\d０-９]/;
const PLAIN_NUMBER = /^[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?$/i;
/** No date, time or amount is as long. */
const LONGEST = 50;

const numeric = (number: number): TextReading => ({ kind: 'number', meanings: [number] });
const TEXT: TextReading = { kind: 'text', meanings: [undefined] };

/**
 * Written as the library knows it: "2026年1月31日 下午2:30" is "2026-1-31 2:30 PM". Without a year,
 * "1月31日" is a day of this one, as in spreadsheets.
 */
const inLatin = (text: string) =>
  text
    .replace(/^(?=\d+月\d+日)/, () => `${new Date().getFullYear()}年`)
    .replace(/^(?=.*[年日])(?:(\d+)年)?(\d+)月(?:(\d+)日)?/, (_, ...parts: string[]) =>
      parts.slice(0, 3).filter(Boolean).join('-'),
    )
    .replace(/(\d+)时(\d+)分(?:(\d+)秒)?$/, (_, hours, minutes, seconds = '0') =>
      [hours, minutes, seconds].join(':'),
    )
    .replace(/上午 ?(.+)$/, '$1 AM')
    .replace(/下午 ?(.+)$/, '$1 PM');

/** The library knows no total such as "120:30". */
function manyHours(text: string): number | undefined {
  const [, hours, minutes, seconds = 0] = /^(\d{3,4}):([0-5]\d)(?::([0-5]\d))?$/.exec(text) ?? [];
  if (!hours) return undefined;
  return (Number(hours) * 3_600 + Number(minutes) * 60 + Number(seconds)) / 86_400;
}

function parse(text: string): TextReading {
  const amount = parseNumber(text.replace(/[¥￥£]/, '$'));
  if (amount) return numeric(amount.value);
  const latin = inLatin(text);
  const time = parseTime(latin)?.value ?? manyHours(latin);
  if (time !== undefined) return { kind: 'time', meanings: [time] };
  const dates = REGIONS.map((locale) => parseDate(latin, { locale }));
  const meanings = dates.map((date) => date?.value);
  const [known, ...others] = new Set(meanings.filter((date) => date !== undefined));
  if (known === undefined) return TEXT;
  const isClear =
    others.length === 0 &&
    !dates.some((date) => date?.formatId === YEARLESS) &&
    !/^\d+\.\d+\.\d/.test(latin);
  return { kind: 'date', meanings: isClear ? [known] : [...meanings, undefined] };
}

function read(text: string): TextReading {
  const trimmed = text.replace(/^ +| +$/g, '');
  const found = parse(trimmed);
  if (found !== TEXT) return found;
  // Wide characters and other spaces are taken for plain ones by some programs only.
  const plain = inPlainWidth(trimmed).trim();
  const { kind, meanings } = plain === trimmed ? TEXT : parse(plain);
  if (kind === 'text' || meanings.length > 1) return { kind, meanings };
  return { kind, meanings: [...REGIONS.map(() => meanings[0]), undefined] };
}

/**
 * Formulas read the same cells again and again. It holds the texts of the longest sheets: were they
 * forgotten before their next turn, a few totals would take minutes.
 */
const known = new Map<string, TextReading>();
const MOST_KNOWN = 500_000;

export function readNumber(text: string): TextReading {
  if (text.length > LONGEST || !HAS_DIGIT.test(text)) return TEXT;
  if (PLAIN_NUMBER.test(text)) {
    const number = Number(text);
    return Number.isFinite(number) ? numeric(number) : TEXT;
  }
  let reading = known.get(text);
  if (!reading) {
    if (known.size >= MOST_KNOWN) known.clear();
    reading = read(text);
    known.set(text, reading);
  }
  return reading;
}
