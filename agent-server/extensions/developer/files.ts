import { createReadStream } from 'node:fs';
import { readFile, stat, writeFile } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { rm } from '../../config/busyFiles.ts';
import { isMissing } from '../../config/changeFile.ts';
import type { ToolContent } from '../../contracts.ts';
import { isOfInstalledSkill } from '../../skills/skillFolders.ts';
import { isOpenTo } from '../chatFolder.ts';
import { ownTool, success, text, type OwnTool } from '../ownTools.ts';
import { findAlike } from './alikeText.ts';
import { refuseLeftOut, withoutData } from './embeddedData.ts';
import { isChangedByOthers, isUnread, noteKnown, refuseIfChanged } from './knownFiles.ts';
import { replaceText, usesCrLf, withCrLf } from './lineEndings.ts';
import { oneAtATime } from './oneAtATime.ts';
import { pictureType } from '../../pictures/pictureType.ts';
import { smallPicture } from '../../pictures/smallPicture.ts';
import { inspectPath, makeFolderOf, resolvePath } from './places.ts';
import { READ_LIMIT_BYTES, readBytes } from './readBytes.ts';
import { replaceExisting, unlessSavedMeanwhile } from './replaceExisting.ts';
import { type DecodedText, decodeText, encodeText, UTF_8 } from './textEncoding.ts';

const READ_LIMIT_LINES = 2_000;
const READ_LIMIT_CHARACTERS = 60_000;
/** Named when an edit finds none of its text. */
const MOST_ALIKE = 5;
/** Longer texts would only burden the connection: no view compares them. */
const DIFF_LIMIT_CHARACTERS = 1_000_000;
/** The start of a large file tells its encoding. */
const SAMPLE_BYTES = 1_000_000;
const LONGEST_ENCODED_IMAGE = 6_700_000;

const path = z.string().min(1);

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
    inspect: ({ path }, workingDir, sessionId) =>
      inspectPath(path, workingDir, {
        isOpen: async (real) => isOpenTo(sessionId, real) || (await isOfInstalledSkill(real)),
      }),
    async run({ path, offset, limit }, { workingDir, sessionId, signal }) {
      const file = resolvePath(path, workingDir);
      const bytes = await readBytes(file);
      await noteKnown(sessionId, file, bytes);
      const mimeType = pictureType(bytes);
      if (mimeType) {
        const whole = { data: bytes.toString('base64'), mimeType };
        const picture = await smallPicture(whole, signal);
        if (picture.data.length > LONGEST_ENCODED_IMAGE)
          throw new Error(`${path} is too large an image (${bytes.length} bytes).`);
        return success({ type: 'content', content: { type: 'image', ...picture } });
      }
      const content = decodeText(bytes);
      if (content === null)
        throw new Error(`${path} is neither text nor a whole PNG, JPEG, GIF or WebP image.`);
      const named = content.encoding === UTF_8 ? '' : `\n[Encoding: ${content.encoding.name}]`;
      return success(text(selectLines(content.text, offset, limit) + named));
    },
  }),
  ownTool({
    name: 'write',
    description:
      'Create a file, or replace all of its content. Missing folders are created. A file ' +
      'keeps its encoding and its CRLF line endings; use the shell to convert them. Unless all is ' +
      'ASCII, begin a new CSV for Excel or a .ps1 script with \\uFEFF.',
    input: z.object({ path, content: z.string() }),
    readOnly: false,
    async inspect(input, workingDir, sessionId) {
      refuseLeftOut(input.content);
      const place = await inspect(input, workingDir);
      const file = resolvePath(input.path, workingDir);
      // Nobody is asked about a call that fails. Elsewhere a look needs the user's leave.
      const old = place.isSensitive ? null : await readPrevious(file);
      if (sessionId && old?.bytes) await refuseIfChanged(sessionId, file, old.bytes);
      refuseUnreadable(old, input);
      const isOnShare = place.isSensitive && file.startsWith('\\\\');
      if (!sessionId || isOnShare || !(await isUnread(sessionId, file))) return place;
      const warnings = [place.warning, `将覆盖已有文件：${input.path}`];
      return { ...place, warning: warnings.filter(Boolean).join('\n') };
    },
    run: ({ path, content }, { workingDir, sessionId }) =>
      oneAtATime(resolvePath(path, workingDir), async (file) => {
        const old = await readPrevious(file);
        if (old?.bytes) await refuseIfChanged(sessionId, file, old.bytes);
        refuseUnreadable(old, { path, content });
        const aboutOld = (await isUnread(sessionId, file))
          ? '; read_file had not shown you what this replaced'
          : '';
        const { written, bytes, remark } = inFormOf(old, content);
        const aboutFolder = await makeFolderOf(file, workingDir);
        const lastCheck = old?.bytes && unlessSavedMeanwhile(file, old.bytes);
        await (old ? replaceExisting(file, bytes, lastCheck) : writeFile(file, bytes));
        await noteKnown(sessionId, file, bytes);
        const oldText = old ? old.bytes && old.decoded?.text : null;
        return success(
          text(
            `${old ? 'Wrote' : 'Created'} ${path} (${countLines(content)} lines${remark}${aboutOld})${aboutFolder}`,
          ),
          ...(oldText === undefined ? [] : difference(file, oldText, written)),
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
    async inspect(input, workingDir) {
      refuseLeftOut(input.before);
      refuseLeftOut(input.after);
      return inspect(input, workingDir);
    },
    run: ({ path, before, after, replace_all }, { workingDir, sessionId }) =>
      oneAtATime(resolvePath(path, workingDir), async (file) => {
        const bytes = await readBytes(file);
        const { text: shown = '', encoding = UTF_8 } = decodeText(bytes) ?? {};
        const { isDamaged } = encoding;
        // Damaged text is changed with a character for each byte, which keeps what cannot be read.
        const content = isDamaged ? bytes.toString('latin1') : shown;
        const inFile = (typed: string) =>
          isDamaged ? Buffer.from(typed).toString('latin1') : typed;
        // Written back, what is not replaced must be the same bytes.
        if (!encodeText(content, encoding)?.equals(bytes)) {
          throw new Error(`${path} is not text in a known encoding.`);
        }
        const { changed, count } = replaceText(content, inFile(before), inFile(after));
        if (count === 0) {
          const alike = findAlike(shown, before).slice(0, MOST_ALIKE).join('\n');
          const hint = alike && ` It has lines with other spaces or signs:\n${alike}`;
          throw new Error(`The text to replace does not occur in ${path}.${hint}`);
        }
        if (count > 1 && !replace_all) {
          throw new Error(`The text to replace occurs ${count} times in ${path}; add more of it.`);
        }
        const encoded = encodeText(changed, encoding);
        if (!encoded)
          throw new Error(
            `${path} is in ${encoding.name}, which lacks a character of the new text.`,
          );
        const isKnown = !(await isChangedByOthers(sessionId, file, bytes));
        await replaceExisting(file, encoded, unlessSavedMeanwhile(file, bytes));
        // What others have changed elsewhere in the file is still to be read.
        if (isKnown) await noteKnown(sessionId, file, encoded);
        return success(
          text(`Edited ${path} (${count === 1 ? '1 place' : `${count} places`})`),
          ...difference(file, shown, isDamaged ? encoded.toString() : changed),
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
        await rm(file);
        return success(text(`Deleted ${path}`));
      }),
  }),
];

interface PreviousFile {
  /** Unknown of a file that is too large to keep, or that may not be read. */
  bytes: Buffer | undefined;
  /** A large file is decoded only at its start. */
  decoded: DecodedText | null;
}

/** Null for a new file. */
async function readPrevious(file: string): Promise<PreviousFile | null> {
  const found = await stat(file).catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
  if (found === null) return null;
  if (!found.isFile()) throw new Error(`${file} is not a file.`);
  const isStart = found.size > READ_LIMIT_BYTES;
  const reading = isStart ? buffer(createReadStream(file, { end: SAMPLE_BYTES })) : readFile(file);
  const bytes = await reading.catch(() => undefined);
  return {
    bytes: isStart ? undefined : bytes,
    decoded: bytes ? decodeText(bytes, { isStart }) : null,
  };
}

/** Written back, each � would take the place of the bytes that it only stands for. */
function refuseUnreadable(
  old: PreviousFile | null,
  { path, content }: { path: string; content: string },
): void {
  if (!old?.decoded?.encoding.isDamaged || !content.includes('\uFFFD')) return;
  throw new Error(`${path} would lose what stands where you read �. Use edit, which keeps it.`);
}

/** The new content in the encoding and with the line endings of the old; the remark tells which. */
function inFormOf(old: PreviousFile | null, content: string) {
  const { text: oldText = '', encoding: oldEncoding = UTF_8 } = old?.decoded ?? {};
  const encoding = oldEncoding.isDamaged ? UTF_8 : oldEncoding;
  const isCrLf = usesCrLf(oldText);
  // Some models spell the byte order mark out, and people would read that in the first cell.
  const marked = content.replace(/^\\uFEFF/i, '\uFEFF');
  const written = isCrLf ? withCrLf(marked) : marked;
  const bytes = encodeText(written, encoding);
  const remarks = [
    isCrLf && ', CRLF as before',
    bytes && encoding !== UTF_8 && `, ${encoding.name} as before`,
    !bytes && `; the encoding changed from ${encoding.name}, which lacks a character, to UTF-8`,
    old?.decoded === null && '; the old content was in no known encoding, the new is UTF-8',
  ];
  return {
    written,
    bytes: bytes ?? Buffer.from(written),
    remark: remarks.filter(Boolean).join(''),
  };
}

function selectLines(content: string, offset = 1, limit = READ_LIMIT_LINES): string {
  const lines = content.split('\n');
  if (lines.at(-1) === '') lines.pop();
  const wanted = lines.slice(offset - 1, offset - 1 + limit).map(withoutData);
  let end = wanted.length;
  for (let length = 0, index = 0; index < wanted.length; index += 1) {
    length += (wanted[index]?.length ?? 0) + 1;
    if (length > READ_LIMIT_CHARACTERS) {
      end = Math.max(index, 1);
      break;
    }
  }
  const shown = cutLine(wanted.slice(0, end).join('\n'), offset);
  if (end === lines.length) return shown || 'The file is empty.';
  if (end === 0) return `The file has only ${lines.length} lines.`;
  return `${shown}\n[Lines ${offset} to ${offset - 1 + end} of ${lines.length}]`;
}

/** Only a line that stands alone can be longer than the limit. */
function cutLine(line: string, number: number): string {
  if (line.length <= READ_LIMIT_CHARACTERS) return line;
  const start = line.slice(0, READ_LIMIT_CHARACTERS).toWellFormed();
  return `${start}\n[Line ${number} is cut after ${start.length} of ${line.length} characters; use the shell for the rest.]`;
}

function countLines(content: string): number {
  if (content === '') return 0;
  return content.split('\n').length - (content.endsWith('\n') ? 1 : 0);
}

function difference(path: string, oldText: string | null, newText: string): ToolContent[] {
  if ((oldText?.length ?? 0) + newText.length > DIFF_LIMIT_CHARACTERS) return [];
  return [{ type: 'diff', path, oldText, newText }];
}
