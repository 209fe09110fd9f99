/**
 * Runs one job for each key at a time: a caller that comes while the job runs gets its outcome.
 * The job is forgotten as soon as it has settled, also when it failed.
 */
export class SingleFlight<Key, Result> {
  readonly #running = new Map<Key, Promise<Result>>();

  run(key: Key, job: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(key);
    if (running) return running;
    const started = (async () => {
      try {
        return await job();
      } finally {
        this.#running.delete(key);
      }
    })();
    this.#running.set(key, started);
    return started;
  }
}
