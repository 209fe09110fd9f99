import { randomUUID } from 'node:crypto';
import type { Database } from './database.ts';

const HEARTBEAT_MS = 5_000;
/** A process that gave no sign for so long has died or sleeps. */
const STALE_MS = 20_000;

/**
 * Things that only one process of a data root may do at a time, such as running a session's turn.
 * The holder shows every five seconds that it lives; a lock without a sign can be taken over.
 */
export class Locks {
  readonly #database: Database;
  readonly #owner = `${process.pid}-${randomUUID()}`;
  readonly #held = new Map<string, () => void>();
  #timer: NodeJS.Timeout | undefined;

  constructor(database: Database) {
    this.#database = database;
  }

  /** False when another process, or this one, holds it. `lost` is called when it was taken away. */
  take(name: string, lost: () => void): boolean {
    if (this.#held.has(name)) return false;
    const now = Date.now();
    const taken = this.#database.run(
      `INSERT INTO locks (name, owner, heartbeat) VALUES (?, ?, ?)
      ON CONFLICT (name) DO UPDATE SET owner = excluded.owner, heartbeat = excluded.heartbeat
      WHERE locks.heartbeat < ?`,
      name,
      this.#owner,
      now,
      now - STALE_MS,
    );
    if (taken === 0) return false;
    this.#held.set(name, lost);
    this.#timer ??= setInterval(() => this.#beat(), HEARTBEAT_MS).unref();
    return true;
  }

  /** Whether some process holds it. */
  isTaken(name: string): boolean {
    const row = this.#database.get('SELECT heartbeat FROM locks WHERE name = ?', name);
    return row !== undefined && Number(row['heartbeat']) >= Date.now() - STALE_MS;
  }

  /** Takes the lock from whoever holds it; the holder notices at its next sign. */
  revoke(name: string): void {
    this.#database.run('DELETE FROM locks WHERE name = ?', name);
  }

  #beat(): void {
    for (const [name, lost] of this.#held) {
      const kept = this.#database.run(
        'UPDATE locks SET heartbeat = ? WHERE name = ? AND owner = ?',
        Date.now(),
        name,
        this.#owner,
      );
      if (kept > 0) continue;
      this.#held.delete(name);
      lost();
    }
  }

  release(name: string): void {
    this.#held.delete(name);
    this.#database.run('DELETE FROM locks WHERE name = ? AND owner = ?', name, this.#owner);
    if (this.#held.size > 0) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }
}
