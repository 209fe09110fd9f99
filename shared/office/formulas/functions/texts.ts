import { format } from 'numfmt';
import { withoutSignLanguage } from '../../cells/cellDates.ts';
import {
  CellError,
  numberIn,
  toNumber,
  toText,
  toTruth,
  UnknownResult,
  type Value,
  wildcardPattern,
} from '../formulaValues.ts';
import {
  allValues,
  type Arguments,
  fail,
  type FormulaFunction,
  indexes,
  text,
  whole,
} from './arguments.ts';

/** The library leaves out some parts, such as numbers in Chinese characters, or shows them in its own way. */
const UNKNOWN_FORMAT = /\[dbnum|上午|(?<!a)aaa(?!a)|^(?=.*aaaa).*(?:mmm|ddd|am\/pm)/i;

function formatted(given: Arguments): string {
  const value = given.value(0);
  if (value instanceof CellError) throw value;
  const pattern = text(given, 1);
  if (UNKNOWN_FORMAT.test(pattern)) throw new UnknownResult();
  const shown = typeof value === 'string' ? (numberIn(value) ?? value) : (value ?? 0);
  // "aaaa" stands for the Chinese names of days; all other names are English.
  const locale = /aaaa/i.test(pattern) ? 'zh-CN' : 'en';
  try {
    return format(withoutSignLanguage(pattern), shown, { locale });
  } catch {
    throw new UnknownResult();
  }
}

function found(given: Arguments, pattern: RegExp | string, within: string): number {
  const start = whole(given, 2, 1) - 1;
  if (start < 0) fail('#VALUE!');
  const rest = within.slice(start);
  const at = typeof pattern === 'string' ? rest.indexOf(pattern) : rest.search(pattern);
  return at >= 0 ? at + start + 1 : fail('#VALUE!');
}

function substituted(given: Arguments): string {
  const [source, old, replacement] = [text(given, 0), text(given, 1), text(given, 2)];
  if (old === '') return source;
  if (!given.isGiven(3)) return source.replaceAll(old, () => replacement);
  const wanted = whole(given, 3);
  let count = 0;
  return source.replaceAll(old, (same) => (++count === wanted ? replacement : same));
}

function joined(given: Arguments): string {
  const [between, skipsEmpty] = [text(given, 0), toTruth(given.value(1))];
  const texts = allValues(given, 2).map(toText);
  return texts.filter((part) => part !== '' || !skipsEmpty).join(between);
}

const truncated = (given: Arguments, from: (characters: string[], count: number) => string[]) => {
  const count = whole(given, 1, 1);
  return count < 0 ? fail('#VALUE!') : from(text(given, 0).split(''), count).join('');
};

const ofText =
  (work: (value: string) => Value): FormulaFunction =>
  (given) =>
    work(text(given, 0));

export const textFunctions: Readonly<Record<string, FormulaFunction>> = {
  CONCATENATE: (given) =>
    indexes(given)
      .map((index) => text(given, index))
      .join(''),
  CONCAT: (given) => allValues(given).map(toText).join(''),
  TEXTJOIN: joined,
  TEXT: formatted,
  VALUE: (given) => {
    const value = given.value(0);
    return typeof value === 'boolean' ? fail('#VALUE!') : toNumber(value);
  },
  LEFT: (given) => truncated(given, (characters, count) => characters.slice(0, count)),
  RIGHT: (given) =>
    truncated(given, (characters, count) =>
      characters.slice(Math.max(0, characters.length - count)),
    ),
  MID: (given) => {
    const [start, count] = [whole(given, 1), whole(given, 2)];
    return start < 1 || count < 0
      ? fail('#VALUE!')
      : text(given, 0).slice(start - 1, start - 1 + count);
  },
  LEN: ofText((value) => value.length),
  TRIM: ofText((value) => value.replace(/ +/g, ' ').replace(/^ | $/g, '')),
  UPPER: ofText((value) => value.toUpperCase()),
  LOWER: ofText((value) => value.toLowerCase()),
  REPT: (given) => {
    const count = whole(given, 1);
    const repeated = text(given, 0);
    return count < 0 || repeated.length * count > 32_767 ? fail('#VALUE!') : repeated.repeat(count);
  },
  EXACT: (given) => text(given, 0) === text(given, 1),
  SUBSTITUTE: substituted,
  FIND: (given) => found(given, text(given, 0), text(given, 1)),
  SEARCH: (given) => {
    const { source } = wildcardPattern(text(given, 0));
    return found(given, new RegExp(source.slice(1, -1), 'isu'), text(given, 1));
  },
};
