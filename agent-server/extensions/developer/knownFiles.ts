import { hash } from 'node:crypto';
import { appendFile, mkdir, readFile, stat, writeFile } from 'node:fs/promises';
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

async function findKnownDigest(sessionId: string, file: string): Promise<string | undefined> {
  const list = await readFile(listOf(sessionId), 'utf8').catch(() => '');
  const ending = ` ${await keyOf(file)}`;
  const line = list.split('\n').findLast((known) => known.endsWith(ending));
  return line?.slice(0, -ending.length);
}

/** Whether the file holds something that the chat has neither read nor written. */
export async function isUnread(sessionId: string, file: string): Promise<boolean> {
  const { size } = await stat(file).catch(() => ({ size: 0 }));
  return size > 0 && (await findKnownDigest(sessionId, file)) === undefined;
}

/** Whether somebody else has changed the file since the chat read or wrote it. */
export async function isChangedByOthers(
  sessionId: string,
  file: string,
  bytes: Uint8Array,
): Promise<boolean> {
  const known = await findKnownDigest(sessionId, file);
  return known !== undefined && known !== digestOf(bytes);
}

/** Call this before a file is replaced as a whole. */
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
