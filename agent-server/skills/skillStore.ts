/*
 * Creates, changes, deletes, exports and imports skills as folders on disk. Creating and importing
 * both end in `install`, which builds the folder under a hidden name and then renames it. The
 * other operations take a folder path and look it up with `findByFolder`, which searches the disk
 * afresh, so a stale or made-up path fails before anything is touched.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, realpath, writeFile } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { rename, rm } from '../config/busyFiles.ts';
import { replaceFile } from '../config/changeFile.ts';
import { fileNameOf } from '../../shared/fileNames.ts';
import { isInside, realPath } from '../extensions/developer/places.ts';
import { packSkill, readSkillFiles, type SkillFile, unpackSkill } from './skillArchive.ts';
import { type NewSkillText, readSkillText, writeSkillText } from './skillFile.ts';
import {
  findSkills,
  globalPlace,
  type InstalledSkill,
  listSupportingFiles,
  projectPlace,
  readSkillFile,
  SKILL_FILE,
  type SkillPlace,
} from './skillFolders.ts';

const PROJECT_PLACE = join(sep, projectPlace('').folder, sep);

/** A path never reaches a file: it only chooses among the skills that are there. */
export async function findByFolder(folder: string): Promise<InstalledSkill> {
  // For `/work/app/.nimbrel/skills/pdf` the index is 9 and the project `/work/app`. Without a
  // match it is -1, and only the global place is searched.
  const end = folder.lastIndexOf(PROJECT_PLACE);
  const places = [globalPlace(), ...(end > 0 ? [projectPlace(folder.slice(0, end))] : [])];
  for (const place of places) {
    const { skills } = await findSkills(place);
    // The texts must be equal, so a trailing slash or a `..` in the path finds nothing.
    const found = skills.find((skill) => skill.folder === folder);
    if (found) return found;
  }
  throw new Error('这个技能已不存在。');
}

/**
 * The place must exist already, or `readdir` fails. If `wanted` is `pdf`, and `pdf` and `pdf-2`
 * are taken, the result is `pdf-3`.
 */
async function freeFolder(place: string, name: string): Promise<string> {
  const taken = new Set((await readdir(place)).map((entry) => entry.toLowerCase()));
  const wanted = fileNameOf(name, 'skill');
  let free = wanted;
  for (let count = 2; taken.has(free); count++) free = `${wanted}-${count}`;
  return join(place, free);
}

/** The whole skill appears at once, or nothing of it. */
async function install(
  place: SkillPlace,
  name: string,
  files: readonly SkillFile[],
): Promise<InstalledSkill> {
  const { folder, project } = place;
  // Real paths are compared before `mkdir`, so a linked `.nimbrel` cannot make folders elsewhere.
  if (project !== undefined && !isInside(await realpath(project), await realPath(folder))) {
    throw new Error(`${folder} 指向项目之外。`);
  }
  const { skills } = await findSkills(place);
  // Names are unique within one place, whatever their case. A project may still reuse the name of
  // a global skill.
  if (skills.some((skill) => skill.name.toLowerCase() === name.toLowerCase())) {
    throw new Error(`已经有名为“${name}”的技能。`);
  }
  await mkdir(folder, { recursive: true });
  const target = await freeFolder(folder, name);
  // The leading dot keeps the unfinished folder out of `findSkills`, and lying beside the target
  // makes the move a plain rename.
  const beside = join(folder, `.${randomUUID()}.tmp`);
  try {
    for (const { path, bytes, executable } of files) {
      await mkdir(dirname(join(beside, path)), { recursive: true });
      await writeFile(join(beside, path), bytes, { flag: 'wx', mode: executable ? 0o755 : 0o644 });
    }
    await rename(beside, target);
  } finally {
    // After a successful rename there is nothing left here, which `force` tolerates.
    await rm(beside, { recursive: true, force: true });
  }
  return findByFolder(target);
}

export async function createSkill(place: SkillPlace, text: NewSkillText): Promise<InstalledSkill> {
  const bytes = Buffer.from(writeSkillText(text));
  return install(place, text.name, [{ path: 'SKILL.md', bytes, executable: false }]);
}

/** The folder keeps its name, which other files may mention. */
export async function updateSkill(folder: string, text: NewSkillText): Promise<InstalledSkill> {
  const { file } = await findByFolder(folder);
  // The old text is read and the new one built first, so a failure in either leaves the file as it
  // was.
  await replaceFile(file, 0o644, writeSkillText(text, await readSkillFile(file)));
  return findByFolder(folder);
}

export async function deleteSkill(folder: string): Promise<void> {
  await rm((await findByFolder(folder)).folder, { recursive: true });
}

export async function exportSkill(folder: string): Promise<{ json: string; filename: string }> {
  const { name, file } = await findByFolder(folder);
  // The list leaves out the main file, so it is added with its own spelling. `Infinity` lifts the
  // limit meant for display; `readSkillFiles` has its own.
  const paths = [basename(file), ...(await listSupportingFiles(folder, Infinity))];
  return {
    json: packSkill(name, await readSkillFiles(folder, paths)),
    filename: `${fileNameOf(name, 'skill')}.skill.json`,
  };
}

export async function importSkill(place: SkillPlace, data: string): Promise<InstalledSkill> {
  const { name, files } = unpackSkill(data);
  // The name in the front matter wins over the one in the archive, and a text with nothing to say
  // fails before anything is written.
  const text = files.find(({ path }) => SKILL_FILE.test(path))?.bytes.toString() ?? '';
  return install(place, readSkillText(text, name).name, files);
}
