/** Takes a paragraph away, but nothing that others need. */
import type { Element } from '@xmldom/xmldom';
import { childElements, xmlAttributeByLocalName, xmlElements } from '../../xmlParts.ts';
import { isBlank, isPageBreak } from './gaps.ts';
import { elementAfter, elementBefore, holdsPageEnd, moveSectionEnd } from './neighbours.ts';
import { rewriteParagraph } from './paragraphText.ts';
import { settingIn } from './settings.ts';

const idOf = (mark: Element) => xmlAttributeByLocalName(mark, 'id');

function refuseHalfField(paragraph: Element): void {
  let open = 0;
  for (const mark of xmlElements(paragraph, 'fldChar')) {
    const type = xmlAttributeByLocalName(mark, 'fldCharType');
    open += type === 'begin' ? 1 : type === 'end' ? -1 : 0;
    if (open < 0) break;
  }
  if (open === 0) return;
  throw new Error(
    'A field, such as a table of contents, begins or ends in a line that would go. ' +
      'Leave that line; Word updates the field itself.',
  );
}

/** Bookmarks and comments that reach beyond the paragraph keep their half of it. */
function keepHalves(paragraph: Element): void {
  const commented = new Set(xmlElements(paragraph, 'commentReference').map(idOf));
  for (const name of ['bookmark', 'commentRange', 'perm']) {
    const marks = ['Start', 'End'].flatMap((half) => xmlElements(paragraph, name + half));
    for (const mark of marks) {
      const isHalf = marks.filter((other) => idOf(other) === idOf(mark)).length === 1;
      const isLost = name === 'commentRange' && commented.has(idOf(mark));
      if (isHalf && !isLost) paragraph.parentNode!.insertBefore(mark, paragraph);
    }
  }
  // A comment whose reference goes is gone with it.
  for (const half of ['commentRangeStart', 'commentRangeEnd']) {
    for (const mark of commented.size > 0 ? xmlElements(paragraph.ownerDocument!, half) : []) {
      if (commented.has(idOf(mark))) mark.parentNode!.removeChild(mark);
    }
  }
}

/** Pictures, boxes and ends of pages stay when the text beside them goes. */
const isKept = (run: Element) =>
  ['drawing', 'pict', 'object', 'AlternateContent'].some(
    (name) => xmlElements(run, name).length > 0,
  ) || holdsPageEnd(run);

/** Cells and texts end with a paragraph, and two tables would become one without it. */
function isNeeded(paragraph: Element): boolean {
  const [before, after] = [elementBefore(paragraph), elementAfter(paragraph)];
  return (
    childElements(paragraph.parentNode!, 'p').length === 1 ||
    (before?.localName === 'tbl' && after?.localName !== 'p')
  );
}

export function removeParagraph(paragraph: Element): void {
  refuseHalfField(paragraph);
  keepHalves(paragraph);
  const before = elementBefore(paragraph);
  const endsSection = settingIn(settingIn(paragraph, 'pPr'), 'sectPr');
  const stays =
    childElements(paragraph).some(isKept) ||
    isNeeded(paragraph) ||
    (endsSection && !(before && moveSectionEnd(paragraph, before)));
  if (stays) {
    rewriteParagraph(paragraph, '');
    for (const run of xmlElements(paragraph, 'r')) {
      const isEmpty = childElements(run).every(
        ({ localName, textContent }) => localName === 'rPr' || (localName === 't' && !textContent),
      );
      if (isEmpty) run.parentNode!.removeChild(run);
    }
    return;
  }
  // One gap is enough.
  const after = elementAfter(paragraph);
  const isTwice = [isBlank, isPageBreak].some((isGap) => isGap(before) && isGap(after));
  const isLast = !after || after.localName === 'sectPr';
  if (isTwice) after!.parentNode!.removeChild(after!);
  if (isLast && isPageBreak(before)) before!.parentNode!.removeChild(before!);
  paragraph.parentNode!.removeChild(paragraph);
}
