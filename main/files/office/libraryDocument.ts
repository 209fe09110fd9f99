/*
 * Turns a name and a plain text into a new Office file. The text is checked and split into lines
 * once, then the extension picks a maker that shapes the lines into paragraphs, rows or slides.
 * The generators that write the bytes are imported from the tools folder at run time, after the
 * text and the extension have been accepted.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { toolsLayout } from '../../../shared/toolsFolder.ts';
import type { PlainSlide } from '../../../shared/office/make/plainFiles.ts';
import {
  hasForbiddenXmlCharacter,
  withoutForbiddenXmlCharacters,
} from '../../../shared/office/xmlCharacters.ts';

type Generators = typeof import('../../../shared/office/make/plainFiles.ts');

const MOST_CHARACTERS = 32_000;
const MOST_LINES = 1_000;
const MOST_CELLS = 16_384;
const MOST_SLIDES = 100;

function readLines(text: string): string[] {
  // `\r\n` has to be taken as one end, or an empty line would follow each such line.
  const lines = text.split(/\r\n?|\n/);
  const isTooLong = text.length > MOST_CHARACTERS || lines.length > MOST_LINES;
  if (isTooLong || hasForbiddenXmlCharacter(text)) throw new Error('初始内容过长或含有无效字符。');
  return lines;
}

function toRows(lines: readonly string[]): string[][] {
  // An empty text still splits into one empty line; it makes a sheet without rows, not one with an
  // empty cell.
  if (lines.length === 1 && !lines[0]) return [];
  const rows = lines.map((line) => line.split('\t'));
  if (rows.some((row) => row.length > MOST_CELLS)) throw new Error('表格列数过多。');
  return rows;
}

/** A line of `---` parts two slides; at the start or the end of the text it is text. */
function toSlides(lines: readonly string[]): PlainSlide[] {
  const slides: string[][] = [[]];
  for (const [index, line] of lines.entries()) {
    const isInside = index > 0 && index < lines.length - 1;
    if (isInside && /^[ \t]*---[ \t]*$/.test(line)) slides.push([]);
    else slides.at(-1)!.push(line);
  }
  if (slides.length > MOST_SLIDES) throw new Error('新建演示文稿最多支持 100 页。');
  return slides.map((slide) => {
    // The trim drops blank lines around a slide, so its title is the first line that holds text,
    // and the lines after it are the body.
    const [title = '', ...others] = slide.join('\n').trim().split('\n');
    return others.length > 0 ? { title, body: others.join('\n') } : { title };
  });
}

const makers: Record<
  string,
  (generators: Generators, lines: readonly string[], title: string) => Promise<Uint8Array>
> = {
  docx: ({ makePlainDocument }, lines) => makePlainDocument(lines),
  xlsx: ({ makePlainWorkbook }, lines) => makePlainWorkbook('工作表1', toRows(lines)),
  pptx: ({ makePlainPresentation }, lines, title) => makePlainPresentation(title, toSlides(lines)),
};

/** Answers base64. What writes the files comes with the application's tools. */
export async function createOfficeDocument(
  toolsFolder: string,
  name: string,
  text: string,
): Promise<string> {
  const lines = readLines(text);
  // The last dot counts: `a.b.docx` has the title `a.b`. A name without a dot has no extension and
  // is refused below.
  const [, title = '', extension = ''] = /^(.*)\.([^.]*)$/s.exec(name) ?? [];
  const make = makers[extension.toLowerCase()];
  if (!make) throw new Error('不支持此文档类型。');
  const program = pathToFileURL(join(toolsFolder, toolsLayout(process.platform).officeFiles));
  const generators = (await import(program.href)) as Generators;
  // Forbidden characters are removed from the title, whereas in the text they are a reason to
  // refuse.
  const bytes = await make(generators, lines, withoutForbiddenXmlCharacters(title));
  return Buffer.from(bytes).toString('base64');
}
