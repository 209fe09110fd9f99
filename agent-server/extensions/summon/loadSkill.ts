import { z } from 'zod';
import type { ToolOutcome } from '../../contracts.ts';
import { describeSkill, listForModel } from '../../skills/forModel.ts';
import { availableSkills } from '../../skills/skills.ts';
import { ownTool, success, text } from '../ownTools.ts';

export const loadSkillTool = ownTool({
  name: 'load_skill',
  description:
    'Read the instructions of a skill. Then work by them; read its other files only when they send you there.',
  input: z.object({ name: z.string().trim().min(1).describe('As it is listed') }),
  readOnly: true,
  onlySpeaks: true,
  async run({ name }, { workingDir }): Promise<ToolOutcome> {
    const { skills } = await availableSkills(workingDir);
    const wanted = name.toLowerCase();
    const skill = skills.find((candidate) => candidate.name.toLowerCase() === wanted);
    if (!skill) {
      const names = skills.map((known) => known.name).join(', ');
      throw new Error(`There is no skill ${JSON.stringify(name)}. There are: ${names}`);
    }
    return success(text(await describeSkill(skill)));
  },
});

export async function skillInstructions(workingDir: string): Promise<string> {
  const { skills } = await availableSkills(workingDir);
  return `Skills are instructions for certain kinds of work. When a task fits one, or the user names it, load it with \`summon__load_skill\` before you start and follow it; load it again once its text has left the conversation.\n\n${listForModel(skills)}`;
}
