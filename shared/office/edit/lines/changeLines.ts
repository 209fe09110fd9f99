/** Changes a document by the lines in which it is read: some are rewritten, some come, some go. */
import type { Element } from '@xmldom/xmldom';
import { xmlParagraphs } from '../../xmlParts.ts';
import { withoutBold } from './boldText.ts';
import { passEndBack } from './groupEnd.ts';
import type { LineForm } from './lineForm.ts';
import { addLine, type Room } from './newLine.ts';
import { pairLines, type Step } from './pairLines.ts';
import { rewriteParagraph } from './paragraphText.ts';
import { removeParagraph } from './removeParagraph.ts';
import { isInner, readLine, type ShownLine } from './shownLines.ts';
import { readTyped, withoutCountedLabel, withoutMarks } from './typedLines.ts';
import { columnCells, isCovered, refuseCovered } from './tableCells.ts';
import { removeRow } from './tableRows.ts';

/** Blanks don't say which of them a merged cell covers: a text beside its place is meant for it. */
function placeOf(
  column: number,
  cells: ReadonlyMap<number, Element>,
  [old, wanted]: readonly [readonly string[], readonly string[]],
): number {
  if (cells.has(column)) return column;
  const starts = Array.from(cells.keys());
  const next = starts.findLastIndex((start) => start < column) + 1;
  return starts.slice(next - 1, next + 1).find((start) => !old[start] && !wanted[start]) ?? column;
}

function changeRow({ element, form }: ShownLine, wanted: readonly string[], room: Room): void {
  const old = form.cells!;
  if (wanted.length !== old.length) {
    throw new Error(`This row has ${old.length} cells, not ${wanted.length}: ${form.text}`);
  }
  const cells = columnCells(element);
  for (const [typed, text] of wanted.entries()) {
    if (text === old[typed]) continue;
    const column = placeOf(typed, cells, [old, wanted]);
    const cell = cells.get(column);
    if (!cell || isCovered(cell)) refuseCovered(element, column, text);
    else changeCell(cell, text, room);
  }
}

function changeCell(cell: Element, text: string, { part }: Room): void {
  const all = xmlParagraphs(cell).map((one) => readLine(part, one));
  const lines = all.some((line) => line.text) ? all.filter((line) => line.text) : all.slice(0, 1);
  // Where the document numbers the rows, what was typed may be the number alone.
  changeLines(lines, text ? text.split('\n') : [], { part, lines: [...lines], isMoved: true });
}

/** Answers whether anything is new: a number that the document counts can't be typed. */
function rewrite(old: ShownLine, wanted: LineForm, room: Room): boolean {
  if (wanted.cells) {
    changeRow(old, wanted.cells, room);
    return true;
  }
  const { form, counted, element } = old;
  const text = withoutMarks(withoutCountedLabel(wanted, old, room.part.isSlide), old);
  const oldText = withoutMarks(counted ? form.text : form.label + form.text, old);
  if (text === oldText) return false;
  rewriteParagraph(element, wanted.heading ? withoutBold(text) : text);
  return true;
}

function remove({ element, form }: ShownLine, { part }: Room): void {
  passEndBack(element, part.lists);
  if (form.cells) removeRow(element);
  else removeParagraph(element);
}

/** Lines that stay as they are at both ends, and between them those that live on, come and go. */
function findSteps(old: readonly ShownLine[], wanted: readonly string[], room: Room): Step[] {
  const isSame = ({ text }: ShownLine, lines: readonly string[]) => lines.join('\n') === text;
  // A paragraph with line breaks reads as several lines, unless these were joined.
  const isJoined = wanted.some((line) => line.includes('\n'));
  const heights = old.map(({ text }) => (isJoined ? 1 : text.split('\n').length));
  let [first, last, start, end] = [0, old.length, 0, wanted.length];
  while (first < last && isSame(old[first]!, wanted.slice(start, start + heights[first]!))) {
    start += heights[first++]!;
  }
  while (
    first < last &&
    isSame(old[last - 1]!, wanted.slice(Math.max(start, end - heights[last - 1]!), end))
  ) {
    end -= heights[--last]!;
  }
  const changed = old.slice(first, last);
  const lines = wanted.slice(start, end);
  const isOne = changed.length === 1 && heights[first]! > 1;
  const above = old[first - 1] ?? room.lines[room.lines.indexOf(old[0]!) - 1];
  const typed = readTyped(isOne ? [lines.join('\n')] : lines, {
    ...room,
    old: changed,
    above,
    isHeading: isInner(old[0]!.holder)
      ? false
      : old.some(({ form }) => form.heading > 0) || undefined,
  });
  const keep = (line: ShownLine) => ({ old: line, wanted: line.form });
  return [
    ...old.slice(0, first).map(keep),
    ...pairLines(changed, typed, room.lines),
    ...old.slice(last).map(keep),
  ];
}

/** Answers whether anything is new. */
export function changeLines(
  old: readonly ShownLine[],
  wanted: readonly string[],
  room: Room,
): boolean {
  const steps = findSteps(old, wanted, room);
  let isNew = steps.some((step) => !step.old || !step.wanted);
  let above: ShownLine | undefined;
  for (const [index, step] of steps.entries()) {
    if (step.old && step.wanted && step.old.form !== step.wanted)
      isNew = rewrite(step.old, step.wanted, room) || isNew;
    if (step.old) above = step.old;
    else {
      const below = steps.slice(index).find((later) => later.old)?.old;
      const following = steps[index + 1];
      const next = following?.old ? undefined : following?.wanted;
      const wanted = { ...step.wanted!, text: withoutMarks(step.wanted!.text) };
      above = addLine(wanted, { above, below, next }, room);
      if (wanted.cells) changeRow(above, wanted.cells, room);
    }
  }
  for (const { old: line, wanted: text } of steps) if (line && !text) remove(line, room);
  return isNew;
}
