import { mkdir, readFile, stat, unlink, writeFile } from 'node:fs/promises';
import { dirname, extname } from 'node:path';
import { z } from 'zod';
import { isMissing } from '../../config/changeFile.ts';
import type { ToolContent } from '../../contracts.ts';
import { ownTool, success, text, type OwnTool } from '../ownTools.ts';
import { inspectPath, resolvePath } from './places.ts';

const READ_LIMIT_BYTES = 20_000_000;
const READ_LIMIT_LINES = 2_000;
const READ_LIMIT_CHARACTERS = 60_000;
/** Longer texts would only burden the connection: no view compares them. */
const DIFF_LIMIT_CHARACTERS = 1_000_000;
const IMAGE_LIMIT_BYTES = 5_000_000;

const imageTypes: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
};

const path = z.string().min(1).describe('Absolute, or relative to the working folder');

const inspect = (input: { path: string }, workingDir: string) =>
  inspectPath(input.path, workingDir);

export const fileTools: readonly OwnTool[] = [
  ownTool({
    name: 'read_file',
    description: 'Read a text file, or look at an image.',
    input: z.object({
      path,
      offset: z.int().min(1).optional().describe('First line to read, counted from 1'),
      limit: z.int().min(1).optional().describe('Number of lines to read'),
    }),
    readOnly: true,
    inspect,
    async run({ path, offset, limit }, { workingDir }) {
      const file = resolvePath(path, workingDir);
      const bytes = await readBytes(file);
      const mimeType = imageTypes[extname(file).toLowerCase()];
      if (mimeType && bytes.length <= IMAGE_LIMIT_BYTES) {
        const image = { type: 'image', data: bytes.toString('base64'), mimeType };
        return success({ type: 'content', content: image });
      }
      const content = decodeText(bytes);
      if (content === null) throw new Error(`${path} is not a text file.`);
      return success(text(selectLines(content, offset, limit)));
    },
  }),
  ownTool({
    name: 'write',
    description: 'Create a file, or replace all of its content. Missing folders are created.',
    input: z.object({ path, content: z.string() }),
    readOnly: false,
    inspect,
    run: ({ path, content }, { workingDir }) =>
      oneAtATime(resolvePath(path, workingDir), async (file) => {
        const oldText = await previousText(file);
        await mkdir(dirname(file), { recursive: true });
        await replaceContent(file, content);
        const done = oldText === null ? 'Created' : 'Wrote';
        return success(
          text(`${done} ${path} (${countLines(content)} lines)`),
          ...(oldText === undefined ? [] : difference(file, oldText, content)),
        );
      }),
  }),
  ownTool({
    name: 'edit',
    description:
      'Replace a piece of text in a file. `before` must match exactly and occur only once, ' +
      'unless `replace_all` is set.',
    input: z.object({
      path,
      before: z.string().min(1),
      after: z.string(),
      replace_all: z.boolean().optional(),
    }),
    readOnly: false,
    inspect,
    run: ({ path, before, after, replace_all }, { workingDir }) =>
      oneAtATime(resolvePath(path, workingDir), async (file) => {
        const content = exactText(await readBytes(file));
        if (content === null) throw new Error(`${path} is not a UTF-8 text file.`);
        const ending = lineEnding(content, before);
        const parts = content.split(ending(before));
        const count = parts.length - 1;
        if (count === 0) throw new Error(`The text to replace does not occur in ${path}.`);
        if (count > 1 && !replace_all) {
          throw new Error(`The text to replace occurs ${count} times in ${path}; add more of it.`);
        }
        const changed = parts.join(ending(after));
        await replaceContent(file, changed);
        return success(
          text(`Edited ${path} (${count === 1 ? '1 place' : `${count} places`})`),
          ...difference(file, content, changed),
        );
      }),
  }),
  ownTool({
    name: 'delete_file',
    description: 'Delete one file.',
    input: z.object({ path }),
    readOnly: false,
    inspect: ({ path }, workingDir) => inspectPath(path, workingDir, { followsLink: false }),
    run: ({ path }, { workingDir }) =>
      oneAtATime(resolvePath(path, workingDir), async (file) => {
        await unlink(file);
        return success(text(`Deleted ${path}`));
      }),
  }),
];

const busy = new Map<string, Promise<unknown>>();

/** Calls run side by side: without an order, one change of a file could undo another. */
async function oneAtATime<T>(file: string, work: (file: string) => Promise<T>): Promise<T> {
  const turn = (busy.get(file) ?? Promise.resolve()).then(() => work(file));
  const done = turn.catch(() => undefined);
  busy.set(file, done);
  try {
    return await turn;
  } finally {
    if (busy.get(file) === done) busy.delete(file);
  }
}

/** In place, since links and rights belong to the file. A full disk does not cost the old content. */
async function replaceContent(file: string, content: string): Promise<void> {
  const before = await readFile(file).catch(() => undefined);
  try {
    await writeFile(file, content);
  } catch (error) {
    if (before) await writeFile(file, before).catch(() => undefined);
    throw error;
  }
}

/** Null for a new file, undefined for one that cannot be compared. */
async function previousText(file: string): Promise<string | null | undefined> {
  const found = await stat(file).catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
  if (found === null) return null;
  if (!found.isFile()) throw new Error(`${file} is not a file.`);
  if (found.size > DIFF_LIMIT_CHARACTERS) return undefined;
  return exactText(await readFile(file)) ?? undefined;
}

async function readBytes(file: string): Promise<Buffer> {
  const found = await stat(file);
  // Reading a pipe or a device might never end.
  if (!found.isFile()) throw new Error(`${file} is not a file.`);
  if (found.size > READ_LIMIT_BYTES) {
    throw new Error(`${file} is too large (${found.size} bytes); use the shell to look into it.`);
  }
  return readFile(file);
}

/** Null when writing the text back would change other bytes. */
function exactText(bytes: Buffer): string | null {
  return decode(bytes, 'utf-8');
}

/** Null for what is no text. */
export function decodeText(bytes: Buffer): string | null {
  return bytes.includes(0) ? decodeWide(bytes) : (exactText(bytes) ?? decode(bytes, 'gb18030'));
}

function decodeWide(bytes: Buffer): string | null {
  return bytes[0] === 0xff && bytes[1] === 0xfe ? decode(bytes, 'utf-16le') : null;
}

function decode(bytes: Buffer, encoding: string): string | null {
  try {
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

function selectLines(content: string, offset = 1, limit = READ_LIMIT_LINES): string {
  const lines = content.split('\n');
  if (lines.at(-1) === '') lines.pop();
  const wanted = lines.slice(offset - 1, offset - 1 + limit);
  let end = wanted.length;
  for (let length = 0, index = 0; index < wanted.length; index += 1) {
    length += (wanted[index]?.length ?? 0) + 1;
    if (length > READ_LIMIT_CHARACTERS) {
      end = Math.max(index, 1);
      break;
    }
  }
  const shown = wanted.slice(0, end).join('\n').slice(0, READ_LIMIT_CHARACTERS);
  if (end === lines.length) return shown || 'The file is empty.';
  if (end === 0) return `The file has only ${lines.length} lines.`;
  return `${shown}\n[Lines ${offset} to ${offset - 1 + end} of ${lines.length}]`;
}

/** Models write plain line feeds, also for files that Windows programs wrote. */
function lineEnding(content: string, before: string): (text: string) => string {
  const convert = before.includes('\n') && !content.includes(before) && content.includes('\r\n');
  return (value) => (convert ? value.replace(/\r?\n/g, '\r\n') : value);
}

function countLines(content: string): number {
  if (content === '') return 0;
  return content.split('\n').length - (content.endsWith('\n') ? 1 : 0);
}

function difference(path: string, oldText: string | null, newText: string): ToolContent[] {
  if ((oldText?.length ?? 0) + newText.length > DIFF_LIMIT_CHARACTERS) return [];
  return [{ type: 'diff', path, oldText, newText }];
}
