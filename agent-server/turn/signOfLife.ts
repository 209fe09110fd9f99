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
  tellWaitingFor(text: string): void {
    this.#waitingFor = text;
    this.#since = performance.now();
  }

  readonly send = (update: Update): void => {
    this.#since = performance.now();
    this.#told = this.#since;
    this.#send(update);
  };

  /** Work that windows do not see has moved on: tells so, unless they have heard news lately. */
  moved(text: string): void {
    const now = performance.now();
    if (now - this.#told >= SILENCE_MS) this.#tell(text, now);
  }

  #look(): void {
    if (this.#waitingFor) this.moved(this.#waitingFor);
  }

  #tell(text: string, now: number): void {
    this.#told = now;
    const seconds = Math.round((now - this.#since) / 1000);
    this.#send(statusMessage('progress', `${text}（已 ${seconds} 秒）…`));
  }

  end(): void {
    clearInterval(this.#timer);
  }
}
