import { randomUUID } from 'node:crypto';
import { isObject } from '../config/records.ts';
import type {
  JsonObject,
  ModelEngine,
  ModelEvent,
  ModelMessage,
  ModelPart,
  ModelRequest,
  ModelToolCall,
  ToolDefinition,
} from '../contracts.ts';
import { readArguments } from './modelCall.ts';
import { callNamer } from './toolNames.ts';

const OPEN = '<tool_call>';
const CLOSE = '</tool_call>';

/** A model that cannot write a call, or explains the form, would do so for as long as it may. */
const MOST_FAILURES = 3;

/** For models that know no tools: they read about them and write their calls into the text. */
export function withToolsAsText(engine: ModelEngine): ModelEngine {
  return {
    async *stream(request, signal) {
      const reader = new CallReader(request);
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
  readonly #request: ModelRequest;

  constructor(request: ModelRequest) {
    this.#request = request;
  }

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
    if (this.#rest !== '') yield this.#toCall(this.#rest, isCut);
    this.#rest = '';
  }

  #toCall(text: string, isCut = false): ModelEvent {
    const { tools, messages } = this.#request;
    const names = new Set(tools.map(({ name }) => name));
    const call = (!isCut && parse(text)) || readBroken(text, names, isCut);
    const canRun = call && names.has(call.name) && call.brokenInput === undefined;
    if (!call || (!canRun && hasFailedAgain(messages, names))) return { type: 'text', text };
    this.called = true;
    return { type: 'tool_call', id: randomUUID(), ...call };
  }
}

/** Nothing came of the latest steps either. A broken call is kept without its input. */
function hasFailedAgain(messages: readonly ModelMessage[], names: ReadonlySet<string>): boolean {
  const isVain = (part: ModelPart) => {
    if (part.type === 'tool_result') return part.failed;
    return part.type !== 'tool_call' || !names.has(part.name) || isEmpty(part.input);
  };
  const latest = messages.slice(-2 * MOST_FAILURES);
  const steps = latest.filter(({ parts }) => parts.some(({ type }) => type === 'tool_call'));
  return steps.length === MOST_FAILURES && latest.every(({ parts }) => parts.every(isVain));
}

const isEmpty = (input: JsonObject) => Object.keys(input).length === 0;

/** How many characters at the end of `text` begin `mark`. */
export function partOf(mark: string, text: string): number {
  let length = Math.min(mark.length - 1, text.length);
  while (length > 0 && !text.endsWith(mark.slice(0, length))) length -= 1;
  return length;
}

type WrittenCall = Omit<ModelToolCall, 'type' | 'id'>;

/** Some write the quotation marks of their language. */
const NAME = /\bname["“”]?\s*[:：]\s*["“”]([^"“”]+)/g;

/** The model hears of a call that it could not write. What names no tool explains the form. */
function readBroken(
  text: string,
  names: ReadonlySet<string>,
  isCut: boolean,
): WrittenCall | undefined {
  const found = /^<tool_call>\s*\{/.test(text) ? [...text.matchAll(NAME)] : [];
  const name = found.map(([, word = '']) => word).find((word) => names.has(word));
  return name === undefined ? undefined : { name, ...readArguments(text, isCut) };
}

/** Many models were trained on other names for the input, or write it as a text. */
function parse(text: string): WrittenCall | undefined {
  try {
    const call: unknown = JSON.parse(text.replace(OPEN, '').replace(CLOSE, ''));
    if (!isObject(call) || typeof call['name'] !== 'string') return undefined;
    const written = call['input'] ?? call['arguments'] ?? call['parameters'] ?? {};
    const input = readArguments(typeof written === 'string' ? written : JSON.stringify(written));
    return 'brokenInput' in input ? undefined : { name: call['name'], ...input };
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
