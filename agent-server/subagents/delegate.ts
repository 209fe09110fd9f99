import type { ToolOutcome } from '../contracts.ts';
import { success, text } from '../extensions/ownTools.ts';
import type { ToolTurn } from '../turn/toolCalls.ts';
import { describeEnd, startSubagent, type SubagentTask } from './startSubagent.ts';

export async function delegate(turn: ToolTurn, task: SubagentTask): Promise<ToolOutcome> {
  const { id, ended } = await startSubagent(turn, task);
  const report = ended.then((end) => [text(describeEnd(id, end))]);
  // The model reads this only when the program ended before the sub-agent did.
  const started = text(`Subagent ${id} has started and has not reported a result.`);
  return { ...success(started), subagent: { id, report } };
}
