import { z } from 'zod';
import type { ToolSource } from '../../contracts.ts';
import { appPageResource } from '../appPage.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';

const CHART_URI = 'ui://autovisualiser/chart';

const chart = z.object({
  type: z.enum(['bar', 'line', 'pie']),
  title: z.string().min(1),
  labels: z.array(z.string()).min(1).max(500).describe('The categories or points in time'),
  series: z
    .array(z.object({ name: z.string(), values: z.array(z.number().nullable()) }))
    .min(1)
    .max(8)
    .describe('One value for each label, null where there is none. A pie takes one series.'),
  unit: z.string().optional(),
});

function checkChart({ type, labels, series }: z.infer<typeof chart>): void {
  for (const { name, values } of series) {
    if (values.length === labels.length) continue;
    throw new Error(`"${name}" has ${values.length} values for ${labels.length} labels.`);
  }
  const values = series.flatMap((each) => each.values).filter((value) => value !== null);
  if (values.length === 0) throw new Error('Give at least one number.');
  if (type !== 'pie') return;
  if (series.length > 1 || labels.length > 8) {
    throw new Error('A pie takes one series of up to 8 values. Sum up the rest, or use "bar".');
  }
  if (values.some((value) => value < 0) || values.every((value) => value === 0)) {
    throw new Error('A pie needs a sum above 0 and no negative value. Use "bar".');
  }
}

const showChart = ownTool({
  name: 'show_chart',
  description: 'Show the user a bar, line or pie chart in the chat. It makes no file.',
  input: chart,
  readOnly: true,
  appResource: CHART_URI,
  async inspect(input) {
    checkChart(input);
    return {};
  },
  // The page draws the arguments of the call.
  run: async ({ title }) => success(text(`图表「${title}」已显示在对话中。`)),
});

export function openAutovisualiser(): ToolSource {
  return ownToolSource('autovisualiser', [showChart], {
    async readResource(uri) {
      if (uri !== CHART_URI) throw new Error(`没有资源 ${uri}。`);
      return appPageResource(uri, (await import('./chartPage.ts')).chartPage);
    },
  });
}
