import type { Element, Node } from '@xmldom/xmldom';
import { childElements } from '../xmlParts.ts';
import { findTextChanges } from './textChanges.ts';
import { createLike, preserveSpace } from './xmlWriting.ts';

/**
 * The lines of each run after the edit. An unchanged character stays in its run. New text goes into
 * the run of the first character that it replaces or stands before; at the very end, into the last.
 */
export function spreadOverRuns(texts: readonly string[], newText: string): string[][] {
  const runs = texts.map((text) => Array.from(text));
  const characters = runs.flat();
  const runOf = runs.flatMap((run, index) => run.map(() => index));
  const lines = texts.map(() => ['']);
  const append = (owner: number, [first, ...further]: string[]) => {
    const own = lines[owner]!;
    own[own.length - 1] += first!;
    for (const line of further) own.push(line);
  };
  let at = 0;
  const keepUpTo = (end: number) => {
    for (; at < end; at += 1) append(runOf[at]!, [characters[at]!]);
  };
  for (const { start, end, text } of findTextChanges({ characters, runOf }, Array.from(newText))) {
    keepUpTo(start);
    append(runOf[start] ?? runOf.at(-1) ?? 0, text.split('\n'));
    at = end;
  }
  keepUpTo(characters.length);
  return lines;
}

/** In Word a break stands inside a run; in a presentation, between two runs. */
function writeLines(element: Element, [first, ...further]: string[], isPresentation: boolean) {
  element.textContent = first!;
  if (!isPresentation) preserveSpace(element);
  const repeated: Node = isPresentation ? element.parentNode! : element;
  const next = repeated.nextSibling;
  for (const line of further) {
    const copy = repeated.cloneNode(true);
    (isPresentation ? childElements(copy, 't')[0]! : copy).textContent = line;
    repeated.parentNode!.insertBefore(createLike(element, 'br'), next);
    repeated.parentNode!.insertBefore(copy, next);
  }
}

/** Makes the text elements of neighbouring runs read `newText`, and touches as few as it can. */
export function applyRunTextEdit(
  elements: readonly Element[],
  newText: string,
  isPresentation: boolean,
): void {
  const texts = elements.map((element) => element.textContent ?? '');
  for (const [index, lines] of spreadOverRuns(texts, newText).entries()) {
    const isSame = lines.length === 1 && lines[0] === texts[index];
    if (!isSame) writeLines(elements[index]!, lines, isPresentation);
  }
}
