import { z } from 'zod';
import { extensionDisplayNames, skillDisplayNames } from '../../../shared/extensionTitles.ts';
import type { ToolDefinition, ToolOutcome } from '../../contracts.ts';
import { splitToolName } from '../../sessions/sessionExtensions.ts';
import { describeSkill, listForModel } from '../../skills/forModel.ts';
import { availableSkills } from '../../skills/skills.ts';
import type { ModelCallContext } from '../../turn/toolCalls.ts';
import { ownTool, success, text } from '../ownTools.ts';

/** People call the application's tools skills too, by the titles that its screens show. */
function groupTools(tools: readonly ToolDefinition[]): [extension: string, names: string[]][] {
  const groups = Map.groupBy(tools, ({ name }) => splitToolName(name).extension);
  return Array.from(groups, ([extension, own]) => [extension, own.map(({ name }) => name)]);
}

export const loadSkillTool = ownTool({
  name: 'load_skill',
  description:
    'Read the instructions of a skill. Then work by them; read its other files only when they send you there.',
  input: z.object({ name: z.string().trim().min(1).describe('As it is listed') }),
  readOnly: true,
  onlySpeaks: true,
  async run({ name }, { workingDir, turn }: ModelCallContext): Promise<ToolOutcome> {
    const { skills } = await availableSkills(workingDir);
    const wanted = name.toLowerCase();
    const skill =
      skills.find((candidate) => candidate.name.toLowerCase() === wanted) ??
      skills.find((candidate) => skillDisplayNames[candidate.name.toLowerCase()]?.title === name);
    if (skill) return success(text(await describeSkill(skill)));
    const extensions = groupTools(turn?.session.extensions.tools() ?? []);
    // An app names them by titles of its own.
    const ofApp = turn?.store.get(turn.session.id)?.recipe?.instructions ?? '';
    const meant = extensions.find(
      ([extension]) =>
        wanted === extension ||
        extensionDisplayNames[extension]?.title === name ||
        ofApp.includes(`「${name}」(${extension})`),
    );
    if (meant) return success(text(`It needs no loading: use its tools ${meant[1].join(', ')}.`));
    const names = skills.map((known) => known.name).join(', ');
    const ready = extensions.map(([extension]) => extension).join(', ');
    throw new Error(
      `There is no skill ${JSON.stringify(name)}. There are: ${names}. The tools of these need no loading: ${ready}`,
    );
  },
});

export async function skillInstructions(workingDir: string): Promise<string> {
  const { skills } = await availableSkills(workingDir);
  return `Skills are instructions for certain kinds of work. When a task fits one, or the user names it, load it with \`summon__load_skill\` before you start and follow it; load it again once its text has left the conversation.\n\n${listForModel(skills)}`;
}
