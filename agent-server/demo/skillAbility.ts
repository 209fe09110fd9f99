import type { Ability, Call } from './ability.ts';

export const LOAD_SKILL = 'summon__load_skill';

/** What windows write into a message for each skill that the user has chosen. */
const chosen = /\n*请先使用 load_skill 加载技能 ("(?:[^"\\]|\\.)*")，[^\n]*\n?/g;

/** The calls that read the chosen skills, and the message without that wish. */
export function findChosenSkills(text: string): { calls: Call[]; rest: string } {
  const calls = Array.from(text.matchAll(chosen), ([, name = '""']) => ({
    tool: LOAD_SKILL,
    input: { name: JSON.parse(name) },
  }));
  return { calls, rest: text.replace(chosen, '') };
}

function describeSkill(text: string): string | undefined {
  const name = /^Skill "(.*)":$/m.exec(text)?.[1];
  return name && `已读取技能「${name}」。演示模型只能读取技能，不会照着它工作。`;
}

/** The command of a skill sends its text. */
export const skillAbility: Ability = {
  recognise(text) {
    const say = text.startsWith('Skill "') && describeSkill(text);
    return say ? { say } : undefined;
  },
};

export function describeLoadedSkill(tool: string, firstLine: string): string | undefined {
  return tool === LOAD_SKILL ? describeSkill(firstLine) : undefined;
}
