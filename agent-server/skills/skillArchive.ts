import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { isDeviceName } from '../../shared/fileNames.ts';
import { SKILL_FILE } from './skillFolders.ts';

const MOST_FILES = 500;
const MOST_BYTES = 20_000_000;
const TOO_MUCH = `技能最多包含 ${MOST_FILES} 个文件，共 ${MOST_BYTES / 1_000_000} MB。`;

/** A skill as one text that can be passed on; other files than texts are in base64. */
const archive = z.object({
  type: z.literal('skill'),
  version: z.literal(1),
  name: z.string(),
  files: z.array(
    z.object({
      path: z.string(),
      content: z.string(),
      encoding: z.enum(['utf8', 'base64']).default('utf8'),
      executable: z.boolean().default(false),
    }),
  ),
});

/** A file of a skill, with "/" between the folders of its path. */
export interface SkillFile {
  path: string;
  bytes: Buffer;
  executable: boolean;
}

export function packSkill(name: string, files: readonly SkillFile[]): string {
  const packed = files.map(({ path, bytes, executable }) => {
    const text = bytes.toString();
    const isText = Buffer.from(text).equals(bytes);
    return {
      path,
      ...(isText ? { content: text } : { content: bytes.toString('base64'), encoding: 'base64' }),
      ...(executable && { executable }),
    };
  });
  return JSON.stringify({ type: 'skill', version: 1, name, files: packed }, undefined, 2);
}

/** A part of a path that means the same everywhere and leads nowhere else. */
function isPlainName(name: string): boolean {
  return (
    /^[^.\\/:*?"<>|\p{Cc}][^\\/:*?"<>|\p{Cc}]{0,119}$/u.test(name) &&
    !/[ .]$/.test(name) &&
    !isDeviceName(name)
  );
}

/** A packed skill may come from anybody. Fails for a path that is not plainly inside its folder. */
export function unpackSkill(data: string): { name: string; files: SkillFile[] } {
  if (data.length > 2 * MOST_BYTES) throw new Error(TOO_MUCH);
  const { name, files: packed } = readArchive(data);
  const taken = new Set<string>();
  const files = packed.map(({ path, content, encoding, executable }) => {
    const parts = path.split('/');
    const key = path.toLowerCase();
    if (path.length > 400 || !parts.every(isPlainName) || taken.has(key)) {
      throw new Error(`技能包含不允许的文件路径：${path.slice(0, 200)}`);
    }
    taken.add(key);
    return { path, bytes: Buffer.from(content, encoding), executable };
  });
  const size = files.reduce((sum, { bytes }) => sum + bytes.length, 0);
  if (files.length > MOST_FILES || size > MOST_BYTES) throw new Error(TOO_MUCH);
  if (!files.some(({ path }) => SKILL_FILE.test(path))) throw new Error('缺少 SKILL.md。');
  return { name, files };
}

function readArchive(data: string): z.infer<typeof archive> {
  try {
    return archive.parse(JSON.parse(data));
  } catch (error) {
    throw new Error('这不是导出的技能文件。', { cause: error });
  }
}

export async function readSkillFiles(
  folder: string,
  paths: readonly string[],
): Promise<SkillFile[]> {
  const files: SkillFile[] = [];
  let size = 0;
  for (const path of paths) {
    const file = join(folder, path);
    const found = await stat(file);
    size += found.size;
    if (files.length >= MOST_FILES || size > MOST_BYTES) throw new Error(TOO_MUCH);
    files.push({ path, bytes: await readFile(file), executable: (found.mode & 0o100) !== 0 });
  }
  return files;
}
