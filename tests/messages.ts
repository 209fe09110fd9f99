/** Conversations for tests, written as they read. */
import type {
  JsonObject,
  Message,
  MessageContent,
  MessageMetadata,
  ToolRequestPart,
  ToolResponsePart,
  ToolResultValue,
} from '../renderer/agent/message.ts';

/**
 * A bare string is short for a text part.
 */
type Part = string | MessageContent;

/**
 * Shared by all builders in this module and never set back, so message ids do not repeat.
 */
let count = 0;

function message(role: Message['role'], parts: Part[]): Message {
  count += 1;
  return {
    id: `message-${count}`,
    role,
    created: 1_700_000_000,
    content: parts.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : part)),
    metadata: { userVisible: true, agentVisible: true },
  };
}

export const user = (...parts: Part[]): Message => message('user', parts);
export const assistant = (...parts: Part[]): Message => message('assistant', parts);

/**
 * Answers a copy with the same id; metadata that is not named keeps its value.
 */
export function withMetadata(known: Message, metadata: Partial<MessageMetadata>): Message {
  return { ...known, metadata: { ...known.metadata, ...metadata } };
}

export function call(id: string, name: string, args: JsonObject = {}): ToolRequestPart {
  const toolCall = { status: 'success', value: { name, arguments: args } } as const;
  return { type: 'toolRequest', id, toolCall };
}

export function result(
  id: string,
  text = '',
  more: Partial<ToolResultValue> = {},
): ToolResponsePart {
  // `more` comes last, so it can replace the text content as well as `isError`.
  const value: ToolResultValue = { content: [{ type: 'text', text }], isError: false, ...more };
  return { type: 'toolResponse', id, toolResult: { status: 'success', value } };
}

/** A call and its result. */
export function step(
  name: string,
  args: JsonObject = {},
  more: Partial<ToolResultValue> = {},
): Message[] {
  // Read before the two messages raise the count. At 4 the call is `call-4`, its messages are
  // `message-5` and `message-6`, and a step right after it gets `call-6`.
  const id = `call-${count}`;
  return [assistant(call(id, name, args)), user(result(id, '', more))];
}
