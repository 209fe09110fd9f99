/** Brings a database back of which some pages cannot be read any more. */
import { copyFileSync, existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { backup, DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { rmSync } from '../config/busyFiles.ts';
import { lock } from '../config/changeFile.ts';
import { codeOf, Database, textIn } from './database.ts';

const BUSY_LIMIT_MS = 30_000;
/** Another process that repairs the same file may take long. */
const WAIT_MS = 600_000;
const FARTHEST_STEP = 2 ** 50;
const CONSTRAINT = 19;
const ALL_PAGES = 2 ** 30;
const jsonColumns = [
  'parts',
  'metadata',
  'extensions',
  'extension_data',
  'recipe',
  'recipe_values',
];

/** Answers nothing where the file is damaged. */
function readable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

function isWhole(database: DatabaseSync): boolean {
  const check = readable(() => database.prepare('PRAGMA integrity_check(1)').get());
  if (check?.['integrity_check'] !== 'ok') return false;
  const faults = database.prepare(
    'SELECT 1 FROM messages WHERE NOT (json_valid(parts) AND json_valid(metadata)) LIMIT 1',
  );
  return faults.get() === undefined;
}

/** A row of garbage would keep its conversation from opening. */
function hasSoundTexts(row: Record<string, unknown>): boolean {
  return jsonColumns.every((name) => {
    if (typeof row[name] !== 'string') return true;
    try {
      JSON.parse(row[name]);
      return true;
    } catch {
      return false;
    }
  });
}

/** The first place from `start` on that can be read; nothing when there is none. */
function findReadable(source: DatabaseSync, table: string, start: number): number | undefined {
  const query = `SELECT rowid AS place FROM ${table} NOT INDEXED WHERE rowid >= ? ORDER BY rowid LIMIT 1`;
  // After a failure a statement only repeats it, so each attempt has its own.
  const find = (place: number) => readable(() => ({ row: source.prepare(query).get(place) }));
  const canRead = (place: number) => find(place) !== undefined;
  const first = find(start);
  // The row itself is found, so only what it holds is damaged.
  if (first) return first.row && Number(first.row['place']) + 1;
  let step = 1;
  while (!canRead(start + step)) if ((step *= 2) > FARTHEST_STEP) return undefined;
  let [damaged, sound] = [start + Math.floor(step / 2), start + step];
  while (sound - damaged > 1) {
    const middle = Math.floor((damaged + sound) / 2);
    if (canRead(middle)) sound = middle;
    else damaged = middle;
  }
  return sound;
}

/** Garbage may look like a row, but not like one of this table. */
function keepRow(target: Database, insert: string, values: SQLInputValue[]): void {
  try {
    target.run(insert, ...values);
  } catch (error) {
    if (codeOf(error) !== CONSTRAINT) throw error;
  }
}

/** Reads the table itself, never an index, and goes on behind what is damaged. */
function copyTable(source: DatabaseSync, target: Database, table: string): void {
  const namesIn = (rows: Record<string, unknown>[]) => rows.map(({ name }) => String(name));
  const known = namesIn(readable(() => source.prepare(`PRAGMA table_info(${table})`).all()) ?? []);
  const names = namesIn(target.all(`PRAGMA table_info(${table})`)).filter((name) =>
    known.includes(name),
  );
  if (names.length === 0) return;
  const insert = `INSERT OR IGNORE INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`;
  const query = `SELECT rowid AS place, ${names.join(', ')} FROM ${table} NOT INDEXED WHERE rowid >= ? ORDER BY rowid`;
  for (let next: number | undefined = 1; next !== undefined;) {
    const rows = source.prepare(query).iterate(next);
    let found = readable(() => rows.next());
    for (; found && !found.done; found = readable(() => rows.next())) {
      const { place, ...row } = found.value;
      next = Number(place) + 1;
      if (hasSoundTexts(row)) {
        keepRow(
          target,
          insert,
          names.map((name) => row[name] ?? null),
        );
      }
    }
    if (found) return;
    next = findReadable(source, table, next);
  }
}

/** Messages whose session is lost get another one. */
function adoptOrphans(target: Database): void {
  target.run(
    `UPDATE sessions SET parent_session_id = NULL
    WHERE parent_session_id NOT IN (SELECT id FROM sessions)`,
  );
  target.run(
    `INSERT INTO sessions
      (id, name, working_dir, session_type, created_at, updated_at, mode, provider_name, model_name)
    SELECT session_id, '恢复的会话', ?, 'user', min(created) * 1000, max(created) * 1000, 'approve',
      coalesce((SELECT provider_name FROM sessions ORDER BY updated_at DESC LIMIT 1), ''),
      coalesce((SELECT model_name FROM sessions ORDER BY updated_at DESC LIMIT 1), '')
    FROM messages WHERE session_id NOT IN (SELECT id FROM sessions) GROUP BY session_id`,
    homedir(),
  );
}

/** A new database with all that can be read of the damaged one. */
function salvage(source: DatabaseSync, path: string): void {
  const target = new Database(path);
  try {
    target.run('PRAGMA foreign_keys = OFF');
    target.transaction(() => {
      const tables = target.all(
        `SELECT name FROM sqlite_schema WHERE type = 'table'
        AND name NOT LIKE 'sqlite_%' AND name NOT LIKE 'message_keys%'`,
      );
      for (const table of tables) copyTable(source, target, textIn(table, 'name'));
      adoptOrphans(target);
    });
  } finally {
    target.close();
  }
}

const removeDatabase = (path: string) => {
  for (const part of ['', '-wal', '-shm']) rmSync(path + part, { force: true });
};

/**
 * Keeps a copy of the damaged file and answers its path, or nothing when the database is whole, for
 * instance because another process was faster. The file itself stays in its place, since other
 * processes have it open: they go on with the new content.
 */
export async function repairDatabase(path: string): Promise<string | undefined> {
  const unlock = await lock(`${path}.lock`, WAIT_MS);
  const source = new DatabaseSync(path, { timeout: BUSY_LIMIT_MS });
  const fresh = `${path}.repaired`;
  try {
    // Nobody writes meanwhile, or it would be lost.
    source.exec('BEGIN IMMEDIATE');
    if (isWhole(source)) return undefined;
    const damaged = `${path}.damaged-${Date.now()}`;
    for (const part of ['', '-wal']) {
      if (existsSync(path + part)) copyFileSync(path + part, damaged + part);
    }
    removeDatabase(fresh);
    salvage(source, fresh);
    source.exec('ROLLBACK');
    const repaired = new DatabaseSync(fresh);
    try {
      await backup(repaired, path, { rate: ALL_PAGES });
    } finally {
      repaired.close();
    }
    return damaged;
  } finally {
    source.close();
    removeDatabase(fresh);
    unlock();
  }
}
