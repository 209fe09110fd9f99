import { type Update, statusMessage } from '../sessions/updates.ts';

/** Windows report a stall after 30 seconds without news. */
const SILENCE_MS = 15_000;

/**
 * Passes updates on and, when none came for a while, tells what the turn waits for. The text counts
 * the seconds, since a repeated text is no sign of life.
 */
export class SignOfLife {
  readonly #send: (update: Update) => void;
  readonly #timer: NodeJS.Timeout;
  #since = performance.now();
  #told = this.#since;
  #waitingFor = '';

  constructor(send: (update: Update) => void) {
    this.#send = send;
    this.#timer = setInterval(() => this.#look(), SILENCE_MS / 3).unref();
  }

  /** An empty text while something else than this program has to answer. */
  waitFor(text: string): void {
    this.#waitingFor = text;
    this.#since = performance.now();
  }

  readonly send = (update: Update): void => {
    this.#since = performance.now();
    this.#told = this.#since;
    this.#send(update);
  };

  #look(): void {
    const now = performance.now();
    if (!this.#waitingFor || now - this.#told < SILENCE_MS) return;
    this.#told = now;
    const seconds = Math.round((now - this.#since) / 1000);
    this.#send(statusMessage('progress', `${this.#waitingFor}（已 ${seconds} 秒）…`));
  }

  end(): void {
    clearInterval(this.#timer);
  }
}
