/*
 * Turns the bytes of a PPTX file into plain text, slide by slide in the order of the
 * presentation's own list. Each entry of that list leads through the relationships of the main
 * part to a slide, whose paragraphs come first and whose notes follow. Errors in the structure
 * stop the whole extraction with a message in Chinese.
 */
import {
  findMainPart,
  openTextPackage,
  readPartRelationships,
  readXmlPart,
  SLIDE_PATH,
  withOwnBudget,
} from './officePackage.ts';
import { readSlideNotes } from './slideNotes.ts';
import { textOfSlide } from './slideLists.ts';
import { officeTextBudget, relationshipId, xmlElements } from './xmlParts.ts';
import { spellStruck } from './struckText.ts';

/**
 * The message thrown below spells this number out, so both must change together.
 */
const MOST_SLIDES = 150;

/** The text of each shown slide of a PPTX file under its number. */
export async function extractPptxText(
  bytes: Uint8Array,
  xmlBytes = officeTextBudget,
): Promise<string> {
  const file = await openTextPackage(bytes, xmlBytes);
  const main = await findMainPart(file, 'ppt/presentation.xml');
  const presentation = await readXmlPart(file, main);
  if (!presentation) throw new Error('无法读取 PowerPoint 演示文稿。');
  const slides = xmlElements(presentation, 'sldId').map(relationshipId).filter(Boolean);
  if (slides.length > MOST_SLIDES) throw new Error('演示文稿超过 150 页，请拆分后发送。');

  const targets = await readPartRelationships(file, main);
  const extras = withOwnBudget(file);
  const texts: string[] = [];
  for (const [index, slide] of slides.entries()) {
    const path = targets.get(slide) ?? '';
    if (!SLIDE_PATH.test(path)) throw new Error('幻灯片引用无效。');
    const content = await readXmlPart(file, path);
    if (!content) throw new Error('缺少幻灯片内容。');
    // Checked after the part is loaded, so even a hidden slide must exist and have a valid path.
    if (/^(?:0|false)$/.test(content.documentElement?.getAttribute('show') ?? '')) continue;
    const notes = await readSlideNotes(extras, path);
    const text = [textOfSlide(content), ...notes].filter(Boolean).join('\n');
    if (text) texts.push(`第 ${index + 1} 页\n${text}`);
  }
  // Done once at the end, when the markers of slides and notes are all in one string.
  return spellStruck(texts.join('\n\n'));
}
