/** The parts of an Office file that is opened to be shown or edited. */
import type { Document } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import {
  importTexts,
  officeTextBudget,
  openOfficeFile,
  readZipXmlPart,
  type RefusalTexts,
  relationshipTargets,
  xmlElements,
} from './xmlParts.ts';

const MOST_ENTRIES = 2_500;
const XML_BUDGET_BYTES = 8 * 1024 * 1024;

export const SLIDE_PATH = /^ppt\/slides\/[\w.-]+\.xml$/;

export interface OfficePackage {
  readonly zip: JSZip;
  /** What all XML that is still to be read may unpack to. */
  readonly xml: { bytes: number };
  readonly texts: RefusalTexts;
  /** What was read, where several steps change the same parts before these are written. */
  readonly parts?: Map<string, Document>;
}

export async function openPackage(
  bytes: Uint8Array,
  ownTexts: Pick<RefusalTexts, 'tooManyParts' | 'otherEncoding'>,
): Promise<OfficePackage> {
  const texts = {
    unreadable: '文件结构损坏，无法预览。',
    tooLarge: '解压后的内容超过预览上限。',
    declaration: '文件包含不受支持的 XML 声明。',
    ...ownTexts,
  };
  const zip = await openOfficeFile(bytes, texts);
  if (Object.keys(zip.files).length > MOST_ENTRIES) throw new Error(texts.tooManyParts);
  return { zip, xml: { bytes: XML_BUDGET_BYTES }, texts };
}

/** Opens a file to take its text out, however many parts it has. */
export async function openTextPackage(
  bytes: Uint8Array,
  xmlBytes = officeTextBudget,
): Promise<OfficePackage> {
  return { zip: await openOfficeFile(bytes), xml: { bytes: xmlBytes }, texts: importTexts };
}

/** Null when the package has no such part. */
export async function readXmlPart(
  { zip, xml, texts, parts }: OfficePackage,
  path: string,
): Promise<Document | null> {
  const known = parts?.get(path);
  if (known) return known;
  const part = await readZipXmlPart(zip.file(path), xml, texts);
  if (part) parts?.set(path, part);
  return part;
}

/** Empty for a target that leaves the package or is more than a plain path. */
function resolvePartTarget(partPath: string, target: string): string {
  if (!target || /[:\\%?#]|^\/\//.test(target)) return '';
  const segments = target.startsWith('/') ? [] : partPath.split('/').slice(0, -1);
  for (const segment of target.split('/')) {
    if (segment === '..') {
      if (segments.pop() === undefined) return '';
    } else if (segment && segment !== '.') segments.push(segment);
  }
  return segments.join('/');
}

/** The part from which all others are found. Some programs give it another name than the usual one. */
export async function findMainPart(file: OfficePackage, usual: string): Promise<string> {
  if (file.zip.file(usual)) return usual;
  const list = await readXmlPart(file, '_rels/.rels');
  const main = (list ? xmlElements(list, 'Relationship') : []).find((relationship) =>
    relationship.getAttribute('Type')?.endsWith('/officeDocument'),
  );
  const path = resolvePartTarget('', main?.getAttribute('Target') ?? '');
  // A document of another kind lies in another folder.
  const folder = usual.slice(0, usual.indexOf('/') + 1);
  return path.startsWith(folder) && path.endsWith('.xml') ? path : usual;
}

/** The path in the package to which each relationship of a part leads, by its id. */
export async function readPartRelationships(
  file: OfficePackage,
  partPath: string,
): Promise<ReadonlyMap<string, string>> {
  const list = await readXmlPart(file, partPath.replace(/[^/]*$/, '_rels/$&.rels'));
  return new Map(
    Array.from(list ? relationshipTargets(list) : [])
      .map(([id, target]) => [id, resolvePartTarget(partPath, target)] as const)
      .filter(([, path]) => path),
  );
}

/** A part of a Word file beside its body. Some programs number what there is only one of. */
export async function readWordPart(
  file: OfficePackage,
  targets: ReadonlyMap<string, string>,
  name: string,
): Promise<Document | null> {
  const pattern = new RegExp(`/${name}\\d*\\.xml$`);
  const path = Array.from(targets.values()).find((target) => pattern.test(target));
  return readXmlPart(file, path ?? `word/${name}.xml`);
}

/** What only adds to a text is read so: it must not take from the text's budget. */
export function withOwnBudget(file: OfficePackage): OfficePackage {
  return { ...file, xml: { bytes: XML_BUDGET_BYTES } };
}

/** Null also for one that cannot be read: the text is still worth reading. */
export function readExtraWordPart(
  file: OfficePackage,
  targets: ReadonlyMap<string, string>,
  name: string,
): Promise<Document | null> {
  return readWordPart(withOwnBudget(file), targets, name).catch(() => null);
}
