/** What `work` emits, as a stream that ends or fails with it. */
export async function* eventsOf<Event>(
  work: (emit: (event: Event) => void) => Promise<unknown>,
): AsyncGenerator<Event> {
  const events: Event[] = [];
  let wake = () => {};
  let settled = false;
  const finished = work((event) => {
    events.push(event);
    wake();
  }).finally(() => {
    settled = true;
    wake();
  });
  // The failure is told below, behind what came before it.
  finished.catch(() => undefined);
  while (!settled || events.length > 0) {
    yield* events.splice(0);
    await new Promise<void>((resolve) => {
      wake = resolve;
      if (settled || events.length > 0) resolve();
    });
  }
  await finished;
}
