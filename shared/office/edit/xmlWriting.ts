import { type Document, type Element, XMLSerializer } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { hasForbiddenXmlCharacter } from '../xmlCharacters.ts';
import { parseXml } from '../xmlParts.ts';

const xmlNamespaceUri = 'http://www.w3.org/XML/1998/namespace';
const UNSUPPORTED = '内容中含有不支持的字符。';

export function createLike(model: Element, localName: string): Element {
  const name = model.prefix ? `${model.prefix}:${localName}` : localName;
  return model.ownerDocument!.createElementNS(model.namespaceURI, name);
}

/** Office programs drop the blanks at both ends of a text unless it says to keep them. */
export function preserveSpace(element: Element): void {
  element.setAttributeNS(xmlNamespaceUri, 'xml:space', 'preserve');
}

export function writeXmlPart(zip: JSZip, path: string, document: Document): void {
  // A carriage return that is written as it is would be read as a line feed.
  const text = new XMLSerializer().serializeToString(document).replaceAll('\r', '&#13;');
  if (hasForbiddenXmlCharacter(text)) throw new Error(UNSUPPORTED);
  parseXml(text, UNSUPPORTED);
  // The zip library would cut a text into pieces, also through a character, but takes bytes whole.
  zip.file(path, new TextEncoder().encode(text), { createFolders: false });
}
