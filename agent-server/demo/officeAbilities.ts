/** The demo model only arranges what it is given. Of a bare topic it makes a frame to fill in. */
import type { JsonObject } from '../contracts.ts';
import type { Ability, Step } from './ability.ts';
import { SEPARATOR } from './numberPairs.ts';
import { readFigures, readOutline, type Section } from './outline.ts';

const EXTENSION = 'orvane-office__';
const MAKE = String.raw`(?:请|帮我|给我)*(?:制作|做|生成|起草|写|创建|新建)(?:一?[份个张])?\s*|(?:please )?(?:make|create|write|draft) an? `;
const TOPIC = String.raw`\s*(?:[，,]\s*主题[是为]\s*[:：]?|[:：\n]|about |on |$)`;
const SHEET_EXAMPLE = '做一张表格：门店收入，一店 320，二店 280';

const frame: Section[] = [
  { heading: '背景与目标', points: ['【为什么要做这件事】', '【希望达到什么结果】'], figures: [] },
  {
    heading: '主要内容',
    points: ['【最重要的结论】', '【支持它的事实和数据】', '【风险与对策】'],
    figures: [],
  },
  {
    heading: '下一步',
    points: ['【谁在什么时间之前做什么】', '【需要的决定和支持】'],
    figures: [],
  },
];

function fileName(title: string, ending: string): string {
  return `${title.replace(/[\\/:*?"<>|`~\s]+/g, ' ').replace(/^[. ]+|[. ]+$/g, '') || '未命名'}.${ending}`;
}

function outlineOf(text: string, untitled: string) {
  const { title = untitled, sections } = readOutline(text);
  return { title, sections: sections.length > 0 ? sections : frame };
}

function slideOf({ heading, points, figures }: Section): JsonObject {
  if (figures.length === 0) return { title: heading, bullets: points };
  const categories = figures.map(({ label }) => label);
  const series = [{ name: heading, values: figures.map(({ value }) => value) }];
  const bullets = figures.map(({ label, value }) => `${label}：**${value}**`);
  return { title: heading, bullets, chart: { type: 'bar', categories, series } };
}

function presentationOf(text: string): Step {
  const { title, sections } = outlineOf(text, '演示文稿');
  const agenda =
    sections.length > 2 ? [{ title: '目录', bullets: sections.map(({ heading }) => heading) }] : [];
  const subtitle = new Date().toLocaleDateString('zh-CN', { dateStyle: 'long' });
  const input = {
    path: fileName(title, 'pptx'),
    title,
    subtitle,
    slides: [...agenda, ...sections.map(slideOf)],
  };
  return { tool: `${EXTENSION}create_presentation`, input };
}

function markdownOf({ heading, points, figures }: Section): string {
  const rows = figures.map(({ label, value }) => `| ${label} | ${value} |`);
  const lines =
    rows.length > 0
      ? ['| 名称 | 数值 |', '| --- | --- |', ...rows]
      : points.map((point) => `- ${point}`);
  return [`## ${heading}`, '', ...lines].join('\n');
}

function documentOf(text: string): Step {
  const { title, sections } = outlineOf(text, '文档');
  const markdown = [`# ${title}`, ...sections.map(markdownOf)].join('\n\n');
  return {
    tool: `${EXTENSION}create_document`,
    input: { path: fileName(title, 'docx'), markdown },
  };
}

/** Names with numbers get a total. */
function sheetOfFigures(text: string): JsonObject | undefined {
  const rows = readFigures(text).map(({ label, value }) => [label, value]);
  if (rows.length === 0) return undefined;
  const columns = [{ header: '名称' }, { header: '数值' }];
  return { columns, rows: [...rows, ['合计', `=SUM(B2:B${rows.length + 1})`]] };
}

/** Lines with the same number of cells, the first with the headings. */
function sheetOfLines(text: string): JsonObject | undefined {
  const [headers = [], ...lines] = text
    .trim()
    .split(/\r?\n/)
    .map((line) => line.split(/[\t,，]/).map((cell) => cell.trim()));
  const isTable =
    headers.length > 1 &&
    lines.length > 0 &&
    lines.every(({ length }) => length === headers.length);
  if (!isTable) return undefined;
  const typed = (cell: string) =>
    /^-?(?:0|[1-9]\d{0,9})(?:\.\d+)?$/.test(cell) ? Number(cell) : cell.replace(/^=/, "'=");
  return {
    columns: headers.map((header) => ({ header })),
    rows: lines.map((cells) => cells.map(typed)),
  };
}

function workbookOf(text: string): Step {
  const [first = ''] = text.split(new RegExp(`${SEPARATOR.source}|[:：]`), 1);
  const sheetOf = (data: string) => sheetOfFigures(data) ?? sheetOfLines(data);
  const untitled = /[:：]/.test(text.charAt(first.length)) ? undefined : sheetOf(text);
  const sheet = untitled ?? sheetOf(text.slice(first.length + 1));
  if (!sheet) return { say: `请在冒号后写出名称和数值，例如：${SHEET_EXAMPLE}` };
  const path = fileName(untitled ? '表格' : first.slice(0, 40), 'xlsx');
  return {
    tool: `${EXTENSION}create_workbook`,
    input: { path, sheets: [{ name: '工作表1', ...sheet }] },
  };
}

function making(example: string, names: string, make: (text: string) => Step): Ability {
  const request = new RegExp(`^(?:${MAKE})(?:${names})${TOPIC}`, 'i');
  return {
    example,
    withoutTool: '这需要「办公文档」扩展。请先在技能页面开启它，再开始新对话。',
    recognise(text, files) {
      const [opening] = request.exec(text) ?? [];
      if (!opening) return undefined;
      return make(
        [text.slice(opening.length), ...files.map((file) => file.text ?? '')].join('\n').trim(),
      );
    },
  };
}

export const officeAbilities: readonly Ability[] = [
  making(
    '制作演示文稿，例如：制作PPT：季度回顾。进展：新店开业；外卖增长。收入：七月 390，八月 420',
    '演示文稿|幻灯片|PPT|presentation|slide deck',
    presentationOf,
  ),
  making(
    '起草 Word 文档，例如：写一份文档：周报。本周：完成盘点。下周：培训店长',
    String.raw`(?:办公|Word\s*)?文档|(?:Word )?document`,
    documentOf,
  ),
  making(
    `制作 Excel 表格，例如：${SHEET_EXAMPLE}`,
    String.raw`(?:Excel\s*)?表格|spreadsheet|table`,
    workbookOf,
  ),
];

export function describeMadeFile(tool: string, result: string): string | undefined {
  const name =
    tool.startsWith(EXTENSION) && /^Created (.+?\.(?:docx|xlsx|pptx))(?: \(|$)/.exec(result)?.[1];
  return name
    ? `已生成「${name}」。演示模型只排版你给出的文字；只给主题时，得到的是待填写的提纲。`
    : undefined;
}
