import { z } from 'zod';
import type { ToolSource } from '../contracts.ts';
import { askUser } from './askUser.ts';
import { ownTool, ownToolSource, success, text } from './ownTools.ts';

const marks = { pending: '[ ]', in_progress: '[~]', completed: '[x]' };

/** The list lives in the conversation, where the model and the user both see it. */
export function openTodo(): ToolSource {
  const updateList = ownTool({
    name: 'update_list',
    description:
      'Plan a longer task as a list of steps and keep it up to date. Always send the whole list.',
    input: z.object({
      items: z.array(
        z.object({
          text: z.string().min(1),
          status: z.enum(['pending', 'in_progress', 'completed']).default('pending'),
        }),
      ),
    }),
    readOnly: true,
    onlySpeaks: true,
    run({ items }) {
      const lines = items.map((item) => `${marks[item.status]} ${item.text}`);
      return Promise.resolve(success(text(lines.join('\n') || 'The list is empty.')));
    },
  });
  return ownToolSource('todo', [updateList, askUser]);
}
