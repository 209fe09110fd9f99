import type { Picture, Pictures } from '../../../../shared/office/make/design.ts';
import type { SheetContent } from '../../../../shared/office/make/sheets/sheetCells.ts';
import type { PresentationContent } from '../../../../shared/office/make/slides/slideContent.ts';
import { findImageSize } from '../../../../shared/office/preview/imageHeaders.ts';
import { writable } from './writable.ts';

type PictureFiles = ReadonlyMap<string, Uint8Array>;

function measure(address: string, bytes: Uint8Array): Picture {
  for (const format of ['png', 'jpeg'] as const) {
    const [width, height] = findImageSize(bytes, format) ?? [];
    if (width && height) return { bytes, format, width, height };
  }
  throw new Error(`${address} is not a PNG or JPEG picture; convert it first.`);
}

async function openPictures(files: PictureFiles): Promise<Pictures> {
  if (files.size === 0) return new Map();
  const { documentPicture } = await import('../../../pictures/documentPicture.ts');
  return new Map(
    Array.from(files, ([address, bytes]) => [address, measure(address, documentPicture(bytes))]),
  );
}

export async function createDocument(markdown: string, pictures: PictureFiles) {
  const { makeDocument } = await import('../../../../shared/office/make/word/makeDocument.ts');
  return { bytes: await makeDocument(writable(markdown), await openPictures(pictures)) };
}

export async function createWorkbook(sheets: readonly SheetContent[]) {
  const { makeWorkbook } = await import('../../../../shared/office/make/sheets/makeWorkbook.ts');
  const detail = sheets.map(({ name, rows }) => `${name}: rows 1 to ${rows.length + 1}`).join('; ');
  return { bytes: await makeWorkbook(writable(sheets)), detail };
}

export async function createPresentation(content: PresentationContent, pictures: PictureFiles) {
  const { makePresentation } =
    await import('../../../../shared/office/make/slides/makePresentation.ts');
  const { bytes, slideCount } = await makePresentation(
    writable(content),
    await openPictures(pictures),
  );
  return { bytes, detail: `${slideCount} slides with the cover` };
}
