import { splitCommand } from '../../shared/slashCommand.ts';
import type { ConfigStore, JsonObject, MethodTable } from '../contracts.ts';
import type { RecipeCommands } from '../recipes/recipeCommands.ts';
import type { SessionStore } from '../sessions/sessionStore.ts';
import { availableSkills, type Skill } from '../skills/skills.ts';

interface Command {
  description: string;
  /** What may follow the command. After any other, more words make a message for the model. */
  hint?: string;
}

const compact: Command = {
  description: '将较早的对话压缩为摘要，继续当前会话。',
  hint: '摘要要保留什么',
};

/** What windows ask for in the words of a message. */
const commands = {
  clear: { description: '清除当前会话的历史记录。' },
  compact,
  status: { description: '查看会话编号、模型、服务商、模式和用量。' },
  skills: { description: '列出已安装的技能及其来源。' },
  prompts: { description: '列出可用的提示词，可按扩展筛选。', hint: '--extension 扩展名称' },
  prompt: { description: '使用指定提示词，或用 --info 查看详情。', hint: '名称 参数=值' },
  doctor: { description: '检查 Orvane 的运行和配置状态。' },
  help: { description: '查看可用的会话指令。' },
} satisfies Record<string, Command>;

export type CommandName = keyof typeof commands;

/** Names that recipes cannot take. */
export const reservedCommands = new Set([...Object.keys(commands), 'summarize', 'goal', 'grind']);

export interface GivenCommand {
  name: CommandName;
  /** What follows the command. */
  more: string;
}

export async function hasCommands(config: ConfigStore): Promise<boolean> {
  return (await config.read('NIMBREL_SLASH_COMMANDS_ENABLED')) !== false;
}

export async function findCommand(
  config: ConfigStore,
  text: string,
): Promise<GivenCommand | undefined> {
  const { word, more = '' } = splitCommand(text) ?? {};
  const wanted = word === 'summarize' ? 'compact' : word;
  const name = (Object.keys(commands) as CommandName[]).find((known) => known === wanted);
  if (!name || (more && !('hint' in commands[name]))) return undefined;
  return (await hasCommands(config)) ? { name, more } : undefined;
}

/** A skill is also a command, with hyphens for the blanks in its name. */
const commandOf = ({ name }: Skill) => name.toLowerCase().replace(/\s+/g, '-');

export async function findSkillCommand(project: string, text: string) {
  const given = splitCommand(text);
  if (!given) return undefined;
  const wanted = given.word.toLowerCase();
  const { skills } = await availableSkills(project);
  const skill = skills.find((candidate) => commandOf(candidate) === wanted);
  return skill && { skill, more: given.more };
}

export interface ListedCommand extends Command {
  name: string;
  type: 'Builtin' | 'Recipe' | 'Skill';
  path?: string;
}

/** Whatever stands here works as a message of a chat in `project`. */
export async function listCommands(
  project: string | undefined,
  recipes: RecipeCommands | undefined,
): Promise<ListedCommand[]> {
  const own = Object.entries<Command>(commands).map(([name, command]) => ({
    ...command,
    name,
    type: 'Builtin' as const,
  }));
  const ofRecipes = ((await recipes?.listRecipeCommands()) ?? []).map((command) => ({
    ...command,
    type: 'Recipe' as const,
  }));
  const taken = new Set([...reservedCommands, ...ofRecipes.map(({ name }) => name)]);
  const ofSkills = (await availableSkills(project)).skills.map((skill) => ({
    name: commandOf(skill),
    description: skill.description,
    type: 'Skill' as const,
    ...(skill.origin !== 'builtin' && { path: skill.folder }),
  }));
  return [...own, ...ofRecipes, ...ofSkills.filter(({ name }) => !taken.has(name))];
}

/** What "/" offers in a window. */
export function commandMethods(
  config: ConfigStore,
  store: SessionStore,
  recipes: RecipeCommands,
): MethodTable {
  const textIn = (params: JsonObject, key: string) =>
    typeof params[key] === 'string' ? params[key].trim() : '';
  return {
    async 'slash-commands/list'(params) {
      if (!(await hasCommands(config))) return { availableCommands: [] };
      const project = textIn(params, 'cwd') || store.get(textIn(params, 'sessionId'))?.workingDir;
      const listed = await listCommands(project, recipes);
      return {
        availableCommands: listed.map(({ name, description, hint, type, path }) => ({
          name,
          description,
          ...(hint && { input: { hint } }),
          _meta: { commandType: type, ...(path && { sourcePath: path }) },
        })),
      };
    },
  };
}
