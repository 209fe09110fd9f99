import { randomUUID } from 'node:crypto';
import { lstat, mkdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { jobsFolder } from '../../agent-server/config/dataRoot.ts';
import { followLinks } from '../lib/fileIdentity.ts';

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** The documents folder itself may well be a link of the user's. */
const taskRoot = async (documents: string) => join(await followLinks(documents), 'Orvane', 'Tasks');

/** Makes an empty folder of its own for a task that belongs to no project of the user's. */
export async function createTaskWorkspace(documents: string): Promise<string> {
  await mkdir(documents, { recursive: true });
  const root = await taskRoot(documents);
  await mkdir(root, { recursive: true, mode: 0o700 });
  // A link below it would put the task's files where nobody expects them.
  if ((await followLinks(root)) !== root) throw new Error('会话目录已改变');
  const folder = join(root, randomUUID());
  await mkdir(folder, { mode: 0o700 });
  return folder;
}

/** `path`, if it is the folder of a task. One that was deleted fails as any missing file does. */
export async function authorizedTaskFolder(
  documents: string,
  path: string,
): Promise<string | null> {
  const folder = resolve(path);
  if (!isAbsolute(path) || !UUID.test(basename(folder))) return null;
  if (dirname(folder) !== (await taskRoot(documents).catch(() => ''))) return null;
  return plainFolder(folder);
}

/** The real path, if it is the folder of a scheduled task: nothing else of the agent's data is. */
export async function authorizedJobFolder(agentRoot: string, path: string): Promise<string | null> {
  const folder = resolve(path);
  const jobs = jobsFolder(await followLinks(agentRoot).catch(() => agentRoot));
  if (!isAbsolute(path) || ![jobsFolder(agentRoot), jobs].includes(dirname(folder))) return null;
  return plainFolder(join(jobs, basename(folder)));
}

async function plainFolder(folder: string): Promise<string | null> {
  const isPlain = (await lstat(folder)).isDirectory() && (await followLinks(folder)) === folder;
  return isPlain ? folder : null;
}
