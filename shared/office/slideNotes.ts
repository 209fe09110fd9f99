import type { Document } from '@xmldom/xmldom';
import { type OfficePackage, readPartRelationships, readXmlPart } from './officePackage.ts';
import { textOfParagraphs, xmlElements } from './xmlParts.ts';

function readSpeakerNotes(page: Document): string[] {
  // Beside the notes lie a picture of the slide and its number.
  const bodies = xmlElements(page, 'sp').filter((shape) =>
    xmlElements(shape, 'ph').some((role) => role.getAttribute('type') === 'body'),
  );
  return bodies
    .map(textOfParagraphs)
    .filter(Boolean)
    .map((text) => `备注：${text}`);
}

function readComments(list: Document): string[] {
  return xmlElements(list, 'cm').flatMap((comment) => {
    const [plain] = xmlElements(comment, 'text');
    const text = plain?.textContent?.trim() || textOfParagraphs(comment);
    return text ? [`批注：${text}`] : [];
  });
}

/** What belongs to a slide and is not shown on it. */
export async function readSlideNotes(file: OfficePackage, slidePath: string): Promise<string[]> {
  const targets = await readPartRelationships(file, slidePath).catch(
    () => new Map<string, string>(),
  );
  const notes: string[] = [];
  for (const path of new Set(targets.values())) {
    const read = path.startsWith('ppt/notesSlides/')
      ? readSpeakerNotes
      : path.startsWith('ppt/comments/') && readComments;
    const part = read && (await readXmlPart(file, path).catch(() => null));
    if (part) notes.push(...read(part));
  }
  return notes;
}
