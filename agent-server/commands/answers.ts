import { mustGet, type SessionMode } from '../sessions/sessionStore.ts';
import { globalPlace, projectPlace } from '../skills/skillFolders.ts';
import { availableSkills, type Skill } from '../skills/skills.ts';
import { listCommands } from './commands.ts';
import { listOf, paragraphs, plain, summaryOf } from './markdown.ts';
import type { Asked, CommandReply } from './replies.ts';

const modeNames: Record<SessionMode, string> = {
  approve: '访问审核',
  smart_approve: '智能审核',
  auto: '允许完全访问',
};

export async function describeStatus({ services, session }: Asked): Promise<CommandReply> {
  const { store, providers } = services;
  const { id, provider, model, mode, workingDir, ...stored } = mustGet(store, session.id);
  const { usedTokens, contextLimit, inputTokens, outputTokens } = stored;
  const count = (tokens: number) => tokens.toLocaleString('en-US');
  const limit = contextLimit > 0 ? `，上限 ${count(contextLimit)}` : '';
  const rows = [
    `会话编号：\`${id}\``,
    `服务商：${plain((await providers.nameOf?.(provider)) ?? provider)}`,
    `模型：${plain(model || '服务商的默认模型')}`,
    `模式：${modeNames[mode]}`,
    `工作文件夹：\`${workingDir}\``,
    `上下文：${count(usedTokens)} 词元${limit}`,
    `累计用量：输入 ${count(inputTokens)} 词元，输出 ${count(outputTokens)} 词元`,
  ];
  return { answer: listOf(rows) };
}

const origins: Record<Skill['origin'], string> = {
  project: '这个项目的技能',
  global: '所有项目的技能',
  builtin: '内置技能',
};

export async function describeSkills({ services, session }: Asked): Promise<CommandReply> {
  const { workingDir } = mustGet(services.store, session.id);
  const { skills, faults } = await availableSkills(workingDir);
  const groups = Object.entries(origins).map(([origin, title]) => {
    const rows = skills
      .filter((skill) => skill.origin === origin)
      .map((skill) => {
        const place = skill.origin === 'builtin' ? '' : `（\`${skill.folder}\`）`;
        return `**${plain(skill.name)}**：${summaryOf(skill.description)}${place}`;
      });
    return rows.length > 0 && `${title}：\n\n${listOf(rows)}`;
  });
  const hint = `要添加技能，把带有 SKILL.md 的文件夹放进 \`${projectPlace(workingDir).folder}\`（只用于这个项目）或 \`${globalPlace().folder}\`（用于所有项目）。`;
  const broken = faults.length > 0 && `不能读取：\n\n${listOf(faults.map(plain))}`;
  return { answer: paragraphs(...groups, broken, hint) };
}

export async function describeCommands({ services, session }: Asked): Promise<CommandReply> {
  const { workingDir } = mustGet(services.store, session.id);
  const commands = await listCommands(workingDir, services.recipeCommands);
  const rows = commands
    .filter(({ type }) => type !== 'Skill')
    .map(({ name, hint, description }) => {
      return `\`/${name}${hint ? ` ${hint}` : ''}\`：${summaryOf(description)}`;
    });
  const skill = commands.find(({ type }) => type === 'Skill');
  const ofSkills = skill && `技能也可以这样使用，例如 \`/${skill.name}\` 加上要做的事。`;
  return { answer: paragraphs(listOf(rows), ofSkills) };
}
