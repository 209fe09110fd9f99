import { z } from 'zod';
import { ownTool, success, text } from './ownTools.ts';

export const askUser = ownTool({
  name: 'ask_user',
  description:
    'Ask the user for facts or choices that the task cannot go on without, as a form, and wait for the answers. Never ask for passwords or keys.',
  input: z.object({
    message: z.string().min(1).describe('What you need and why, in one sentence'),
    fields: z
      .array(
        z.object({
          label: z.string().min(1),
          options: z.array(z.string()).optional().describe('To choose from; else a text is typed'),
        }),
      )
      .min(1)
      .max(8),
  }),
  readOnly: true,
  onlySpeaks: true,
  async run({ message, fields }, context) {
    const properties = Object.fromEntries(
      fields.map(({ label, options }) => [
        label,
        { type: 'string', title: label, ...(options?.length && { enum: options }) },
      ]),
    );
    const form = { type: 'object', properties, required: Object.keys(properties) };
    const answers = await context.askForm?.(message, form, 'Orvane');
    if (!answers) throw new Error('用户没有回答。');
    const lines = Object.entries(answers).map(([label, answer]) => `${label}：${String(answer)}`);
    return success(text(lines.join('；')));
  },
});
