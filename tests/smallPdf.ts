interface PdfOptions {
  /** The font F1; Helvetica, which no file needs to bring, when nothing is given. */
  font?: string;
  pages?: number;
  /** How the content is packed. */
  filter?: string;
  trailer?: string;
  /** What the file says of itself, such as its layers. */
  catalog?: string;
  /**
   * What was entered on each page, in the words of the format. Each entry shows a black box; the
   * first is the object after the sixth and the pages.
   */
  entries?: string[];
}

/** Chinese files often name a font that the reader must have, and a table for its characters. */
export const CHINESE_FONT =
  '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/GBK-EUC-H/DescendantFonts[' +
  '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light' +
  '/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>' +
  '/FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 4>>>>]>>';

const BLACK_BOX = '0 0 9 9 re f';

/** A PDF whose pages all show what `content` draws. */
export function smallPdf(
  content: string,
  { font, pages = 1, filter = '', trailer = '', catalog = '', entries = [] }: PdfOptions = {},
) {
  const kids = Array.from({ length: pages }, (_, index) => `${index + 5} 0 R`).join(' ');
  const annotations = entries.map((entry) => `<<${entry}/F 4/AP<</N ${pages + 5} 0 R>>>>`);
  const places = annotations.map((_, index) => `${pages + 6 + index} 0 R`).join(' ');
  const objects = [
    `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
    `<</Type/Pages/Count ${pages}/Kids[${kids}]/MediaBox[0 0 600 800]/Resources<</Font<</F1 3 0 R>>>>>>`,
    font ?? '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    `<</Length ${content.length}${filter && `/Filter ${filter}`}>>\nstream\n${content}\nendstream`,
    ...Array.from(
      { length: pages },
      () => `<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[${places}]>>`,
    ),
    `<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Length ${BLACK_BOX.length}>>\nstream\n${BLACK_BOX}\nendstream`,
    ...annotations,
  ];
  let text = '%PDF-1.4\n';
  const offsets = objects.map((object, index) => {
    const offset = String(text.length).padStart(10, '0');
    text += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${offset} 00000 n \n`;
  });
  const start = text.length;
  const size = objects.length + 1;
  text += `xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}`;
  text += `trailer\n<</Size ${size}/Root 1 0 R${trailer}>>\nstartxref\n${start}\n%%EOF`;
  return text;
}
