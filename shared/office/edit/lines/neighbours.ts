/** What stands beside a paragraph or a table, and how something new comes there. */
import type { Element } from '@xmldom/xmldom';
import { childElements, markedText, xmlAttributeByLocalName, xmlElements } from '../../xmlParts.ts';
import { settingIn, settingsOf } from './settings.ts';

/** Such elements take up no room on the page. */
const MARKER = /^(?:bookmark|comment|perm|move\w*Range|proofErr|customXml\w+Range)/;

function beside(element: Element, way: 'previousSibling' | 'nextSibling'): Element | undefined {
  let node = element[way];
  while (node && (node.nodeType !== 1 || MARKER.test(node.localName ?? ''))) node = node[way];
  return (node as Element | null) ?? undefined;
}
export const elementBefore = (element: Element) => beside(element, 'previousSibling');
export const elementAfter = (element: Element) => beside(element, 'nextSibling');

/** The end of a page or a column. WPS and Google Docs give a line break a type, too: "textWrapping". */
export const endsPage = (lineEnd: Element): boolean =>
  /^(?:page|column)$/.test(xmlAttributeByLocalName(lineEnd, 'type'));
export const holdsPageEnd = (element: Element): boolean =>
  xmlElements(element, 'br').some(endsPage);

/** A form's control mostly holds one paragraph only, so what comes at its edge stays outside. */
function outOfControl(element: Element, side: typeof elementAfter): Element {
  let at = element;
  while (at.parentNode?.localName === 'sdtContent' && !side(at)) {
    at = at.parentNode.parentNode as Element;
  }
  return at;
}

export function insertBehind(place: Element, added: Element): void {
  const at = outOfControl(place, elementAfter);
  at.parentNode!.insertBefore(added, at.nextSibling);
  moveSectionEnd(place, added);
  movePageEnd(place, added);
}

export function insertBefore(place: Element, added: Element): void {
  const at = outOfControl(place, elementBefore);
  at.parentNode!.insertBefore(added, at);
}

/** A page that ends with a paragraph ends with the new one behind it. */
function movePageEnd(from: Element, to: Element): void {
  const run = from.localName === 'p' && to.localName === 'p' && childElements(from).at(-1);
  if (run && !markedText(run).trim() && holdsPageEnd(run)) to.appendChild(run);
}

/** A section ends with the last of its paragraphs, which holds its settings. */
export function moveSectionEnd(from: Element, to: Element): boolean {
  const section = from.localName === 'p' && settingIn(settingIn(from, 'pPr'), 'sectPr');
  if (
    !section ||
    to.localName !== 'p' ||
    childElements(to, 'pPr').some((own) => settingIn(own, 'sectPr'))
  ) {
    return false;
  }
  settingsOf(to, 'pPr').appendChild(section);
  return true;
}
