import { z } from 'zod';
import type { ToolSource } from '../../contracts.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';

const topics = z.enum([
  'first-task',
  'approvals',
  'office-files',
  'models',
  'extensions',
  'schedules',
  'phone',
  'connectors',
  'skills',
]);
export type Topic = z.infer<typeof topics>;

export function openTutorial(): ToolSource {
  const readGuide = ownTool({
    name: 'read_guide',
    description:
      'Read a short guide to Orvane, this application, when the user asks how to use it, or wants ' +
      'something done at set times. Then lead the user through it step by step, in their language, ' +
      'with the names on the screen as they are written here.',
    input: z.object({ topic: topics }),
    readOnly: true,
    run: async ({ topic }) => success(text((await import('./guides.ts')).guides[topic])),
  });
  return ownToolSource('tutorial', [readGuide]);
}
