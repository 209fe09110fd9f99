/** Copies a slide behind itself, with all that lies in parts of its own. */
import type { Document, Element } from '@xmldom/xmldom';
import {
  findMainPart,
  type OfficePackage,
  readPartRelationships,
  withOwnBudget,
} from '../officePackage.ts';
import { readSlideNotes } from '../slideNotes.ts';
import { relationshipId, xmlElements } from '../xmlParts.ts';
import { readRequiredPart } from './editablePackage.ts';
import { writeXmlPart } from './xmlWriting.ts';

/** A copied slide shares the first of these parts with its model, and does without the others. */
const SHARED = /\/(?:slideLayout|slide|notesMaster|image|media|video|audio|hyperlink|theme|font)$/;
const LEFT_OUT = /\/comments$/;
const CONTENT_TYPES = '[Content_Types].xml';
const LEAST_SLIDE_ID = 256;

const relationshipsOf = (path: string) => path.replace(/[^/]*$/, '_rels/$&.rels');

function freePath({ zip }: OfficePackage, path: string): string {
  const [, stem = '', ending = ''] = /^(.*?)\d*(\.\w+)$/.exec(path) ?? [];
  let number = 1;
  while (zip.file(`${stem}${number}${ending}`)) number += 1;
  return `${stem}${number}${ending}`;
}

function repeat(element: Element, changes: Readonly<Record<string, string>>): Element {
  const copy = element.cloneNode(true) as Element;
  for (const [name, value] of Object.entries(changes)) copy.setAttribute(name, value);
  element.parentNode!.insertBefore(copy, element.nextSibling);
  return copy;
}

/** `copies` has the new paths of the parts that hold this one, to which it may lead back. */
async function copyPart(
  file: OfficePackage,
  path: string,
  types: Document,
  copies: ReadonlyMap<string, string> = new Map(),
): Promise<string> {
  const copy = freePath(file, path);
  const own = new Map([...copies, [path, copy]]);
  file.zip.file(copy, await file.zip.file(path)!.async('uint8array'), { createFolders: false });
  const type = xmlElements(types, 'Override').find(
    (one) => one.getAttribute('PartName') === `/${path}`,
  );
  if (type) repeat(type, { PartName: `/${copy}` });
  if (!file.zip.file(relationshipsOf(path))) return copy;
  const list = await readRequiredPart(file, relationshipsOf(path));
  const targets = await readPartRelationships(file, path);
  for (const entry of xmlElements(list, 'Relationship')) {
    const kind = entry.getAttribute('Type') ?? '';
    const target = targets.get(entry.getAttribute('Id') ?? '');
    const known = target && own.get(target);
    if (LEFT_OUT.test(kind)) entry.parentNode!.removeChild(entry);
    else if (known) entry.setAttribute('Target', `/${known}`);
    else if (target && !SHARED.test(kind) && file.zip.file(target)) {
      entry.setAttribute('Target', `/${await copyPart(file, target, types, own)}`);
    }
  }
  writeXmlPart(file.zip, relationshipsOf(copy), list);
  return copy;
}

const freeNumber = (used: readonly number[], least: number) =>
  String(Math.max(least - 1, ...used) + 1);

/** By this number, later versions know a slide that was moved or copied. */
function renewMark(slide: Document): void {
  for (const mark of xmlElements(slide, 'creationId').filter((one) => one.hasAttribute('val'))) {
    mark.setAttribute('val', String((Number(mark.getAttribute('val')) + 1) % 2 ** 32));
  }
}

export async function copySlide(opened: OfficePackage, number: number): Promise<string> {
  const file = withOwnBudget(opened);
  const main = await findMainPart(file, 'ppt/presentation.xml');
  const presentation = await readRequiredPart(file, main);
  const slides = xmlElements(presentation, 'sldId').filter(relationshipId);
  const slide = slides[number - 1];
  const path = slide && (await readPartRelationships(file, main)).get(relationshipId(slide));
  if (!path) throw new Error(`There is no slide ${number}; the last is ${slides.length}.`);
  const types = await readRequiredPart(file, CONTENT_TYPES);
  const copy = await copyPart(file, path, types);

  const list = await readRequiredPart(file, relationshipsOf(main));
  const entries = xmlElements(list, 'Relationship');
  const numbers = entries.map((one) => Number(/\d+$/.exec(one.getAttribute('Id') ?? '')?.[0] ?? 0));
  const link = `rId${freeNumber(numbers, 1)}`;
  const entry = entries.find((one) => one.getAttribute('Id') === relationshipId(slide))!;
  repeat(entry, { Id: link, Target: `/${copy}` });

  const oldId = slide.getAttribute('id')!;
  const id = freeNumber(
    slides.map((one) => Number(one.getAttribute('id'))),
    LEAST_SLIDE_ID,
  );
  const own = repeat(slide, { id });
  for (const attribute of Array.from(own.attributes)) {
    if (attribute.prefix && attribute.localName === 'id') attribute.value = link;
  }
  // Sections name their slides once more.
  for (const named of xmlElements(presentation, 'sldId')) {
    if (relationshipId(named) || named.getAttribute('id') !== oldId) continue;
    repeat(named, { id });
  }
  const content = await readRequiredPart(file, copy);
  renewMark(content);
  for (const [part, document] of [
    [main, presentation],
    [relationshipsOf(main), list],
    [CONTENT_TYPES, types],
    [copy, content],
  ] as const) {
    writeXmlPart(file.zip, part, document);
  }
  return copy;
}

/** What a copied slide still has of the old one, and nobody can change here. */
export async function describeLeftovers(opened: OfficePackage, slide: string): Promise<string> {
  const file = withOwnBudget(opened);
  const parts = Array.from((await readPartRelationships(file, slide)).values());
  const notes = await readSlideNotes(file, slide);
  const left = [
    parts.some((path) => path.includes('/charts/')) &&
      'the copied chart still shows the old numbers',
    notes.some((text) => text.startsWith('备注：')) &&
      'the copied slide still has the old speaker notes',
  ].filter(Boolean);
  return left.map((text) => `; ${text}, which can be changed in PowerPoint`).join('');
}
