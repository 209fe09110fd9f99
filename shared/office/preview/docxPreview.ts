import type { Document, Element } from '@xmldom/xmldom';
import {
  findMainPart,
  type OfficePackage,
  readPartRelationships,
  readXmlPart,
} from '../officePackage.ts';
import { childElements, xmlAttributeByLocalName, xmlElements, xmlParagraphs } from '../xmlParts.ts';
import { BlockReader } from './blockReader.ts';
import {
  type DocumentPreviewModel,
  MOST_PREVIEW_PAGES,
  type PreviewBlock,
} from './previewModel.ts';

const BODY = 'word/document.xml';
const HEADING_NAME = /^(?:heading|title|标题)/i;
/** The level that some programs give to all running text. */
const NO_OUTLINE_LEVEL = '9';

const valueOf = (element: Element | undefined) => xmlAttributeByLocalName(element, 'val');

function isInOutline(node: Element): boolean {
  return xmlElements(node, 'outlineLvl').some((level) => valueOf(level) !== NO_OUTLINE_LEVEL);
}

function findHeadingStyles(styles: Document | null): Set<string> {
  return new Set(
    (styles ? xmlElements(styles, 'style') : [])
      .filter(
        (style) =>
          isInOutline(style) || HEADING_NAME.test(valueOf(childElements(style, 'name')[0])),
      )
      .map((style) => xmlAttributeByLocalName(style, 'styleId')),
  );
}

function isHeading(paragraph: Element, headingStyles: ReadonlySet<string>): boolean {
  const [settings] = childElements(paragraph, 'pPr');
  if (!settings) return false;
  const style = valueOf(childElements(settings, 'pStyle')[0]);
  return headingStyles.has(style) || HEADING_NAME.test(style) || isInOutline(settings);
}

function startsPage(paragraph: Element): boolean {
  return xmlElements(paragraph, 'pageBreakBefore').some(
    (setting) => !/^(?:0|false|off)$/.test(valueOf(setting)),
  );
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
    if (child.localName === 'sdt' || child.localName === 'sdtContent') return listContent(child);
    return child.localName === 'p' || child.localName === 'tbl' ? [child] : [];
  });
}

export async function parseDocxPreview(file: OfficePackage): Promise<DocumentPreviewModel> {
  const path = await findMainPart(file, BODY);
  const document = await readXmlPart(file, path);
  const [body] = document ? xmlElements(document, 'body') : [];
  if (!body) throw new Error('找不到 Word 正文。');
  const headingStyles = findHeadingStyles(await readXmlPart(file, 'word/styles.xml'));
  const targets = await readPartRelationships(file, path);
  const reader = new BlockReader(file.zip, 'word');

  const sections: PreviewBlock[][] = [];
  let isAtBreak = true;
  const add = (block: PreviewBlock) => {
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
      const text = reader.readText([element, ...xmlParagraphs(element)]);
      if (text) add({ kind: isHeading(element, headingStyles) ? 'heading' : 'paragraph', text });
    } else add(reader.readTable(element));
    (await reader.loadEmbeddedImages(element, targets)).forEach(add);
    isAtBreak ||= isParagraph && endsPage(element);
  }

  const pages =
    sections.length > 1
      ? sections.map((blocks, index) => ({ name: `第 ${index + 1} 部分`, blocks }))
      : [{ name: '正文', blocks: sections[0] ?? [] }];
  return { format: 'Word 内容提取预览', pages };
}
