/*
 * Answers the `sources/` calls by checking their parameters with zod and passing them on to the
 * skill store. Creating and importing first turn the wanted scope into a place; updating, deleting
 * and exporting name a skill by the `path` that an earlier answer gave. Where a skill goes back to
 * the caller, `toSource` gives it its outer form. Nothing is kept between calls.
 */
import { z } from 'zod';
import type { JsonObject, MethodTable } from '../contracts.ts';
import { requireFolder } from '../sessions/sessions.ts';
import { globalPlace, listSupportingFiles, projectPlace, type SkillPlace } from './skillFolders.ts';
import { availableSkills, type Skill } from './skills.ts';
import { createSkill, deleteSkill, exportSkill, importSkill, updateSkill } from './skillStore.ts';

/**
 * The list accepts kinds that `toSource` does not produce: asking for `recipe` gives an empty
 * list, no error.
 */
const sourceType = z.enum(['skill', 'builtinSkill', 'recipe', 'subrecipe', 'agent', 'project']);
const properties = z.record(z.string(), z.unknown());
/**
 * Trimming comes before the length check, so a name of blanks fails. The upper bounds equal those
 * in `skillFile.ts`, which cuts longer values when it reads them back.
 */
const words = {
  name: z.string().trim().min(1).max(100),
  description: z.string().trim().min(1).max(1_024),
  content: z.string(),
};
const skillOnly = z.literal('skill', '只有自己安装的技能可以在这里更改。');
const installed = z.object({ type: skillOnly, path: z.string().min(1) });
const target = z.discriminatedUnion('scope', [
  z.object({ scope: z.literal('global') }),
  z.object({ scope: z.literal('projectDir'), projectDir: z.string() }),
]);

async function placeOf(wanted: z.infer<typeof target>): Promise<SkillPlace> {
  if (wanted.scope === 'global') return globalPlace();
  await requireFolder(wanted.projectDir);
  return projectPlace(wanted.projectDir);
}

async function toSource(skill: Skill): Promise<JsonObject> {
  // A built-in skill has no folder to show, so its path is a label such as `builtin:web-search`,
  // which `findByFolder` matches to nothing.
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

/** Skills are the only kind of source that is kept here; recipes have methods of their own. */
export const sourceMethods: MethodTable = {
  async 'sources/list'(params) {
    const { type, projectDir } = z
      .object({ type: sourceType.nullish(), projectDir: z.string().nullish() })
      .parse(params);
    // A missing, null or blank folder counts as no project.
    const { skills } = await availableSkills(projectDir?.trim() || undefined);
    const sources = await Promise.all(skills.map(toSource));
    return { sources: sources.filter((source) => !type || source['type'] === type) };
  },

  async 'sources/create'(params) {
    const { target: wanted, ...text } = z
      .object({ type: skillOnly, ...words, target, properties: properties.default({}) })
      .parse(params);
    return { source: await toSource(await createSkill(await placeOf(wanted), text)) };
  },

  /** Without `properties` the other fields of the skill stay as they are. */
  async 'sources/update'(params) {
    // Null counts as missing here. An empty object does not: it drops every other field from the
    // front matter.
    const { path, ...text } = installed
      .extend({ ...words, properties: properties.nullish() })
      .parse(params);
    return { source: await toSource(await updateSkill(path, text)) };
  },

  async 'sources/delete'(params) {
    await deleteSkill(installed.parse(params).path);
  },

  async 'sources/export'(params) {
    return exportSkill(installed.parse(params).path);
  },

  async 'sources/import'(params) {
    const { data, target: wanted } = z.object({ data: z.string(), target }).parse(params);
    return { sources: [await toSource(await importSkill(await placeOf(wanted), data))] };
  },

  // The agent has no agents of its own that a message could name.
  'agent-mentions/list': async () => ({ agents: [] }),
};
