import { constants } from 'node:fs';
import { access, lstat, open } from 'node:fs/promises';
import { extname, isAbsolute, join, resolve } from 'node:path';
import {
  NotPlainFileError,
  openPlainFile,
  readFlags,
} from '../../agent-server/config/plainFile.ts';
import type { FileReadResult } from '../../shared/files.ts';
import { writeFileAtomically } from '../lib/atomicWrite.ts';
import { isMissing } from '../lib/checks.ts';
import {
  findDirectoryIdentity,
  isSameDirectory,
  type DirectoryIdentity,
} from '../lib/fileIdentity.ts';

/** The folder a window was given, as it was at that moment. */
export type DirectoryBinding =
  | ({
      status: 'ready';
      /** The path it was given by, which may lead through links or a drive letter. */
      givenPath: string;
    } & DirectoryIdentity)
  | { status: 'missing' | 'error'; path: string };

const HINTS_NAME = '.nimbrelhints';
/** A larger one would only fill the memory of whoever reads it. */
const TEXT_LIMIT_BYTES = 10_000_000;
const folderChanged = 'The working directory changed after it was authorized';

const found = (filePath: string, file: string): FileReadResult => ({
  file,
  filePath,
  error: null,
  found: true,
});
const notFound = (filePath: string): FileReadResult => ({
  file: '',
  filePath,
  error: null,
  found: false,
});
const failed = (filePath: string, error: string): FileReadResult => ({
  file: '',
  filePath,
  error,
  found: false,
});

async function bindDirectory(path: string): Promise<DirectoryBinding> {
  const absolute = resolve(path);
  try {
    const identity = await findDirectoryIdentity(absolute);
    return identity
      ? { status: 'ready', givenPath: absolute, ...identity }
      : { status: 'error', path: absolute };
  } catch (error) {
    return { status: isMissing(error) ? 'missing' : 'error', path: absolute };
  }
}

/** The folder is still the very one that was bound, not another of the same name. */
async function bindingMatchesDirectory(binding: DirectoryBinding): Promise<boolean> {
  return binding.status === 'ready' && (await isSameDirectory(binding));
}

/** Knows which folder each window may use. */
export class WorkingDirectoryBinder {
  readonly #bindings = new Map<number, DirectoryBinding>();

  async bindWindow(windowId: number, path: string): Promise<void> {
    this.#bindings.set(windowId, await bindDirectory(path));
  }

  unbindWindow(windowId: number): void {
    this.#bindings.delete(windowId);
  }

  /** Where the window's chats begin; nothing for a window without a folder. */
  pathOfWindow(windowId: number): string | undefined {
    return this.#bindings.get(windowId)?.path;
  }

  bindingForWindow(windowId: number): DirectoryBinding {
    const binding = this.#bindings.get(windowId);
    if (!binding) throw new Error(`This window is not authorized to access ${HINTS_NAME}`);
    return binding;
  }

  /** The window's folder, provided that `root`, when given, names it and that it is unchanged. */
  async authorizedRoot(windowId: number, root?: unknown): Promise<string | null> {
    const binding = this.#bindings.get(windowId);
    if (binding?.status !== 'ready') return null;
    if (root !== undefined && root !== null) {
      if (typeof root !== 'string' || !isAbsolute(root)) return null;
      if (![binding.path, binding.givenPath].includes(resolve(root))) return null;
    }
    return (await bindingMatchesDirectory(binding)) ? binding.path : null;
  }

  /** The user's standing instructions for the agent in the window's folder. */
  async readNimbrelhints(windowId: number): Promise<FileReadResult> {
    const binding = this.bindingForWindow(windowId);
    const path = join(binding.path, HINTS_NAME);
    if (binding.status !== 'ready') {
      const isOnlyMissing = binding.status === 'missing';
      return isOnlyMissing
        ? notFound(path)
        : failed(path, 'Unable to resolve the working directory');
    }
    if (!(await isSameDirectory(binding))) return failed(path, folderChanged);
    try {
      const { file, status } = await openPlainFile(path, { allowHardLinks: true });
      try {
        if (status.size > TEXT_LIMIT_BYTES) return failed(path, `${HINTS_NAME} is too large`);
        // Looked at again, for the folder may have been exchanged before the file was opened.
        if (!(await isSameDirectory(binding))) return failed(path, folderChanged);
        return found(path, await file.readFile('utf8'));
      } finally {
        await file.close();
      }
    } catch (error) {
      if (isMissing(error)) return notFound(path);
      return failed(path, describeHintsFailure(error));
    }
  }

  /** Replaces the instructions as a whole; false when they cannot or must not be written. */
  async writeNimbrelhints(windowId: number, text: unknown): Promise<boolean> {
    const binding = this.bindingForWindow(windowId);
    if (typeof text !== 'string' || !(await bindingMatchesDirectory(binding))) return false;
    const path = join(binding.path, HINTS_NAME);
    try {
      const mode = await findWritableMode(path);
      await writeFileAtomically(path, text, { mode });
      return await bindingMatchesDirectory(binding);
    } catch {
      return false;
    }
  }
}

function describeHintsFailure(error: unknown): string {
  if (!(error instanceof NotPlainFileError)) return `Unable to read ${HINTS_NAME}`;
  if (error.reason === 'link') return `Refusing to read a symbolic link as ${HINTS_NAME}`;
  if (error.reason === 'not a file') return `${HINTS_NAME} is not a regular file`;
  return `${HINTS_NAME} changed while it was being opened`;
}

/** The permission bits of an existing file, which the new one keeps. Throws for one that stays. */
async function findWritableMode(path: string): Promise<number | undefined> {
  try {
    const status = await lstat(path);
    if (!status.isFile()) throw new NotPlainFileError(path, 'not a file');
    // A rename would replace a write-protected file without a word.
    await access(path, constants.W_OK);
    return status.mode & 0o777;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export const workingDirectories = new WorkingDirectoryBinder();

/** Reads a recipe that the user picked. */
export async function readRecipeFile(path: string): Promise<FileReadResult> {
  if (!['.yaml', '.yml'].includes(extname(path).toLowerCase())) {
    return failed(path, 'The selected recipe must be a YAML file');
  }
  try {
    const file = await open(path, readFlags);
    try {
      const status = await file.stat();
      if (!status.isFile()) return failed(path, 'The selected recipe is not a regular file');
      if (status.size > TEXT_LIMIT_BYTES) return failed(path, 'The selected recipe is too large');
      return found(path, await file.readFile('utf8'));
    } finally {
      await file.close();
    }
  } catch (error) {
    return isMissing(error) ? notFound(path) : failed(path, 'Unable to read the selected recipe');
  }
}
