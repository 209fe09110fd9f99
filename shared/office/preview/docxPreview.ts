import type { Element } from '@xmldom/xmldom';
import { type OfficePackage, readPartRelationships } from '../officePackage.ts';
import { readWord } from '../word/wordReading.ts';
import { childElements, xmlAttributeByLocalName, xmlElements, xmlParagraphs } from '../xmlParts.ts';
import { BlockReader } from './blockReader.ts';
import {
  type DocumentPreviewModel,
  MOST_PREVIEW_PAGES,
  type PreviewBlock,
} from './previewModel.ts';

function startsPage(paragraph: Element): boolean {
  return xmlElements(paragraph, 'pageBreakBefore').some(
    (setting) => !/^(?:0|false|off)$/.test(xmlAttributeByLocalName(setting, 'val')),
  );
}

/** A text such as a signature need not stand at the beginning of its line. */
const sides: ReadonlyMap<string, 'center' | 'end'> = new Map([
  ['center', 'center'],
  ['right', 'end'],
  ['end', 'end'],
]);

/** What the paragraph itself says of its place, not its style. */
function placeOf(paragraph: Element) {
  const [settings] = childElements(paragraph, 'pPr');
  const valueOf = (name: string, attribute: string) =>
    xmlAttributeByLocalName(settings && childElements(settings, name)[0], attribute);
  const side = sides.get(valueOf('jc', 'val'));
  const isIndented = Number(valueOf('ind', 'firstLineChars') || valueOf('ind', 'firstLine')) > 0;
  return { ...(side && { side }), ...(isIndented && { isIndented }) };
}

function endsPage(paragraph: Element): boolean {
  return (
    xmlElements(paragraph, 'br').some((end) => xmlAttributeByLocalName(end, 'type') === 'page') ||
    xmlElements(paragraph, 'lastRenderedPageBreak').length > 0
  );
}

/** The paragraphs and tables of the body, also those inside content controls. */
function listContent(parent: Element): Element[] {
  return childElements(parent).flatMap((child) => {
    if (/^(?:sdt|sdtContent|customXml)$/.test(child.localName ?? '')) return listContent(child);
    return child.localName === 'p' || child.localName === 'tbl' ? [child] : [];
  });
}

export async function parseDocxPreview(file: OfficePackage): Promise<DocumentPreviewModel> {
  const word = await readWord(file);
  const [body] = word ? xmlElements(word.document, 'body') : [];
  if (!word || !body) throw new Error('找不到 Word 正文。');
  const targets = await readPartRelationships(file, word.path);
  const reader = new BlockReader(file.zip, 'word', (paragraph) => word.lineOf(paragraph));

  const sections: PreviewBlock[][] = [];
  let notes: PreviewBlock[] = [];
  const toNote = (text: string): PreviewBlock => ({ kind: 'note', text: reader.join([text]) });
  const endSection = () => {
    sections.at(-1)?.push(...notes);
    notes = [];
  };
  let isAtBreak = true;
  const add = (block: PreviewBlock) => {
    if (isAtBreak) endSection();
    if (isAtBreak && sections.push([]) > MOST_PREVIEW_PAGES) {
      throw new Error('文档分节太多，请拆分文件后再预览。');
    }
    isAtBreak = false;
    sections.at(-1)!.push(block);
  };
  for (const element of listContent(body)) {
    const isParagraph = element.localName === 'p';
    if (isParagraph) {
      isAtBreak ||= startsPage(element);
      const look = word.lookOf(element);
      const within = xmlParagraphs(element).map((paragraph) => word.lineOf(paragraph));
      const text = reader.join([word.textOf(element), ...within]);
      const kind = look.heading === undefined ? 'paragraph' : 'heading';
      if (text) add({ kind, text, ...look, ...placeOf(element) });
    } else add(reader.readTable(element));
    (await reader.loadEmbeddedImages(element, targets)).forEach(add);
    notes.push(...word.notesIn(element).map(toNote));
    isAtBreak ||= isParagraph && endsPage(element);
  }
  // A letterhead may have nothing but these.
  if (sections.length === 0) sections.push([]);
  notes.push(...word.pageEdges.map(toNote));
  endSection();

  const pages =
    sections.length > 1
      ? sections.map((blocks, index) => ({ name: `第 ${index + 1} 部分`, blocks }))
      : [{ name: '正文', blocks: sections[0]! }];
  return { format: 'Word 内容提取预览', pages };
}
