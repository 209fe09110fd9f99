import { columnLetters } from '../../../../shared/office/cells/cellRefs.ts';
import { paragraphLine, rowLine } from '../../../../shared/office/edit/lines/shownLines.ts';
import {
  extractSheetRows,
  extractWordText,
  type SheetRows,
} from '../../../../shared/office/officeText.ts';
import { openOfficePackage } from '../../../../shared/office/preview/officePreview.ts';
import type { PreviewBlock } from '../../../../shared/office/preview/previewModel.ts';
import { extractPptxText } from '../../../../shared/office/slideText.ts';
import { spellStruck } from '../../../../shared/office/struckText.ts';

/** The memory of a job holds no more than this once it is parsed. */
const XML_BYTES = 24_000_000;

function sheetLines({ name, rows, rowNumbers, comments }: SheetRows): string[] {
  const width = rows.reduce((most, row) => Math.max(most, row.findLastIndex(Boolean) + 1), 0);
  const letters = Array.from({ length: width }, (_, index) => columnLetters(index + 1));
  const lines = rows.flatMap((row, index) =>
    row.some(Boolean) ? [rowLine([String(rowNumbers[index]), ...row.slice(0, width)])] : [],
  );
  return [
    `[Sheet ${JSON.stringify(name)}, to row ${rowNumbers.at(-1)}]`,
    rowLine(['row', ...letters]),
    ...lines,
    ...comments,
  ];
}

function blockLines(block: PreviewBlock): string[] {
  if (block.kind === 'table') return block.rows.map(rowLine);
  if (block.kind === 'image') return ['[Picture]'];
  if (block.kind === 'note') return [block.text];
  const { kind, text, heading = 1, ...look } = block;
  return [paragraphLine(kind === 'heading' ? { ...look, heading } : look, text)];
}

export const readSheets = (bytes: Uint8Array) =>
  extractSheetRows(bytes, { xmlBytes: XML_BYTES, characters: XML_BYTES, withFormulas: true });

/** The text of a file, with its headings, tables and the places of its cells. */
export async function officeLines(bytes: Uint8Array, kind: string): Promise<string[]> {
  if (kind === 'xlsx') return (await readSheets(bytes)).flatMap(sheetLines);
  const isWord = kind === 'docx';
  const preview = await openOfficePackage(bytes, isWord ? 'docx' : 'pptx').catch(() => null);
  // What is too long for a preview can still be read as bare text.
  if (!preview)
    return (await (isWord ? extractWordText : extractPptxText)(bytes, XML_BYTES)).split('\n');
  const lines = preview.pages.flatMap(({ blocks }, index) => [
    ...(isWord ? [] : [`[Slide ${index + 1}]`]),
    ...blocks.flatMap(blockLines),
  ]);
  return lines.map(spellStruck);
}
