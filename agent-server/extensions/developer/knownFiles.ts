import { hash } from 'node:crypto';
import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chatFolder } from '../chatFolder.ts';
import { realPath } from './places.ts';

/**
 * The content of files as a chat knows it, so that a change of the user is not written over. A line
 * each, the latest last. It stays with the chat, whose next message may come after a restart.
 */
const listOf = (sessionId: string) => join(chatFolder(sessionId), 'known-files');

const digestOf = (bytes: Uint8Array) => hash('sha256', bytes, 'base64');
const keyOf = async (file: string) => JSON.stringify(await realPath(file));

export async function noteKnown(sessionId: string, file: string, bytes: Uint8Array): Promise<void> {
  const line = `${digestOf(bytes)} ${await keyOf(file)}\n`;
  try {
    await mkdir(chatFolder(sessionId), { recursive: true, mode: 0o700 });
    await appendFile(listOf(sessionId), line, { mode: 0o600 });
  } catch {
    // On a full disk files can still be read.
  }
}

/** A copy of a chat says the same of the files, and so must not write over more. */
export async function copyKnownFiles(sessionId: string, copyId: string): Promise<void> {
  try {
    const list = await readFile(listOf(sessionId));
    await mkdir(chatFolder(copyId), { recursive: true, mode: 0o700 });
    await writeFile(listOf(copyId), list, { mode: 0o600 });
  } catch {
    // The chat has read none.
  }
}

async function lastKnown(sessionId: string, file: string): Promise<string | undefined> {
  const list = await readFile(listOf(sessionId), 'utf8').catch(() => '');
  const ending = ` ${await keyOf(file)}`;
  const known = list.split('\n').findLast((line) => line.endsWith(ending));
  return known?.slice(0, -ending.length);
}

export const isKnown = async (sessionId: string, file: string): Promise<boolean> =>
  (await lastKnown(sessionId, file)) !== undefined;

/** Whether somebody else has changed the file since the chat read or wrote it. */
export async function isChangedByOthers(
  sessionId: string,
  file: string,
  bytes: Uint8Array,
): Promise<boolean> {
  const known = await lastKnown(sessionId, file);
  return known !== undefined && known !== digestOf(bytes);
}

/** Before a file is replaced as a whole. */
export async function refuseIfChanged(
  sessionId: string,
  file: string,
  bytes: Uint8Array,
): Promise<void> {
  if (await isChangedByOthers(sessionId, file, bytes)) {
    throw new Error(
      `${file} has changed since you read or wrote it, by the user or a command. Read it again first.`,
    );
  }
}
