const busy = new Map<string, Promise<unknown>>();

/** Calls run side by side: without an order, one change of a file could undo another. */
export async function oneAtATime<T>(file: string, work: (file: string) => Promise<T>): Promise<T> {
  const turn = (busy.get(file) ?? Promise.resolve()).then(() => work(file));
  const done = turn.catch(() => undefined);
  busy.set(file, done);
  try {
    return await turn;
  } finally {
    if (busy.get(file) === done) busy.delete(file);
  }
}
