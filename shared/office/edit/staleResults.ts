import type { Document } from '@xmldom/xmldom';
import { parseCellRange } from '../cells/cellRefs.ts';
import { findDependents, type SheetRange } from '../formulas/dependents.ts';
import { readDefinedNames, readStoredSheet } from '../formulas/storedSheet.ts';
import type { NamedTables } from '../formulas/tableNames.ts';
import { childElements, xmlElements } from '../xmlParts.ts';
import { createLike } from './xmlWriting.ts';

interface NamedSheet {
  readonly name: string;
  readonly document: Document;
}

/** The settings for calculations must stand before these elements of a workbook. */
const LATER_PARTS = new Set([
  'oleSize',
  'customWorkbookViews',
  'pivotCaches',
  'smartTagPr',
  'smartTagTypes',
  'webPublishing',
  'fileRecoveryPr',
  'webPublishObjects',
  'extLst',
]);

/**
 * Takes away the results that edits have made wrong: whoever opens the workbook works them out anew.
 * `edited` are cells or ranges, each behind the path of its sheet and "#". Answers the paths of all
 * sheets that have changed.
 */
export function dropStaleResults(
  book: Document,
  sheets: ReadonlyMap<string, NamedSheet>,
  strings: readonly string[],
  tables: NamedTables,
  edited: Iterable<string>,
): ReadonlySet<string> {
  const changed = new Set<string>();
  const ranges: SheetRange[] = [];
  for (const place of edited) {
    const [path = '', reference = ''] = place.split('#');
    const sheet = sheets.get(path)?.name;
    if (sheet === undefined) continue;
    changed.add(path);
    const [[top, left], [bottom, right]] = parseCellRange(reference);
    ranges.push({ sheet, top, left, bottom, right });
  }
  const stored = Array.from(
    sheets.values(),
    ({ name, document }) => [name, readStoredSheet(document, strings, tables)] as const,
  );
  const paths = new Map(Array.from(sheets, ([path, { document }]) => [document, path]));
  for (const { elements } of findDependents(new Map(stored), readDefinedNames(book), ranges)) {
    for (const element of elements) {
      const [result] = childElements(element, 'v');
      if (!result) continue;
      element.removeChild(result);
      element.removeAttribute('t');
      changed.add(paths.get(element.ownerDocument!) ?? '');
    }
  }
  return changed;
}

/** Without this, a program may show formulas as they were stored, or not at all. */
export function askForCalculation(book: Document): void {
  const root = book.documentElement!;
  const [settings = createLike(root, 'calcPr')] = xmlElements(book, 'calcPr');
  settings.setAttribute('fullCalcOnLoad', '1');
  const next = childElements(root).find(({ localName }) => LATER_PARTS.has(localName ?? ''));
  root.insertBefore(settings, next ?? null);
}
