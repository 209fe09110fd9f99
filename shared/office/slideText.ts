import type { Element } from '@xmldom/xmldom';
import {
  officeTextBudget,
  openOfficeFile,
  readZipXmlPart,
  relationshipId,
  relationshipTargets,
  xmlElements,
  xmlParagraphs,
  xmlText,
} from './xmlParts.ts';

const MOST_SLIDES = 150;

/** The text of each shown slide of a PPTX file under its number. */
export async function extractPptxText(
  bytes: Uint8Array,
  xmlBytes = officeTextBudget,
): Promise<string> {
  const zip = await openOfficeFile(bytes);
  const budget = { bytes: xmlBytes };
  const presentation = await readZipXmlPart(zip.file('ppt/presentation.xml'), budget);
  const relationships = await readZipXmlPart(zip.file('ppt/_rels/presentation.xml.rels'), budget);
  if (!presentation || !relationships) throw new Error('无法读取 PowerPoint 演示文稿。');
  const slides = xmlElements(presentation, 'sldId');
  if (slides.length > MOST_SLIDES) throw new Error('演示文稿超过 150 页，请拆分后发送。');

  const targets = relationshipTargets(relationships);
  const texts: string[] = [];
  for (const [index, slide] of slides.entries()) {
    const content = await readZipXmlPart(zip.file(slidePath(slide, targets)), budget);
    if (!content) throw new Error('缺少幻灯片内容。');
    if (/^(?:0|false)$/.test(content.documentElement?.getAttribute('show') ?? '')) continue;
    const text = xmlParagraphs(content).map(xmlText).filter(Boolean).join('\n').trim();
    if (text) texts.push(`第 ${index + 1} 页\n${text}`);
  }
  return texts.join('\n\n');
}

function slidePath(slide: Element, targets: Map<string, string>): string {
  const path = targets.get(relationshipId(slide))?.replace(/^\/?ppt\//, '');
  if (!path || !/^slides\/[\w.-]+\.xml$/.test(path)) throw new Error('幻灯片引用无效。');
  return `ppt/${path}`;
}
