import type JSZip from 'jszip';
import type { EditPage } from '../../../../shared/office/edit/editPage.ts';
import { createLike, writeXmlPart } from '../../../../shared/office/edit/xmlWriting.ts';
import { Calculation } from '../../../../shared/office/formulas/calculation.ts';
import { readStoredSheet } from '../../../../shared/office/formulas/storedSheet.ts';
import { parseXml, xmlElements, xmlText } from '../../../../shared/office/xmlParts.ts';

async function readSheet(zip: JSZip, { name, prefix = '' }: EditPage) {
  const path = prefix.slice(0, -1);
  const text = await zip.file(path)!.async('string');
  return { name, path, document: parseXml(text, `${name} cannot be read.`) };
}

/**
 * Writes formulas into cells that an edit has emptied. Their results are left to whoever opens the
 * workbook. Answers how many formulas have none that could be worked out here.
 */
export async function insertFormulas(
  zip: JSZip,
  pages: readonly EditPage[],
  { sheet, formulas }: { sheet: EditPage; formulas: ReadonlyMap<string, string> },
): Promise<number> {
  const sheets = await Promise.all(pages.map((page) => readSheet(zip, page)));
  const changed = sheets[pages.indexOf(sheet)]!;
  for (const element of xmlElements(changed.document, 'c')) {
    const formula = formulas.get(element.getAttribute('r') ?? '');
    if (!formula) continue;
    element.insertBefore(createLike(element, 'f'), element.firstChild).textContent = formula;
  }
  if (formulas.size > 0) writeXmlPart(zip, changed.path, changed.document);

  const table = await zip.file('xl/sharedStrings.xml')?.async('string');
  const strings = table ? xmlElements(parseXml(table, ''), 'si').map(xmlText) : [];
  const stored = new Map(
    sheets.map(({ name, document }) => [name, readStoredSheet(document, strings)] as const),
  );
  const calculation = new Calculation(stored, new Map());
  return Array.from(stored).flatMap(([sheet, { formulas: known }]) =>
    known.filter(({ room: { top: row, left: column } }) => {
      return calculation.resultAt({ sheet, row, column }) === undefined;
    }),
  ).length;
}
