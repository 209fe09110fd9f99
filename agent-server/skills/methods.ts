import { z } from 'zod';
import type { JsonObject, MethodTable } from '../contracts.ts';
import { listSupportingFiles } from './skillFolders.ts';
import { availableSkills, type Skill } from './skills.ts';

const sourceType = z.enum(['skill', 'builtinSkill', 'recipe', 'subrecipe', 'agent', 'project']);

async function toSource(skill: Skill): Promise<JsonObject> {
  const { name, description, content, properties, origin } = skill;
  const text = { name, description, content, properties };
  if (origin === 'builtin') {
    return {
      ...text,
      type: 'builtinSkill',
      path: `builtin:${name}`,
      global: true,
      writable: false,
    };
  }
  return {
    ...text,
    type: 'skill',
    path: skill.folder,
    global: origin === 'global',
    writable: true,
    supportingFiles: await listSupportingFiles(skill.folder),
  };
}

export const sourceMethods: MethodTable = {
  async 'sources/list'(params) {
    const { type, projectDir } = z
      .object({ type: sourceType.nullish(), projectDir: z.string().nullish() })
      .parse(params);
    const { skills } = await availableSkills(projectDir?.trim() || undefined);
    const sources = await Promise.all(skills.map(toSource));
    return { sources: sources.filter((source) => !type || source['type'] === type) };
  },
  // The agent has no agents of its own that a message could name.
  'agent-mentions/list': async () => ({ agents: [] }),
};
