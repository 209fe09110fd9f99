import { createParser } from 'eventsource-parser';

/** The data of each server-sent event of a stream. */
export async function* readServerEvents(text: AsyncIterable<string>): AsyncGenerator<string> {
  const events: string[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(data) });
  for await (const piece of text) {
    parser.feed(piece);
    yield* events.splice(0);
  }
  // Some servers leave out the blank line behind the last event.
  parser.feed('\n\n');
  yield* events;
}
