/** The skills that the agent reads from `SKILL.md` files, and what can be done with one's own. */
import { askAgent } from '../../agent/connection/acpConnection.ts';
import type { SourceRecord } from '../../agent/records/sources.ts';
import { lookupSkillDisplay } from '../../shell/config/extensionNames.ts';

export interface SkillText {
  readonly name: string;
  readonly description: string;
  readonly content: string;
}

/** A skill as people read it. */
export function describeSkill({ type, name, description }: SourceRecord) {
  const known = type === 'builtinSkill' ? lookupSkillDisplay(name) : undefined;
  return known ?? { title: name, description };
}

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

const everywhere = { scope: 'global' } as const;

export async function createSkill(text: SkillText): Promise<void> {
  await askAgent('Failed to create skill', (nimbrel) =>
    nimbrel.sourcesCreate_unstable({ type: 'skill', ...text, target: everywhere }),
  );
}

export async function importSkill(data: string): Promise<void> {
  await askAgent('Failed to import skill', (nimbrel) =>
    nimbrel.sourcesImport_unstable({ data, target: everywhere }),
  );
}

/** The skill with all its files, as one that can be imported again. */
export async function exportSkill({ type, path }: SourceRecord): Promise<File> {
  const { json, filename } = await askAgent('Failed to export skill', (nimbrel) =>
    nimbrel.sourcesExport_unstable({ type, path }),
  );
  return new File([json], filename, { type: 'application/json' });
}

export function deleteSkill({ type, path }: SourceRecord): Promise<void> {
  return askAgent('Failed to delete skill', (nimbrel) =>
    nimbrel.sourcesDelete_unstable({ type, path }),
  );
}
