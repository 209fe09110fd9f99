import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { renameSync } from '../config/busyFiles.ts';
import { lock } from '../config/changeFile.ts';
import { agentProcesses } from '../jobs/agentProcesses.ts';
import { BUSY, BUSY_LIMIT_MS, codeOf, CORRUPT, Database } from './database.ts';

const OPEN_STEP_MS = 20;
/** A window waits so long for its chats; a very large database becomes whole behind it. */
const REPAIR_PATIENCE_MS = 15_000;
const REPAIR_PAUSE_MS = 60_000;
const NOT_A_DATABASE = 26;

export interface Damage {
  /** Where the damaged file is kept. */
  kept: string;
  /** Whether all that could be read of it is in the database again. */
  isRepaired: boolean;
}

/** The library does not wait by itself while another process gives a new file its journal. */
async function openWhenFree(path: string): Promise<Database> {
  const deadline = performance.now() + BUSY_LIMIT_MS;
  for (;;) {
    try {
      return new Database(path);
    } catch (error) {
      if (codeOf(error) !== BUSY || performance.now() > deadline) throw error;
    }
    await sleep(OPEN_STEP_MS);
  }
}

/** Answers nothing for a file that is no database any more. */
async function openIfKnown(path: string): Promise<Database | undefined> {
  try {
    return await openWhenFree(path);
  } catch (error) {
    if (codeOf(error) !== NOT_A_DATABASE) throw error;
  }
}

interface Opened {
  database: Database;
  damage?: Damage;
}

async function openOrReplace(path: string): Promise<Opened> {
  const known = await openIfKnown(path);
  if (known) return { database: known };
  const unlock = await lock(`${path}.lock`);
  try {
    // Another process may have replaced the file meanwhile.
    const replaced = await openIfKnown(path);
    if (replaced) return { database: replaced };
    const kept = `${path}.damaged-${Date.now()}`;
    for (const part of ['', '-wal', '-shm']) {
      if (existsSync(path + part)) renameSync(path + part, kept + part);
    }
    return { database: await openWhenFree(path), damage: { kept, isRepaired: false } };
  } finally {
    unlock();
  }
}

/** Without the list of the chats a window would open and show nothing. */
function readsChats(database: Database): boolean {
  try {
    database.get('SELECT count(name) FROM sessions NOT INDEXED');
    database.all('SELECT * FROM sessions ORDER BY updated_at DESC, id DESC LIMIT 50');
    return true;
  } catch (error) {
    if (codeOf(error) !== CORRUPT) throw error;
    return false;
  }
}

/** Answers where the damaged file is kept; nothing when the database is whole already. */
const repair = (path: string): Promise<string | undefined> =>
  agentProcesses.run('repairDatabase', [path], new AbortController().signal);

async function openRepaired(path: string): Promise<Opened> {
  try {
    return await openOrReplace(path);
  } catch (error) {
    if (codeOf(error) !== CORRUPT) throw error;
  }
  const kept = await repair(path);
  const opened = await openOrReplace(path);
  return kept === undefined ? opened : { ...opened, damage: { kept, isRepaired: true } };
}

/**
 * Opens the database. One with damaged pages is repaired, also when they are met later; a file that
 * is no database at all makes room for an empty one. `tell` hears of either.
 */
export async function openDatabase(
  path: string,
  tell: (database: Database, damage: Damage) => void = () => {},
): Promise<Database> {
  const { database, damage } = await openRepaired(path);
  if (damage) tell(database, damage);
  let repairing: Promise<void> | undefined;
  const repairOnce = async () => {
    const kept = await repair(path);
    if (kept !== undefined) tell(database, { kept, isRepaired: true });
  };
  database.onDamage = () => {
    repairing ??= repairOnce().catch((error: unknown) => {
      console.error('The damaged database could not be repaired:', error);
    });
    // What no repair mends must not start one for each request.
    setTimeout(() => (repairing = undefined), REPAIR_PAUSE_MS).unref();
  };
  if (!readsChats(database)) {
    await Promise.race([repairing, sleep(REPAIR_PATIENCE_MS, undefined, { ref: false })]);
  }
  return database;
}
