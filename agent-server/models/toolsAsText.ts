import { randomUUID } from 'node:crypto';
import { isObject } from '../../shared/jsonObject.ts';
import type {
  JsonObject,
  ModelEngine,
  ModelEvent,
  ModelPart,
  ModelRequest,
  ModelToolCall,
  ToolDefinition,
} from '../contracts.ts';
import { readArguments } from './modelCall.ts';
import { callNamer } from './toolNames.ts';

const OPEN = '<tool_call>';
const CLOSE = '</tool_call>';

/** How a model is shown the form. */
const EXAMPLE = { name: 'tool name', input: { argument: 'value' } };

/** Models that know no tools read about them, and write their calls into the text. */
export function withToolsAsText(engine: ModelEngine): ModelEngine {
  return {
    async *stream(request, signal) {
      const reader = new CallReader(request.tools);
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
  readonly #names: ReadonlySet<string>;

  constructor(tools: readonly ToolDefinition[]) {
    this.#names = new Set(tools.map(({ name }) => name));
  }

  *read(text: string): Generator<ModelEvent> {
    this.#rest += text;
    for (;;) {
      const start = this.#rest.indexOf(OPEN);
      // What could become a call waits for more.
      const safe = start < 0 ? this.#rest.length - partOf(OPEN, this.#rest) : start;
      if (safe > 0) yield { type: 'text', text: this.#rest.slice(0, safe) };
      this.#rest = this.#rest.slice(safe);
      const end = start < 0 ? -1 : this.#rest.indexOf(CLOSE);
      if (end < 0) return;
      const written = this.#rest.slice(0, end + CLOSE.length);
      const behind = this.#rest.slice(written.length);
      const next = behind.trimStart().slice(0, OPEN.length);
      // Whoever explains the form goes on behind it; behind a call that went wrong stand only others.
      const call =
        parse(written, this.#names) ??
        (OPEN.startsWith(next) ? readBroken(written, this.#names) : undefined);
      if (call?.brokenInput !== undefined && next !== OPEN) return;
      yield call ? this.#toEvent(call) : { type: 'text', text: written };
      this.#rest = behind;
    }
  }

  *finish(isCut: boolean): Generator<ModelEvent> {
    const call =
      (!isCut && parse(this.#rest, this.#names)) || readBroken(this.#rest, this.#names, isCut);
    if (call) yield this.#toEvent(call);
    else if (this.#rest !== '') yield { type: 'text', text: this.#rest };
    this.#rest = '';
  }

  #toEvent(call: WrittenCall): ModelEvent {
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

type WrittenCall = Omit<ModelToolCall, 'type' | 'id'>;

/** Some write the quotation marks of their language. */
const NAME = /\bname["“”]?\s*[:：]\s*["“”]([^"“”]+)/g;

/**
 * Finds the input, and whether all of it is left out as in {"name":"x","input":{...}}, which explains
 * the form. Further in, the same is content.
 */
const INPUT = /["“”](?:input|arguments|parameters)["“”]\s*[:：]\s*(\{?\s*(?:\.{3}|…+)\s*\})?/;

/** The model hears of a call that it could not write. What names no tool explains the form. */
function readBroken(
  text: string,
  names: ReadonlySet<string>,
  isCut = false,
): WrittenCall | undefined {
  const isCall = /^<tool_call>\s*\{/.test(text) && !INPUT.exec(text)?.[1];
  const found = isCall ? [...text.matchAll(NAME)] : [];
  const name = found.map(([, word = '']) => word).find((word) => names.has(word));
  return name === undefined ? undefined : { name, ...readArguments(text, isCut) };
}

/** What whoever explains the form to the user writes in the place of a name. */
const PLACEHOLDER = /(?:tool|function)[ _-]?name|(?:工具|函数|方法).*名|(?:^|的)工具$|^[.…]+$/i;

/** Many models were trained on other names for the input, or write it as a text. */
function parse(text: string, names: ReadonlySet<string>): WrittenCall | undefined {
  try {
    const call: unknown = JSON.parse(text.replace(OPEN, '').replace(CLOSE, ''));
    if (!isObject(call) || typeof call['name'] !== 'string') return undefined;
    if (!names.has(call['name']) && PLACEHOLDER.test(call['name'])) return undefined;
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
    writeCall(EXAMPLE),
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
