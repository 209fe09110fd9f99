/** Fires `signal` when nothing was heard for a while. Time in which the user answers does not count. */
export class SilenceLimit {
  readonly #silent = new AbortController();
  readonly #limitMs: number;
  #timer: NodeJS.Timeout | undefined;
  #held = 0;

  constructor(limitMs: number) {
    this.#limitMs = limitMs;
    this.broken();
  }

  get signal(): AbortSignal {
    return this.#silent.signal;
  }

  broken(): void {
    clearTimeout(this.#timer);
    if (this.#held === 0) this.#timer = setTimeout(() => this.#silent.abort(), this.#limitMs);
  }

  hold(): void {
    this.#held += 1;
    clearTimeout(this.#timer);
  }

  release(): void {
    this.#held -= 1;
    this.broken();
  }

  /** After this neither `broken` nor `release` starts the limit again. */
  end(): void {
    this.hold();
  }
}
