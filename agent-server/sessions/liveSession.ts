import type { ChosenModel, Client, Tries } from '../contracts.ts';
import type { Run } from '../turn/run.ts';
import { sendUpdate } from './client.ts';
import type { SessionExtensions } from './sessionExtensions.ts';
import type { Update } from './updates.ts';

interface Question {
  method: string;
  params: unknown;
  answered: AbortController;
  /** Each window's latest asking: a repeated question makes the earlier one void. */
  asked: Map<Client, symbol>;
  answer(value: unknown): void;
}

/** A session that this process works on: who watches it, its tools and its running turn. */
export class LiveSession {
  readonly id: string;
  readonly extensions: SessionExtensions;
  readonly #clients = new Set<Client>();
  readonly #questions = new Set<Question>();
  run: Run | undefined;
  /** The calls that pages of extensions make now. */
  readonly pageRuns = new Set<Run>();
  /** What the model takes at most, judged by the requests that it found too long. */
  foundLimit: Pick<ChosenModel, 'provider' | 'model' | 'contextLimit'> | undefined;
  /** What the question that the model is asked now may still cost. */
  tries: Tries | undefined;

  constructor(id: string, extensions: SessionExtensions) {
    this.id = id;
    this.extensions = extensions;
  }

  /** The session whose mode and folder hold for this one's tool calls. */
  get ownerId(): string {
    return this.id;
  }

  get isIdle(): boolean {
    return !this.run && this.pageRuns.size === 0;
  }

  /** A window shows it, and can answer. */
  get isWatched(): boolean {
    return this.#clients.size > 0;
  }

  stop(): void {
    this.run?.stop();
    for (const run of this.pageRuns) run.stop();
  }

  watch(client: Client): void {
    if (this.#clients.has(client) || client.closed.aborted) return;
    this.#clients.add(client);
    client.closed.addEventListener('abort', this.#dropClosed, { once: true });
  }

  unwatch(client: Client): void {
    this.#clients.delete(client);
    client.closed.removeEventListener('abort', this.#dropClosed);
  }

  readonly #dropClosed = (): void => {
    for (const client of this.#clients) if (client.closed.aborted) this.#clients.delete(client);
  };

  readonly send = (update: Update): void => this.deliver(update);

  protected deliver(update: Update): void {
    for (const client of this.#clients) sendUpdate(client, this.id, update);
  }

  /** Open questions are asked again in a window that loads the session. */
  repeatQuestions(client: Client): void {
    for (const question of this.#questions) void this.#askIn(client, question);
  }

  /**
   * Asks the user in every window that shows the session; the first answer counts. A question
   * whose window went away stays open until the session is loaded again. Undefined when stopped.
   */
  async ask(method: string, params: object, signal: AbortSignal): Promise<unknown> {
    if (signal.aborted) return undefined;
    const { promise, resolve } = Promise.withResolvers<unknown>();
    const question: Question = {
      method,
      params: { sessionId: this.id, ...params },
      answered: new AbortController(),
      asked: new Map(),
      answer: resolve,
    };
    const stop = () => resolve(undefined);
    signal.addEventListener('abort', stop, { once: true });
    this.#questions.add(question);
    for (const client of this.#clients) void this.#askIn(client, question);
    try {
      return await promise;
    } finally {
      signal.removeEventListener('abort', stop);
      this.#questions.delete(question);
      question.answered.abort();
    }
  }

  async #askIn(client: Client, question: Question): Promise<void> {
    const asking = Symbol('asking');
    question.asked.set(client, asking);
    const answer = await client
      .request(question.method, question.params, question.answered.signal)
      .catch(() => undefined);
    if (client.closed.aborted || question.asked.get(client) !== asking) return;
    question.answer(answer);
  }
}
