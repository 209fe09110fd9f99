/** The arguments of the application's own tools, as people would say them. */
import { z } from '../../agent/records/zod.ts';
import { showHiddenCharacters } from '../../../shared/hiddenCharacters.ts';

export const COMMAND = '当前命令';
const FILE = '文件';
const QUERY = '查找内容';

/** Names that mean the same to every tool. */
const commonLabels: ReadonlyMap<string, string> = new Map([
  ['path', FILE],
  ['file_path', FILE],
  ['filePath', FILE],
  ['filename', FILE],
  ['file', FILE],
  ['command', COMMAND],
  ['cmd', COMMAND],
  ['cwd', '工作目录'],
  ['url', '网址'],
  ['title', '标题'],
  ['content', '内容'],
]);

/** Elsewhere `after` may be a day, and `count` how much to look for. */
const ownLabels: ReadonlyMap<string, string> = new Map([
  ...commonLabels,
  ['timeout', '限时（秒）'],
  ['offset', '起始位置'],
  ['limit', '最多读取'],
  ['part', '第几部分'],
  ['pattern', QUERY],
  ['query', QUERY],
  ['before', '原内容'],
  ['after', '新内容'],
  ['replace_all', '全部替换'],
  ['overwrite', '覆盖'],
  ['subtitle', '副标题'],
  ['slides', '幻灯片'],
  ['markdown', '正文'],
  ['sheet', '工作表'],
  ['sheets', '工作表'],
  ['cells', '单元格'],
  ['below', '插入位置'],
  ['rows', '行'],
  ['replacements', '替换'],
  ['parts', '取用页面'],
  ['copy_slide', '复制幻灯片'],
  ['type', '类型'],
  ['labels', '分类'],
  ['series', '数据'],
  ['unit', '单位'],
  ['name', '名称'],
  ['description', '说明'],
  ['html', '网页代码'],
  ['width', '宽度'],
  ['height', '高度'],
  ['script', '脚本'],
  ['code', '代码'],
  ['function', '代码'],
  ['items', '事项'],
  ['category', '分类'],
  ['scope', '范围'],
  ['instructions', '任务'],
  ['pictures', '附上图片'],
  ['prompt', '画面描述'],
  ['aspect_ratio', '画面比例'],
  ['quality', '画质'],
  ['text', '文字'],
  ['key', '按键'],
  ['keys', '按键'],
  ['button', '鼠标键'],
  ['count', '次数'],
  ['steps', '格数'],
  ['screen', '屏幕'],
  ['app', '应用'],
  ['operation', '操作'],
  ['parameters', '参数'],
  ['target', '目标'],
  ['startTarget', '起点'],
  ['endTarget', '终点'],
  ['fields', '填写内容'],
  ['submit', '随后按回车'],
  ['values', '选项'],
  ['paths', FILE],
  // What the model calls an element of a web page; the browser's own words stand above it.
  ['element', '模型的说法'],
  ['startElement', '模型说的起点'],
  ['endElement', '模型说的终点'],
]);

export function argumentLabel(field: string, isForeign: boolean): string {
  const labels = isForeign ? commonLabels : ownLabels;
  return labels.get(field) ?? showHiddenCharacters(field, '');
}

const cell = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const rows = z.array(z.array(cell));
const column = z.strictObject({
  header: z.string(),
  format: z.string().optional(),
  width: z.number().optional(),
});
const sheets = z.array(z.strictObject({ name: z.string(), columns: z.array(column), rows }));
const series = z.array(z.strictObject({ name: z.string(), values: z.array(cell) }));
const chartNames = { bar: '柱形图', line: '折线图', pie: '饼图' };
const chart = z.strictObject({
  type: z.enum(['bar', 'line', 'pie']),
  categories: z.array(z.string()),
  series,
});
const slides = z.array(
  z.strictObject({
    title: z.string(),
    bullets: z.array(z.string()).optional(),
    table: rows.optional(),
    chart: chart.optional(),
    picture: z.string().optional(),
    notes: z.string().optional(),
  }),
);
const pdfParts = z.array(z.strictObject({ path: z.string(), pages: z.string().optional() }));
const replacements = z.array(
  z.strictObject({ before: z.string(), after: z.string(), replace_all: z.boolean().optional() }),
);

/** A line break in a cell must not look like the next row. */
const toLine = (cells: readonly z.infer<typeof cell>[]) =>
  cells.map((value) => String(value ?? '').replaceAll('\n', '↵')).join(' | ');
const toLines = (list: z.infer<typeof series>) =>
  list.map(({ name, values }) => `${name}：${toLine(values)}`);
const choiceOf = (names: Readonly<Record<string, string>>) =>
  z.enum(Object.keys(names)).transform((choice) => [names[choice]]);

/** The lines in which an argument of this name and form is shown. */
const descriptions = {
  /** "门店收入（2 行）", its headers and its rows. A format may show another number than there is. */
  sheets: sheets.transform((list) =>
    list.flatMap(({ name, columns, rows: lines }) => [
      `${name}（${lines.length} 行）`,
      toLine(columns.map(({ header, format }) => header + (format ? `（格式 ${format}）` : ''))),
      ...lines.map(toLine),
    ]),
  ),
  cells: z
    .array(z.strictObject({ cell: z.string(), value: cell }))
    .transform((list) =>
      list.map(({ cell: name, value }) =>
        value === null ? `清空 ${name}` : `${name}：${toLine([value])}`,
      ),
    ),
  below: z.int().transform((number) => [number === 0 ? '第 1 行上方' : `第 ${number} 行下方`]),
  rows: rows.transform((lines) => lines.map(toLine)),
  slides: slides.transform((list) =>
    list.flatMap(({ title, bullets = [], table = [], chart: drawn, picture, notes }, index) => [
      `${index + 1}. ${title}`,
      ...bullets.map((text) => text.replace(/^ */, '$&• ')),
      ...table.map(toLine),
      ...(drawn ? [`${chartNames[drawn.type]}：${toLine(drawn.categories)}`] : []),
      ...toLines(drawn?.series ?? []),
      ...(picture ? [`图片：${picture}`] : []),
      ...(notes ? [`备注：${notes}`] : []),
    ]),
  ),
  copy_slide: z.int().transform((slide) => [`第 ${slide} 页，只修改副本`]),
  replacements: replacements.transform((list) =>
    list.flatMap(({ before, after, replace_all }) => [
      `${replace_all ? '所有' : ''}原文：${before}`,
      after ? `改为：${after}` : '删除',
    ]),
  ),
  /** "合同.pdf：第 1,4,7-末 页" */
  parts: pdfParts.transform((parts) =>
    parts.map(({ path, pages }) => {
      const numbers = pages?.replace(/-(?=\s*(?:,|$))/g, '-末');
      const line = `${path}：${numbers ? `第 ${numbers} 页` : '全部页面'}`;
      return showHiddenCharacters(line, '↵');
    }),
  ),
  type: choiceOf(chartNames),
  labels: z.array(z.string()).transform((names) => [toLine(names)]),
  series: series.transform(toLines),
  quality: choiceOf({ low: '低', medium: '中', high: '高' }),
  scope: choiceOf({ personal: '所有任务', project: '仅此文件夹' }),
};

/** The argument as people would say it; nothing for any other one, or one of another form. */
export function describeOwnArgument(field: string, value: unknown): string | undefined {
  if (typeof value === 'boolean') return value ? '是' : '否';
  const description = Object.hasOwn(descriptions, field)
    ? descriptions[field as keyof typeof descriptions]
    : undefined;
  return description?.safeParse(value).data?.join('\n');
}
