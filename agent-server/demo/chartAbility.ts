/*
 * Makes a chart call from a request whose kind stands before the first colon or line break and
 * whose data follow it. A chart request without readable pairs gets a hint instead of a call.
 */
import type { Ability } from './ability.ts';
import { readPairs } from './numberPairs.ts';

/**
 * The bar comes last because its pattern also takes a bare `chart`, which `pie chart` contains.
 */
const kinds = [
  { type: 'pie', title: '饼图', sign: /饼图|\bpie chart\b/i },
  { type: 'line', title: '折线图', sign: /折线图|趋势图|\bline chart\b/i },
  {
    type: 'bar',
    title: '柱状图',
    sign: /柱[状形]图|条形图|(?:画|生成|做)[^，。：:]*图表|\bchart\b/i,
  },
];

const EXAMPLE = '画柱状图：一月 120，二月 150，三月 90';

export const chartAbility: Ability = {
  example: `画柱状图、折线图或饼图，例如：${EXAMPLE}`,
  withoutTool: '画图表需要「数据可视化」扩展。请先在技能页面开启它，再开始新对话。',
  recognise(text) {
    const [request = ''] = text.split(/[:：\n]/, 1);
    // A command or a file may have such a word in its name.
    const kind = !/`|\.[a-z]/i.test(request) && kinds.find(({ sign }) => sign.test(request));
    if (!kind) return undefined;
    // The 1 skips the separator: after 画柱状图： the data begin at index 5.
    const pairs = readPairs(text.slice(request.length + 1));
    if (pairs.length === 0) return { say: `请在冒号后写出名称和数值，例如：${EXAMPLE}` };
    const labels = pairs.map(({ label }) => label);
    const series = [{ name: '数值', values: pairs.map(({ value }) => value) }];
    const input = { type: kind.type, title: kind.title, labels, series };
    return { tool: 'autovisualiser__show_chart', input };
  },
};
