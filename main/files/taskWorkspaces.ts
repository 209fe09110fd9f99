import { randomUUID } from 'node:crypto';
import { mkdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';

/** Makes an empty folder of its own for a task that belongs to no project of the user's. */
export async function createTaskWorkspace(documents: string): Promise<string> {
  await mkdir(documents, { recursive: true });
  // The documents folder itself may well be a link of the user's.
  const root = join(await realpath(documents), 'Orvane', 'Tasks');
  await mkdir(root, { recursive: true, mode: 0o700 });
  // A link below it would put the task's files where nobody expects them.
  if ((await realpath(root)) !== root) throw new Error('会话目录已改变');
  const folder = join(root, randomUUID());
  await mkdir(folder, { mode: 0o700 });
  return folder;
}
