import { DOMParser, type Document, Element, type Node } from '@xmldom/xmldom';
import JSZip from 'jszip';
import { unpackEntry } from '../zipEntries.ts';

/** Bytes of XML that one document may unpack to; whatever is read from it shares them. */
export const officeTextBudget = 4 * 1024 * 1024;
/** Real documents have a few thousand parts at most, and nest their elements less deep. */
const MOST_PARTS = 10_000;
const DEEPEST_ELEMENT = 256;

const UNREADABLE = '文档内容无法读取。';
const TOO_LARGE = '解压后的文档内容过大，请拆分后再导入。';

/** How many headers of the kind that lists a zip's parts stand in it. */
function countParts(bytes: Uint8Array): number {
  let count = 0;
  for (let at = bytes.indexOf(0x50); at >= 0; at = bytes.indexOf(0x50, at + 1)) {
    if (bytes[at + 1] === 0x4b && bytes[at + 2] === 1 && bytes[at + 3] === 2) count += 1;
  }
  return count;
}

export async function openOfficeFile(bytes: Uint8Array): Promise<JSZip> {
  if (countParts(bytes) > MOST_PARTS) throw new Error(TOO_LARGE);
  try {
    return await JSZip.loadAsync(bytes);
  } catch (error) {
    throw new Error(UNREADABLE, { cause: error });
  }
}

/** The entry as text. It is never unpacked further than the budget allows. */
async function unpackText(entry: JSZip.JSZipObject, budget: { bytes: number }): Promise<string> {
  const pieces = await unpackEntry(entry, budget).catch((cause: unknown) => {
    throw new Error(UNREADABLE, { cause });
  });
  if (!pieces) throw new Error(TOO_LARGE);
  const decoder = new TextDecoder();
  return pieces.map((piece) => decoder.decode(piece, { stream: true })).join('') + decoder.decode();
}

/** The parser also warns of "\uFFFD", which a sound document may hold from an old paste. */
function stopAtFault(level: string, message: string): void {
  const isHarmless = level === 'warning' && message.startsWith('Unicode replacement character');
  if (!isHarmless) throw new Error(message);
}

function parseXml(text: string): Document {
  try {
    return new DOMParser({ onError: stopAtFault }).parseFromString(text, 'application/xml');
  } catch (error) {
    throw new Error(UNREADABLE, { cause: error });
  }
}

/** Reading the text of each element in turn would never end in thousands of nested ones. */
function isTooDeep(document: Document): boolean {
  let depth = 0;
  let node = document.firstChild;
  while (node) {
    if (node.firstChild) {
      node = node.firstChild;
      depth += 1;
      if (depth > DEEPEST_ELEMENT) return true;
      continue;
    }
    while (node && !node.nextSibling) {
      node = node.parentNode;
      depth -= 1;
    }
    node = node?.nextSibling ?? null;
  }
  return false;
}

/** Null when the document has no such part. */
export async function readZipXmlPart(
  entry: JSZip.JSZipObject | null,
  budget: { bytes: number },
): Promise<Document | null> {
  if (!entry) return null;
  const text = await unpackText(entry, budget);
  // Refused before parsing, so that no entity is ever expanded.
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new Error('文档包含不支持的 XML 声明。');
  const document = parseXml(text);
  if (isTooDeep(document)) throw new Error(UNREADABLE);
  return document;
}

/** All elements of this name inside `node`, whatever their namespace. */
export function xmlElements(node: Document | Element, localName: string): Element[] {
  return Array.from(node.getElementsByTagNameNS('*', localName));
}

function textOfElement(element: Element): string {
  const { localName, parentNode } = element;
  if (localName === 'br' || localName === 'cr') return '\n';
  if (localName === 'noBreakHyphen') return '-';
  // Outside a run, `tab` only says where a tab stop lies.
  if (localName === 'tab' && parentNode?.localName === 'r') return '\t';
  return localName === 't' ? (element.textContent ?? '') : '';
}

/**
 * What is stored a second time for older programs, as a text box is. Where the newer form has no
 * text, as with an emoji, this one is the only one to read.
 */
function isSecondCopy({ localName, parentNode }: Element): boolean {
  if (localName !== 'Fallback' || !parentNode) return false;
  return childElements(parentNode).some(
    (form) => form.localName === 'Choice' && xmlElements(form, 't').length > 0,
  );
}

function childElements(node: Node): Element[] {
  return Array.from(node.childNodes).filter((child) => child instanceof Element);
}

const shownChildren = (node: Node) => childElements(node).filter((child) => !isSecondCopy(child));

/** Each paragraph inside `node` once; those of a text box follow the one that holds it. */
export function xmlParagraphs(node: Node): Element[] {
  return shownChildren(node).flatMap((child) =>
    child.localName === 'p' ? [child, ...xmlParagraphs(child)] : xmlParagraphs(child),
  );
}

/**
 * The text inside `node` as a reader sees it, without that of paragraphs within: tabs and line breaks
 * keep words and figures apart.
 */
export function xmlText(node: Element): string {
  return shownChildren(node)
    .map((child) => (child.localName === 'p' ? '' : textOfElement(child) + xmlText(child)))
    .join('');
}

/** Where each relationship leads inside the file, by its id. */
export function relationshipTargets(relationships: Document): Map<string, string> {
  return new Map(
    xmlElements(relationships, 'Relationship')
      .filter((element) => element.getAttribute('TargetMode') !== 'External')
      .map((element) => [element.getAttribute('Id') ?? '', element.getAttribute('Target') ?? '']),
  );
}
