/** New rows look like another row of their list, and single new cells like those above them. */
import type { Element } from '@xmldom/xmldom';
import { numberTyped } from '../cells/amounts.ts';
import { hidesNumber } from '../cells/formatPlaces.ts';
import { dateInCell } from '../cells/typedDates.ts';
import { childElements } from '../xmlParts.ts';
import { type CellStyles, styleOf } from './cellStyles.ts';
import {
  findCellAbove,
  findCellBelow,
  findCellToLeft,
  findOrCreateCellToRight,
  listNextCells,
} from './cellWriting.ts';
import { createLike } from './xmlWriting.ts';

const isText = (cell: Element) => /^(?:s|str|inlineStr)$/.test(cell.getAttribute('t') ?? '');

/** The headings of a list may fill several rows. In an entry, only the first cell may be bold. */
const isInBoldRow = (cell: Element, styles: CellStyles) =>
  childElements(cell.parentNode!, 'c').every((one) => styles.isBold(styleOf(one)));

/** The nearest look that others share, since the last entry may be marked, or the next of two that take turns. */
function findListStyle(above: readonly string[], styles: CellStyles): string | undefined {
  const looks = above.map((style) => styles.lookOf(style));
  const takesTurns = looks[0] === looks[2] && looks[1] === looks[3];
  // Links among other texts are no stripes.
  const isLink = !styles.isUnderlined(above[0]!) && styles.isUnderlined(above[1] ?? '');
  const next =
    takesTurns && !isLink ? 1 : looks.findIndex((look, at) => looks.includes(look, at + 1));
  const style = above[next];
  // Below a total, which is bold, the list is at its end.
  if (!style || styles.isBold(style) !== styles.isBold(above[0]!)) return undefined;
  const [last, before] = above.map((one) => styles.marksOf(one) || styles.formatIdOf(one));
  return last === before ? style : styles.withoutFormat(style);
}

/** Whether `text` is a number, a date or a time in a cell that looks like `style`. */
function takesAsNumber(text: string, style: string, styles: CellStyles): boolean {
  const marks = styles.marksOf(style);
  return (numberTyped(text, marks) ?? dateInCell(text, marks)) !== undefined;
}

function goOnWithList(cell: Element, text: string, styles: CellStyles): void {
  const cells = listNextCells(cell, findCellAbove);
  const [above] = cells;
  if (!above || isInBoldRow(above, styles)) return;
  const style = findListStyle(cells.map(styleOf), styles);
  const own = styleOf(cell);
  if (!style || style === own) return;
  // The format of the whole column may know what the list has lost, such as a currency sign.
  const isLost =
    !styles.showsAnyNumber(own) &&
    takesAsNumber(text, own, styles) &&
    !takesAsNumber(text, style, styles);
  const look = isLost ? styles.withFormat(styles.formatIdOf(own), style) : style;
  const format = styles.formatOf(look);
  const number = numberTyped(text, '');
  // Below numbers, such texts were pasted. Above article numbers stands a heading.
  const start = cells.find((one) => !isText(one) || styles.formatOf(styleOf(one)) !== '@');
  const isAmongTexts = isText(above) && (!start?.hasChildNodes() || isText(start));
  const isUnfit =
    number !== undefined && (format === '@' ? !isAmongTexts : hidesNumber(Number(number), format));
  cell.setAttribute('s', isUnfit ? styles.withoutFormat(look) : look);
}

/** Whether nothing stands above a cell but the title of its list. */
function isOnTop(cell: Element): boolean {
  const above = findCellAbove(cell);
  if (!above?.hasChildNodes()) return true;
  return childElements(above.parentNode!, 'c').filter((one) => one.hasChildNodes()).length === 1;
}

/** A new heading beside those of a list: its column looks like the one to the left. */
function startColumn(heading: Element, styles: CellStyles): void {
  const left = findCellToLeft(heading);
  const other = left && findCellToLeft(left);
  if (!left?.hasChildNodes() || !other?.hasChildNodes()) return;
  if (styles.lookOf(styleOf(left)) !== styles.lookOf(styleOf(other))) return;
  if (!isOnTop(left) || !isOnTop(other)) return;
  const own = styleOf(heading);
  for (let beside: Element | undefined = left; beside; beside = findCellBelow(beside)) {
    const style = styles.withoutFormat(styleOf(beside));
    if (style === own) continue;
    const cell = findOrCreateCellToRight(beside);
    if (styleOf(cell) === '0' || styleOf(cell) === own) cell.setAttribute('s', style);
  }
}

/** An untouched cell gets its look before `text` is written into it, and so may a column below it. */
export function takeLook(
  cell: Element,
  text: string,
  styles: CellStyles,
  mayStartColumn: boolean,
): void {
  const own = styleOf(cell);
  goOnWithList(cell, text, styles);
  if (mayStartColumn && styleOf(cell) === own && styles.showsAnyNumber(own)) {
    startColumn(cell, styles);
  }
}

export function createRowLike(model: Element): Element {
  const row = model.cloneNode(false) as Element;
  for (const name of ['hidden', 'collapsed']) row.removeAttribute(name);
  for (const cell of childElements(model, 'c')) {
    if (styleOf(cell) === '0') continue;
    const empty = createLike(cell, 'c');
    empty.setAttribute('r', cell.getAttribute('r')!);
    empty.setAttribute('s', styleOf(cell));
    row.appendChild(empty);
  }
  return row;
}
