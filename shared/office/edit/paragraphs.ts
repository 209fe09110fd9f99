import type { Document, Element, Node } from '@xmldom/xmldom';
import { childElements } from '../xmlParts.ts';
import type { EditPage, Edits } from './editPage.ts';
import { applyRunTextEdit } from './runTextEdit.ts';

/** What a reader sees in a line but a text field cannot hold: the text before it ends there. */
const DIVIDERS = new Set(
  'tab ptab br cr drawing fldChar fld fldSimple noBreakHyphen sym'.split(' '),
);

/** Text that reads as one piece. */
interface TextGroup {
  readonly text: string;
  /** Its text elements, once for each form in which it is stored. */
  readonly copies: Element[][];
}

/** A content control that Word fills anew from elsewhere: an edit would be gone at the next opening. */
function isBound(element: Element): boolean {
  const [settings] = element.localName === 'sdt' ? childElements(element, 'sdtPr') : [];
  return !!settings && childElements(settings, 'dataBinding').length > 0;
}

/** Those of the paragraph itself, without the paragraphs within it. */
function findOwnGroups(paragraph: Element): TextGroup[] {
  const groups: Element[][] = [[]];
  const walk = (parent: Element) => {
    for (const child of childElements(parent)) {
      const name = child.namespaceURI === paragraph.namespaceURI ? child.localName : '';
      if (name === 'p' || child.localName === 'AlternateContent' || isBound(child)) {
        groups.push([]);
      } else if (name && DIVIDERS.has(name)) {
        groups.push([]);
        walk(child);
        groups.push([]);
      } else if (name === 't' && parent.localName === 'r') groups.at(-1)!.push(child);
      else walk(child);
    }
  };
  walk(paragraph);
  return groups
    .filter((elements) => elements.length > 0)
    .map((elements) => ({
      text: elements.map((element) => element.textContent).join(''),
      copies: [elements],
    }));
}

/** A text box is stored once more for older programs. Each such twin follows its original. */
function joinForms(alternatives: Element): TextGroup[] {
  const [shown = [], ...others] = childElements(alternatives).map(findGroups);
  for (const form of others) {
    const twins = Map.groupBy(form, ({ text }) => text);
    for (const { text, copies } of shown) copies.push(...(twins.get(text)?.shift()?.copies ?? []));
  }
  return shown;
}

function findGroups(node: Node): TextGroup[] {
  return childElements(node).flatMap((child) => {
    if (isBound(child)) return [];
    if (child.localName === 'AlternateContent') return joinForms(child);
    const within = findGroups(child);
    return child.localName === 'p' ? [...findOwnGroups(child), ...within] : within;
  });
}

/** The texts of a Word body or a slide as they were read. The edits are made in `document`. */
export function readParagraphs(
  document: Document,
  path: string,
  name: string,
  isPresentation: boolean,
  edits: Edits,
): EditPage {
  const fields = findGroups(document).map(({ text, copies }, index) => {
    const id = `${path}#${index}`;
    const newText = edits.get(id);
    if (newText !== undefined) {
      for (const elements of copies) applyRunTextEdit(elements, newText, isPresentation);
    }
    return { id, value: text };
  });
  return { name, fields };
}
