import { isRecord } from '../../lib/checks.ts';

const LONGEST_ANSWER = 16_000;

/** What lies at a path inside a parsed value. */
function dig(value: unknown, ...path: (string | number)[]): unknown {
  return path.reduce<unknown>(
    (inner, key) => (typeof inner === 'object' && inner ? Reflect.get(inner, key) : undefined),
    value,
  );
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function parseEvent(block: string): unknown {
  const lines = block.split('\n').filter((line) => line.startsWith('data:'));
  try {
    return JSON.parse(lines.map((line) => line.slice('data:'.length).trim()).join(''));
  } catch {
    // Comments and "[DONE]" say nothing.
    return undefined;
  }
}

async function* readEvents(body: ReadableStream<Uint8Array>): AsyncGenerator {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const bytes of body) {
    const text = rest + decoder.decode(bytes, { stream: true });
    const blocks = text.replaceAll('\r\n', '\n').split('\n\n');
    rest = blocks.pop() ?? '';
    yield* blocks.map(parseEvent);
  }
}

function wholeOutput(event: unknown): string {
  return listOf(dig(event, 'response', 'output'))
    .flatMap((item) => listOf(dig(item, 'content')))
    .filter((part) => dig(part, 'type') === 'output_text')
    .map((part) => textOf(dig(part, 'text')))
    .join('');
}

/** The text of a model's streamed answer, in the responses form or that of chat completions. */
export async function readStreamedAnswer(body: ReadableStream<Uint8Array>): Promise<string> {
  let answer = '';
  for await (const event of readEvents(body)) {
    if (!isRecord(event)) continue;
    const { type, error } = event;
    if (error || type === 'response.failed') {
      const reason = dig(error ?? dig(event, 'response', 'error'), 'message');
      throw new Error(textOf(reason) || '记忆提炼失败');
    }
    if (type === 'response.output_text.delta') answer += textOf(event['delta']);
    else if (type === 'response.completed') answer ||= wholeOutput(event);
    else answer += textOf(dig(event, 'choices', 0, 'delta', 'content'));
    if (answer.length > LONGEST_ANSWER) throw new Error('记忆提炼结果过长');
  }
  return answer;
}
