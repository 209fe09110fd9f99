import { z } from 'zod';
import type { ToolSource } from '../../contracts.ts';
import { titleFrom } from '../../sessions/visibleText.ts';
import { delegate } from '../../subagents/delegate.ts';
import { lastPictures, withContext } from '../../subagents/handOver.ts';
import type { ModelCallContext } from '../../turn/toolCalls.ts';
import { ownTool, ownToolSource } from '../ownTools.ts';
import { loadSkillTool, skillInstructions } from './loadSkill.ts';

const delegateTool = ownTool({
  name: 'delegate',
  description:
    'Hand one task to a sub-agent and get its result. It has your tools and folder, but sees nothing of this conversation. Several calls in one answer work side by side; no two may change the same file. Each costs as much as doing the task yourself: use it for large independent tasks, or when the user asks.',
  input: z.object({
    instructions: z
      .string()
      .trim()
      .min(1)
      .describe(
        'A short name in 【】, then the task with all facts it needs, the whole paths of its files and what to deliver',
      ),
    pictures: z
      .boolean()
      .nullish()
      .describe(
        'A new sub-agent also gets the pictures that the user sent last: false when the task is not about them',
      ),
    name: z.string().nullish().describe('A short name, when the instructions begin with none'),
    session_id: z
      .string()
      .nullish()
      .describe('Only to let an earlier sub-agent go on: the id from its result'),
  }),
  readOnly: false,
  async run({ instructions, pictures, name, session_id: sessionId }, { turn }: ModelCallContext) {
    if (!turn) throw new Error('只有智能体可以分配子代理。');
    const given = /^【([^】\n]{1,40})】/.exec(instructions)?.[1] ?? name;
    const isNew = !sessionId;
    const task = {
      name: titleFrom(given || instructions),
      instructions: isNew ? await withContext(turn, instructions) : instructions,
      pictures: (pictures ?? isNew) ? lastPictures(turn.store.messages(turn.session.id)) : [],
      sessionId: sessionId ?? undefined,
    };
    return delegate(turn, task);
  },
});

export function openSummon(): ToolSource {
  return ownToolSource('summon', [delegateTool, loadSkillTool], {
    instructions: skillInstructions,
  });
}
