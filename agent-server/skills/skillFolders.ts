import type { Dirent } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, relative, sep } from 'node:path';
import { readPlainFile } from '../config/plainFile.ts';
import { messageOf } from '../contracts.ts';
import { isInside, privatePlaces } from '../extensions/developer/places.ts';
import { decodeText } from '../extensions/developer/textEncoding.ts';
import { type HeadRoom, readSkillText, type SkillText } from './skillFile.ts';

export const SKILL_FILE = /^skill\.md$/i;
const SKILL_LIMIT_BYTES = 1_000_000;
/** Collections sort their skills into folders of a few levels. */
const MAX_DEPTH = 4;
const MOST_FOLDERS = 2_000;
/** YAML takes seconds for a few megabytes. Long heads beyond this are read as plain texts. */
const YAML_LENGTH = 256 * 1024;
/** More would only fill the conversation. */
const MOST_LISTED_FILES = 200;
const SKIPPED = /^(?:\..*|node_modules|__pycache__)$/;

/** A skill that lies in a folder of its own. */
export interface InstalledSkill extends SkillText {
  folder: string;
  /** The path of `SKILL.md`. */
  file: string;
  /** A global skill holds in all projects. */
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

async function readSkill(file: string, folder: string, room: HeadRoom): Promise<SkillText> {
  const { mtimeMs, size } = await stat(file);
  const stamp = `${mtimeMs} ${size}`;
  let read = known.get(file);
  if (read?.stamp !== stamp) {
    read = { stamp, skill: await readSafely(file, basename(folder), room) };
    known.set(file, read);
  }
  if (read.skill instanceof Error) throw read.skill;
  return read.skill;
}

export async function readSkillFile(file: string): Promise<string> {
  const bytes = await readPlainFile(await realpath(file), SKILL_LIMIT_BYTES + 1);
  if (bytes.length > SKILL_LIMIT_BYTES) throw new Error('文件超过 1 MB。');
  const decoded = decodeText(bytes);
  if (!decoded) throw new Error('不是文本文件。');
  return decoded.text;
}

async function readSafely(
  file: string,
  folderName: string,
  room: HeadRoom,
): Promise<SkillText | Error> {
  try {
    return readSkillText(await readSkillFile(file), folderName, room);
  } catch (error) {
    return new Error(`${file}：${messageOf(error)}`, { cause: error });
  }
}

interface FoundSkills {
  skills: InstalledSkill[];
  /** What is wrong with those that cannot be read. They hide no other. */
  faults: string[];
}

/** The skills below a place, by path; a skill's own folder is not searched for more. */
export async function findSkills({ folder: place, project }: SkillPlace): Promise<FoundSkills> {
  const border = project === undefined ? undefined : await realpath(project).catch(() => project);
  let left = MOST_FOLDERS;
  const room = { left: YAML_LENGTH };

  /** Where an entry leads; undefined when that is nowhere, or beyond `limit`. */
  async function follow(path: string, isLink: boolean, limit = border) {
    if (!isLink) return path;
    const real = await realpath(path).catch(() => undefined);
    const isAllowed = real !== undefined && (limit === undefined || isInside(limit, real));
    return isAllowed ? real : undefined;
  }

  /** The project may be the home folder, with the keys of all programs in it. */
  async function holdsKeys(real: string): Promise<boolean> {
    if (project === undefined || isInside(await realpath(place), real)) return false;
    return (await privatePlaces(project))(real);
  }

  async function read(folder: string, entry: Dirent): Promise<FoundSkills> {
    const file = join(folder, entry.name);
    try {
      // A skill of somebody else must not pass the user's keys for its text.
      const limit = border ?? (await realpath(folder));
      const real = await follow(file, entry.isSymbolicLink(), limit);
      if (real === undefined) {
        throw new Error(`${file}：链接指向${border === undefined ? '技能' : '项目'}之外。`);
      }
      if (entry.isSymbolicLink() && (await holdsKeys(real))) {
        throw new Error(`${file}：链接指向可能存有密钥或登录信息的位置。`);
      }
      const origin = border === undefined ? 'global' : 'project';
      const skill = { ...(await readSkill(file, folder, room)), folder, file, origin } as const;
      return { skills: [skill], faults: [] };
    } catch (error) {
      return { skills: [], faults: [messageOf(error)] };
    }
  }

  async function search(folder: string, isLink: boolean, depth: number): Promise<FoundSkills> {
    const real = left-- > 0 ? await follow(folder, isLink) : undefined;
    const entries =
      real === undefined ? [] : await readdir(real, { withFileTypes: true }).catch(() => []);
    const main = entries.find(({ name }) => SKILL_FILE.test(name));
    if (main && depth > 0) return read(folder, main);
    const folders = entries
      .filter(
        (entry) => !SKIPPED.test(entry.name) && (entry.isDirectory() || entry.isSymbolicLink()),
      )
      .toSorted((one, other) => (one.name < other.name ? -1 : 1));
    const found = await Promise.all(
      depth >= MAX_DEPTH
        ? []
        : folders.map((entry) =>
            search(join(folder, entry.name), entry.isSymbolicLink(), depth + 1),
          ),
    );
    return {
      skills: found.flatMap(({ skills }) => skills),
      faults: found.flatMap(({ faults }) => faults),
    };
  }

  // The place itself or a folder above it may be a link.
  return search(place, true, 0);
}

/** The files beside a `SKILL.md`, with "/" between folders. Links and hidden files are left out. */
export async function listSupportingFiles(
  folder: string,
  most = MOST_LISTED_FILES,
): Promise<string[]> {
  const files: string[] = [];
  async function list(below: string): Promise<void> {
    const entries = await readdir(join(folder, below), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      if (files.length >= most) return;
      const path = below ? `${below}/${entry.name}` : entry.name;
      if (SKIPPED.test(entry.name) || (!below && SKILL_FILE.test(entry.name))) continue;
      if (entry.isFile()) files.push(path);
      else if (entry.isDirectory()) await list(path);
    }
  }
  await list('');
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
