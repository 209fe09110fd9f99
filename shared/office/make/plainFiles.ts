/** New files of plain text, with the fonts and colours that all files made here have. */
import { Document, Packer, Paragraph } from 'docx';
import PptxGenJS from 'pptxgenjs';
import writeExcelFile from 'write-excel-file/universal';
import { AUTHOR, colours, FONT } from './design.ts';
import { reviseParts } from './reviseParts.ts';
import { finishWorkbook } from './sheets/workbookParts.ts';
import { presentationRevisions } from './slides/presentationParts.ts';
import { textRuns } from './word/wordRuns.ts';
import { wordStyles } from './word/wordStyles.ts';

const LANGUAGE = 'zh-CN';

export interface PlainSlide {
  readonly title: string;
  /** Absent when the slide has nothing but its title. */
  readonly body?: string;
}

/** Each line becomes a paragraph. */
export async function makePlainDocument(lines: readonly string[]): Promise<Uint8Array> {
  const document = new Document({
    creator: AUTHOR,
    lastModifiedBy: AUTHOR,
    styles: wordStyles(LANGUAGE),
    sections: [{ children: lines.map((line) => new Paragraph({ children: textRuns(line) })) }],
  });
  return new Uint8Array(await Packer.toArrayBuffer(document));
}

/** All cells are text, whatever they look like. */
export async function makePlainWorkbook(
  sheet: string,
  rows: readonly (readonly string[])[],
): Promise<Uint8Array> {
  const data = rows.map((row) => row.map((value) => (value ? { type: String, value } : null)));
  const file = await writeExcelFile([{ sheet, data }], { fontFamily: FONT }).toBlob();
  return finishWorkbook(await file.arrayBuffer());
}

/** Lengths are in inches, sizes in points. */
const box = { x: 0.85, w: 11.6, fontFace: FONT, fit: 'shrink', lang: LANGUAGE } as const;
const titleBox = { ...box, y: 0.65, h: 1.1, fontSize: 32, bold: true, color: colours.heading };
const bodyBox = { ...box, y: 2, h: 4.8, fontSize: 20, valign: 'top', color: colours.text } as const;

export async function makePlainPresentation(
  title: string,
  slides: readonly PlainSlide[],
): Promise<Uint8Array> {
  const presentation = new PptxGenJS();
  Object.assign(presentation, { layout: 'LAYOUT_WIDE', author: AUTHOR, company: '', title });
  for (const { title: heading, body } of slides) {
    const slide = presentation.addSlide();
    if (heading) slide.addText(heading, titleBox);
    if (body !== undefined) slide.addText(body, bodyBox);
  }
  const file = (await presentation.write({ outputType: 'uint8array' })) as Uint8Array;
  return reviseParts(file, presentationRevisions);
}
