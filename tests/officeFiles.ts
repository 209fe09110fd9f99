/** Small documents that LibreOffice saved, and ways to vary and compare them. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import JSZip from 'jszip';
import type { OfficeKind } from '../shared/office/edit/editPage.ts';
import { childElements, parseXml, xmlElements } from '../shared/office/xmlParts.ts';

const names = { docx: 'letter.docx', xlsx: 'margins.xlsx', pptx: 'review.pptx' };

/** Keyed by path: the new content, a function of the old text, or null to remove the part. */
export type PartChanges = Record<string, string | Uint8Array | null | ((text: string) => string)>;

export async function officeFile(kind: OfficeKind, changes?: PartChanges): Promise<Uint8Array> {
  const bytes = readFileSync(join(import.meta.dirname, 'fixtures', 'office', names[kind]));
  if (!changes) return bytes;
  const zip = await JSZip.loadAsync(bytes);
  for (const [path, change] of Object.entries(changes)) {
    const content = typeof change === 'function' ? change(await partText(bytes, path)) : change;
    if (content === null) zip.remove(path);
    else zip.file(path, Buffer.from(content), { createFolders: false });
  }
  return zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
}

/** The Word file with another body. */
export function wordFile(body: string, changes: PartChanges = {}): Promise<Uint8Array> {
  const withBody = (text: string) => text.replace(/(?<=<w:body>).*(?=<\/w:body>)/s, () => body);
  return officeFile('docx', { 'word/document.xml': withBody, ...changes });
}

/** The workbook with other rows on its first sheet, and other merged cells. */
export function sheetFile(rows: string, merged: readonly string[] = []): Promise<Uint8Array> {
  const cells = merged.map((range) => `<mergeCell ref="${range}"/>`).join('');
  const after = `</sheetData>${cells && `<mergeCells>${cells}</mergeCells>`}`;
  const withRows = (text: string) =>
    text.replace(/(?<=<sheetData>).*<\/mergeCells>/s, () => rows + after);
  return officeFile('xlsx', { 'xl/worksheets/sheet1.xml': withRows });
}

export async function partText(bytes: Uint8Array, path: string): Promise<string> {
  const part = (await JSZip.loadAsync(bytes)).file(path);
  return (await part!.async('nodebuffer')).toString();
}

/** Keyed by the name of an element: some of its children, in the order of the format. */
export type ChildOrder = Readonly<Record<string, readonly string[]>>;

/** The elements whose children stand in another order, with the children as they are. */
export async function findMisplaced(bytes: Uint8Array, order: ChildOrder): Promise<string[]> {
  const parts = (await JSZip.loadAsync(bytes)).file(/\.xml$/);
  const found = new Set<string>();
  for (const part of parts) {
    const xml = parseXml(await part.async('string'), `${part.name} is not XML`);
    for (const [name, children] of Object.entries(order)) {
      for (const element of xmlElements(xml, name)) {
        const places = childElements(element)
          .map(({ localName }) => children.indexOf(localName!))
          .filter((place) => place >= 0);
        if (places.some((place, index) => place < (places[index - 1] ?? 0))) {
          found.add(`${name}: ${places.map((place) => children[place]).join(' ')}`);
        }
      }
    }
  }
  return [...found];
}

/** The entries that only one of the files has, or that unpack to different bytes. */
export async function findChangedParts(one: Uint8Array, other: Uint8Array): Promise<string[]> {
  const zips = await Promise.all(
    [one, other].map((bytes) => JSZip.loadAsync(bytes, { checkCRC32: true })),
  );
  const changed: string[] = [];
  for (const path of new Set(zips.flatMap((zip) => Object.keys(zip.files)))) {
    const [before, after] = await Promise.all(
      zips.map(async (zip) => zip.files[path]?.async('base64')),
    );
    if (before !== after) changed.push(path);
  }
  return changed.sort();
}
