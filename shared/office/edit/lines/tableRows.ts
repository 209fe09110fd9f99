import type { Element } from '@xmldom/xmldom';
import { cellsOf, columnsOf, rowsOf } from '../../preview/blockReader.ts';
import { childElements, markedText, xmlParagraphs, xmlText } from '../../xmlParts.ts';
import { createLike } from '../xmlWriting.ts';
import { copyLook, paragraphLike } from './copiedLooks.ts';
import {
  isWord,
  addChild,
  dropSetting,
  putSetting,
  setAttribute,
  settingIn,
  settingsOf,
  spell,
} from './settings.ts';
import type { ShownPart } from './shownLines.ts';
import { columnCells, isCovered, mergeOf, tableOf, textOf } from './tableCells.ts';

/** On a slide, the first cell of several merged ones says how many there are. */
function refuseMergedSlideCells(row: Element): void {
  if (cellsOf(row).some((cell) => cell.getAttribute('rowSpan') || cell.getAttribute('vMerge'))) {
    throw new Error(
      'Cells are merged over several rows here; change their texts, or a row elsewhere.',
    );
  }
}

const shadeOf = (row: Element) =>
  [...columnCells(row).values()]
    .slice(0, 1)
    .flatMap((cell) => childElements(cell, 'tcPr'))
    .flatMap((settings) => ['shd', 'solidFill'].map((name) => spell(settingIn(settings, name))))
    .join();

const widthOf = (row: Element) => cellsOf(row).reduce((sum, cell) => sum + columnsOf(cell), 0);

/** Whether each text has a cell of its own in a row like this one. */
function takes(row: Element, texts: readonly string[]): boolean {
  const cells = columnCells(row);
  return (
    widthOf(row) === texts.length &&
    texts.every(
      (text, column) => !text || (cells.has(column) && !cells.get(column)!.getAttribute('hMerge')),
    )
  );
}

/** The row whose look a new one at `at` takes: the nearest with the same empty cells. */
function findModel(rows: readonly Element[], at: number, texts: readonly string[]): Element {
  const fitting = rows.filter((row) => takes(row, texts));
  if (fitting.length === 0) {
    const [width] = rows.map(widthOf);
    throw new Error(
      width === texts.length
        ? 'Some of these cells are merged in all other rows; leave what has no cell of its own empty.'
        : `A row of this table has ${width} cells, not ${texts.length}.`,
    );
  }
  // Every other row may be shaded.
  const isStriped = at > 2 && shadeOf(rows[at - 1]!) !== shadeOf(rows[at - 2]!);
  const distance = (row: Element) => {
    const cells = columnCells(row);
    const hasSameGaps = texts.every((text, column) => {
      const cell = cells.get(column);
      return !text === !(cell && textOf(cell));
    });
    // The first row is mostly a heading.
    const faults = [
      !hasSameGaps,
      row === rows[0],
      isStriped && shadeOf(row) !== shadeOf(rows[at - 2]!),
    ];
    return Math.abs(rows.indexOf(row) - at + 0.6) + faults.filter(Boolean).length * rows.length;
  };
  return fitting.reduce((best, row) => (distance(row) < distance(best) ? row : best));
}

function cellLike(model: Element, part: ShownPart, isEmpty: boolean): Element {
  const cell = createLike(model, 'tc');
  for (const name of ['gridSpan', 'hMerge']) {
    if (model.hasAttribute(name)) cell.setAttribute(name, model.getAttribute(name)!);
  }
  const settings = childElements(model, 'tcPr').map(copyLook);
  for (const own of settings) dropSetting(own, 'vMerge');
  const paragraphs = xmlParagraphs(model);
  const look = paragraphs.find((one) => markedText(one).trim()) ?? paragraphs[0]!;
  const line = paragraphLike(look, isEmpty ? '' : xmlText(look).replaceAll('\n', ' '));
  part.looks.set(line, part.looks.get(look) ?? {});
  if (isWord(model)) {
    for (const child of [...settings, line]) cell.appendChild(child);
    return cell;
  }
  const body = settingIn(model, 'txBody')!;
  const own = addChild(cell, 'txBody', body);
  for (const part of childElements(body))
    if (part.localName !== 'p') own.appendChild(part.cloneNode(true));
  own.appendChild(line);
  for (const setting of settings) cell.appendChild(setting);
  return cell;
}

function setMerge(cell: Element, value: 'restart' | 'continue'): void {
  const merge = createLike(cell, 'vMerge');
  if (value === 'restart') setAttribute(merge, 'val', value);
  putSetting(settingsOf(cell, 'tcPr'), merge);
}

/** Makes a row to stand before the one at `at`. Its texts are still those of its model. */
export function makeRow(
  rows: readonly Element[],
  at: number,
  wanted: readonly string[],
  part: ShownPart,
): Element {
  const [above, below] = [rows[at - 1], rows[at]].map((one) => one && columnCells(one));
  const isInside = (column: number) => isCovered(below?.get(column));
  const texts = wanted.map((text, column) => (isInside(column) ? '' : text));
  const model = findModel(rows, at, texts);
  refuseMergedSlideCells(model);
  const row = createLike(model, 'tr');
  if (model.hasAttribute('h')) row.setAttribute('h', model.getAttribute('h')!);
  for (const name of ['tblPrEx', 'trPr']) {
    const settings = settingIn(model, name);
    if (settings) row.appendChild(copyLook(settings));
  }
  for (const [column, cell] of columnCells(model)) {
    const added = cellLike(cell, part, !texts[column]);
    row.appendChild(added);
    const over = above?.get(column);
    if (!over || !(isInside(column) || (!texts[column] && isCovered(cell)))) continue;
    setMerge(added, 'continue');
    if (!mergeOf(over)) setMerge(over, 'restart');
  }
  return row;
}

/** A merged cell that begins in a row that goes begins in the next one. */
export function removeRow(row: Element): void {
  refuseMergedSlideCells(row);
  const table = tableOf(row);
  const rows = rowsOf(table);
  const below = rows[rows.indexOf(row) + 1];
  const own = columnCells(row);
  for (const [column, cell] of below ? columnCells(below) : []) {
    const over = own.get(column);
    if (over && isCovered(cell) && !isCovered(over)) cell.parentNode!.replaceChild(over, cell);
  }
  row.parentNode!.removeChild(row);
  if (rows.length > 1) return;
  const frame = isWord(table) ? table : (table.parentNode!.parentNode!.parentNode as Element);
  frame.parentNode!.removeChild(frame);
}
