import { DOMParser, type Document, Element, type Node } from '@xmldom/xmldom';
import JSZip from 'jszip';
import { unpackEntry } from '../zipEntries.ts';
import { STRUCK } from './struckText.ts';
import { holdsSymbols, showSymbol, showSymbols } from './symbolFonts.ts';

/** Bytes of XML that one document may unpack to; whatever is read from it shares them. */
export const officeTextBudget = 4 * 1024 * 1024;
/** Real documents have a few thousand parts at most, and nest their elements less deep. */
const MOST_PARTS = 10_000;
const DEEPEST_ELEMENT = 256;

/** What the user is told, which depends on what the file was opened for. */
export interface RefusalTexts {
  readonly unreadable: string;
  readonly tooLarge: string;
  readonly tooManyParts: string;
  readonly declaration: string;
  /** With this one, a part that is not UTF-8 is refused rather than read as well as it can be. */
  readonly otherEncoding?: string;
}

const TOO_LARGE = '解压后的文档内容过大，请拆分后再导入。';
export const importTexts: RefusalTexts = {
  unreadable: '文档内容无法读取。',
  tooLarge: TOO_LARGE,
  tooManyParts: TOO_LARGE,
  declaration: '文档包含不支持的 XML 声明。',
};

/** A file that a password locks lies in the container of the old formats. */
const OLD_CONTAINER = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
const LOCKED = '文件有密码保护，请先在 Office 中取消密码。';
const OLD_FORMAT = '这是旧版 Office 格式，请另存为 DOCX、XLSX 或 PPTX。';

/** Only a locked file has a stream of this name. */
function isLocked(bytes: Uint8Array): boolean {
  const name = Uint8Array.from('EncryptedPackage', (letter) => letter.charCodeAt(0));
  for (let at = bytes.indexOf(name[0]!); at >= 0; at = bytes.indexOf(name[0]!, at + 1)) {
    if (name.every((letter, index) => bytes[at + index * 2] === letter)) return true;
  }
  return false;
}

/** How many headers of the kind that lists a zip's parts stand in it. */
function countParts(bytes: Uint8Array): number {
  let count = 0;
  for (let at = bytes.indexOf(0x50); at >= 0; at = bytes.indexOf(0x50, at + 1)) {
    if (bytes[at + 1] === 0x4b && bytes[at + 2] === 1 && bytes[at + 3] === 2) count += 1;
  }
  return count;
}

export async function openOfficeFile(bytes: Uint8Array, texts = importTexts): Promise<JSZip> {
  if (countParts(bytes) > MOST_PARTS) throw new Error(texts.tooManyParts);
  if (OLD_CONTAINER.every((byte, index) => bytes[index] === byte)) {
    throw new Error(isLocked(bytes) ? LOCKED : OLD_FORMAT);
  }
  try {
    return await JSZip.loadAsync(bytes);
  } catch (error) {
    throw new Error(texts.unreadable, { cause: error });
  }
}

/** The entry is never unpacked further than the budget allows. */
export async function readZipEntryBytes(
  entry: JSZip.JSZipObject,
  budget: { bytes: number },
  texts = importTexts,
): Promise<Uint8Array> {
  const pieces = await unpackEntry(entry, budget).catch((cause: unknown) => {
    throw new Error(texts.unreadable, { cause });
  });
  if (!pieces) throw new Error(texts.tooLarge);
  const bytes = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0));
  let offset = 0;
  for (const piece of pieces) {
    bytes.set(piece, offset);
    offset += piece.length;
  }
  return bytes;
}

function decodePart(bytes: Uint8Array, { otherEncoding }: RefusalTexts): string {
  if (!otherEncoding) return new TextDecoder().decode(bytes);
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    if (!/^<\?xml[^>]*encoding\s*=\s*["'](?!utf-?8["'])/i.test(text)) return text;
  } catch {
    // Refused like a part that names its other encoding.
  }
  throw new Error(otherEncoding);
}

/** The parser also warns of "\uFFFD", which a sound document may hold from an old paste. */
function stopAtFault(level: string, message: string): void {
  const isHarmless = level === 'warning' && message.startsWith('Unicode replacement character');
  if (!isHarmless) throw new Error(message);
}

/** By itself the parser follows XML 1.1, which also turns U+0085, U+2028 and U+2029 into breaks. */
const normalizeLineEndings = (text: string) => text.replace(/\r\n?/g, '\n');

export function parseXml(text: string, refusal: string): Document {
  try {
    const parser = new DOMParser({ onError: stopAtFault, normalizeLineEndings, locator: false });
    return parser.parseFromString(text, 'application/xml');
  } catch (error) {
    throw new Error(refusal, { cause: error });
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

/** The source of a part; null when the document has no such part. */
export async function readZipXmlText(
  entry: JSZip.JSZipObject | null,
  budget: { bytes: number },
  texts = importTexts,
): Promise<string | null> {
  if (!entry) return null;
  const text = decodePart(await readZipEntryBytes(entry, budget, texts), texts);
  // Refused before parsing, so that no entity is ever expanded.
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new Error(texts.declaration);
  return text;
}

/** Null when the document has no such part. */
export async function readZipXmlPart(
  entry: JSZip.JSZipObject | null,
  budget: { bytes: number },
  texts = importTexts,
): Promise<Document | null> {
  const text = await readZipXmlText(entry, budget, texts);
  if (text === null) return null;
  const document = parseXml(text, texts.unreadable);
  if (isTooDeep(document)) throw new Error(texts.unreadable);
  return document;
}

/** None of them lies in the rows of a sheet, which can be most of its part. */
const BESIDE_ROWS = /^(?:autoFilter|dimension|mergeCells?|sheetData|sheetProtection|tablePart)$/;

/** All elements of this name inside `node`, whatever their namespace. */
export function xmlElements(node: Node, localName: string, found: Element[] = []): Element[] {
  // Several times as fast as the parser's own lists, which follow every later change.
  for (let child = node.firstChild; child; child = child.nextSibling) {
    if (!(child instanceof Element)) continue;
    if (child.localName === localName) found.push(child);
    if (child.localName === 'sheetData' && BESIDE_ROWS.test(localName)) continue;
    xmlElements(child, localName, found);
  }
  return found;
}

export function childElements(node: Node, localName?: string): Element[] {
  const found: Element[] = [];
  for (let child = node.firstChild; child; child = child.nextSibling) {
    if (child instanceof Element && (!localName || child.localName === localName))
      found.push(child);
  }
  return found;
}

/** The value of an attribute in any namespace; empty when it or the element is missing. */
export function xmlAttributeByLocalName(element: Element | undefined, localName: string): string {
  const attributes = Array.from(element?.attributes ?? []);
  return attributes.find((attribute) => attribute.localName === localName)?.value ?? '';
}

/** The relationship by which a list names a slide or a sheet. Beside it may stand a plain `id`. */
export function relationshipId(element: Element): string {
  const attributes = Array.from(element.attributes);
  return attributes.find(({ prefix, localName }) => prefix && localName === 'id')?.value ?? '';
}

/** Excel spells characters that XML cannot hold by their numbers, and `_x000D_` for a line end. */
export function cellText(stored: string): string {
  return stored.replace(/_x([\dA-F]{4})_(\n?)/gi, (_, code: string, lineEnd: string) => {
    const character = String.fromCharCode(Number.parseInt(code, 16));
    if (character === '\r') return '\n';
    return (/[^\t\n\P{Cc}]/u.test(character) ? '' : character) + lineEnd;
  });
}

function fontOf(run: Node | null): string {
  const [settings] = run ? childElements(run, 'rPr') : [];
  const fonts = settings ? childElements(settings) : [];
  const own = fonts.find(({ localName }) => /^(?:rFonts|sym|latin)$/.test(localName ?? ''));
  return ['ascii', 'hAnsi', 'typeface']
    .map((name) => xmlAttributeByLocalName(own, name))
    .reduce((found, name) => found || name, '');
}

export function textOfElement(element: Element): string {
  const { localName, parentNode } = element;
  if (localName === 'br' || localName === 'cr') return '\n';
  if (localName === 'noBreakHyphen') return '-';
  if (localName === 'sym') {
    const place = Number.parseInt(xmlAttributeByLocalName(element, 'char'), 16);
    return place ? showSymbol(xmlAttributeByLocalName(element, 'font'), place) : '';
  }
  // Outside a run, `tab` only says where a tab stop lies.
  if (localName === 'tab' && parentNode?.localName === 'r') return '\t';
  if (localName !== 't') return '';
  const text = element.textContent ?? '';
  if (holdsSymbols(text)) return showSymbols(text, fontOf(parentNode));
  return element.namespaceURI?.includes('spreadsheetml') ? cellText(text) : text;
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

/** The box for the number of a slide. Among the texts it would read like one more figure. */
export const isSlideNumber = (shape: Element): boolean =>
  shape.localName === 'sp' &&
  xmlElements(shape, 'ph').some((role) => role.getAttribute('type') === 'sldNum');

const shownChildren = (node: Node) =>
  childElements(node).filter((child) => !isSecondCopy(child) && !isSlideNumber(child));

/** Each paragraph inside `node` once; those of a text box follow the one that holds it. */
export function xmlParagraphs(node: Node): Element[] {
  return shownChildren(node).flatMap((child) =>
    child.localName === 'p' ? [child, ...xmlParagraphs(child)] : xmlParagraphs(child),
  );
}

/** What a tracked change has moved away or deleted, and reading aids beside a word. */
const NOT_IN_SENTENCE = /^(?:p|rPh|rt|moveFrom|del)$/;

export const isInSentence = ({ localName }: Element) => !NOT_IN_SENTENCE.test(localName ?? '');

export function isStruckOut(run: Element): boolean {
  const [settings] = childElements(run, 'rPr');
  if (!settings) return false;
  if (/^(?:sng|dbl)Strike$/.test(settings.getAttribute('strike') ?? '')) return true;
  return childElements(settings).some(
    (setting) =>
      /^d?strike$/.test(setting.localName ?? '') &&
      !/^(?:0|false|off)$/.test(xmlAttributeByLocalName(setting, 'val')),
  );
}

function readText(node: Element, marks: ReadonlyMap<Element, string> | undefined): string {
  return shownChildren(node)
    .filter(isInSentence)
    .map((child) => {
      const text = (marks?.get(child) ?? textOfElement(child)) + readText(child, marks);
      const isStruck = marks && child.localName === 'r' && text.trim() && isStruckOut(child);
      return isStruck ? STRUCK + text + STRUCK : text;
    })
    .join('');
}

/**
 * The text inside `node` as a reader sees it, without that of paragraphs within and without a cell's
 * reading aid: tabs and line breaks keep words and figures apart.
 */
export function xmlText(node: Element): string {
  return readText(node, undefined);
}

const NO_MARKS: ReadonlyMap<Element, string> = new Map();

/** Like `xmlText`, with `STRUCK` in it, and with `marks` where their elements stand. */
export function markedText(node: Element, marks = NO_MARKS): string {
  return readText(node, marks).replaceAll(STRUCK + STRUCK, '');
}

/** The texts of the paragraphs inside `node`, a line for each that has one. */
export function textOfParagraphs(node: Node): string {
  return xmlParagraphs(node)
    .map((paragraph) => markedText(paragraph).trim())
    .filter(Boolean)
    .join('\n');
}

/** Tells by its id where each relationship leads inside the file. */
export function relationshipTargets(relationships: Document): Map<string, string> {
  return new Map(
    xmlElements(relationships, 'Relationship')
      .filter((element) => (element.getAttribute('TargetMode') || 'Internal') === 'Internal')
      .map((element) => [element.getAttribute('Id') ?? '', element.getAttribute('Target') ?? '']),
  );
}
