/** Runs jobs one after the other, in the order in which they came. A failed job stops nobody. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve();

  /** Settles as the job does. */
  add<Result>(job: () => Result | Promise<Result>): Promise<Result> {
    const outcome = this.#tail.then(job);
    this.#tail = outcome.catch(() => undefined);
    return outcome;
  }

  /** Resolves once every job added so far has settled. */
  async idle(): Promise<void> {
    await this.#tail;
  }
}
