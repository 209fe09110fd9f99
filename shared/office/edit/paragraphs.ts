import { type Document, Element, type Node } from '@xmldom/xmldom';
import { holdsSymbols } from '../symbolFonts.ts';
import type { ParagraphLook } from '../word/paragraphLooks.ts';
import { childElements, isInSentence, isStruckOut, xmlElements } from '../xmlParts.ts';
import type { EditPage, Edits } from './editPage.ts';
import { applyRunTextEdit } from './runTextEdit.ts';

/** A reader sees these in a line, but a text field cannot hold them: the text before them ends there. */
const DIVIDERS = new Set(
  'tab ptab br cr drawing fldChar fld fldSimple noBreakHyphen sym'.split(' '),
);

/** The text of a group reads as one piece. */
interface TextGroup {
  readonly text: string;
  readonly struckOut: string;
  readonly look: ParagraphLook;
  /** The text elements of the run, once for each form in which it is stored. */
  readonly copies: Element[][];
}

/** A content control that Word fills anew from elsewhere: an edit would be gone at the next opening. */
function isBound(element: Element): boolean {
  const [settings] = element.localName === 'sdt' ? childElements(element, 'sdtPr') : [];
  return !!settings && childElements(settings, 'dataBinding').length > 0;
}

type LookOf = (paragraph: Element) => ParagraphLook;

const textOf = (elements: readonly Element[]) =>
  elements.map(({ textContent }) => textContent).join('');

/** Leaves out the paragraphs that lie within this one. */
function findOwnGroups(paragraph: Element, lookOf: LookOf): TextGroup[] {
  const groups: Element[][] = [[]];
  const walk = (parent: Element) => {
    for (const child of childElements(parent)) {
      const name = child.namespaceURI === paragraph.namespaceURI ? child.localName : '';
      if (!isInSentence(child) || child.localName === 'AlternateContent' || isBound(child)) {
        // What is not read at all parts nothing either.
        if (name === 'p' || isInSentence(child)) groups.push([]);
      } else if (name && DIVIDERS.has(name)) {
        groups.push([]);
        walk(child);
        groups.push([]);
      } else if (name === 't' && parent.localName === 'r') {
        // These are pictures of a font that were typed as letters.
        if (holdsSymbols(child.textContent ?? '')) groups.push([]);
        else groups.at(-1)!.push(child);
      } else walk(child);
    }
  };
  walk(paragraph);
  const { label, ...look } = lookOf(paragraph);
  return groups
    .filter((elements) => elements.length > 0)
    .map((elements, index) => ({
      text: textOf(elements),
      struckOut: textOf(elements.filter((text) => isStruckOut(text.parentNode as Element))).trim(),
      look: { ...look, ...(label && index === 0 && { label }) },
      copies: [elements],
    }));
}

/** Only these text elements of a paragraph can be changed. */
export const findOwnTexts = (paragraph: Element): Element[] =>
  findOwnGroups(paragraph, () => ({})).flatMap(({ copies }) => copies.flat());

/** A text box is stored once more for older programs. Each such twin follows its original. */
function joinForms(alternatives: Element, lookOf: LookOf): TextGroup[] {
  const [shown = [], ...others] = childElements(alternatives).map((form) =>
    findGroups(form, lookOf),
  );
  for (const form of others) {
    const twins = Map.groupBy(form, ({ text }) => text);
    for (const { text, copies } of shown) copies.push(...(twins.get(text)?.shift()?.copies ?? []));
  }
  return shown;
}

function findGroups(node: Node, lookOf: LookOf): TextGroup[] {
  return childElements(node).flatMap((child) => {
    if (isBound(child)) return [];
    if (child.localName === 'AlternateContent') return joinForms(child, lookOf);
    const within = findGroups(child, lookOf);
    return child.localName === 'p' ? [...findOwnGroups(child, lookOf), ...within] : within;
  });
}

/** A form that is filled in no longer shows its prompt, and no longer looks like one. */
function endPrompt(control: Element): void {
  const [settings] = childElements(control, 'sdtPr');
  const prompts = settings ? childElements(settings, 'showingPlcHdr') : [];
  for (const prompt of prompts) settings!.removeChild(prompt);
  if (prompts.length === 0) return;
  for (const look of ['rStyle', 'color'].flatMap((name) => xmlElements(control, name))) {
    const settings = look.parentNode!;
    settings.removeChild(look);
    if (!settings.firstChild) settings.parentNode!.removeChild(settings);
  }
}

/** Takes away what stands around a text and was true only of the old one. */
function followChange(text: Element): void {
  for (let node = text.parentNode; node instanceof Element; node = node.parentNode) {
    if (node.localName === 'sdt') endPrompt(node);
    if (node.localName !== 'ruby') continue;
    // A reading aid belongs to the old word.
    for (const aid of xmlElements(node, 'rt').flatMap((part) => xmlElements(part, 't'))) {
      aid.textContent = '';
    }
  }
}

export function changeText(
  elements: readonly Element[],
  newText: string,
  isPresentation: boolean,
): void {
  const before = elements.map((element) => element.textContent);
  applyRunTextEdit(elements, newText, isPresentation);
  elements.filter((element, index) => element.textContent !== before[index]).forEach(followChange);
}

export interface ParagraphPart {
  readonly document: Document;
  readonly path: string;
  readonly name: string;
  readonly isPresentation: boolean;
  readonly lookOf: LookOf;
}

/** The texts of a Word body or a slide as they were read. The edits are made in its document. */
export function readParagraphs(
  { document, path, name, isPresentation, lookOf }: ParagraphPart,
  edits: Edits,
): EditPage {
  const fields = findGroups(document, lookOf).map(({ text, copies, struckOut, look }, index) => {
    const id = `${path}#${index}`;
    const newText = edits.get(id);
    if (newText !== undefined) {
      for (const elements of copies) changeText(elements, newText, isPresentation);
    }
    return { id, value: text, ...look, ...(struckOut && { struckOut }) };
  });
  return { name, fields };
}
