import { type OfficePackage, readPartRelationships, readXmlPart } from './officePackage.ts';
import { xmlElements, xmlText } from './xmlParts.ts';

const COMMENT_PART = /^xl\/(?:comments|threadedComments)[^/]*(?:\/[^/]+)?\.xml$/;

/** The comments on the cells of a sheet, each with the place of its cell. */
export async function readSheetComments(file: OfficePackage, sheetPath: string): Promise<string[]> {
  const targets = await readPartRelationships(file, sheetPath).catch(
    () => new Map<string, string>(),
  );
  const comments = new Map<string, string[]>();
  // A conversation is stored once more as one comment, for older programs: it replaces that one.
  for (const path of Array.from(targets.values()).sort()) {
    const part = COMMENT_PART.test(path) && (await readXmlPart(file, path).catch(() => null));
    if (!part) continue;
    const found = [...xmlElements(part, 'comment'), ...xmlElements(part, 'threadedComment')];
    const byCell = Map.groupBy(found, (comment) => comment.getAttribute('ref') ?? '');
    for (const [cell, own] of byCell) {
      comments.set(
        cell,
        own.map((comment) => {
          const [text] = xmlElements(comment, 'text');
          return (text && (xmlText(text) || text.textContent))?.trim() ?? '';
        }),
      );
    }
  }
  return Array.from(comments, ([cell, texts]) => `${cell} 批注：${texts.join('\n')}`);
}
