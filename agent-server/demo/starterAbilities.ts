/** What the demo model can truthfully do of the tasks that the home screen offers to begin. */
import { z } from 'zod';
import type { Ability, Step } from './ability.ts';
import { readPairs } from './numberPairs.ts';

const SEARCH = 'orvane-search__search_web';
const GENERATE_IMAGE = 'orvane-image__generate_image';
const FIGURES = '一月 120，二月 150，三月 90';

const shown = (value: number) => value.toLocaleString('zh-CN', { maximumFractionDigits: 2 });

function summarise(data: string): Step {
  const pairs = readPairs(data).toSorted((a, b) => b.value - a.value);
  const [most, least] = [pairs[0], pairs.at(-1)];
  if (!most || !least || most === least) {
    return { say: `演示模型只会统计名称和数值。请在冒号后写出几项，例如：${FIGURES}` };
  }
  const sum = pairs.reduce((total, { value }) => total + value, 0);
  const lines = [
    `- 认出 ${pairs.length} 项，合计 ${shown(sum)}，平均 ${shown(sum / pairs.length)}`,
    `- 最高：${most.label} ${shown(most.value)}`,
    `- 最低：${least.label} ${shown(least.value)}`,
  ];
  return { say: `演示模型只做简单统计，不判断原因和风险：\n\n${lines.join('\n')}` };
}

/** A line with more numbers than one is a row of a table, whose columns this model cannot tell. */
const isPairLine = (line: string) => !/\d\s*[\t,]\s*-?\d[\d.]*\s*$/.test(line.slice(-200));

/** Recognises a request by its first words; `step` gets what follows the colon. */
function after(opening: RegExp, step: (rest: string) => Step): Ability['recognise'] {
  return (text) => {
    const [found] = opening.exec(text) ?? [];
    return found === undefined ? undefined : step(text.slice(found.length).trim());
  };
}

export const starterAbilities: readonly Ability[] = [
  {
    example: `统计几个数值，例如：分析数据：${FIGURES}`,
    recognise(text, files) {
      const lines = files.flatMap((file) => (file.text ?? '').split('\n')).filter(isPairLine);
      const opening = /^(?:(?:帮我)?分析(?:这份)?数据|请根据我提供的金融资料)[^:：\n]*[:：]/;
      return after(opening, (rest) => summarise([rest, ...lines].join('\n')))(text, files);
    },
  },
  {
    example: '搜索网页，例如：研究：咖啡市场',
    withoutTool: '这需要「网页搜索」扩展。请先登录并在技能页面开启它，再开始新对话。',
    recognise: after(/^(?:帮我)?研究(?:这个问题并整理结论)?[:：]/, (query) =>
      query
        ? { tool: SEARCH, input: { query: query.slice(0, 500) } }
        : { say: '请在冒号后写出问题。' },
    ),
  },
  {
    example: '生成一张图片，例如：生成图片：海边的咖啡店',
    withoutTool: '这需要「图片生成」扩展。请先登录并在技能页面开启它，再开始新对话。',
    recognise: after(/^(?:帮我)?生成图片(?:或视频[^:：\n]*)?[:：]/, (prompt) =>
      prompt ? { tool: GENERATE_IMAGE, input: { prompt } } : { say: '请在冒号后描述画面。' },
    ),
  },
  {
    recognise: after(/^请先了解当前项目的结构/, () => ({
      tool: 'developer__tree',
      input: { path: '.' },
    })),
  },
  {
    recognise: after(/^请给出三种不同的视觉创意方向/, () => ({
      say: '构思创意需要真正的模型，演示模型做不了。请到 设置 → 模型 里添加一个。',
    })),
  },
];

const searchAnswer = z.object({
  note: z.string().default(''),
  results: z.array(z.object({ title: z.string(), url: z.url() })),
});

export function describeSearch(tool: string, result: string): string | undefined {
  if (tool !== SEARCH) return undefined;
  try {
    const { note, results } = searchAnswer.parse(JSON.parse(result));
    const links = results.map(({ title, url }) => `- ${title}：<${url}>`).join('\n');
    return `找到 ${results.length} 个网页；演示模型只列出来源，不整理结论。${note}\n\n${links}`.trim();
  } catch {
    // A long answer reaches the model shortened.
    return undefined;
  }
}
