import { lstat } from 'node:fs/promises';
import { extname } from 'node:path';
import { createFile, isMissing } from '../../config/changeFile.ts';
import type { CallInspection, ToolCallContext, ToolOutcome } from '../../contracts.ts';
import { isOpenTo } from '../chatFolder.ts';
import { isChangedByOthers, noteKnown, refuseIfChanged } from '../developer/knownFiles.ts';
import { oneAtATime } from '../developer/oneAtATime.ts';
import { inspectPath, makeFolderOf, reachesKeysIn, resolvePath } from '../developer/places.ts';
import { readBytes } from '../developer/readBytes.ts';
import { codeOf, replaceExisting, unlessSavedMeanwhile } from '../developer/replaceExisting.ts';
import { success, text } from '../ownTools.ts';

export const FILE_LIMIT_BYTES = 100_000_000;
const NEW_FILE_MODE = 0o666;

type FileContext = Pick<ToolCallContext, 'workingDir' | 'signal' | 'sessionId'>;

interface Target {
  path: string;
  overwrite?: boolean | undefined;
}

/** A link that leads nowhere takes its name too. */
const isTaken = (file: string) =>
  lstat(file).then(
    () => true,
    () => false,
  );

/** The named path, or one with a number where that would replace a file unasked. */
async function choosePath({ path, overwrite }: Target, workingDir: string): Promise<string> {
  if (overwrite) return path;
  const ending = extname(path);
  let chosen = path;
  for (let number = 2; await isTaken(resolvePath(chosen, workingDir)); number += 1) {
    chosen = `${path.slice(0, -ending.length)} (${number})${ending}`;
  }
  return chosen;
}

/** Where a new file would go, what it would replace, and which others it would be made from. */
export async function inspectCreation(
  target: Target,
  sourcePaths: readonly string[],
  workingDir: string,
  sessionId?: string,
): Promise<CallInspection> {
  const place = await inspectPath(target.path, workingDir, {
    followsLink: target.overwrite === true,
  });
  const isOpen = async (real: string) => isOpenTo(sessionId, real);
  const sources = await Promise.all(
    sourcePaths.map((path) => inspectPath(path, workingDir, { isOpen })),
  );
  const named = resolvePath(target.path, workingDir);
  // Another computer's share is not looked at before the user has agreed.
  const isThere = !(place.isSensitive && named.startsWith('\\\\')) && (await isTaken(named));
  const warnings = [
    place.warning,
    isThere && target.overwrite && `将覆盖已有文件：${target.path}`,
    isThere &&
      !target.overwrite &&
      `已有同名文件，将另存为：${await choosePath(target, workingDir)}`,
    ...sources.map(({ warning }) => warning && `所用文件：${warning}`),
  ].filter(Boolean);
  const places = [place, ...sources];
  const isSensitive = places.some((one) => one.isSensitive);
  return warnings.length > 0
    ? { warning: warnings.join('\n'), isSensitive, ...reachesKeysIn(places) }
    : {};
}

async function replaceDocument(file: string, bytes: Uint8Array, lastCheck: () => Promise<void>) {
  try {
    await replaceExisting(file, bytes, lastCheck);
  } catch (cause) {
    if (!['EBUSY', 'EPERM', 'EACCES'].includes(codeOf(cause) ?? '')) throw cause;
    throw new Error(`${file} is read-only or open in another program; it was not changed.`, {
      cause,
    });
  }
}

/** The protocol's own record of a change holds only texts, so this one travels beside it. */
function written(operation: 'add' | 'modify', path: string, message: string): ToolOutcome {
  return { ...success(text(message)), meta: { fileChanges: [{ operation, path }] } };
}

/** The files that a new one is made from, by the paths that name them. */
export async function readSources(
  paths: readonly string[],
  workingDir: string,
): Promise<Map<string, Buffer>> {
  const sources = new Map<string, Buffer>();
  let size = 0;
  for (const path of new Set(paths)) {
    const bytes = await readBytes(resolvePath(path, workingDir), FILE_LIMIT_BYTES).catch(
      (cause: unknown) => {
        throw isMissing(cause) ? new Error(`There is no file at ${path}.`, { cause }) : cause;
      },
    );
    size += bytes.length;
    if (size > FILE_LIMIT_BYTES) throw new Error('The files have over 100 MB together.');
    sources.set(path, bytes);
  }
  return sources;
}

/**
 * `detail` is for the model, in brackets behind the name. A file that is replaced and was among the
 * `sources` must still be as it was read.
 */
export function saveNewFile(
  target: Target,
  { bytes, detail }: { bytes: Uint8Array; detail?: string },
  { workingDir, signal, sessionId }: FileContext,
  sources?: ReadonlyMap<string, Buffer>,
): Promise<ToolOutcome> {
  return oneAtATime(resolvePath(target.path, workingDir), async () => {
    const path = await choosePath(target, workingDir);
    const file = resolvePath(path, workingDir);
    const named = detail ? `${path} (${detail})` : path;
    if (target.overwrite && (await isTaken(file))) {
      const before = await readBytes(file, FILE_LIMIT_BYTES).catch(() => undefined);
      if (before) await refuseIfChanged(sessionId, file, before);
      const [, source] =
        [...(sources ?? [])].find(([one]) => resolvePath(one, workingDir) === file) ?? [];
      await replaceDocument(file, bytes, async () => {
        if (source) await unlessSavedMeanwhile(file, source, FILE_LIMIT_BYTES)();
        signal.throwIfAborted();
      });
      await noteKnown(sessionId, file, bytes);
      return written('modify', file, `Replaced ${named}`);
    }
    const aboutFolder = await makeFolderOf(file, workingDir);
    await createFile(file, NEW_FILE_MODE, bytes, () => signal.throwIfAborted());
    await noteKnown(sessionId, file, bytes);
    const remark = path === target.path ? '' : `\n${target.path} exists and was left as it is.`;
    return written('add', file, `Created ${named}${remark}${aboutFolder}`);
  });
}

/** `isByPlace`: the change names rows or cells by their numbers, which the user may have moved since. */
export function changeOfficeFile(
  path: string,
  { workingDir, signal, sessionId }: FileContext,
  change: (
    bytes: Uint8Array,
  ) => Promise<{ bytes: Uint8Array; detail: string; remarks?: readonly string[] }>,
  isByPlace = false,
): Promise<ToolOutcome> {
  return oneAtATime(resolvePath(path, workingDir), async (file) => {
    const before = await readBytes(file, FILE_LIMIT_BYTES);
    if (isByPlace) await refuseIfChanged(sessionId, file, before);
    const { bytes, detail, remarks = [] } = await change(before);
    const isKnown = !(await isChangedByOthers(sessionId, file, before));
    await replaceDocument(file, bytes, async () => {
      await unlessSavedMeanwhile(file, before, FILE_LIMIT_BYTES)();
      signal.throwIfAborted();
    });
    if (isKnown) await noteKnown(sessionId, file, bytes);
    return written('modify', file, [`Edited ${path} (${detail})`, ...remarks].join('\n'));
  });
}
