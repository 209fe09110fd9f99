import { type NumberPair, readPairs, SEPARATOR } from './numberPairs.ts';

export interface Section {
  heading: string;
  points: string[];
  /** Not empty when the section is a list of names, each with a bare number. */
  figures: NumberPair[];
}

const TITLE = /^[#\s]*([^，。；：,;:\n]{1,40})(?:[，。；：,;:\n]|$)/;
const HEADING = /^(?:#+\s*(.{1,40})$|([^，。；：,;:]{1,20})(?:：|:\s|:$))/;
const MOST_SECTIONS = 50;

/** With a unit behind them the numbers stay in their sentence, where the unit is not lost. */
export function readFigures(text: string): NumberPair[] {
  const items = text
    .replace(/[。.]\s*$/, '')
    .split(SEPARATOR)
    .filter((item) => item.trim());
  const pairs = readPairs(items.join('\n'));
  const isList = pairs.length === items.length && items.every((item) => /\d\s*$/.test(item));
  return isList && pairs.length > 1 ? pairs : [];
}

function toSection(heading: string, text: string): Section {
  const points = text
    .split(/[；。\n]|;\s/)
    .map((point) => point.replace(/^\s*(?:[-*•]\s|\d+(?:\.\s|、))/, '').trim())
    .filter(Boolean);
  return { heading, points, figures: readFigures(text) };
}

/** The first words are the title; a line such as "收入：…" or "## 收入" begins a section. */
export function readOutline(text: string): { title: string | undefined; sections: Section[] } {
  const [opening = '', title] = TITLE.exec(text) ?? [];
  const parts = [{ heading: '要点', text: '' }];
  for (const line of text.slice(opening.length).split(/\r?\n|(?<=。)/)) {
    const [mark = '', marked, named = marked] = HEADING.exec(line.trim()) ?? [];
    if (named && parts.length < MOST_SECTIONS)
      parts.push({ heading: named, text: line.trim().slice(mark.length) });
    else parts.at(-1)!.text += `\n${line}`;
  }
  const used = parts.filter((part, index) => index > 0 || part.text.trim());
  return { title: title?.trim(), sections: used.map((part) => toSection(part.heading, part.text)) };
}
