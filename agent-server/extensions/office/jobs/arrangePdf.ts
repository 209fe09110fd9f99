import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { openPdf } from './pdfPages.ts';

interface PdfPart {
  path: string;
  pages?: string | undefined;
}

interface Source {
  bytes: Uint8Array;
  file: PDFDocumentProxy;
}

interface PdfPage {
  path: string;
  page: number;
}

/** What the library tells of one; it has no type for it. */
interface FormField {
  value?: unknown;
  /** Counted from 0. */
  page: number;
}

async function openSource(path: string, bytes: Uint8Array): Promise<Source> {
  const file = await openPdf(bytes).catch((cause: Error) => {
    throw new Error(`${path}: ${cause.message}`, { cause });
  });
  const layers = await file.getOptionalContentConfig();
  if ([...layers].some(([, { visible }]) => !visible)) {
    throw new Error(
      `${path} has hidden layers, which the new file would show. Print its pages to a PDF first.`,
    );
  }
  return { bytes, file };
}

/**
 * Fields of one name have one value in a file, so one form would take over the entries of another.
 * Those on pages that stay behind do no harm.
 */
async function checkForms(
  sources: ReadonlyMap<string, Source>,
  pages: readonly PdfPage[],
): Promise<void> {
  const known = new Map<string, { path: string; entry: string }>();
  for (const [path, { file }] of sources) {
    const taken = new Set(pages.filter((one) => one.path === path).map(({ page }) => page - 1));
    for (const [name, fields] of (await file.getFieldObjects()) ?? []) {
      const shown = (fields as FormField[]).find(
        ({ value, page }) => value !== undefined && taken.has(page),
      );
      if (!shown) continue;
      const entry = JSON.stringify(shown.value);
      const other = known.get(name) ?? { path, entry };
      if (other.entry !== entry) {
        throw new Error(
          `The forms in ${other.path} and ${path} both have a field "${name}", filled in ` +
            'differently, and one file can hold only one of the entries. Print them to PDF first.',
        );
      }
      known.set(name, other);
    }
  }
}

/** "5,1-3,8-" in this order. */
function pagesOf({ path, pages }: PdfPart, count: number): number[] {
  return (pages?.trim() || '1-').split(',').flatMap((range) => {
    const [, first, dash, last] = /^\s*(\d+)\s*(?:(-)\s*(\d*)\s*)?$/.exec(range) ?? [];
    const from = Number(first);
    const to = dash ? Number(last || Math.max(from, count)) : from;
    if (!(Math.min(from, to) >= 1 && Math.max(from, to) <= count)) {
      throw new Error(`${path} has the pages 1 to ${count}, not "${range}".`);
    }
    const step = from > to ? -1 : 1;
    return Array.from({ length: Math.abs(to - from) + 1 }, (_, index) => from + index * step);
  });
}

/** The library takes each page of a source once, in its order, and asks for its new place. */
function groupPages(pages: readonly PdfPage[]) {
  const groups: { path: string; places: Map<number, number> }[] = [];
  for (const [place, { path, page }] of pages.entries()) {
    const free = groups.find((group) => group.path === path && !group.places.has(page));
    if (free) free.places.set(page, place);
    else groups.push({ path, places: new Map([[page, place]]) });
  }
  return groups.map(({ path, places }) => {
    const taken = [...places].toSorted(([one], [other]) => one - other);
    return {
      path,
      includePages: taken.map(([page]) => page - 1),
      pageIndices: taken.map(([, place]) => place),
    };
  });
}

/** The library gives no reason, and passes over files that it cannot take. */
async function refusalOf(sources: ReadonlyMap<string, Source>): Promise<string> {
  for (const [path, { bytes, file }] of sources) {
    if (await file.extractPages([{ document: new Uint8Array(bytes) }])) continue;
    return `${path} is damaged, an XFA form or over 64 MB. Print its pages to a new PDF first.`;
  }
  return 'These files cannot go into one, or it would have over 64 MB. Take fewer at a time.';
}

export async function arrangePdf(
  files: ReadonlyMap<string, Uint8Array>,
  parts: readonly PdfPart[],
) {
  const sources = new Map<string, Source>();
  for (const [path, bytes] of files) sources.set(path, await openSource(path, bytes));
  const pages = parts.flatMap((part) =>
    pagesOf(part, sources.get(part.path)!.file.numPages).map((page) => ({ path: part.path, page })),
  );
  await checkForms(sources, pages);
  const [any] = sources.values();
  const made = await any!.file.extractPages(
    groupPages(pages).map(({ path, ...taken }) => ({
      ...taken,
      document: new Uint8Array(sources.get(path)!.bytes),
    })),
  );
  const result = made && (await openPdf(made));
  if (result?.numPages !== pages.length) throw new Error(await refusalOf(sources));
  const count = pages.length === 1 ? '1 page' : `${pages.length} pages`;
  // A signature vouches for the whole of the file that it was made for.
  const isSigned = (await result.getSignatures()) !== null;
  return { bytes: made, detail: isSigned ? `${count}; digital signatures are void in it` : count };
}
