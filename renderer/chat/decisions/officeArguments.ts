/** What our tools for Office and PDF files are to do, as people would say it. */
import { z } from '../../agent/records/zod.ts';
import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';

const pdfParts = z.array(z.strictObject({ path: z.string(), pages: z.string().optional() }));
const rows = z.array(z.array(z.union([z.string(), z.number(), z.boolean(), z.null()])));
const column = z.strictObject({
  header: z.string(),
  format: z.string().optional(),
  width: z.number().optional(),
});
const sheets = z.array(z.strictObject({ name: z.string(), columns: z.array(column), rows }));
const replacements = z.array(
  z.strictObject({ before: z.string(), after: z.string(), replace_all: z.boolean().optional() }),
);

const toLine = (cells: readonly (string | number | boolean | null)[]) =>
  cells.map((cell) => cell ?? '').join(' | ');

const descriptions = {
  /** "门店收入：名称 | 数值" and its rows; a format says how the numbers are shown. */
  sheets: sheets.transform((list) =>
    list.flatMap(({ name, columns, rows: lines }) => {
      const headers = columns.map(({ header, format }) => header + (format ? `（${format}）` : ''));
      return [`${name}：${toLine(headers)}`, ...lines.map(toLine)];
    }),
  ),
  /** "合同.pdf：第 1,4,7-末 页" */
  parts: pdfParts.transform((parts) =>
    parts.map(({ path, pages }) => {
      const numbers = pages?.replace(/-(?=\s*(?:,|$))/g, '-末');
      const line = `${path}：${numbers ? `第 ${numbers} 页` : '全部页面'}`;
      return showHiddenCharacters(line, '↵');
    }),
  ),
  below: z.int().transform((row) => [row === 0 ? '第 1 行上方' : `第 ${row} 行下方`]),
  rows: rows.transform((lines) => lines.map(toLine)),
  copy_slide: z.int().transform((slide) => [`第 ${slide} 页，只修改副本`]),
  replacements: replacements.transform((list) =>
    list.flatMap(({ before, after, replace_all }) => [
      `${replace_all ? '所有' : ''}原文：${before}`,
      after ? `改为：${after}` : '删除',
    ]),
  ),
};

/** Nothing for any other argument, or one of another form. */
export function describeOfficeArgument(field: string, value: unknown): string | undefined {
  const description = Object.hasOwn(descriptions, field)
    ? descriptions[field as keyof typeof descriptions]
    : undefined;
  return description?.safeParse(value).data?.join('\n');
}
