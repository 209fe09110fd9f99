/*
 * Collects the texts that belong to a slide but are stored in other parts of the package. The
 * slide's relationships give the paths, the table of folders picks a reader for each, and the
 * reader turns the parsed part into lines that begin with a Chinese tag. Relationships or parts
 * that fail to load add nothing, so they do not stop the slide itself from being read.
 */
import type { Document } from '@xmldom/xmldom';
import { figureText } from './figureText.ts';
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
    // Falls back to the comment's paragraphs when it has no text element or an empty one.
    const text = plain?.textContent?.trim() || textOfParagraphs(comment);
    return text ? [`批注：${text}`] : [];
  });
}

const readFigure = (name: string) => (part: Document) => {
  const text = figureText(part);
  return text ? [`${name}：${text}`] : [];
};

const readersByFolder: readonly (readonly [folder: RegExp, read: (part: Document) => string[]])[] =
  [
    [/^ppt\/charts\//, readFigure('图表')],
    [/^ppt\/diagrams\/data/, readFigure('图示')],
    [/^ppt\/notesSlides\//, readSpeakerNotes],
    [/^ppt\/comments\//, readComments],
  ];

/** The texts of a slide that lie in other parts: of its figures, then what is not shown on it. */
export async function readSlideNotes(file: OfficePackage, slidePath: string): Promise<string[]> {
  const targets = await readPartRelationships(file, slidePath).catch(
    () => new Map<string, string>(),
  );
  // A part that several relationships name is read once.
  const paths = [...new Set(targets.values())];
  const notes: string[] = [];
  // The order of the table decides the order of the lines, whatever order the relationships have.
  for (const [folder, read] of readersByFolder) {
    for (const path of paths.filter((one) => folder.test(one))) {
      const part = await readXmlPart(file, path).catch(() => null);
      if (part) notes.push(...read(part));
    }
  }
  return notes;
}
