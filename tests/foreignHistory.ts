/** Writes conversations as other agent programs keep them. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';

/** Writes one record a line; what is a text already is written as it stands. */
export function writeLines(path: string, lines: readonly unknown[]): void {
  // Makes the whole chain of session folders in a fresh home, and is no error when they exist.
  mkdirSync(dirname(path), { recursive: true });
  // A string passes untouched so that a caller can write a line that is no valid JSON; stringify
  // would quote it and make it valid.
  const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line)));
  // The last line ends with a line feed too, and an empty list gives an empty file.
  writeFileSync(path, text.map((line) => `${line}\n`).join(''));
}

type Role = 'user' | 'assistant';

/**
 * The part type follows the role, and timestamp is open to values of other kinds.
 */
export const codexLine = (role: Role, text: string, timestamp: unknown = 1_700_000_000) => ({
  timestamp,
  type: 'response_item',
  payload: {
    type: 'message',
    role,
    content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }],
  },
});

/**
 * Spread last, more can add fields or replace the timestamp.
 */
export const claudeLine = (role: Role, content: unknown, more: object = {}) => ({
  timestamp: '2026-03-01T08:00:00.500Z',
  type: role,
  message: { role, content },
  ...more,
});

export const tessaryLine = (role: Role, text: string) => ({
  timestamp: 1_700_000_000_000,
  type: 'message',
  role,
  content: [{ type: 'text', text }],
});

export const codexFolder = (home: string) => join(home, '.codex', 'sessions', '2026', '03', '01');
export const claudeFolder = (home: string) => join(home, '.claude', 'projects', 'shop');
export const tessaryFolder = (home: string) => join(home, '.tessary', 'projects', 'shop');

interface TessarySession {
  id: string;
  user?: string;
  customTitle?: string;
  title?: string;
  isDeleted?: boolean;
}

/** The program still works on its database: the rows lie in the log beside it. */
export function openTessaryDatabase(
  home: string,
  sessions: readonly TessarySession[],
): DatabaseSync {
  mkdirSync(join(home, '.tessary'), { recursive: true });
  const database = new DatabaseSync(join(home, '.tessary', 'tessary.db'));
  // In WAL mode SQLite appends new rows to a file beside the database and moves them over at a
  // checkpoint, so a reader of the main file alone may miss them.
  database.exec(`
    PRAGMA journal_mode = WAL;
    CREATE TABLE sessions (id TEXT, user_id TEXT, custom_title TEXT, title TEXT, deleted_at INTEGER)
  `);
  const insert = database.prepare('INSERT INTO sessions VALUES (?, ?, ?, ?, ?)');
  // The defaults turn a missing title into NULL, as SQLite cannot bind undefined.
  for (const { id, user = 'u1', customTitle = null, title = null, isDeleted } of sessions) {
    insert.run(id, user, customTitle, title, isDeleted ? 1 : null);
  }
  // The caller must hold it open while the rows are to stay in the log, and close it afterwards.
  return database;
}
