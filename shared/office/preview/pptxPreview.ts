import type { Element } from '@xmldom/xmldom';
import {
  findMainPart,
  type OfficePackage,
  readPartRelationships,
  readXmlPart,
  SLIDE_PATH,
  withOwnBudget,
} from '../officePackage.ts';
import { readSlideLooks, type SlideLooks } from '../slideLists.ts';
import { readSlideNotes } from '../slideNotes.ts';
import {
  childElements,
  isSlideNumber,
  relationshipId,
  xmlElements,
  xmlParagraphs,
} from '../xmlParts.ts';
import { BlockReader } from './blockReader.ts';
import {
  type DocumentPreviewModel,
  MOST_PREVIEW_PAGES,
  type PreviewBlock,
  type PreviewPage,
} from './previewModel.ts';

const PRESENTATION = 'ppt/presentation.xml';
const TITLE = /^(?:title|ctrTitle|subTitle)$/;

function listShapes(group: Element): Element[] {
  return childElements(group).flatMap((child) => {
    if (isSlideNumber(child)) return [];
    return child.localName === 'grpSp' ? listShapes(child) : [child];
  });
}

function readTexts(shape: Element, reader: BlockReader, looks: SlideLooks): PreviewBlock[] {
  const isTitle = xmlElements(shape, 'ph').some((role) =>
    TITLE.test(role.getAttribute('type') ?? ''),
  );
  return xmlParagraphs(shape)
    .map((paragraph): PreviewBlock & { text: string } => {
      const text = reader.readText([paragraph]);
      return isTitle
        ? { kind: 'heading', text }
        : { kind: 'paragraph', text, ...looks.get(paragraph) };
    })
    .filter(({ text }) => text);
}

async function readShape(
  shape: Element,
  reader: BlockReader,
  targets: ReadonlyMap<string, string>,
  looks: SlideLooks,
): Promise<PreviewBlock[]> {
  if (shape.localName === 'sp') return readTexts(shape, reader, looks);
  if (shape.localName === 'pic') return reader.loadEmbeddedImages(shape, targets);
  if (shape.localName !== 'graphicFrame') return [];
  return xmlElements(shape, 'tbl').map((table) => reader.readTable(table));
}

export async function parsePptxPreview(file: OfficePackage): Promise<DocumentPreviewModel> {
  const main = await findMainPart(file, PRESENTATION);
  const presentation = await readXmlPart(file, main);
  if (!presentation) throw new Error('找不到 PowerPoint 演示文稿。');
  // The list of sections names each slide once more, without a relationship.
  const ids = xmlElements(presentation, 'sldId').map(relationshipId).filter(Boolean);
  if (ids.length > MOST_PREVIEW_PAGES) throw new Error('幻灯片超过 120 张，请拆分后再预览。');
  const slidePaths = await readPartRelationships(file, main);
  const reader = new BlockReader(file.zip, 'ppt');
  const extras = withOwnBudget(file);
  const pages: PreviewPage[] = [];
  for (const path of ids.map((id) => slidePaths.get(id) ?? '')) {
    const slide = SLIDE_PATH.test(path) && (await readXmlPart(file, path));
    const [tree] = slide ? xmlElements(slide, 'spTree') : [];
    if (!slide || !tree) continue;
    const targets = await readPartRelationships(file, path);
    const looks = readSlideLooks(slide);
    const blocks: PreviewBlock[][] = [];
    for (const shape of listShapes(tree)) {
      blocks.push(await readShape(shape, reader, targets, looks));
    }
    const notes = (await readSlideNotes(extras, path)).map((text): PreviewBlock => {
      return { kind: 'note', text: reader.join([text]) };
    });
    pages.push({ name: `幻灯片 ${pages.length + 1}`, blocks: [...blocks.flat(), ...notes] });
  }
  return { format: 'PowerPoint 内容提取预览', pages };
}
