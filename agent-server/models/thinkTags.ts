/*
 * Splits thinking in tags from the text of a wrapped engine, and puts it back into tags when the
 * history is sent again. Each stream has its own `TagReader`, which moves from `start` through
 * `inside` and `behind` to `answer` and never back, so tags later in the answer stay text.
 * Characters that may belong to a tag wait for the next piece or for `finish`.
 */
import type { ModelEngine, ModelEvent, ModelMessage, ModelPart } from '../contracts.ts';
import { partOf } from './toolsAsText.ts';

const OPEN = '<think>';
const CLOSE = '</think>';
const tagged = { form: 'tags' };

/** Some models begin their text with their thinking, in tags. They get it back in that form. */
export function withThinkTags(engine: ModelEngine): ModelEngine {
  return {
    async *stream(request, signal) {
      const reader = new TagReader();
      const messages = request.messages.map(withTags);
      for await (const event of engine.stream({ ...request, messages }, signal)) {
        // What still waits has to go out before the end event, which follows below.
        if (event.type === 'end') yield* reader.finish();
        if (event.type === 'text') yield* reader.read(event.text);
        else yield event;
      }
    },
  };
}

function withTags({ role, parts }: ModelMessage): ModelMessage {
  const toText = (part: ModelPart): ModelPart =>
    part.type === 'thinking' && part.extras?.['form'] === tagged.form
      ? { type: 'text', text: `${OPEN}${part.text}${CLOSE}` }
      : part;
  return { role, parts: parts.map(toText) };
}

class TagReader {
  #place: 'start' | 'inside' | 'behind' | 'answer' = 'start';
  /** What could still become a tag. */
  #rest = '';

  *read(text: string): Generator<ModelEvent> {
    this.#rest += text;
    if (this.#place === 'start') this.#readStart();
    if (this.#place === 'inside') yield* this.#readThinking();
    if (this.#place === 'behind') {
      // Drops the blanks after the closing tag, even if they come in several pieces.
      this.#rest = this.#rest.trimStart();
      if (this.#rest !== '') this.#place = 'answer';
    }
    if (this.#place === 'answer') yield* this.finish();
  }

  #readStart(): void {
    const start = this.#rest.trimStart();
    if (start.startsWith(OPEN)) {
      this.#place = 'inside';
      this.#rest = start.slice(OPEN.length);
    } else if (!OPEN.startsWith(start)) {
      this.#place = 'answer';
    }
  }

  *#readThinking(): Generator<ModelEvent> {
    const end = this.#rest.indexOf(CLOSE);
    // `ab</th` gives out `ab` and holds back four characters.
    const safe = end < 0 ? this.#rest.length - partOf(CLOSE, this.#rest) : end;
    const text = this.#rest.slice(0, safe);
    // Blanks wait for words: a model that does not think leaves only those between the tags.
    if (text.trim() === '' && end < 0) return;
    if (text.trim() !== '') yield { type: 'thinking', text, extras: tagged };
    this.#rest = this.#rest.slice(end < 0 ? safe : end + CLOSE.length);
    if (end >= 0) this.#place = 'behind';
  }

  *finish(): Generator<ModelEvent> {
    const text = this.#rest;
    this.#rest = '';
    if (text === '') return;
    // Thinking that was never closed is still thinking; a lone `<thi` at the start comes out as
    // text.
    if (this.#place === 'inside') yield { type: 'thinking', text, extras: tagged };
    else yield { type: 'text', text };
  }
}
