import { type BuiltinSkill, builtinSkills } from './builtinSkills.ts';
import { findSkills, globalPlace, type InstalledSkill, projectPlace } from './skillFolders.ts';

export type Skill = InstalledSkill | BuiltinSkill;

/**
 * The skills that hold in a project. A name stands for one skill: the project's own come before the
 * user's, and these before those that came with the agent.
 */
export async function availableSkills(
  project: string | undefined,
): Promise<{ skills: Skill[]; faults: string[] }> {
  const places = [...(project ? [projectPlace(project)] : []), globalPlace()];
  const found = await Promise.all(places.map(findSkills));
  const byName = new Map<string, Skill>();
  for (const skill of [...found.flatMap(({ skills }) => skills), ...builtinSkills]) {
    const name = skill.name.toLowerCase();
    if (!byName.has(name)) byName.set(name, skill);
  }
  return { skills: [...byName.values()], faults: found.flatMap(({ faults }) => faults) };
}
