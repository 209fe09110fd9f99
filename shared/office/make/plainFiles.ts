/** New files of plain text, with the fonts and colours that all files made here have. */
import { Document, Packer, Paragraph } from 'docx';
import PptxGenJS from 'pptxgenjs';
import writeExcelFile from 'write-excel-file/universal';
import { AUTHOR, colours, FONT } from './design.ts';
import { countLines, textWidth } from './measure.ts';
import { reviseParts, type Revision } from './reviseParts.ts';
import { DIGITS_PER_EM, heightFor, linesIn, widthFor } from './sheets/cellSizes.ts';
import { finishWorkbook } from './sheets/workbookParts.ts';
import { POINTS_PER_INCH } from './slides/fitting.ts';
import { presentationRevisions } from './slides/presentationParts.ts';
import { textRuns } from './word/wordRuns.ts';
import { wordStyles } from './word/wordStyles.ts';

const LANGUAGE = 'zh-CN';

/**
 * An empty title and an absent body get no box, while an empty body still gets one.
 */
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
    styles: wordStyles(lines.join('\n')),
    sections: [{ children: lines.map((line) => new Paragraph({ children: textRuns(line) })) }],
  });
  return new Uint8Array(await Packer.toArrayBuffer(document));
}

/** All cells are text, whatever they look like. */
export async function makePlainWorkbook(
  sheet: string,
  rows: readonly (readonly string[])[],
): Promise<Uint8Array> {
  const widest: number[] = [];
  for (const row of rows) {
    for (const [at, value] of row.entries()) {
      // Rows may differ in length, so a column starts from 0 at the first row that reaches it. A
      // text 10 em wide counts 18.5 digits, which widthFor turns into 18.5 + 4, rounded up to 23.
      widest[at] = Math.max(widest[at] ?? 0, textWidth(value) * DIGITS_PER_EM);
    }
  }
  const widths = widest.map(widthFor);
  const columns = widths.map((width) => ({ width }));
  const data = rows.map((row) => {
    // Heights depend on the final widths, so all rows are measured before the first one is built.
    // The cell with the most lines decides: two lines give 2 * 15 + 6 = 36 points.
    const height = heightFor(row.map((value, at) => linesIn(value, widths[at]!)));
    const look = { type: String, wrap: true, alignVertical: 'center', height } as const;
    // The height is carried by the cells with text, so a row of empty strings hands on only nulls
    // and no height.
    return row.map((value) => (value ? { ...look, value } : null));
  });
  const file = await writeExcelFile([{ sheet, data, columns }], { fontFamily: FONT }).toBlob();
  return finishWorkbook(await file.arrayBuffer());
}

/** Lengths are in inches, sizes in points. */
const box = { x: 0.85, w: 11.6, fontFace: FONT, fit: 'shrink', lang: LANGUAGE } as const;
const titleBox = { ...box, y: 0.65, h: 1.1, fontSize: 32, bold: true, color: colours.heading };
const bodyBox = { ...box, y: 2, h: 4.8, fontSize: 20, valign: 'top', color: colours.text } as const;

const BOX_PADDING = 0.1;
const LINE_EM = 1.35;
const SMALLEST_PERCENT = 25;

/** The share of its size at which a text fits into its box. */
function fittingPercent(
  text: string,
  { w, h, fontSize }: typeof titleBox | typeof bodyBox,
): number {
  const [width, height] = [w, h].map((side) => (side - 2 * BOX_PADDING) * POINTS_PER_INCH) as [
    number,
    number,
  ];
  let percent = 100;
  const fits = (size: number) => countLines(text, width / size) * size * LINE_EM <= height;
  // Lines are counted anew at each size, as smaller letters leave room for more on a line. The
  // body is 4.6 inches high inside, or 331.2 points: 13 short lines need 351 at full size and
  // 333.45 at 95 percent, so they end at 90 with 315.9. At 25 the search stops, whether the text
  // fits or not.
  while (percent > SMALLEST_PERCENT && !fits((fontSize * percent) / 100)) percent -= 5;
  return percent;
}

/** Programs work out by themselves how far a text shrinks only once somebody edits it. */
function storeScales(slides: readonly PlainSlide[]): Revision {
  return [
    /^ppt\/slides\/slide\d+\.xml$/,
    (xml, path) => {
      // The first digits in the path are the number of the slide, counted from 1: slide12.xml
      // belongs to slides[11].
      const { title, body } = slides[Number(/\d+/.exec(path)) - 1]!;
      // These must be the same boxes in the same order as makePlainPresentation adds them, since
      // the scales are handed out by position alone.
      const percents = [
        ...(title ? [fittingPercent(title, titleBox)] : []),
        ...(body === undefined ? [] : [fittingPercent(body, bodyBox)]),
      ];
      return xml.replaceAll('<a:normAutofit/>', (unscaled) => {
        const percent = percents.shift() ?? 100;
        // The attribute counts thousandths of a percent, so 90 becomes 90000.
        return percent === 100 ? unscaled : `<a:normAutofit fontScale="${percent * 1_000}"/>`;
      });
    },
  ];
}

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
  // storeScales comes last and looks for the exact tag that the shrinking boxes leave, so no
  // earlier revision may rewrite it.
  return reviseParts(file, [...presentationRevisions, storeScales(slides)]);
}
