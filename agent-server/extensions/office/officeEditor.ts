import { z } from 'zod';
import type { WorkbookChange } from '../../../shared/office/edit/changeWorkbook.ts';
import type { ToolCallContext, ToolSource } from '../../contracts.ts';
import { noteKnown, refuseIfChanged } from '../developer/knownFiles.ts';
import { inspectPath, resolvePath } from '../developer/places.ts';
import { readBytes } from '../developer/readBytes.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';
import { changeOfficeFile, FILE_LIMIT_BYTES } from './officeFiles.ts';
import { runJob } from './runJob.ts';
import { cellValue, kindOf, pathOf } from './toolInputs.ts';

const inspect = ({ path }: { path: string }, workingDir: string) => inspectPath(path, workingDir);

/** Rows and cells are named by their places, which the user may have moved since. */
async function inspectPlaces(
  { path }: { path: string },
  workingDir: string,
  sessionId: string | undefined,
) {
  const place = await inspectPath(path, workingDir);
  const file = resolvePath(path, workingDir);
  // Nobody is asked about a call that fails. Elsewhere a look needs the user's leave.
  const bytes = place.isSensitive
    ? null
    : await readBytes(file, FILE_LIMIT_BYTES).catch(() => null);
  if (sessionId && bytes) await refuseIfChanged(sessionId, file, bytes);
  return place;
}

const sheetName = z.string().optional().describe('Its name; needed when there are several');

/** Reads Office and PDF files, and changes texts and cells in those that exist. */
export function openOfficeEditor(limitSeconds: number): ToolSource {
  const readDocument = ownTool({
    name: 'read_document',
    description:
      'Read the text of a Word, Excel, PowerPoint or PDF file. A long text comes in parts; the ' +
      'result says when there are more.',
    input: z.object({
      path: pathOf('docx', 'xlsx', 'pptx', 'pdf'),
      part: z.int().min(1).default(1),
    }),
    readOnly: true,
    inspect,
    async run({ path, part }, { workingDir, signal, sessionId }) {
      const file = resolvePath(path, workingDir);
      const bytes = await readBytes(file, FILE_LIMIT_BYTES);
      await noteKnown(sessionId, file, bytes);
      return success(
        text(await runJob('readText', [bytes, kindOf(path), part], limitSeconds, signal)),
      );
    },
  });

  const replaceText = ownTool({
    name: 'replace_text',
    description:
      'Edit a Word document or presentation like the text that read_document shows, keeping its look. ' +
      '`before` must match exactly and occur only once, unless `replace_all` is set. Each line is a ' +
      'paragraph, "# heading", "• list item" or "| table | row |": more lines in `after` add some ' +
      'that look like their neighbours, fewer remove some. `copy_slide` first copies that slide ' +
      'behind itself, and edits only the copy. If one fails, nothing changes.',
    input: z.object({
      path: pathOf('docx', 'pptx'),
      replacements: z
        .array(
          z.strictObject({
            before: z.string().min(1),
            after: z.string(),
            replace_all: z.boolean().optional(),
          }),
        )
        .min(1),
      copy_slide: z.int().min(1).optional().describe('The number of a slide'),
    }),
    readOnly: false,
    inspect,
    run: ({ path, replacements, copy_slide }, context) =>
      changeOfficeFile(path, context, (bytes) => {
        const kind = kindOf(path) === 'docx' ? 'docx' : 'pptx';
        const input = [bytes, kind, replacements, copy_slide] as const;
        return runJob('replaceText', [...input], limitSeconds, context.signal);
      }),
  });

  const change = (
    path: string,
    sheet: string | undefined,
    wanted: WorkbookChange,
    context: ToolCallContext,
  ) =>
    changeOfficeFile(
      path,
      context,
      (bytes) => runJob('changeWorkbookFile', [bytes, sheet, wanted], limitSeconds, context.signal),
      true,
    );

  const setCells = ownTool({
    name: 'set_cells',
    description:
      'Set cells of an Excel workbook, keeping all formatting. A value is a number, text, a ' +
      'formula ("=SUM(B2:B9)") or null to clear. Plain digits become a number, unless those around ' +
      'are texts, and "2026-03-01" or "09:30" a date or a time where the cell or the one above ' +
      "shows such; a leading ' or a cell formatted as text (@) keeps a text. To add to a list, use " +
      'insert_rows. If one cell fails, nothing changes.',
    input: z.object({
      path: pathOf('xlsx'),
      sheet: sheetName,
      cells: z
        .array(
          z.strictObject({
            cell: z.string().toUpperCase().describe('Such as B2'),
            value: cellValue,
          }),
        )
        .min(1),
    }),
    readOnly: false,
    inspect: inspectPlaces,
    run: ({ path, sheet, cells }, context) => change(path, sheet, { cells }, context),
  });

  const insertRows = ownTool({
    name: 'insert_rows',
    description:
      "Add rows to a list in an Excel workbook, right below row `below`: the list's last one " +
      'before its totals, or its heading. They get its looks and formulas; its totals, charts and ' +
      'names count them, and what follows moves down. Values are as in set_cells, from column A on; ' +
      'null where the list has a formula or nothing.',
    input: z.object({
      path: pathOf('xlsx'),
      sheet: sheetName,
      below: z.int().min(0),
      rows: z.array(z.array(cellValue)).min(1),
    }),
    readOnly: false,
    inspect: inspectPlaces,
    run: ({ path, sheet, below, rows }, context) => change(path, sheet, { below, rows }, context),
  });

  const removeRows = ownTool({
    name: 'remove_rows',
    description:
      'Remove whole rows from an Excel workbook, as read_document numbers them: what follows moves ' +
      'up, and totals, charts and names shrink. Name all rows in one call, since the numbers change ' +
      'with it. To empty cells, use set_cells.',
    input: z.object({
      path: pathOf('xlsx'),
      sheet: sheetName,
      rows: z.coerce
        .string()
        .regex(/^[1-9]\d*(?:[-:][1-9]\d*)?(?:, *[1-9]\d*(?:[-:][1-9]\d*)?)*$/)
        .describe('Such as "5" or "5-7, 12"'),
    }),
    readOnly: false,
    inspect: inspectPlaces,
    run: ({ path, sheet, rows }, context) => change(path, sheet, { removed: rows }, context),
  });

  return ownToolSource('computercontroller', [
    readDocument,
    replaceText,
    setCells,
    insertRows,
    removeRows,
  ]);
}
