/*
 * Turns typed lines into a prompt for the agent and finds out whether a session may delegate at
 * all. Problems come back as text for the user and are not thrown.
 */
import { isDelegateTool } from '../../agent/activity/delegations.ts';
import { listTools } from '../../agent/extensions/tools.ts';

/**
 * Blank lines vanish: " a ", "" and "b" give two tasks, numbered 1 and 2 in the prompt.
 */
export const taskLines = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** Without tasks the agent divides the request by itself. */
export function buildDelegationPrompt(tasks: readonly string[]): string {
  const how =
    tasks.length > 0
      ? '每项任务交给一个子代理，任务名放在 instructions 开头的【】内。'
      : '请将以上需求拆成独立任务，为每个子代理在 instructions 开头用【】标注简短任务名。';
  return [
    `请使用 delegate 工具分配子代理。${how}`,
    ...tasks.map((task, index) => `${index + 1}. ${task}`),
    '在同一轮并行发起互不依赖的任务，避免同时修改同一文件。等子代理返回后汇总结果。若无法委派，请说明原因。',
  ].join('\n');
}

/** Why the chat cannot hand work to sub-agents; empty when it can. */
export async function findDelegationProblem(sessionId: string | null): Promise<string> {
  if (sessionId === null) return '';
  try {
    // Awaited inside the `try`, so that a failed request becomes the text below.
    const tool = (await listTools(sessionId)).find(({ name }) => isDelegateTool(name));
    if (tool && tool.permission !== 'never_allow') return '';
    return '当前会话未启用任务委派，请检查连接器和工具权限。';
  } catch {
    return '暂时无法检测委派工具，请稍后重试。';
  }
}
