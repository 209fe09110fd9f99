/** Gives an old paragraph a new text. What stays in it keeps its own look. */
import type { Element } from '@xmldom/xmldom';
import { childElements, isInSentence, textOfElement, xmlText } from '../../xmlParts.ts';
import { changeText, findOwnTexts } from '../paragraphs.ts';
import { spreadOverRuns } from '../runTextEdit.ts';
import { createLike, preserveSpace } from '../xmlWriting.ts';
import { settleBold } from './boldText.ts';
import { fillParagraph, findLead } from './copiedLooks.ts';
import { endsPage } from './neighbours.ts';
import { isWord } from './settings.ts';

interface Piece {
  readonly element: Element;
  readonly text: string;
}

function listPieces(node: Element): Piece[] {
  return childElements(node)
    .filter(isInSentence)
    .flatMap((element) => {
      if (element.localName === 'AlternateContent') return [{ element, text: xmlText(element) }];
      const text = textOfElement(element);
      return text ? [{ element, text }] : listPieces(element);
    })
    .filter(({ text }) => text);
}

/** A tab, a line break or a hyphen that keeps two words together. */
const isBetween = ({ element }: Piece) =>
  /^(?:tab|br|cr|noBreakHyphen)$/.test(element.localName!) && !endsPage(element);

/** A tab or a line break may have no text beside it that could take up what was typed there. */
function addText(beside: Element, isBehind: boolean, text: string): void {
  const added = createLike(beside, 't');
  added.textContent = text;
  if (isWord(beside)) preserveSpace(added);
  const isInRun = beside.parentNode!.localName === 'r';
  const run = isInRun ? added : createLike(beside, 'r');
  if (!isInRun) {
    for (const look of childElements(beside, 'rPr')) run.appendChild(look.cloneNode(true));
    run.appendChild(added);
  }
  beside.parentNode!.insertBefore(run, isBehind ? beside.nextSibling : beside);
}

/** A beginning with a look of its own, such as "Date:", and what follows it change by themselves. */
function spreadByLead(
  texts: readonly string[],
  newText: string,
  oldEnd: number,
  newEnd: number,
): string[] {
  let length = 0;
  const count = texts.findIndex((text) => (length += text.length) === oldEnd) + 1;
  const cuts = [
    [texts.slice(0, count), newText.slice(0, count && newEnd)],
    [texts.slice(count), newText.slice(count && newEnd)],
  ] as const;
  return cuts.flatMap(([own, text]) => spreadOverRuns(own, text).map((lines) => lines.join('\n')));
}

/** What is blank at both ends of the old text stays, such as the end of a page. */
export function rewriteParagraph(paragraph: Element, typed: string): void {
  const pieces = listPieces(paragraph);
  const oldText = pieces.map(({ text }) => text).join('');
  const newText = typed.trim();
  if (pieces.length === 0) {
    fillParagraph(paragraph, newText);
    return;
  }
  const [start] = /^\s*/.exec(oldText)!;
  const [end] = /\s*$/.exec(oldText.slice(start.length))!;
  const editable = new Set(findOwnTexts(paragraph));
  const [oldLead, newLead] = findLead(paragraph, newText) ?? [0, 0];
  const texts = spreadByLead(
    pieces.map(({ text }) => text),
    start + newText + end,
    oldLead,
    newLead && start.length + newLead,
  );
  const isText = (index: number) => index >= 0 && editable.has(pieces[index]?.element as Element);
  for (const [index, piece] of pieces.entries()) {
    const text = texts[index]!;
    if (isText(index) || text === piece.text) continue;
    const at = text.indexOf(piece.text);
    if (at < 0 && !isBetween(piece)) {
      throw new Error(
        `${JSON.stringify(piece.text)} is worked out by a field, bound to other data or a picture, ` +
          'and cannot be changed; change the text before and behind it with calls of their own.',
      );
    }
    const [before, behind] =
      at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + piece.text.length)];
    if (before && isText(index - 1)) texts[index - 1] += before;
    else if (before) addText(piece.element, false, before);
    if (behind && isText(index + 1)) texts[index + 1] = behind + texts[index + 1]!;
    else if (behind) addText(piece.element, true, behind);
    if (at < 0) piece.element.parentNode!.removeChild(piece.element);
  }
  for (const [index, { element, text }] of pieces.entries()) {
    if (isText(index) && texts[index] !== text)
      changeText([element], texts[index]!, !isWord(paragraph));
  }
  settleBold(paragraph);
}
