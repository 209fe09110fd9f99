import { type ILevelsOptions, type IParagraphStyleOptions, type IStylesOptions } from 'docx';
import { colours, FONT, languageOf, latinLanguageOf } from '../design.ts';

/** A4, in twentieths of a point like every length in a document. */
export const PAGE = { width: 11_906, height: 16_838 };
export const MARGIN = 1_361;
export const TEXT_WIDTH = {
  portrait: PAGE.width - 2 * MARGIN,
  landscape: PAGE.height - 2 * MARGIN,
};
export const PARAGRAPH_GAP = 140;
export const LIST_INDENT = 420;
export const DEEPEST_LIST = 8;
export const TABLE_POINTS = 10;

const CODE_FONT = { ascii: 'Consolas', hAnsi: 'Consolas', eastAsia: FONT };

export const thinLine = { style: 'single', size: 4, color: colours.line } as const;
export const tinted = { type: 'clear', color: 'auto', fill: colours.tint } as const;

/** Only a border keeps text away from the edge of its shading. */
const padding = { ...thinLine, color: colours.tint, space: 5 };

const heading = (outlineLevel: number, points: number, before: number) => ({
  run: { size: points * 2, bold: true, color: colours.heading },
  paragraph: { outlineLevel, keepNext: true, keepLines: true, spacing: { before, after: 100 } },
});

const style = (id: string, name: string, look: Partial<IParagraphStyleOptions>) => ({
  id,
  name,
  basedOn: 'Normal',
  quickFormat: true,
  ...look,
});

export function wordStyles(text: string): IStylesOptions {
  const language = { value: latinLanguageOf(text), eastAsia: languageOf(text) };
  const quiet = { size: 18, color: colours.quiet };
  return {
    default: {
      document: {
        run: { font: FONT, size: 21, language },
        paragraph: { spacing: { after: PARAGRAPH_GAP, line: 264, lineRule: 'auto' } },
      },
      title: {
        run: { size: 44, bold: true, color: colours.heading },
        paragraph: {
          keepNext: true,
          spacing: { after: 300 },
          border: { bottom: { ...thinLine, size: 12, color: colours.accents[0], space: 6 } },
        },
      },
      heading1: heading(0, 16, 340),
      heading2: heading(1, 13, 260),
      heading3: heading(2, 11.5, 200),
      heading4: heading(3, 10.5, 160),
      heading5: heading(4, 10.5, 160),
      heading6: heading(5, 10.5, 160),
      listParagraph: { paragraph: { spacing: { after: 70 } } },
      footnoteText: { run: { size: 18 } },
      hyperlink: { run: { color: colours.accents[0], underline: {} } },
    },
    paragraphStyles: [
      { id: 'Normal', name: 'Normal', quickFormat: true },
      style('Quote', 'Quote', {
        run: { color: colours.quiet },
        paragraph: {
          indent: { left: 240 },
          border: { left: { ...thinLine, size: 18, space: 10 } },
        },
      }),
      style('Code', 'Code', {
        run: { font: CODE_FONT, size: 19 },
        paragraph: {
          shading: tinted,
          indent: { left: 120, right: 120 },
          border: { top: padding, bottom: padding, left: padding, right: padding },
          spacing: { before: 140, line: 250, lineRule: 'auto' },
        },
      }),
      style('TableText', 'Table Text', {
        run: { size: TABLE_POINTS * 2 },
        paragraph: { spacing: { after: 0, line: 240, lineRule: 'auto' } },
      }),
      style('TableHeading', 'Table Heading', {
        basedOn: 'TableText',
        run: { bold: true, color: colours.heading },
        paragraph: { keepNext: true },
      }),
      style('Caption', 'caption', { run: quiet, paragraph: { alignment: 'center' } }),
      style('Footer', 'footer', { run: quiet, paragraph: { alignment: 'center' } }),
    ],
    characterStyles: [
      { id: 'InlineCode', name: 'Inline Code', run: { font: CODE_FONT, shading: tinted } },
    ],
  };
}

export function listLevels(isNumbered: boolean): ILevelsOptions[] {
  return Array.from({ length: DEEPEST_LIST + 1 }, (_, level) => ({
    level,
    ...(isNumbered
      ? { format: 'decimal', text: `%${level + 1}.` }
      : { format: 'bullet', text: level % 2 === 0 ? '•' : '–' }),
    style: { paragraph: { indent: { left: LIST_INDENT * (level + 1), hanging: LIST_INDENT } } },
  }));
}
