/** The parts of an Office file that is opened to be shown or edited. */
import type { Document } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import {
  openOfficeFile,
  readZipXmlPart,
  type RefusalTexts,
  relationshipTargets,
} from './xmlParts.ts';

const MOST_ENTRIES = 2_500;
export const XML_BUDGET_BYTES = 8 * 1024 * 1024;

export const SLIDE_PATH = /^ppt\/slides\/[\w.-]+\.xml$/;

export interface OfficePackage {
  readonly zip: JSZip;
  /** What all XML that is still to be read may unpack to. */
  readonly xml: { bytes: number };
  readonly texts: RefusalTexts;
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

/** Null when the package has no such part. */
export function readXmlPart(
  { zip, xml, texts }: OfficePackage,
  path: string,
): Promise<Document | null> {
  return readZipXmlPart(zip.file(path), xml, texts);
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
