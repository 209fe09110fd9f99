import { randomUUID } from 'node:crypto';
import { isObject } from '../config/records.ts';
import type {
  JsonObject,
  ModelEngine,
  ModelEvent,
  ModelPart,
  ModelRequest,
  ToolDefinition,
} from '../contracts.ts';
import { readArguments } from './modelCall.ts';
import { callNamer } from './toolNames.ts';

const OPEN = '<tool_call>';
const CLOSE = '</tool_call>';

/** For models that know no tools: they read about them and write their calls into the text. */
export function withToolsAsText(engine: ModelEngine): ModelEngine {
  return {
    async *stream(request, signal) {
      const reader = new CallReader();
      for await (const event of engine.stream(describeTools(request), signal)) {
        if (event.type === 'text') yield* reader.read(event.text);
        else if (event.type === 'end') {
          yield* reader.finish(event.reason === 'length');
          const stopped = event.reason === 'stop' && reader.called;
          yield stopped ? { type: 'end', reason: 'tool_calls' } : event;
        } else yield event;
      }
    },
  };
}

/** Finds calls in a text that arrives in pieces; everything else passes through. */
class CallReader {
  called = false;
  #rest = '';

  *read(text: string): Generator<ModelEvent> {
    this.#rest += text;
    for (;;) {
      const start = this.#rest.indexOf(OPEN);
      const end = this.#rest.indexOf(CLOSE, start);
      // What could become a call waits for more.
      const safe = start < 0 ? this.#rest.length - partOf(OPEN, this.#rest) : start;
      if (safe > 0) yield { type: 'text', text: this.#rest.slice(0, safe) };
      if (start < 0 || end < 0) {
        this.#rest = this.#rest.slice(safe);
        return;
      }
      yield this.#toCall(this.#rest.slice(start, end + CLOSE.length));
      this.#rest = this.#rest.slice(end + CLOSE.length);
    }
  }

  *finish(isCut: boolean): Generator<ModelEvent> {
    const name = isCut && /^<tool_call>\s*\{\s*"name"\s*:\s*"([^"]+)"/.exec(this.#rest)?.[1];
    if (name) {
      yield { type: 'tool_call', id: randomUUID(), name, ...readArguments(this.#rest, true) };
    } else if (this.#rest !== '') yield this.#toCall(this.#rest);
    this.#rest = '';
  }

  #toCall(text: string): ModelEvent {
    const call = parse(text.replace(OPEN, '').replace(CLOSE, ''));
    if (!call) return { type: 'text', text };
    this.called = true;
    return { type: 'tool_call', id: randomUUID(), ...call };
  }
}

/** How many characters at the end of `text` begin `mark`. */
export function partOf(mark: string, text: string): number {
  let length = Math.min(mark.length - 1, text.length);
  while (length > 0 && !text.endsWith(mark.slice(0, length))) length -= 1;
  return length;
}

function parse(text: string): { name: string; input: JsonObject } | undefined {
  try {
    const call: unknown = JSON.parse(text);
    if (!isObject(call) || typeof call['name'] !== 'string') return undefined;
    return { name: call['name'], input: isObject(call['input']) ? call['input'] : {} };
  } catch {
    return undefined;
  }
}

function describeTools(request: ModelRequest): ModelRequest {
  const nameCall = callNamer(request.messages);
  const messages = request.messages.map(({ role, parts }) => ({
    role,
    parts: parts.flatMap((part) => toText(part, nameCall)),
  }));
  if (request.tools.length === 0) return { ...request, messages };
  const instructions = [
    'You can use tools. To use one, write a block of exactly this form and nothing behind it:',
    writeCall({ name: 'tool name', input: { argument: 'value' } }),
    'Its result is in the next message. These are the tools:',
    ...request.tools.map(describeTool),
  ].join('\n');
  return { ...request, messages, tools: [], system: `${request.system}\n\n${instructions}` };
}

function describeTool({ name, description, inputSchema }: ToolDefinition): string {
  return `- ${name}: ${description}\n  input: ${JSON.stringify(inputSchema)}`;
}

function writeCall(call: { name: string; input: JsonObject }): string {
  return `${OPEN}${JSON.stringify(call)}${CLOSE}`;
}

function toText(part: ModelPart, nameCall: (callId: string) => string): ModelPart[] {
  if (part.type === 'tool_call') {
    return [{ type: 'text', text: writeCall({ name: part.name, input: part.input }) }];
  }
  if (part.type !== 'tool_result') return [part];
  const text = `${nameCall(part.callId)} ${part.failed ? 'failed' : 'answered'}:`;
  return [{ type: 'text', text }, ...part.parts];
}
