import { randomUUID } from 'node:crypto';
import { uptime } from 'node:os';
import { type Database, textIn } from './database.ts';

const HEARTBEAT_MS = 5_000;
/** A process that gave no sign for so long has died or sleeps. */
const STALE_MS = 20_000;

/** Held while a turn of the session runs. */
export const runLock = (sessionId: string) => `run:${sessionId}`;

/** The number before the dash is that of the process. */
function hasDied(owner: string): boolean {
  try {
    process.kill(Number.parseInt(owner, 10), 0);
    return false;
  } catch (error) {
    return error instanceof Error && 'code' in error && error.code === 'ESRCH';
  }
}

/**
 * Things that only one process of a data root may do at a time, such as running a session's turn.
 * The holder shows every five seconds that it lives. A lock without a sign, or of a process that has
 * died, can be taken over.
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
    const row = this.#database.get('SELECT owner FROM locks WHERE name = ?', name);
    const holder = row && textIn(row, 'owner');
    const isFree = holder !== undefined && (holder === this.#owner || hasDied(holder));
    const now = Date.now();
    const taken = this.#database.run(
      `INSERT INTO locks (name, owner, heartbeat) VALUES (?, ?, ?)
      ON CONFLICT (name) DO UPDATE SET owner = excluded.owner, heartbeat = excluded.heartbeat
      WHERE locks.heartbeat < ? OR locks.owner = ?`,
      name,
      this.#owner,
      now,
      now - STALE_MS,
      isFree ? holder : null,
    );
    if (taken === 0) return false;
    this.#held.set(name, lost);
    this.#timer ??= setInterval(() => this.#tryBeat(), HEARTBEAT_MS).unref();
    return true;
  }

  /** Whether some living process holds it. */
  isTaken(name: string): boolean {
    if (this.#held.has(name)) return true;
    const row = this.#database.get('SELECT owner, heartbeat FROM locks WHERE name = ?', name);
    if (!row || Number(row['heartbeat']) < Date.now() - STALE_MS) return false;
    const holder = textIn(row, 'owner');
    return holder !== this.#owner && !hasDied(holder);
  }

  /** Frees a lock that its holder died with; tells whether this was one. Who only sleeps keeps it. */
  clearDead(name: string): boolean {
    const row = this.#database.get('SELECT owner, heartbeat FROM locks WHERE name = ?', name);
    if (!row) return false;
    const holder = textIn(row, 'owner');
    // Since the computer started again, another process may have that number.
    const startedAt = Date.now() - uptime() * 1_000;
    if (!hasDied(holder) && Number(row['heartbeat']) > startedAt) return false;
    return this.#database.run('DELETE FROM locks WHERE name = ? AND owner = ?', name, holder) > 0;
  }

  /** Takes the lock from whoever holds it; the holder notices at its next sign. */
  revoke(name: string): void {
    this.#database.run('DELETE FROM locks WHERE name = ?', name);
  }

  #tryBeat(): void {
    try {
      this.#beat();
    } catch {
      // The database is busy; a lock bears several missing signs.
    }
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
    try {
      this.#database.run('DELETE FROM locks WHERE name = ? AND owner = ?', name, this.#owner);
    } catch {
      // A full disk or a busy database: this process takes the lock again, for others it gets stale.
    }
    if (this.#held.size > 0) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }
}
