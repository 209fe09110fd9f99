/**
 * Replaces texts in a Word file or a presentation, as an agent reads them there:
 * 1. A piece of a line changes where it stands, unless it goes or becomes a heading or a row.
 * 2. For all else, `lineEditor.ts` looks for the lines that are meant (`findPlaces.ts`).
 * 3. `changeLines.ts` has the new lines read (`typedLines.ts`) and paired with the old ones
 *    (`pairLines.ts`). Then each is rewritten (`paragraphText.ts`), added (`newLine.ts`,
 *    `tableRows.ts`) or taken away (`removeParagraph.ts`).
 * A number that stands there twice or not at all is decided in `typedLines.ts`, the look of a new line
 * in `findModel.ts`, its list in `wordLists.ts` and the space below a list in `groupEnd.ts`.
 */
import type { OfficePackage } from '../../officePackage.ts';
import { copySlide, describeLeftovers } from '../slideCopy.ts';
import { readForm, withLineEnds } from './lineForm.ts';
import { LineEditor, type Replacement } from './lineEditor.ts';

/** A text goes, or becomes a heading or a row. A dash or a number can be typed into any text. */
function becomesOther(before: string, after: string): boolean {
  const [old, wanted] = [readForm(before), readForm(after)];
  return !after || wanted.heading > old.heading || (!!wanted.cells && !old.cells);
}

function replace(editor: LineEditor, replacement: Replacement): number {
  const { before, after } = replacement;
  const isOneLine = !`${before}${after}`.includes('\n');
  const count = isOneLine ? editor.countTexts(replacement) : 0;
  const isText = count > 0 && !becomesOther(before, after);
  const done = isText ? 0 : editor.replace(replacement, count > 0);
  // What was written may hold the old text again.
  if (done > 0 && after) return done;
  if (count > done) editor.replaceTexts(replacement);
  if (count + done > 0) return Math.max(count, done);
  throw new Error(
    `${JSON.stringify(before)} does not occur. Copy it from what read_document shows, or take a ` +
      'shorter piece; leave out [Picture], [Slide 2] and the notes that follow the text.',
  );
}

/** Without what reading adds: a line end behind the last line, and the name of a page's edge. */
const tidy = (text: string) =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(/(?<=.)\n+$/s, '')
    .replace(/^页[眉脚]：(?=.)/, '');

/**
 * Each replacement sees the text that those before it left. With `slide`, only a copy of that slide
 * changes. Answers what was done.
 */
export async function replaceTexts(
  file: OfficePackage,
  kind: 'docx' | 'pptx',
  replacements: readonly Replacement[],
  slide?: number,
): Promise<string> {
  if (slide !== undefined && kind !== 'pptx') {
    throw new Error('Only a presentation has slides. Leave out copy_slide.');
  }
  const copy = slide === undefined ? undefined : await copySlide(file, slide);
  const editor = await LineEditor.open(file, kind, copy);
  let count = 0;
  for (const replacement of replacements) {
    const [before, typed] = [tidy(replacement.before), tidy(replacement.after)];
    const after = /\||<br/.test(before) || /^ *\|/m.test(typed) ? typed : withLineEnds(typed);
    // Where nothing else is new, the line end is what was asked for.
    const isCut = before.trim() === after.trim() && !replacement.before.endsWith('\n');
    const end = isCut && replacement.after.endsWith('\n') ? '\n' : '';
    count += replace(editor, { ...replacement, before, after: after + end });
  }
  if (!editor.write() && !copy)
    return 'nothing is new: the document sets its numbers and bullets by itself, they cannot be typed';
  const places = count === 1 ? '1 place' : `${count} places`;
  return copy ? places + (await describeLeftovers(file, copy)) : places;
}
