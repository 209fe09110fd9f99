/** What "@" and "/" can put into a message. */
import type { FolderScan } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import type { AgentMention, SlashCommandEntry } from '../../agent/records/sources.ts';
import type { SkillItem } from '../skills/skillSources.ts';

/** Entries that are equal otherwise stand in this order. */
const mentionKinds = ['Agent', 'Directory', 'File', 'Skill', 'Builtin', 'Recipe'] as const;
export type MentionKind = (typeof mentionKinds)[number];

export const rankOfKind = (kind: MentionKind): number => mentionKinds.indexOf(kind);

export interface MentionItem {
  readonly name: string;
  /** The line of details: the full path of a file or folder, else a description. */
  readonly extra: string;
  readonly itemType: MentionKind;
  /** The path below the folder that was looked through; for other entries their technical name. */
  readonly relativePath: string;
  /** What takes the place of the typed text; nothing for a skill. */
  readonly insertText: string;
  readonly skill?: SkillItem;
}

const builtinCommandLabels = new Map([
  ['clear', ['清空对话历史', '清除当前会话的历史记录。']],
  ['compact', ['压缩对话上下文', '将较早的对话压缩为摘要，继续当前会话。']],
  ['summarize', ['压缩对话上下文', '将较早的对话压缩为摘要，继续当前会话。']],
  ['doctor', ['诊断配置', '检查 Orvane 的运行和配置状态。']],
  ['goal', ['设置会话目标', '设置完成会话前要达成的目标，输入 /goal off 可清除。']],
  ['grind', ['持续执行目标', '反复执行直到达成目标或达到回合上限，输入 /grind off 可停止。']],
  ['skills', ['查看技能来源', '列出已安装的技能及其来源。']],
  ['status', ['查看会话状态', '查看会话编号、模型、服务商、模式和用量。']],
  ['prompts', ['查看提示词', '列出可用的提示词，可按扩展筛选。']],
  ['prompt', ['运行提示词', '使用指定提示词，或用 --info 查看详情。']],
  ['help', ['查看帮助', '查看可用的会话指令。']],
]);

const cwdParams = (workingDir: string) => (workingDir.trim() ? { cwd: workingDir.trim() } : {});

/** Skills are commands as well; they come from `useSkillSources`, which knows more of them. */
function fromCommand({ name, description, _meta }: SlashCommandEntry): MentionItem[] {
  const type = _meta?.['commandType'];
  if (type !== 'Builtin' && type !== 'Recipe') return [];
  const path = _meta?.['sourcePath'];
  const detail = type === 'Recipe' && typeof path === 'string' && path.trim() ? path : description;
  const [label = name, extra = detail] =
    (type === 'Builtin' && builtinCommandLabels.get(name)) || [];
  return [{ name: label, extra, itemType: type, relativePath: name, insertText: `/${name}` }];
}

export async function listSlashCommands(workingDir: string): Promise<MentionItem[]> {
  const { nimbrel } = await getAcpClient();
  const answer = await nimbrel.slashCommandsList_unstable(cwdParams(workingDir));
  return answer.availableCommands.flatMap(fromCommand);
}

function fromAgent({ name, description, mention }: AgentMention): MentionItem {
  const insertText = `${mention.trim() || `@${name}`} `;
  return { name, extra: description, itemType: 'Agent', relativePath: name, insertText };
}

async function listAgentMentions(workingDir: string, sessionId?: string): Promise<MentionItem[]> {
  const { nimbrel } = await getAcpClient();
  const params = { ...cwdParams(workingDir), ...(sessionId && { sessionId }) };
  return (await nimbrel.agentMentionsList_unstable(params)).agents.map(fromAgent);
}

function fromScan({ root, entries }: FolderScan): MentionItem[] {
  const folder = root.replace(/[\\/]+$/, '');
  return entries.map(({ path, isDirectory }) => {
    const fullPath = `${folder}/${path}`;
    return {
      name: path.slice(path.lastIndexOf('/') + 1),
      extra: fullPath,
      itemType: isDirectory ? 'Directory' : 'File',
      relativePath: path,
      insertText: fullPath,
    };
  });
}

/** Agents are left out when they cannot be had. */
export async function listMentions(workingDir: string, sessionId?: string): Promise<MentionItem[]> {
  const [agents, scan] = await Promise.all([
    listAgentMentions(workingDir, sessionId).catch(() => []),
    desktopBridge.scanFolder(workingDir),
  ]);
  return [...agents, ...fromScan(scan)];
}

export function fromSkill(skill: SkillItem): MentionItem {
  const { title, description, name } = skill;
  return {
    name: title,
    extra: description,
    itemType: 'Skill',
    relativePath: name,
    insertText: '',
    skill,
  };
}
