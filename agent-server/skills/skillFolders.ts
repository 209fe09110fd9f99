import { readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, relative, sep } from 'node:path';
import { messageOf } from '../contracts.ts';
import { isInside } from '../extensions/developer/places.ts';
import { readBytes } from '../extensions/developer/readBytes.ts';
import { decodeText } from '../extensions/developer/textEncoding.ts';
import { readSkillText, type SkillText } from './skillFile.ts';

export const SKILL_FILE = /^skill\.md$/i;
const SKILL_LIMIT_BYTES = 1_000_000;
/** Collections sort their skills into folders of a few levels. */
const MAX_DEPTH = 4;
const MAX_FOLDERS = 2_000;
/** More would only fill the conversation. */
const MOST_LISTED_FILES = 200;
const SKIPPED = /^(?:\..*|node_modules|__pycache__)$/;

/** A skill that lies in a folder of its own. */
export interface InstalledSkill extends SkillText {
  folder: string;
  /** Its `SKILL.md`. */
  file: string;
  /** A global one holds in all projects. */
  origin: 'project' | 'global';
}

export interface SkillPlace {
  folder: string;
  /** A project may come from a stranger, so no link in it may lead out of it. */
  project?: string;
}

export function globalPlace(): SkillPlace {
  return { folder: join(homedir(), '.config', 'agents', 'skills') };
}

export function projectPlace(project: string): SkillPlace {
  return { folder: join(project, '.nimbrel', 'skills'), project };
}

/** Reading and parsing takes far longer than a look at the file. */
const known = new Map<string, { stamp: string; skill: SkillText | Error }>();

async function readSkill(file: string, folder: string): Promise<SkillText> {
  const { mtimeMs, size } = await stat(file);
  const stamp = `${mtimeMs} ${size}`;
  let read = known.get(file);
  if (read?.stamp !== stamp) {
    read = { stamp, skill: await readSafely(file, basename(folder)) };
    known.set(file, read);
  }
  if (read.skill instanceof Error) throw read.skill;
  return read.skill;
}

/** The whole text of a `SKILL.md`. */
export async function readSkillFile(file: string): Promise<string> {
  const decoded = decodeText(await readBytes(file, SKILL_LIMIT_BYTES));
  if (!decoded) throw new Error('不是文本文件。');
  return decoded.text;
}

async function readSafely(file: string, folderName: string): Promise<SkillText | Error> {
  try {
    return readSkillText(await readSkillFile(file), folderName);
  } catch (error) {
    return new Error(`${file}：${messageOf(error)}`, { cause: error });
  }
}

/**
 * The skills below a place, by path; a skill's own folder is not searched for more. One that
 * cannot be read hides no other: `faults` tells what is wrong with it.
 */
export async function findSkills({
  folder: place,
  project,
}: SkillPlace): Promise<{ skills: InstalledSkill[]; faults: string[] }> {
  const skills: InstalledSkill[] = [];
  const faults: string[] = [];
  const border = project === undefined ? undefined : await realpath(project).catch(() => project);
  const isAllowed = (path: string) => border === undefined || isInside(border, path);
  const origin = project === undefined ? 'global' : 'project';
  const visited = new Set<string>();

  async function search(folder: string, depth: number): Promise<void> {
    const real = await realpath(folder).catch(() => undefined);
    if (real === undefined || visited.has(real) || visited.size >= MAX_FOLDERS) return;
    visited.add(real);
    if (!isAllowed(real)) return;
    const entries = await readdir(real, { withFileTypes: true }).catch(() => []);
    const file = entries.find(({ name }) => SKILL_FILE.test(name))?.name;
    if (file !== undefined && depth > 0) {
      try {
        const path = join(folder, file);
        if (!isAllowed(await realpath(path))) throw new Error(`${path}：链接指向项目之外。`);
        skills.push({ ...(await readSkill(path, folder)), folder, file: path, origin });
      } catch (error) {
        faults.push(messageOf(error));
      }
      return;
    }
    if (depth >= MAX_DEPTH) return;
    const folders = entries.filter(
      (entry) => (entry.isDirectory() || entry.isSymbolicLink()) && !SKIPPED.test(entry.name),
    );
    for (const { name } of folders.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      await search(join(folder, name), depth + 1);
    }
  }

  await search(place, 0);
  return { skills, faults };
}

/** The files beside a `SKILL.md`, with "/" between folders. Links and hidden files are left out. */
export async function listSupportingFiles(
  folder: string,
  most = MOST_LISTED_FILES,
): Promise<string[]> {
  const files: string[] = [];
  async function list(below: string, depth: number): Promise<void> {
    const entries = await readdir(join(folder, below), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      if (files.length >= most) return;
      const path = below ? `${below}/${entry.name}` : entry.name;
      if (SKIPPED.test(entry.name) || (!below && SKILL_FILE.test(entry.name))) continue;
      if (entry.isFile()) files.push(path);
      else if (entry.isDirectory() && depth < MAX_DEPTH) await list(path, depth + 1);
    }
  }
  await list('', 0);
  return files;
}

/** Whether a file belongs to a skill that the user has installed for all projects. */
export async function isOfInstalledSkill(realFile: string): Promise<boolean> {
  const { skills } = await findSkills(globalPlace());
  const folders = await Promise.all(skills.map(({ folder }) => realpath(folder)));
  return folders.some((folder) => {
    const parts = relative(folder, realFile).split(sep);
    return isInside(folder, realFile) && !parts.some((part) => SKIPPED.test(part));
  });
}
