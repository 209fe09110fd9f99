import { type OfficePackage, readPartRelationships } from '../officePackage.ts';
import { xmlElements } from '../xmlParts.ts';
import { readRequiredPart } from './editablePackage.ts';
import { writeXmlPart } from './xmlWriting.ts';

/**
 * Takes away the list of formulas in the order in which they were last worked out. A workbook whose
 * list names a cell without a formula counts as damaged; one without a list gets a new one.
 */
export async function dropFormulaOrder(file: OfficePackage, main: string): Promise<void> {
  const listPath = main.replace(/[^/]*$/, '_rels/$&.rels');
  const relationships = await readRequiredPart(file, listPath);
  const relationship = xmlElements(relationships, 'Relationship').find((one) =>
    one.getAttribute('Type')?.endsWith('/calcChain'),
  );
  const targets = await readPartRelationships(file, main);
  const path = relationship && targets.get(relationship.getAttribute('Id') ?? '');
  if (!path) return;
  relationship.parentNode!.removeChild(relationship);
  writeXmlPart(file.zip, listPath, relationships);
  const types = await readRequiredPart(file, '[Content_Types].xml');
  for (const type of xmlElements(types, 'Override')) {
    if (type.getAttribute('PartName') === `/${path}`) type.parentNode!.removeChild(type);
  }
  writeXmlPart(file.zip, '[Content_Types].xml', types);
  file.zip.remove(path);
}
