/** The skills that the agent reads from `SKILL.md` files. */
import type { SourceRecord } from '../../agent/records/sources.ts';
import { lookupSkillDisplay } from '../../shell/config/extensionNames.ts';

/**
 * Only `builtinSkill` records are looked up, so another skill of the same name keeps its own
 * texts.
 */
export function describeSkill({ type, name, description }: SourceRecord) {
  const known = type === 'builtinSkill' ? lookupSkillDisplay(name) : undefined;
  return known ?? { title: name, description };
}

/**
 * Searches the texts that `describeSkill` yields, not the raw name, which a known title may
 * replace.
 */
export function findSkillDocuments(
  skills: readonly SourceRecord[],
  search: string,
): readonly SourceRecord[] {
  const wanted = search.toLowerCase();
  return skills.filter((skill) => {
    const { title, description } = describeSkill(skill);
    return title.toLowerCase().includes(wanted) || description.toLowerCase().includes(wanted);
  });
}
