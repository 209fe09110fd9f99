import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLOutputValue } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { plainStatus } from './plainStatus.ts';

type Row = Record<string, SQLOutputValue>;

const COPY_ATTEMPTS = 10;
const COPY_STEP_MS = 100;
const BUSY_LIMIT_MS = 5_000;

/** The database, and the two files in which its latest changes may still lie. */
const parts = ['', '-wal', '-journal'];

/** Answers the rows of a database of this program; none when there is no such file. */
export function queryDatabase(path: string, sql: string, isCopy = false): Row[] {
  if (!existsSync(path)) return [];
  const database = new DatabaseSync(path, { readOnly: !isCopy, timeout: BUSY_LIMIT_MS });
  try {
    database.exec('PRAGMA trusted_schema = OFF; PRAGMA query_only = ON');
    return database.prepare(sql).all();
  } finally {
    database.close();
  }
}

/** Changes with every write to any part of the database. */
function stateOf(path: string): string {
  const states = parts.map((part) => {
    const status = plainStatus(path + part);
    return status && `${status.ino} ${status.size} ${status.mtimeNs}`;
  });
  return states.join();
}

/**
 * The same for a database of another program, of which there is a copy in `folder` afterwards. Even
 * a reader would lay files beside the original, and hold up a program that works on it.
 */
export async function queryForeignDatabase(
  path: string,
  sql: string,
  folder: string,
): Promise<Row[]> {
  for (let attempt = 0; attempt < COPY_ATTEMPTS; attempt += 1) {
    const before = stateOf(path);
    const copy = join(folder, `${attempt}.db`);
    for (const part of parts) {
      if (plainStatus(path + part)?.isFile()) copyFileSync(path + part, copy + part);
    }
    // Otherwise the parts may be of different moments.
    if (stateOf(path) === before) return queryDatabase(copy, sql, true);
    await sleep(COPY_STEP_MS);
  }
  throw new Error('数据库正忙，请稍后重试');
}
