import {
  closeSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  statSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { rmSync } from '../../config/busyFiles.ts';
import { hasOwnOutputFolder, outputFolder } from '../chatFolder.ts';
import { READ_LIMIT_BYTES } from './readBytes.ts';

/** The file of an endless output keeps this much of its start and of its end. */
const PART_BYTES = READ_LIMIT_BYTES / 4;
const MOST_FILES = 20;

const STEP_MS = 200;
const STEP_LENGTH = 500_000;

/** The agent was told to look here for what a running program still writes. */
const openFiles = new Set<string>();

/** Makes room for one more. */
function removeOldest(folder: string): void {
  const files = readdirSync(folder)
    .map((name) => join(folder, name))
    .filter((file) => !openFiles.has(file));
  if (files.length < MOST_FILES) return;
  const times = new Map(files.map((file) => [file, statSync(file).mtimeMs]));
  const byTime = files.toSorted((one, other) => times.get(one)! - times.get(other)!);
  for (const file of byTime.slice(0, 1 - MOST_FILES)) rmSync(file, { force: true });
}

/** A command's output for the agent. Nothing here fails: on a full disk the command comes first. */
export class OutputFile {
  /** None when it could not be created. */
  readonly path: string | undefined;
  #file: number | undefined;
  #waiting = '';
  /** The lines that are still being written. They stand at the end until the next step. */
  #open = '';
  #timer: NodeJS.Timeout | undefined;
  /** The open lines are not counted. */
  #size = 0;
  /** The middle is left out from here on. */
  #startBytes = 0;
  #leftOutBytes = 0;

  constructor(sessionId: string, name: string | number) {
    const folder = outputFolder(sessionId);
    const path = join(folder, `${name}-${Date.now().toString(36)}.txt`);
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      if (!hasOwnOutputFolder(sessionId)) return;
      removeOldest(folder);
      this.#file = openSync(path, 'wx+', 0o600);
      this.path = path;
      openFiles.add(path);
    } catch {
      // Whoever asks for the path says so.
    }
  }

  get isWhole(): boolean {
    return this.#leftOutBytes === 0;
  }

  add(whole: string, open: string): void {
    this.#waiting += whole;
    this.#open = open;
    if (this.#waiting.length > STEP_LENGTH) this.write();
    else this.#timer ??= setTimeout(() => this.write(), STEP_MS);
  }

  close(): void {
    this.write();
    if (this.#file !== undefined) closeSync(this.#file);
    this.#file = undefined;
    if (this.path !== undefined) openFiles.delete(this.path);
  }

  /** What waits for the next step comes now. */
  write(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const whole = Buffer.from(this.#waiting);
    this.#waiting = '';
    if (this.#file === undefined) return;
    try {
      if (this.#size > READ_LIMIT_BYTES - PART_BYTES) this.#leaveOutMiddle(this.#file);
      this.#put(this.#file, Buffer.concat([whole, Buffer.from(this.#open)]));
      this.#size += whole.length;
    } catch {
      // What comes next may find room again.
    }
  }

  #put(file: number, bytes: Buffer): void {
    for (let done = 0; done < bytes.length;)
      done += writeSync(file, bytes, done, bytes.length - done, this.#size + done);
    ftruncateSync(file, this.#size + bytes.length);
  }

  #leaveOutMiddle(file: number): void {
    const all = Buffer.alloc(this.#size);
    readSync(file, all, 0, all.length, 0);
    this.#startBytes ||= all.lastIndexOf('\n', PART_BYTES) + 1 || PART_BYTES;
    const end = all.subarray(all.indexOf('\n', -PART_BYTES) + 1 || -PART_BYTES);
    this.#leftOutBytes += all.length - this.#startBytes - end.length;
    const note = Buffer.from(`[… ${this.#leftOutBytes} bytes left out …]\n`);
    this.#size = this.#startBytes;
    this.#put(file, Buffer.concat([note, end]));
    this.#size += note.length + end.length;
  }
}
