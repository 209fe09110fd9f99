import { listSupportingFiles } from './skillFolders.ts';
import type { Skill } from './skills.ts';

/** All names and descriptions together go into every request. */
const LIST_LENGTH = 16_000;
const MOST_SKILLS = 400;

/** Authors mark so what only the user may begin, such as a release. A remark may follow. */
const waitsForUser = ({ properties }: Skill) =>
  /^true\b/.test(String(properties['disable-model-invocation']));

/** One line for each skill that the model may choose; the more there are, the shorter. */
export function listForModel(skills: readonly Skill[]): string {
  const listed = skills.filter((skill) => !waitsForUser(skill)).slice(0, MOST_SKILLS);
  const length = Math.floor(LIST_LENGTH / listed.length);
  const rows = listed.map(({ name, description }) => {
    const short = description.length > length ? `${description.slice(0, length)}…` : description;
    return `- ${name}: ${short.toWellFormed()}`;
  });
  return rows.join('\n');
}

/** The instructions of a skill, and where the files lie that they name. */
export async function describeSkill(skill: Skill): Promise<string> {
  const start = `Skill ${JSON.stringify(skill.name)}:\n\n${skill.content}`;
  if (skill.origin === 'builtin') return start;
  const files = await listSupportingFiles(skill.folder);
  const place = `This skill lies in ${skill.folder}; relative paths in it start there.`;
  return [start, place, files.length > 0 && `Its files:\n${files.join('\n')}`]
    .filter(Boolean)
    .join('\n\n');
}
