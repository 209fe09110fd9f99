/** The parts of a workbook that may name cells of each other. */
import type { Document, Element } from '@xmldom/xmldom';
import { findDateStyles } from '../../cells/cellDates.ts';
import {
  findMainPart,
  type OfficePackage,
  readPartRelationships,
  readXmlPart,
  withOwnBudget,
} from '../../officePackage.ts';
import { relationshipId, xmlElements, xmlText } from '../../xmlParts.ts';
import { readRequiredPart } from '../editablePackage.ts';
import { spellOutFormulas } from '../sharedFormulas.ts';
import { SheetCells } from '../sheetCells.ts';

/** These parts name no cells. */
const UNTOUCHED =
  /^xl\/(?:sharedStrings|styles|calcChain|theme\/|externalLinks\/|richData\/|pivotCache\/pivotCacheRecords)/;

export interface Workbook {
  readonly file: OfficePackage;
  readonly main: string;
  readonly parts: ReadonlyMap<string, Document>;
  /** The names of the sheets, by path. */
  readonly sheets: ReadonlyMap<string, string>;
  /** The path of the sheet to which a part such as a table belongs. */
  readonly owners: ReadonlyMap<string, string>;
  readonly strings: readonly string[];
  /** The styles that show dates. */
  readonly dates: ReadonlySet<string>;
}

export async function readWorkbook(file: OfficePackage): Promise<Workbook> {
  const main = await findMainPart(file, 'xl/workbook.xml');
  const parts = new Map<string, Document>();
  for (const name of Object.keys(file.zip.files)) {
    if (!/^xl\/.*\.xml$/.test(name) || UNTOUCHED.test(name)) continue;
    parts.set(name, await readRequiredPart(withOwnBudget(file), name));
  }
  const links = await readPartRelationships(file, main);
  const sheets = new Map(
    xmlElements(parts.get(main)!, 'sheet').map((entry) => [
      links.get(relationshipId(entry)) ?? '',
      entry.getAttribute('name') ?? '',
    ]),
  );
  const owners = new Map<string, string>();
  for (const sheet of sheets.keys()) {
    owners.set(sheet, sheet);
    for (const target of (await readPartRelationships(file, sheet)).values()) {
      owners.set(target, sheet);
    }
  }
  const strings = await readXmlPart(withOwnBudget(file), 'xl/sharedStrings.xml');
  const styles = await readXmlPart(withOwnBudget(file), 'xl/styles.xml');
  return {
    file,
    main,
    parts,
    sheets,
    owners,
    strings: strings ? xmlElements(strings, 'si').map(xmlText) : [],
    dates: styles ? findDateStyles(styles) : new Set(),
  };
}

/** The cells of the sheet at `path`, and of those that may read it. */
export function readCells({ parts, sheets, strings }: Workbook, path: string) {
  const readsOthers = (formula: Element) => formula.textContent?.includes('!');
  return new Map(
    Array.from(sheets).flatMap(([one, name]) => {
      const sheet = parts.get(one);
      if (!sheet || (one !== path && !xmlElements(sheet, 'f').some(readsOthers))) return [];
      spellOutFormulas(sheet);
      return [[one, new SheetCells(name, sheet, strings)] as const];
    }),
  );
}
