/*
 * Translates a request in the responses form into chat messages, lets the given `complete` answer
 * it, and wraps the text in a response object or an event stream. The inner call is not streamed,
 * so the whole text is known before the first event goes out.
 */
import {
  type Answer,
  type ChatMessage,
  type CloudRequest,
  type Data,
  streamHeaders,
  textOf,
} from './contract.ts';

interface Completion {
  id: string;
  choices: { message: { content: string | null } }[];
}

/**
 * Input that is no array leaves only the system message. Parts are joined without a separator, and
 * one without text counts as empty.
 */
function toMessages({ instructions, input }: Data): ChatMessage[] {
  const items = Array.isArray(input) ? (input as ChatMessage[]) : [];
  const said = items.map(({ role, content }) => ({
    role,
    content: Array.isArray(content) ? content.map(({ text }) => text ?? '').join('') : content,
  }));
  return [{ role: 'system', content: textOf(instructions) }, ...said];
}

/** The responses form, as far as plain text needs it: it is answered by a chat completion. */
export async function answerInResponsesForm(
  request: CloudRequest,
  complete: (request: CloudRequest) => Promise<Answer>,
): Promise<Answer> {
  const { model, stream } = request.body;
  // The new body leaves out `stream`, because the cast below needs a JSON answer.
  const answer = await complete({
    ...request,
    body: { model, messages: toMessages(request.body) },
  });
  const { id, choices } = (answer as { json: Completion }).json;
  const text = choices[0]?.message.content ?? '';
  const output = [{ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] }];
  const whole = { id, object: 'response', model, status: 'completed', output };
  if (stream !== true) return { ...answer, json: whole };
  // With `u` a piece counts whole code points, so no emoji is cut; with `s` it may hold line
  // breaks. 50 characters give 24, 24 and 2, and empty text gives only the completed event.
  const events = [
    ...Array.from(text.matchAll(/.{1,24}/gsu), ([delta]) => {
      return { type: 'response.output_text.delta', delta };
    }),
    { type: 'response.completed', response: whole },
  ];
  const blocks = events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  return {
    stream: async (response) =>
      void response.writeHead(200, streamHeaders(id)).end(blocks.join('')),
  };
}
