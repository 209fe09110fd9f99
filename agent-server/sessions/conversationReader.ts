import { type Database, type Row, textIn } from './database.ts';
import type { Message } from './messages.ts';

interface Kept {
  /** How many turns work on it now. */
  turns: number;
  /** The state of the conversation that `messages` and `changed` stand for. */
  revision: number;
  messages: readonly Message[];
  /** What this process has saved since then. */
  changed: Set<string>;
}

export function toMessage(row: Row): Message {
  return {
    id: textIn(row, 'id'),
    role: row['role'] === 'user' ? 'user' : 'assistant',
    created: Number(row['created']),
    parts: JSON.parse(textIn(row, 'parts')),
    metadata: JSON.parse(textIn(row, 'metadata')),
  };
}

/**
 * Reads whole conversations. Those that turns work on stay in memory, since a turn needs them at
 * every step, and so does the one of the latest turn for the next: only what has changed is read
 * again. The revision, which counts the changes of all processes, tells when that is not enough.
 */
export class ConversationReader {
  readonly #database: Database;
  /** The one that was used last stands last. */
  readonly #kept = new Map<string, Kept>();

  constructor(database: Database) {
    this.#database = database;
  }

  read(sessionId: string): readonly Message[] {
    const kept = this.#kept.get(sessionId);
    if (!kept) return this.#query('', sessionId);
    // Read first: what another process adds in between only makes the next reading a whole one.
    const row = this.#database.get('SELECT revision FROM sessions WHERE id = ?', sessionId);
    const revision = Number(row?.['revision'] ?? -1);
    if (kept.revision !== revision) {
      kept.messages = this.#query('', sessionId);
      kept.revision = revision;
    } else if (kept.changed.size > 0) {
      const ids = JSON.stringify([...kept.changed]);
      const isChanged = 'AND id IN (SELECT value FROM json_each(?))';
      const changed = new Map(
        this.#query(isChanged, sessionId, ids).map((message) => [message.id, message]),
      );
      const known = kept.messages.map((message) => {
        const now = changed.get(message.id) ?? message;
        changed.delete(message.id);
        return now;
      });
      kept.messages = [...known, ...changed.values()];
    }
    kept.changed.clear();
    return kept.messages;
  }

  #query(condition: string, ...values: string[]): Message[] {
    const rows = this.#database.all(
      `SELECT * FROM messages WHERE session_id = ? ${condition} ORDER BY seq`,
      ...values,
    );
    return this.#database.decode(() => rows.map(toMessage));
  }

  /** A turn calls this as it begins, and the answered function as it ends. */
  keep(sessionId: string): () => void {
    const kept = this.#kept.get(sessionId) ?? {
      turns: 0,
      revision: NaN,
      messages: [],
      changed: new Set(),
    };
    kept.turns += 1;
    this.#kept.set(sessionId, kept);
    return () => {
      kept.turns -= 1;
      if (this.#kept.get(sessionId) !== kept) return;
      this.#kept.delete(sessionId);
      for (const [id, { turns }] of this.#kept) if (turns === 0) this.#kept.delete(id);
      this.#kept.set(sessionId, kept);
    };
  }

  drop(sessionId: string): void {
    this.#kept.delete(sessionId);
  }

  /** This process has saved a message, which made `revision` of the conversation. */
  noteSaved(sessionId: string, messageId: string, revision: number): void {
    const kept = this.#kept.get(sessionId);
    if (kept?.revision !== revision - 1) return;
    kept.revision = revision;
    kept.changed.add(messageId);
  }
}
