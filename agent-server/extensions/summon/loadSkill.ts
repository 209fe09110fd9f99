import { z } from 'zod';
import type { ToolOutcome } from '../../contracts.ts';
import { listSupportingFiles } from '../../skills/skillFolders.ts';
import { availableSkills, type Skill } from '../../skills/skills.ts';
import { ownTool, success, text } from '../ownTools.ts';

/** All names and descriptions together go into every request. */
const LIST_LENGTH = 24_000;
const MOST_SKILLS = 400;

export function listForModel(skills: readonly Skill[]): string {
  const listed = skills.slice(0, MOST_SKILLS);
  const length = Math.floor(LIST_LENGTH / listed.length);
  const rows = listed.map(({ name, description }) => {
    const short = description.length > length ? `${description.slice(0, length)}…` : description;
    return `- ${name}: ${short.toWellFormed()}`;
  });
  return rows.join('\n');
}

/** What the model reads of a skill: its instructions, and where the files lie that they name. */
export async function describeSkill(skill: Skill): Promise<string> {
  const { name, content } = skill;
  const parts = [`Skill ${JSON.stringify(name)}:`, content];
  if (skill.origin !== 'builtin') {
    const files = await listSupportingFiles(skill.folder);
    parts.push(
      `This skill lies in ${skill.folder}; relative paths in it start there.`,
      ...(files.length > 0 ? [`Its files:\n${files.join('\n')}`] : []),
    );
  }
  return parts.join('\n\n');
}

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
  return `Skills are instructions for certain kinds of work. When a task fits one, or the user names it, load it with \`summon__load_skill\` before you start and follow it.\n\n${listForModel(skills)}`;
}
