/*
 * Collects the text of a model's answer from server events, whichever of two stream forms they
 * have. Each event is parsed by itself and read by path lookups that yield undefined instead of
 * throwing, so events without text add nothing. An error event or too long an answer ends the
 * reading with an exception, and a stream without text gives an empty string.
 */
import { readServerEvents } from '../../../shared/serverEvents.ts';
import { isObject } from '../../../shared/jsonObject.ts';

const LONGEST_ANSWER = 16_000;

/**
 * A step into anything but an object or array gives undefined, and so do the steps after it.
 */
function dig(value: unknown, ...path: (string | number)[]): unknown {
  return path.reduce<unknown>(
    (inner, key) => (typeof inner === 'object' && inner ? Reflect.get(inner, key) : undefined),
    value,
  );
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function parseEvent(data: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    // "[DONE]" says nothing.
    return undefined;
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
export async function readStreamedAnswer(
  body: ReadableStream<Uint8Array<ArrayBuffer>>,
): Promise<string> {
  let answer = '';
  for await (const data of readServerEvents(body.pipeThrough(new TextDecoderStream()))) {
    const event = parseEvent(data);
    if (!isObject(event)) continue;
    const { type, error } = event;
    if (error || type === 'response.failed') {
      // The error stands at the top of the event or, for a failed response, within `response`.
      const reason = dig(error ?? dig(event, 'response', 'error'), 'message');
      throw new Error(textOf(reason) || '记忆提炼失败');
    }
    // The completed event repeats the whole text, so it is used only if no delta came: after "ab"
    // and "c" the answer stays "abc".
    if (type === 'response.output_text.delta') answer += textOf(event['delta']);
    else if (type === 'response.completed') answer ||= wholeOutput(event);
    else answer += textOf(dig(event, 'choices', 0, 'delta', 'content'));
    if (answer.length > LONGEST_ANSWER) throw new Error('记忆提炼结果过长');
  }
  return answer;
}
