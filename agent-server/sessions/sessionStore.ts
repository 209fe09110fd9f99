import { randomUUID } from 'node:crypto';
import type { Recipe, RecipeValues } from '../recipes/recipe.ts';
import type { ExtensionRecord, JsonObject } from '../contracts.ts';
import { ConversationReader, toMessage } from './conversationReader.ts';
import { type Database, type Row, textIn } from './database.ts';
import type { Message } from './messages.ts';
import { keysToFind } from './searchKeys.ts';
import { visibleText } from './visibleText.ts';

export type SessionMode = 'approve' | 'smart_approve' | 'auto';
/** In an `app` session a page calls tools; it is no chat, and no list shows it. */
export type SessionType = 'user' | 'scheduled' | 'acp' | 'sub_agent' | 'app';

export interface StoredExtension {
  key: string;
  record: ExtensionRecord;
}

export interface Session {
  id: string;
  name: string;
  userSetName: boolean;
  workingDir: string;
  type: SessionType;
  parentId?: string;
  scheduledJobId?: string;
  projectId?: string;
  /** Milliseconds; `updatedAt` is the time of the last message. */
  createdAt: number;
  updatedAt: number;
  archivedAt?: number;
  mode: SessionMode;
  provider: string;
  model: string;
  thinkingEffort?: string;
  /** Takes the place of the general one. */
  systemPrompt?: string;
  usedTokens: number;
  contextLimit: number;
  inputTokens: number;
  outputTokens: number;
  /** What all answers cost so far, in dollars; unset while no price is known. */
  cost?: number;
  extensions: StoredExtension[];
  extensionData: JsonObject;
  /** What the session was started from, with the values that the user gave. */
  recipe?: Recipe;
  recipeValues?: RecipeValues;
}

export interface SessionSummary extends Session {
  messageCount: number;
  lastMessage?: { created: number; snippet: string };
}

/** Another window, or another process, has deleted the session meanwhile. */
export class SessionGoneError extends Error {
  constructor() {
    super('会话已不存在。');
  }
}

export type NewSession = Pick<Session, 'workingDir' | 'type' | 'mode' | 'provider' | 'model'> &
  Partial<Session>;

export interface SessionQuery {
  types: readonly string[];
  text?: string;
  workingDir?: string;
  cursor?: string;
  limit: number;
  /** False leaves out the archived ones. */
  archived?: boolean | undefined;
}

const columns: Record<keyof Session, string> = {
  id: 'id',
  name: 'name',
  userSetName: 'user_set_name',
  workingDir: 'working_dir',
  type: 'session_type',
  parentId: 'parent_session_id',
  scheduledJobId: 'scheduled_job_id',
  projectId: 'project_id',
  createdAt: 'created_at',
  updatedAt: 'updated_at',
  archivedAt: 'archived_at',
  mode: 'mode',
  provider: 'provider_name',
  model: 'model_name',
  thinkingEffort: 'thinking_effort',
  systemPrompt: 'system_prompt',
  usedTokens: 'used_tokens',
  contextLimit: 'context_limit',
  inputTokens: 'input_tokens',
  outputTokens: 'output_tokens',
  cost: 'cost',
  extensions: 'extensions',
  extensionData: 'extension_data',
  recipe: 'recipe',
  recipeValues: 'recipe_values',
};
const fields = Object.keys(columns) as (keyof Session)[];
const jsonFields = new Set<keyof Session>([
  'extensions',
  'extensionData',
  'recipe',
  'recipeValues',
]);

function toColumn(value: unknown): string | number | null {
  if (value === undefined) return null;
  if (typeof value === 'boolean') return Number(value);
  return typeof value === 'number' || typeof value === 'string' ? value : JSON.stringify(value);
}

function toSession(row: Row): Session {
  const values = fields.flatMap((field) => {
    const value = row[columns[field]];
    if (value === null || value === undefined) return [];
    return [[field, jsonFields.has(field) ? JSON.parse(textIn(row, columns[field])) : value]];
  });
  return { ...Object.fromEntries(values), userSetName: row['user_set_name'] === 1 };
}

function searchableText({ role, parts, metadata }: Message): string {
  if (!metadata.userVisible) return '';
  const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
  return role === 'user' ? visibleText(text) : text;
}

/** The last message with a text; `visible_text` is empty for tool results and hidden messages. */
const withSummary = `
  SELECT s.*,
    (SELECT COUNT(*) FROM messages m WHERE m.session_id = s.id) AS message_count,
    (SELECT MAX(seq) FROM messages m WHERE m.session_id = s.id AND m.visible_text <> '') AS last_seq
  FROM sessions s`;

const withKeys = 'SELECT rowid FROM message_keys WHERE message_keys MATCH ?7';
const withText = String.raw`m.visible_text LIKE ?5 ESCAPE '\'`;
/**
 * Two ways to the sessions in which a text was said: by the few messages that may hold it, or, when
 * that may be many, from the latest session on, where a page of them is soon full. The plus sign
 * keeps SQLite from trying every message of the index for each session.
 */
const saidRarely = `s.id IN (
  SELECT m.session_id FROM messages m WHERE m.seq IN (${withKeys}) AND ${withText})`;
const saidOften = `EXISTS (
  SELECT 1 FROM messages m WHERE m.session_id = s.id AND +m.seq IN (${withKeys}) AND ${withText})`;
const MANY_MESSAGES = 1_000;

export class SessionStore {
  readonly #database: Database;
  readonly #conversations: ConversationReader;

  constructor(database: Database) {
    this.#database = database;
    this.#conversations = new ConversationReader(database);
  }

  create(values: NewSession): Session {
    const now = Date.now();
    const session: Session = {
      id: randomUUID(),
      name: '',
      userSetName: false,
      createdAt: now,
      updatedAt: now,
      usedTokens: 0,
      contextLimit: 0,
      inputTokens: 0,
      outputTokens: 0,
      extensions: [],
      extensionData: {},
      ...values,
    };
    const names = fields.map((field) => columns[field]).join(', ');
    const marks = fields.map(() => '?').join(', ');
    this.#database.run(
      `INSERT INTO sessions (${names}) VALUES (${marks})`,
      ...fields.map((field) => toColumn(session[field])),
    );
    return session;
  }

  get(id: string): Session | undefined {
    const row = this.#database.get('SELECT * FROM sessions WHERE id = ?', id);
    return row && toSession(row);
  }

  /** Changes the named fields alone, so that two processes can change different ones. */
  update(id: string, values: { [Field in keyof Session]?: Session[Field] | undefined }): boolean {
    const changed = fields.filter((field) => field in values);
    const assignments = changed.map((field) => `${columns[field]} = ?`).join(', ');
    const parameters = changed.map((field) => toColumn(values[field]));
    return (
      this.#database.run(`UPDATE sessions SET ${assignments} WHERE id = ?`, ...parameters, id) > 0
    );
  }

  /** Sub-agent sessions and messages go with it. */
  delete(id: string): void {
    this.#database.run('DELETE FROM sessions WHERE id = ?', id);
  }

  #toSummary(row: Row): SessionSummary {
    const last = this.#database.get(
      'SELECT created, substr(visible_text, 1, 200) AS snippet FROM messages WHERE seq = ?',
      row['last_seq'] ?? null,
    );
    return {
      ...toSession(row),
      messageCount: Number(row['message_count']),
      ...(last && {
        lastMessage: { created: Number(last['created']), snippet: textIn(last, 'snippet') },
      }),
    };
  }

  summary(id: string): SessionSummary | undefined {
    const row = this.#database.get(`${withSummary} WHERE s.id = ?`, id);
    return row && this.#toSummary(row);
  }

  #mayBeOften(keys: string): boolean {
    const row = this.#database.get(
      'SELECT rowid FROM message_keys WHERE message_keys MATCH ? LIMIT 1 OFFSET ?',
      keys,
      MANY_MESSAGES,
    );
    return row !== undefined;
  }

  /** Latest activity first. */
  list(query: SessionQuery): { sessions: SessionSummary[]; nextCursor?: string } {
    const [time, id] = query.cursor ? readCursor(query.cursor) : [Number.MAX_SAFE_INTEGER, ''];
    const { text = '' } = query;
    const keys = keysToFind(text);
    const pattern = text ? `%${text.replace(/[\\%_]/g, '\\$&')}%` : null;
    const rows = this.#database.all(
      `${withSummary}
      WHERE s.session_type IN (SELECT value FROM json_each(?1))
        AND (s.updated_at, s.id) < (?2, ?3)
        ${query.archived === false ? 'AND s.archived_at IS NULL' : ''}
        AND (?4 IS NULL OR s.working_dir = ?4)
        AND (?5 IS NULL OR s.name LIKE ?5 ESCAPE '\\'
          OR ${text && this.#mayBeOften(keys) ? saidOften : saidRarely})
      ORDER BY s.updated_at DESC, s.id DESC LIMIT ?6`,
      JSON.stringify(query.types),
      time,
      id,
      query.workingDir ?? null,
      pattern,
      query.limit + 1,
      keys,
    );
    const sessions = rows.slice(0, query.limit).map((row) => this.#toSummary(row));
    const last = sessions.at(-1);
    if (rows.length <= query.limit || !last) return { sessions };
    return { sessions, nextCursor: `${last.updatedAt}.${last.id}` };
  }

  /** The runs of a scheduled job, the latest first. */
  runsOfJob(jobId: string, limit: number): SessionSummary[] {
    const rows = this.#database.all(
      `${withSummary} WHERE s.scheduled_job_id = ? AND s.session_type = 'scheduled'
      ORDER BY s.created_at DESC LIMIT ?`,
      jobId,
      limit,
    );
    return rows.map((row) => this.#toSummary(row));
  }

  /** The run of a scheduled job is over. A failed one counts as such until somebody goes on with it. */
  noteRunEnd(id: string, hasFailed: boolean, mode: SessionMode): void {
    this.#database.run(
      `UPDATE sessions SET mode = ?, extension_data =
        json_set(extension_data, '$.failedAt', iif(?, updated_at, 0)) WHERE id = ?`,
      mode,
      Number(hasFailed),
      id,
    );
  }

  /** Adds the message, or replaces the one of the same id where it stands. */
  saveMessage(sessionId: string, message: Message): void {
    const revision = this.#database.transaction(() => {
      const session = this.#database.get(
        `UPDATE sessions SET updated_at = MAX(updated_at, ?), revision = revision + 1 WHERE id = ?
        RETURNING revision`,
        Math.max(Date.now(), message.created * 1000),
        sessionId,
      );
      if (!session) throw new SessionGoneError();
      this.#database.run(
        `INSERT INTO messages (session_id, id, role, created, visible_text, metadata, parts)
        VALUES (?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (session_id, id) DO UPDATE SET
          visible_text = excluded.visible_text, metadata = excluded.metadata, parts = excluded.parts`,
        sessionId,
        message.id,
        message.role,
        message.created,
        searchableText(message),
        JSON.stringify(message.metadata),
        JSON.stringify(message.parts),
      );
      return Number(session['revision']);
    });
    this.#conversations.noteSaved(sessionId, message.id, revision);
  }

  messages(sessionId: string): readonly Message[] {
    return this.#conversations.read(sessionId);
  }

  /** Keeps the messages at hand for a turn, until the answered function is called. */
  keepMessages(sessionId: string): () => void {
    return this.#conversations.keep(sessionId);
  }

  /** The chat is closed: its messages leave the memory. */
  dropMessages(sessionId: string): void {
    this.#conversations.drop(sessionId);
  }

  /** Some messages behind the place `after`, for readers that must not stop the whole program. */
  messagesAfter(
    sessionId: string,
    after: number,
    limit: number,
  ): { seq: number; message: Message }[] {
    const rows = this.#database.all(
      'SELECT * FROM messages WHERE session_id = ? AND seq > ? ORDER BY seq LIMIT ?',
      sessionId,
      after,
      limit,
    );
    return this.#database.decode(() =>
      rows.map((row) => ({ seq: Number(row['seq']), message: toMessage(row) })),
    );
  }

  hasMessages(sessionId: string): boolean {
    const row = this.#database.get(
      'SELECT 1 FROM messages WHERE session_id = ? LIMIT 1',
      sessionId,
    );
    return row !== undefined;
  }

  /**
   * Where a message of this id stands, or where a second begins. Everything behind that place is
   * later, also what a clock that was set back has given an earlier time.
   */
  #placeOf(sessionId: string, from: string | number): number {
    if (typeof from === 'string') {
      const found = this.#database.get(
        'SELECT seq FROM messages WHERE session_id = ? AND id = ?',
        sessionId,
        from,
      );
      // Cutting by its time instead could take what was said before it in the same second.
      if (!found) throw new Error('这条消息已不在会话中，请重新打开会话后再试。');
      return Number(found['seq']);
    }
    const row = this.#database.get(
      'SELECT seq FROM messages WHERE session_id = ? AND created >= ? ORDER BY created, seq LIMIT 1',
      sessionId,
      from,
    );
    return row ? Number(row['seq']) : Number.MAX_SAFE_INTEGER;
  }

  /** Deletes from the message or second `from` on; the next answer counts the rest. */
  truncate(sessionId: string, from: string | number): void {
    this.#database.transaction(() => {
      this.#database.run(
        'DELETE FROM messages WHERE session_id = ? AND seq >= ?',
        sessionId,
        this.#placeOf(sessionId, from),
      );
      this.#database.run(
        'UPDATE sessions SET used_tokens = 0, revision = revision + 1 WHERE id = ?',
        sessionId,
      );
    });
  }

  /** A new session with what was said before the message or second `before`, or with all. */
  fork(original: Session, values: Partial<Session>, before?: string | number): Session {
    return this.#database.transaction(() => {
      const { id: _id, createdAt: _c, updatedAt: _u, archivedAt: _a, ...copied } = original;
      // A user's copy of a scheduled run is no run of that job.
      const { scheduledJobId: _job, ...chat } = copied;
      const rest = original.type === 'scheduled' ? { ...chat, type: 'user' as const } : copied;
      const usedTokens = before === undefined ? original.usedTokens : 0;
      const session = this.create({ ...rest, usedTokens, ...values });
      this.#database.run(
        `INSERT INTO messages (session_id, id, role, created, visible_text, metadata, parts)
        SELECT ?, id, role, created, visible_text, metadata, parts FROM messages
        WHERE session_id = ? AND seq < ? ORDER BY seq`,
        session.id,
        original.id,
        this.#placeOf(original.id, before ?? Number.MAX_SAFE_INTEGER),
      );
      // The copy names the same sub-agents: their sessions must know it, or no window shows them there.
      this.#database.run(
        `UPDATE sessions SET extension_data =
          json_insert(json_insert(extension_data, '$.parentCopies', json('[]')), '$.parentCopies[#]', ?)
        WHERE session_type = 'sub_agent' AND (parent_session_id = ?
          OR ? IN (SELECT value FROM json_each(extension_data, '$.parentCopies')))`,
        session.id,
        original.id,
        original.id,
      );
      return session;
    });
  }

  import(values: NewSession, messages: readonly Message[]): Session {
    return this.#database.transaction(() => {
      const session = this.create(values);
      for (const message of messages) this.saveMessage(session.id, message);
      this.update(session.id, { updatedAt: session.updatedAt });
      return session;
    });
  }

  toolPermissions(): Map<string, string> {
    const rows = this.#database.all('SELECT tool_name, permission FROM tool_permissions');
    return new Map(rows.map((row) => [textIn(row, 'tool_name'), textIn(row, 'permission')]));
  }

  removeToolPermission(toolName: string): void {
    this.#database.run('DELETE FROM tool_permissions WHERE tool_name = ?', toolName);
  }

  setToolPermission(toolName: string, permission: string): void {
    this.#database.run(
      `INSERT INTO tool_permissions (tool_name, permission) VALUES (?, ?)
      ON CONFLICT (tool_name) DO UPDATE SET permission = excluded.permission`,
      toolName,
      permission,
    );
  }
}

function readCursor(cursor: string): [number, string] {
  const dot = cursor.indexOf('.');
  return [Number(cursor.slice(0, dot)), cursor.slice(dot + 1)];
}

export function mustGet(store: SessionStore, id: string): Session {
  const session = store.get(id);
  if (!session) throw new SessionGoneError();
  return session;
}
