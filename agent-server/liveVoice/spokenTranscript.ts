import { randomUUID } from 'node:crypto';
import type { LiveSession } from '../sessions/liveSession.ts';
import { type Message, nowInSeconds, VISIBLE } from '../sessions/messages.ts';
import { mustGet, type SessionStore } from '../sessions/sessionStore.ts';
import { messageChunk, titleUpdate } from '../sessions/updates.ts';
import { titleFrom } from '../sessions/visibleText.ts';

/** Writes what is said in a call into the conversation: a message each time the speaker changes. */
export class SpokenTranscript {
  readonly #store: SessionStore;
  readonly #session: LiveSession;
  #current: Message | undefined;
  /** What is said while a task runs; between its steps no model may find other messages. */
  #held: { role: Message['role']; text: string }[] | undefined;

  constructor(store: SessionStore, session: LiveSession) {
    this.#store = store;
    this.#session = session;
  }

  add(role: Message['role'], text: string): void {
    if (!text) return;
    if (this.#held) return void this.#held.push({ role, text });
    if (this.#current?.role !== role) {
      this.finish();
      const id = `msg_${randomUUID()}`;
      const metadata = { ...VISIBLE };
      this.#current = { id, role, created: nowInSeconds(), parts: [], metadata };
    }
    const [part] = this.#current.parts;
    if (part?.type === 'text') part.text += text;
    else this.#current.parts.push({ type: 'text', text });
    this.#session.send(messageChunk(this.#current, { type: 'text', text }));
  }

  /** Stores the message that was still growing. */
  finish(): void {
    const message = this.#current;
    this.#current = undefined;
    const [part] = message?.parts ?? [];
    if (!message || part?.type !== 'text' || !this.#store.get(this.#session.id)) return;
    this.#store.saveMessage(this.#session.id, message);
    if (message.role === 'user') this.#giveTitle(part.text);
  }

  /** Keeps back what is said from now on; the function that it answers lets it go on. */
  hold(): () => void {
    this.finish();
    this.#held = [];
    return () => {
      const held = this.#held ?? [];
      this.#held = undefined;
      for (const { role, text } of held) this.add(role, text);
    };
  }

  #giveTitle(text: string): void {
    const { id, name, userSetName } = mustGet(this.#store, this.#session.id);
    const title = titleFrom(text);
    if (name || userSetName || !title) return;
    this.#store.update(id, { name: title });
    this.#session.send(titleUpdate(title));
  }
}
