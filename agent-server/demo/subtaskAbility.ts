import type { Ability } from './ability.ts';

const DELEGATE = 'summon__delegate';
const SUB_RECIPE = 'subrecipe__';

const split = /^(?:请?[分拆]成.{0,3}子任务|split into \w+ sub-?tasks)\s*[:：]?(?<tasks>[^]*)$/i;
/** What the composer's dialog writes: the request, this line, and the tasks with their numbers. */
const delegated = /^(?<request>[^]*?)请使用 delegate 工具分配子代理。(?<rest>[^]*)$/;
const resumed =
  /^(?<name>【[^】]+】)[^]*?(?:修改意见：(?<task>[^]*?))? 子代理会话 (?<id>[\w.-]+)。/;

const AGAIN = '再做一次';
const SAMPLES = ['列出文件夹', '现在几点'];

function findTasks(text: string): string[] | undefined {
  const { request, rest = '' } = delegated.exec(text)?.groups ?? {};
  const numbered = Array.from(rest.matchAll(/^\d+\. (.+)$/gm), ([, task = '']) => task);
  if (numbered.length > 0) return numbered;
  // A command in back-quotes stays whole.
  const pieces = (request ?? split.exec(text)?.groups?.['tasks'])?.matchAll(
    /(?:`[^`]*`|[^;；\n])+/g,
  );
  const tasks = pieces && Array.from(pieces, ([task]) => task.trim()).filter(Boolean);
  return tasks?.length === 0 ? SAMPLES : tasks;
}

export const subtaskAbility: Ability = {
  example: '交给子代理，例如：分成两个子任务：列出文件夹；12 * 34',
  recognise(text) {
    const { name, task = AGAIN, id } = resumed.exec(text)?.groups ?? {};
    if (id) return { tool: DELEGATE, input: { instructions: `${name}${task}`, session_id: id } };
    return findTasks(text)?.map((line, index) => ({
      tool: DELEGATE,
      input: { instructions: line.startsWith('【') ? line : `【任务 ${index + 1}】${line}` },
    }));
  },
};

/** Only a recipe that has sub-recipes brings such tools. */
export const subRecipeAbility: Ability = {
  withoutTool: '这个会话里没有这个子工作流。',
  recognise(text) {
    const name = /^(?:运行子工作流|run sub-?recipe)\s*([\p{L}\p{N}_-]+)/iu.exec(text)?.[1];
    return name ? { tool: `${SUB_RECIPE}${name}`, input: {} } : undefined;
  },
};

export function startsSubagent(tool: string): boolean {
  return tool === DELEGATE || tool.startsWith(SUB_RECIPE);
}

/** The latest of the texts that the user sent; a sub-agent's without its id and its name. */
export function latestTask(texts: readonly string[]): string {
  const head = /^Subagent ID: \S+\s+(?:【[^】]*】)?/;
  const isRetry = (text: string) => head.test(text) && text.endsWith(AGAIN);
  return texts.findLast((text) => !isRetry(text))?.replace(head, '') ?? '';
}

export function describeReport(report: string): string {
  const [, end, text] = /^Subagent \S+ (completed|failed:) ([^]*)$/.exec(report) ?? [];
  return `${end === 'completed' ? '一个子代理回复' : '一个子代理没有完成'}：${text ?? report}`;
}
