/** Changes a document by the lines in which it is read: some are rewritten, some come, some go. */
import type { Element } from '@xmldom/xmldom';
import { markedText, xmlParagraphs } from '../../xmlParts.ts';
import { cutAtBold } from './boldText.ts';
import { fillParagraph } from './copiedLooks.ts';
import { passEndBack } from './groupEnd.ts';
import { type LineForm, readForm, withoutMarks } from './lineForm.ts';
import { readTyped } from './markdownHabits.ts';
import { addLine, type Room } from './newLine.ts';
import { pairLines, type Step } from './pairLines.ts';
import { rewriteParagraph } from './paragraphText.ts';
import { removeParagraph } from './removeParagraph.ts';
import { readLine, type ShownLine } from './shownLines.ts';
import { typedText } from './typedText.ts';
import { columnCells, isCovered, refuseCovered } from './tableCells.ts';
import { removeRow } from './tableRows.ts';

function changeRow({ element, form }: ShownLine, wanted: readonly string[], room: Room): void {
  const old = form.cells!;
  if (wanted.length !== old.length) {
    throw new Error(`This row has ${old.length} cells, not ${wanted.length}: ${form.text}`);
  }
  const cells = columnCells(element);
  for (const [column, text] of wanted.entries()) {
    const cell = cells.get(column);
    if (text === old[column]) continue;
    if (!cell || isCovered(cell)) refuseCovered(element, column, text);
    else changeCell(cell, text, room);
  }
}

function changeCell(cell: Element, text: string, { part, lists }: Room): void {
  const paragraphs = xmlParagraphs(cell);
  const wanted = text ? text.split('\n') : [];
  if (!paragraphs.some((one) => markedText(one).trim())) fillParagraph(paragraphs[0]!, wanted[0]!);
  const lines = paragraphs.map((one) => readLine(part, one)).filter((line) => line.text);
  changeLines(lines, wanted, { part, lines: [...lines], lists });
}

function rewrite(old: ShownLine, wanted: LineForm, room: Room): void {
  if (wanted.cells) {
    changeRow(old, wanted.cells, room);
    return;
  }
  const { form, counted, element } = old;
  const text = withoutMarks(typedText(wanted, old, room.part.isSlide), old.text);
  const oldText = withoutMarks(counted ? form.text : form.label + form.text, old.text);
  if (text !== oldText) rewriteParagraph(element, wanted.heading ? cutAtBold(text).join('') : text);
}

function remove({ element, form }: ShownLine, { lists }: Room): void {
  passEndBack(element, lists);
  if (form.cells) removeRow(element);
  else removeParagraph(element);
}

/** Lines that stay as they are at both ends, and between them those that live on, come and go. */
function findSteps(old: readonly ShownLine[], wanted: readonly string[]): Step[] {
  const isSame = ({ text }: ShownLine, lines: readonly string[]) => lines.join('\n') === text;
  // A paragraph with line breaks reads as several lines.
  const heights = old.map(({ text }) => text.split('\n').length);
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
  const isOne = changed.length === 1 && heights[first]! > 1 && lines.some(Boolean);
  const keep = (line: ShownLine) => ({ old: line, wanted: line.form });
  return [
    ...old.slice(0, first).map(keep),
    ...pairLines(changed, isOne ? [readForm(lines.join('\n'))] : readTyped(lines)),
    ...old.slice(last).map(keep),
  ];
}

export function changeLines(
  old: readonly ShownLine[],
  wanted: readonly string[],
  room: Room,
): void {
  const steps = findSteps(old, wanted);
  let above: ShownLine | undefined;
  for (const [index, step] of steps.entries()) {
    if (step.old && step.wanted && step.old.form !== step.wanted)
      rewrite(step.old, step.wanted, room);
    if (step.old) above = step.old;
    else {
      const below = steps.slice(index).find((later) => later.old)?.old;
      const following = steps[index + 1];
      const next = following?.old ? undefined : following?.wanted;
      above = addLine(
        { ...step.wanted!, text: withoutMarks(step.wanted!.text, '') },
        { above, below, next },
        room,
      );
    }
  }
  for (const { old: line, wanted: text } of steps) if (line && !text) remove(line, room);
}
