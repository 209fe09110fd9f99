import { randomUUID } from 'node:crypto';
import {
  type FSWatcher,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';

/** What a later start hands to the running one before it ends. */
export interface LaterStart {
  argv: string[];
  workingDirectory: string;
  additionalData: unknown;
}

/** A process id may be given again; together with its start time it names one process. */
function identifyProcess(id: number): string | null {
  try {
    const status = readFileSync(`/proc/${id}/stat`, 'utf8');
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ');
    // A killed process stays listed until its parent asks for it.
    return fields[0] === 'Z' ? null : `${id} ${fields[19]}`;
  } catch {
    return null;
  }
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}

/** Null when nobody has the lock; former versions wrote it as a file, whose owner is gone. */
function readOwner(lockFile: string): string | null {
  try {
    return readlinkSync(lockFile);
  } catch (error) {
    return error instanceof Error && 'code' in error && error.code === 'ENOENT' ? null : '';
  }
}

/** One running program for each user-data folder. */
export class InstanceLock {
  readonly #lockFile: string;
  readonly #requestFolder: string;
  readonly #onLaterStart: (start: LaterStart) => void;
  #watcher: FSWatcher | undefined;

  constructor(userData: string, onLaterStart: (start: LaterStart) => void) {
    this.#lockFile = join(userData, 'instance.lock');
    this.#requestFolder = join(userData, 'instance-requests');
    this.#onLaterStart = onLaterStart;
    mkdirSync(this.#requestFolder, { recursive: true, mode: 0o700 });
  }

  get isHeld(): boolean {
    return this.#watcher !== undefined;
  }

  /** Answers false after telling the running program about this start. */
  request(additionalData: unknown): boolean {
    if (this.isHeld) return true;
    if (!this.#take() && !(this.#removeStaleLock() && this.#take())) {
      this.#tellRunningInstance(additionalData);
      return false;
    }
    this.#watcher = watch(this.#requestFolder, () => this.#readRequests());
    this.#watcher.unref();
    this.#readRequests();
    return true;
  }

  release(): void {
    if (!this.isHeld) return;
    this.#watcher?.close();
    this.#watcher = undefined;
    rmSync(this.#lockFile, { force: true });
  }

  /** The lock is a link to nowhere: it appears with its owner's name, and fits on a full disk. */
  #take(): boolean {
    try {
      symlinkSync(identifyProcess(process.pid) ?? '?', this.#lockFile);
      return true;
    } catch (error) {
      if (error instanceof Error && 'code' in error && error.code === 'EEXIST') return false;
      throw error;
    }
  }

  /** Several starts may find the same dead owner, but only one may remove its lock. */
  #removeStaleLock(): boolean {
    const owner = readOwner(this.#lockFile);
    if (owner === null) return true;
    if (identifyProcess(Number.parseInt(owner, 10)) === owner) return false;
    const claim = `${this.#lockFile}.${owner.replace(' ', '-')}`;
    try {
      writeFileSync(claim, '', { flag: 'wx' });
    } catch {
      return false;
    }
    if (readOwner(this.#lockFile) === owner) rmSync(this.#lockFile, { force: true });
    rmSync(claim, { force: true });
    return true;
  }

  #tellRunningInstance(additionalData: unknown): void {
    const start = { argv: process.argv, workingDirectory: process.cwd(), additionalData };
    const name = `${Date.now()}-${randomUUID()}`;
    const unfinished = join(this.#requestFolder, `${name}.part`);
    writeFileSync(unfinished, JSON.stringify(start), { mode: 0o600 });
    renameSync(unfinished, join(this.#requestFolder, `${name}.json`));
  }

  #readRequests(): void {
    const names = readdirSync(this.#requestFolder).filter((name) => name.endsWith('.json'));
    for (const name of names.sort()) {
      const path = join(this.#requestFolder, name);
      const text = readText(path);
      rmSync(path, { force: true });
      if (text) this.#onLaterStart(JSON.parse(text));
    }
  }
}
