import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { keysOfText } from './searchKeys.ts';

/** Messages of others were known by their ids, or stood first in a chat that a workflow began. */
export const markForeignMessages = `
  UPDATE messages SET metadata = json_set(metadata, '$.foreign', json('true'))
  WHERE CASE WHEN json_valid(metadata) THEN id GLOB 'foreign_*' OR seq IN (
    SELECT min(seq) FROM messages WHERE role = 'user' AND session_id IN (
      SELECT id FROM sessions
      WHERE CASE WHEN json_valid(recipe) THEN recipe ->> '$.prompt' <> '' END
    ) GROUP BY session_id
  ) END;
  `;

/** Each step raises the schema by one number; steps that were released never change. */
const schemaSteps = [
  `
  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL DEFAULT '',
    user_set_name INTEGER NOT NULL DEFAULT 0,
    working_dir TEXT NOT NULL,
    session_type TEXT NOT NULL,
    parent_session_id TEXT REFERENCES sessions (id) ON DELETE CASCADE,
    scheduled_job_id TEXT,
    project_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    archived_at INTEGER,
    mode TEXT NOT NULL,
    provider_name TEXT NOT NULL,
    model_name TEXT NOT NULL,
    thinking_effort TEXT,
    used_tokens INTEGER NOT NULL DEFAULT 0,
    context_limit INTEGER NOT NULL DEFAULT 0,
    input_tokens INTEGER NOT NULL DEFAULT 0,
    output_tokens INTEGER NOT NULL DEFAULT 0,
    extensions TEXT NOT NULL DEFAULT '[]',
    extension_data TEXT NOT NULL DEFAULT '{}'
  ) STRICT;
  CREATE INDEX sessions_by_activity ON sessions (updated_at DESC, id DESC);
  CREATE INDEX sessions_by_parent ON sessions (parent_session_id);

  CREATE TABLE messages (
    seq INTEGER PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sessions (id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    role TEXT NOT NULL,
    created INTEGER NOT NULL,
    visible_text TEXT NOT NULL,
    metadata TEXT NOT NULL,
    parts TEXT NOT NULL,
    UNIQUE (session_id, id)
  ) STRICT;
  CREATE INDEX messages_in_order ON messages (session_id, seq);

  CREATE TABLE locks (
    name TEXT PRIMARY KEY,
    owner TEXT NOT NULL,
    heartbeat INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE tool_permissions (
    tool_name TEXT PRIMARY KEY,
    permission TEXT NOT NULL
  ) STRICT;
  `,
  `
  CREATE VIRTUAL TABLE message_keys USING fts5 (
    keys, content = '', contentless_delete = 1, detail = none, tokenize = 'ascii'
  );
  INSERT INTO message_keys (rowid, keys) SELECT seq, keys_of_text(visible_text) FROM messages;
  CREATE TRIGGER message_added AFTER INSERT ON messages BEGIN
    INSERT INTO message_keys (rowid, keys) VALUES (new.seq, keys_of_text(new.visible_text));
  END;
  CREATE TRIGGER message_changed AFTER UPDATE OF visible_text ON messages
  WHEN old.visible_text <> new.visible_text BEGIN
    INSERT OR REPLACE INTO message_keys (rowid, keys)
    VALUES (new.seq, keys_of_text(new.visible_text));
  END;
  CREATE TRIGGER message_deleted AFTER DELETE ON messages BEGIN
    DELETE FROM message_keys WHERE rowid = old.seq;
  END;
  `,
  'ALTER TABLE sessions ADD COLUMN cost REAL',
  `
  ALTER TABLE sessions ADD COLUMN recipe TEXT;
  ALTER TABLE sessions ADD COLUMN recipe_values TEXT;
  `,
  `
  CREATE TABLE jobs (
    id TEXT PRIMARY KEY,
    recipe TEXT,
    cron TEXT NOT NULL,
    paused INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    last_due INTEGER,
    last_run INTEGER,
    run_id TEXT,
    run_session_id TEXT
  ) STRICT;
  CREATE INDEX sessions_by_job ON sessions (scheduled_job_id, created_at DESC)
  WHERE scheduled_job_id IS NOT NULL;

  CREATE TABLE recipe_commands (
    recipe_id TEXT PRIMARY KEY,
    command TEXT NOT NULL UNIQUE
  ) STRICT;
  `,
  'ALTER TABLE sessions ADD COLUMN system_prompt TEXT',
  'ALTER TABLE jobs ADD COLUMN extensions TEXT',
  `
  CREATE INDEX open_sessions_by_activity ON sessions (updated_at DESC, id DESC)
  WHERE archived_at IS NULL;
  `,
  `
  ALTER TABLE jobs ADD COLUMN allowed_texts TEXT;
  ALTER TABLE jobs ADD COLUMN has_changed INTEGER NOT NULL DEFAULT 0;
  `,
  // Counts the changes of the session's messages.
  'ALTER TABLE sessions ADD COLUMN revision INTEGER NOT NULL DEFAULT 0',
  markForeignMessages,
  `
  ALTER TABLE jobs ADD COLUMN payer TEXT;
  ALTER TABLE jobs ADD COLUMN is_unpaid INTEGER NOT NULL DEFAULT 0;
  `,
];

export const BUSY_LIMIT_MS = 5_000;

export const BUSY = 5;
const READ_ONLY = 8;
export const CORRUPT = 11;
const FULL = 13;

/** Users read these where the library has words for programmers. */
const problems: Record<number, string> = {
  [BUSY]: '会话数据库正忙，请稍后重试。',
  [READ_ONLY]: '会话数据库不能写入，请检查文件夹的权限。',
  [CORRUPT]: '会话数据库已损坏，正在修复。请稍后重试。',
  [FULL]: '磁盘空间不足，会话没有保存。',
};

/** The library adds details in the higher bits. */
export function codeOf(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0;
}

/**
 * The agent's database. Several processes work on it at once, so nothing read here is kept but the
 * messages, whose changes are counted (`conversationReader.ts`).
 */
export class Database {
  readonly #database: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** Called at each failure for a damaged page. */
  onDamage: (() => void) | undefined;

  constructor(path: string) {
    // Conversations are nothing for other users of this computer.
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    this.#database = new DatabaseSync(path, { timeout: BUSY_LIMIT_MS });
    try {
      this.#database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
      this.#database.function('keys_of_text', { deterministic: true }, (text) =>
        keysOfText(String(text)),
      );
      this.#bringUpToDate();
    } catch (error) {
      this.close();
      throw error;
    }
  }

  #version(): number {
    return Number(this.get('PRAGMA user_version')?.['user_version']);
  }

  #bringUpToDate(): void {
    if (this.#version() === schemaSteps.length) return;
    this.transaction(() => {
      const version = this.#version();
      if (version > schemaSteps.length) {
        throw new Error('会话数据库由更新的版本写入，请更新程序。');
      }
      for (const step of schemaSteps.slice(version)) this.#database.exec(step);
      this.#database.exec(`PRAGMA user_version = ${schemaSteps.length}`);
    });
  }

  #explained<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      const code = codeOf(error);
      if (code === CORRUPT) this.onDamage?.();
      const problem = problems[code];
      if (error instanceof Error && problem) error.message = problem;
      throw error;
    }
  }

  /** Turns rows into records. Where a damaged page was read as text, the text has no sound form. */
  decode<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      this.onDamage?.();
      throw new Error(problems[CORRUPT], { cause: error });
    }
  }

  #prepare(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#database.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  get(sql: string, ...values: SQLInputValue[]): Row | undefined {
    return this.#explained(() => this.#prepare(sql).get(...values));
  }

  all(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#explained(() => this.#prepare(sql).all(...values));
  }

  /** How many rows were changed. */
  run(sql: string, ...values: SQLInputValue[]): number {
    return this.#explained(() => Number(this.#prepare(sql).run(...values).changes));
  }

  /** A transaction within another one is a part of that. */
  transaction<T>(work: () => T): T {
    if (this.#database.isTransaction) return work();
    this.#explained(() => this.#database.exec('BEGIN IMMEDIATE'));
    try {
      const result = work();
      this.#explained(() => this.#database.exec('COMMIT'));
      return result;
    } catch (error) {
      // A full disk, for one, has ended the transaction already.
      if (this.#database.isTransaction) this.#database.exec('ROLLBACK');
      throw error;
    }
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close();
  }
}

export type Row = Record<string, SQLInputValue>;

/** The text in a column; an empty one when there is none. */
export function textIn(row: Row, column: string): string {
  const value = row[column];
  return typeof value === 'string' ? value : '';
}

export function databasePath(root: string): string {
  return join(root, 'data', 'sessions', 'sessions.db');
}
