import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The bytes of stored files by id: in a folder, or in memory where nothing is to be kept. */
export class FileStore {
  readonly #folder: string | null;
  readonly #held = new Map<string, Buffer>();

  constructor(folder: string | null) {
    this.#folder = folder;
    if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  write(id: string, bytes: Buffer): void {
    if (!this.#folder) return void this.#held.set(id, bytes);
    const path = join(this.#folder, id);
    writeFileSync(`${path}.new`, bytes, { mode: 0o600 });
    renameSync(`${path}.new`, path);
  }

  read(id: string): Buffer {
    const held = this.#folder ? readFileSync(join(this.#folder, id)) : this.#held.get(id);
    if (!held) throw new Error(`No stored file ${id}`);
    return held;
  }

  remove(id: string): void {
    this.#held.delete(id);
    if (this.#folder) rmSync(join(this.#folder, id), { force: true });
  }
}
