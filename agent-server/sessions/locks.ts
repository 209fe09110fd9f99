import { randomUUID } from 'node:crypto';
import { uptime } from 'node:os';
import { type Database, textIn } from './database.ts';

const HEARTBEAT_MS = 5_000;
/** A process that gave no sign for so long has died or sleeps. */
const STALE_MS = 20_000;
/** A smaller jump never makes a sign of life look stale. */
const CLOCK_JUMP_MS = 10_000;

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
  /** The clock against the time that this process has run. */
  #clock = Date.now() - performance.now();
  #trustsClockFrom = 0;

  constructor(database: Database) {
    this.#database = database;
  }

  /** After a sleep or a change of the clock, signs look old until their holders give new ones. */
  #trustsClock(): boolean {
    const clock = Date.now() - performance.now();
    if (Math.abs(clock - this.#clock) > CLOCK_JUMP_MS) {
      this.#trustsClockFrom = performance.now() + 2 * HEARTBEAT_MS;
    }
    this.#clock = clock;
    return performance.now() >= this.#trustsClockFrom;
  }

  #find(name: string) {
    const row = this.#database.get('SELECT owner, heartbeat FROM locks WHERE name = ?', name);
    return row && { owner: textIn(row, 'owner'), heartbeat: Number(row['heartbeat']) };
  }

  #isFree({ owner, heartbeat }: { owner: string; heartbeat: number }): boolean {
    const isSilent = this.#trustsClock() && Math.abs(Date.now() - heartbeat) > STALE_MS;
    return isSilent || owner === this.#owner || hasDied(owner);
  }

  /** False when another process, or this one, holds it. `lost` is called when it was taken away. */
  take(name: string, lost: () => void): boolean {
    if (this.#held.has(name)) return false;
    const found = this.#find(name);
    if (found && !this.#isFree(found)) return false;
    const taken = this.#database.run(
      `INSERT INTO locks (name, owner, heartbeat) VALUES (?, ?, ?)
      ON CONFLICT (name) DO UPDATE SET owner = excluded.owner, heartbeat = excluded.heartbeat
      WHERE locks.owner = ? AND locks.heartbeat = ?`,
      name,
      this.#owner,
      Date.now(),
      found?.owner ?? null,
      found?.heartbeat ?? null,
    );
    if (taken === 0) return false;
    this.#held.set(name, lost);
    this.#timer ??= setInterval(() => this.#tryBeat(), HEARTBEAT_MS).unref();
    return true;
  }

  /** Whether some living process holds it. */
  isTaken(name: string): boolean {
    if (this.#held.has(name)) return true;
    const found = this.#find(name);
    return found !== undefined && !this.#isFree(found);
  }

  /** Whether the holder has died. One that only sleeps keeps its lock. */
  isLeft(name: string): boolean {
    const found = this.#find(name);
    if (!found) return false;
    // Since the computer started again, another process may have that number.
    const isOlder = this.#trustsClock() && found.heartbeat <= Date.now() - uptime() * 1_000;
    return isOlder || hasDied(found.owner);
  }

  /** Frees a lock that was left and does `work` with it: both happen once, among all processes. */
  clearLeft(name: string, work: () => void): void {
    if (!this.isLeft(name)) return;
    this.#database.transaction(() => {
      if (!this.isLeft(name)) return;
      this.revoke(name);
      work();
    });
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
    this.#letGo(name, 'DELETE FROM locks');
  }

  /** A process that is about to end calls this: others find the lock as if it had died. */
  leave(name: string): void {
    this.#letGo(name, 'UPDATE locks SET heartbeat = 0');
  }

  #letGo(name: string, change: string): void {
    this.#held.delete(name);
    try {
      this.#database.run(`${change} WHERE name = ? AND owner = ?`, name, this.#owner);
    } catch {
      // A full disk or a busy database: this process takes the lock again, for others it gets stale.
    }
    if (this.#held.size > 0) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }
}
