import { z } from 'zod';
import type { ToolSource } from '../../contracts.ts';
import { ownTool, ownToolSource } from '../ownTools.ts';
import { inspectCreation, readSources, saveNewFile } from './officeFiles.ts';
import { picturePath, readPictures } from './pictureFiles.ts';
import { runJob } from './runJob.ts';
import { cellValue, pathOf } from './toolInputs.ts';

const overwrite = z
  .boolean()
  .optional()
  .describe('Replace a file of that name; else the new one gets a number');
const someText = z.string().trim().min(1);

const sheet = z.strictObject({
  name: someText.max(31),
  columns: z
    .array(
      z.strictObject({
        header: z.string(),
        format: z
          .string()
          .min(1)
          .max(100)
          .optional()
          .describe('Excel number format, such as #,##0.00, or 0.0% for 0.125, or @ for text'),
        width: z
          .number()
          .min(2)
          .max(255)
          .optional()
          .describe('In characters; default: fits the content'),
      }),
    )
    .min(1)
    .max(500),
  rows: z.array(z.array(cellValue)),
});

const slide = z.strictObject({
  title: someText,
  bullets: z
    .array(z.string())
    .optional()
    .describe('Short points. Two leading spaces make a sub-point; **bold** works'),
  table: z
    .array(
      z
        .array(z.union([z.string(), z.number()]))
        .min(1)
        .max(12),
    )
    .min(1)
    .optional()
    .describe('Rows; the first is the header'),
  chart: z
    .strictObject({
      type: z.enum(['bar', 'line', 'pie']),
      categories: z.array(z.string()).min(1).max(100),
      series: z
        .array(z.strictObject({ name: someText, values: z.array(z.number()) }))
        .min(1)
        .max(6)
        .describe('Each has one value per category. Put the unit in the name'),
    })
    .optional(),
  picture: someText.optional().describe('Path of a PNG, JPEG or WebP file'),
  notes: z.string().optional().describe('Speaker notes'),
});

const picturesOf = (slides: readonly z.infer<typeof slide>[]) =>
  slides.flatMap(({ picture }) => picture ?? []);

export function openOfficeMaker(limitSeconds: number): ToolSource {
  const picturesIn = async (markdown: string, signal?: AbortSignal) =>
    markdown.includes('![') ? runJob('listPictures', [markdown], limitSeconds, signal) : [];

  const createDocument = ownTool({
    name: 'create_document',
    description:
      'Create an editable Word document from Markdown: headings, lists, tables, bold, italics, ' +
      'links, quotes, code, and local PNG, JPEG or WebP pictures as ![caption](path). Begin with ' +
      'the title as the only # heading. <p align="right"> puts a signature or date at the right, ' +
      'and <!-- page break --> starts a new page; no other HTML, and no LaTeX.',
    input: z.object({ path: pathOf('docx'), markdown: someText, overwrite }),
    readOnly: false,
    inspect: async (input, workingDir, sessionId) => {
      const pictures = (await picturesIn(input.markdown)).map(picturePath);
      return inspectCreation(input, pictures, workingDir, sessionId);
    },
    async run(input, context) {
      const { signal, workingDir } = context;
      const pictures = await readPictures(await picturesIn(input.markdown, signal), workingDir);
      const made = await runJob('createDocument', [input.markdown, pictures], limitSeconds, signal);
      return saveNewFile(input, made, context);
    },
  });

  const createWorkbook = ownTool({
    name: 'create_workbook',
    description:
      'Create an Excel workbook. The headers of `columns` fill row 1, so `rows` start in row 2. ' +
      'A cell is a number, text, boolean, null, a date ("2026-03-01", "2026-03-01 14:30"), a time ' +
      '("09:30") or a formula ("=SUM(B2:B9)"). Give amounts as numbers, totals as formulas, and ' +
      "columns of dates, times and amounts their format. A leading ' or the format @ keeps a " +
      'value text. Headers are texts, years too: compare YEAR(A2)=VALUE(B$1).',
    input: z.object({ path: pathOf('xlsx'), sheets: z.array(sheet).min(1).max(30), overwrite }),
    readOnly: false,
    inspect: (input, workingDir) => inspectCreation(input, [], workingDir),
    async run(input, context) {
      const made = await runJob('createWorkbook', [input.sheets], limitSeconds, context.signal);
      return saveNewFile(input, made, context);
    },
  });

  const createPresentation = ownTool({
    name: 'create_presentation',
    description:
      'Create an editable PowerPoint presentation. `title` and `subtitle` make the cover. Each ' +
      'slide has a title, and bullets, one of table, chart and picture, or both side by side; ' +
      'with only a title it opens a section. Layout is automatic.',
    input: z.object({
      path: pathOf('pptx'),
      title: someText,
      subtitle: z.string().trim().optional(),
      slides: z.array(slide).max(100),
      overwrite,
    }),
    readOnly: false,
    inspect: (input, workingDir, sessionId) =>
      inspectCreation(input, picturesOf(input.slides).map(picturePath), workingDir, sessionId),
    async run(input, context) {
      const pictures = await readPictures(picturesOf(input.slides), context.workingDir);
      const made = await runJob(
        'createPresentation',
        [input, pictures],
        limitSeconds,
        context.signal,
      );
      return saveNewFile(input, made, context);
    },
  });

  const arrangePdf = ownTool({
    name: 'arrange_pdf',
    description:
      'Make a PDF from pages of PDF files, in the order of `parts`: to join files, or to extract, ' +
      'remove or reorder pages. To change a file itself, name it as `path` and in `parts`, and set ' +
      '`overwrite`; pages that no part names are lost.',
    input: z.object({
      path: pathOf('pdf'),
      parts: z
        .array(
          z.strictObject({
            path: pathOf('pdf'),
            pages: z.string().optional().describe('Such as "3-5" or "1,4,7-"; default: all'),
          }),
        )
        .min(1),
      overwrite,
    }),
    readOnly: false,
    inspect: (input, workingDir) =>
      inspectCreation(
        input,
        input.parts.map(({ path }) => path),
        workingDir,
      ),
    async run(input, context) {
      const { parts } = input;
      const sources = await readSources(
        parts.map(({ path }) => path),
        context.workingDir,
      );
      const made = await runJob('arrangePdf', [sources, parts], limitSeconds, context.signal);
      return saveNewFile(input, made, context, sources);
    },
  });

  return ownToolSource('orvane-office', [
    createDocument,
    createWorkbook,
    createPresentation,
    arrangePdf,
  ]);
}
