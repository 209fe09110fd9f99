/*
 * Plays providers that check the history they are sent, and lets a whole agent work against them
 * over several tool calls and restarts. `claude` and `gpt` each remember what they have answered
 * and refuse a request that does not return it unchanged, so a lost, altered or reordered thought
 * shows up as a refusal. The other tests use a relay that points to a newer interface it cannot
 * serve, and a provider that loses that interface between two questions. The tests share one
 * store, while each has a provider and a session of its own.
 */
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { textOf, type Notice } from '../sessions/messages.ts';
import { openTestStore } from '../sessions/testSessions.ts';
import { deltas, playProvider, readCall, refuse, testAgent, type Reply } from './testProvider.ts';

const opened = openTestStore();
const { store } = opened;

type Item = Record<string, any>;
type Reader = (body: Item) => Reply;

/** Eight calls, two in each answer, with a thought before each of them; then a text. */
function* answers<Part>(call: (at: number) => Part[], last: Part[]): Generator<Part[], never> {
  // Yields calls 1 and 2, then 3 and 4, up to 7 and 8: four answers with calls before the text.
  for (const first of [1, 3, 5, 7]) yield [...call(first), ...call(first + 1)];
  // Never returns, so `next().value` is a real answer however many questions follow.
  for (;;) yield last;
}

/** Takes its earlier answers only as it has given them, each signed thought in its place. */
function claude(): Reader {
  const think = (at: number) => ({ type: 'thinking', thinking: `Hm ${at}`, signature: `S${at}` });
  const call = (at: number): Item[] => [
    think(at),
    { type: 'tool_use', name: 'files__read', input: { path: `f${at}` } },
  ];
  const next = answers(call, [think(9), { type: 'text', text: 'Done' }]);
  // One entry for each answer given. It starts empty, which matches a first request that has no
  // assistant message.
  const said: Item[][] = [];
  return ({ messages }) => {
    // The ids are made up while streaming and the cache marks are the client's, so neither is in
    // `said`; both are dropped before comparing. Text, signatures and order still have to agree.
    const returned = messages
      .filter(({ role }: Item) => role === 'assistant')
      .map(({ content }: Item) =>
        content.map(({ id: _id, cache_control: _mark, ...block }: Item) => block),
      );
    // A refusal comes before the generator moves on, so a refused request uses up no answer.
    if (!isDeepStrictEqual(returned, said)) {
      return refuse('`thinking` blocks in the latest assistant message cannot be modified.');
    }
    const answer = next.next().value;
    said.push(answer);
    // A block starts without its input, thought and signature, which follow as deltas. Parts a
    // block does not have are filtered out, so a tool call gets just its input.
    return [
      ...answer.flatMap(({ input, thinking, signature, ...block }, index) => [
        { type: 'content_block_start', content_block: { ...block, id: `t${index}` } },
        ...[
          input && { type: 'input_json_delta', partial_json: JSON.stringify(input) },
          thinking && { type: 'thinking_delta', thinking },
          signature && { type: 'signature_delta', signature },
        ].flatMap((delta) => (delta ? [{ type: 'content_block_delta', delta }] : [])),
      ]),
      { type: 'message_delta', delta: { stop_reason: 'end_turn' } },
      { type: 'message_stop' },
    ];
  };
}

const REFERRED =
  'Function tools with reasoning_effort are not supported for m in /v1/chat/completions. Please use /v1/responses instead.';

/** The events that bring an item; its start and its end name it too. */
function toEvents(item: Item): Item[] {
  const { type, summary, content, arguments: input } = item;
  // Each item brings its whole text in a single delta, of the kind that belongs to its type.
  const pieces =
    type === 'reasoning'
      ? [{ type: 'response.reasoning_summary_text.delta', delta: summary[0].text }]
      : type === 'message'
        ? [{ type: 'response.output_text.delta', delta: content[0].text }]
        : [{ type: 'response.function_call_arguments.delta', delta: input }];
  return [
    { type: 'response.output_item.added', item: { type, id: item['id'], status: 'in_progress' } },
    ...pieces,
    { type: 'response.output_item.done', item },
  ];
}

/** Keeps nothing, and so takes its answers only with all that it has given, in that order. */
function gpt(): Reader {
  // The summary is the readable thought. `encrypted_content` is what has to come back with it, as
  // this provider stores nothing.
  const think = (at: number) => ({
    type: 'reasoning',
    id: `rs_${at}`,
    summary: [{ type: 'summary_text', text: `Hm ${at}` }],
    encrypted_content: `S${at}`,
  });
  const status = 'completed';
  const call = (at: number): Item[] => [
    think(at),
    {
      type: 'function_call',
      id: `fc_${at}`,
      status,
      call_id: `call_${at}`,
      name: 'files__read',
      arguments: `{"path":"f${at}"}`,
    },
  ];
  const content = [{ type: 'output_text', text: 'Done', annotations: [] }];
  const message = {
    type: 'message',
    id: 'msg_1',
    status,
    role: 'assistant',
    phase: 'final',
    content,
  };
  const next = answers(call, [think(9), message]);
  const said: Item[] = [];
  // Leaves the call ids out of the comparison, so the client may send others; the item ids, the
  // thoughts and the order still count.
  const withoutCallId = ({ call_id: _id, ...item }: Item) => item;
  return ({ messages, input, store: isStored, include, reasoning }) => {
    // `messages` marks the usual chat form, which is answered with the hint to the newer one. The
    // newer form carries `input` instead.
    if (messages) return refuse(REFERRED);
    // The request must decline storage and ask for the encrypted thoughts, since without them the
    // next request could not return them.
    const isAsked = !isStored && include.includes('reasoning.encrypted_content');
    if (!isAsked || reasoning.effort !== 'high') return refuse('This request was not expected.');
    // Takes away the user's messages and the tool results, which leaves the items this model gave
    // itself.
    const returned = input.filter(
      ({ type, role }: Item) => type !== 'function_call_output' && role !== 'user',
    );
    if (!isDeepStrictEqual(returned.map(withoutCallId), said.map(withoutCallId))) {
      return refuse("Item 'fc_1' was provided without its required 'reasoning' item: 'rs_1'.");
    }
    const answer = next.next().value;
    // Spread into a flat list, because here the history is a row of items and not of messages as
    // in `claude`.
    said.push(...answer);
    return [
      { type: 'response.created', response: { model: 'm-1' } },
      ...answer.flatMap(toEvents),
      { type: 'response.completed', response: { output: answer, usage: { input_tokens: 5 } } },
    ];
  };
}

test.for([
  { form: 'Anthropic', engine: 'anthropic', play: claude, referrals: 0 },
  // The usual form is asked first, and names the newer one.
  { form: 'OpenAI, newest', engine: 'openai', play: gpt, referrals: 1 },
] as const)(
  'a long job loses no thought, and none of its requests is refused: $form',
  async ({ engine, play, referrals }) => {
    // `play()` makes a new reader for each case, so its history begins empty.
    const played = await playProvider(play());
    const agent = testAgent(opened);
    const id = agent.newSession(await agent.addProvider(played.url, engine));
    store.update(id, { thinkingEffort: 'high' });
    for (const text of ['Read them all', 'Thanks']) {
      expect(await agent.say(id, text)).toBe('end_turn');
      expect(textOf(store.messages(id).at(-1)!)).toBe('Done');
      // The second question thus meets a restarted agent, which still has to return the earlier
      // thoughts exactly.
      agent.restart();
    }
    // The first question takes five requests, four answered with calls and one with text; the
    // second takes one more.
    expect(played.accepted).toHaveLength(6);
    // One referral for both questions: after the restart the agent must not ask in the usual form
    // again.
    expect(played.refused).toHaveLength(referrals);
    const parts = store.messages(id).flatMap((message) => message.parts);
    const thoughts = parts.flatMap((part) => (part.type === 'thinking' ? part.text : []));
    // The ninth thought stands twice, because both questions end with the same last answer.
    expect(thoughts.join('')).toBe('Hm 1Hm 2Hm 3Hm 4Hm 5Hm 6Hm 7Hm 8Hm 9Hm 9');
  },
);

test.for<[string, Reply]>([
  ['has no such address', { status: 404, body: { error: { message: 'Invalid URL' } } }],
  ['fails there', { status: 500, body: { error: { message: 'not implemented' } } }],
  ['answers there in the usual form', deltas({ content: 'Hi' })],
  ['has nothing to say there', { whole: {} }],
])('a relay that names the newer interface and %s is asked there once', async ([, there]) => {
  const played = await playProvider((body) => {
    // A request without `messages` is one to the newer interface, and gets the reply of this case.
    if (!body.messages) return there;
    // The usual form works here without tools or with the effort `none`, so the agent has a way to
    // go on after the failed try.
    if (body['tools'] && body['reasoning_effort'] !== 'none') return refuse(REFERRED);
    // Looks at the last message alone: the question itself leads to a call, while the tool result
    // after it leads to `Done`.
    const isNew = JSON.stringify(body.messages.at(-1)).includes('Read it');
    return deltas(isNew ? { tool_calls: [readCall()] } : { content: 'Done' });
  });
  const agent = testAgent(opened);
  const provider = await agent.addProvider(played.url);
  const id = agent.newSession(provider);
  store.update(id, { thinkingEffort: 'high' });
  for (const text of ['Read it', 'Thanks']) {
    expect(await agent.say(id, text)).toBe('end_turn');
    agent.restart();
  }
  // The one try may count as accepted or refused, depending on the case, so both lists are
  // searched.
  const requests = [...played.accepted, ...played.refused];
  expect(requests.filter(({ messages }) => !messages)).toHaveLength(1);
  // In each chat one line says what became of the chosen effort.
  const notices = store
    .messages(id)
    .flatMap(({ parts }) => parts.filter((part): part is Notice => part.type === 'notice'));
  // Two questions and a restart bring a single notice, so it is not repeated in each turn.
  expect(notices.map(({ text }) => text)).toEqual([expect.stringContaining('思考强度')]);
});

test('a model goes on when its provider no longer has the newer interface', async () => {
  const newest = gpt();
  let isGone = false;
  const played = await playProvider((body) => {
    if (!isGone) return newest(body);
    if (!body.messages) return { status: 404, body: { error: { message: 'Invalid URL' } } };
    // The old interface takes the history only without the earlier thoughts, whose text has the
    // form `Hm 1`, and with the effort turned off.
    const isTaken = body['reasoning_effort'] === 'none' && !/Hm \d/.test(JSON.stringify(body));
    return isTaken ? deltas({ content: 'Fine' }) : refuse(REFERRED);
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  store.update(id, { thinkingEffort: 'high' });
  await agent.say(id, 'Read them all');
  isGone = true;
  // Drops the referral from the first question, so that the count below covers just the time after
  // the change.
  played.refused.length = 0;
  for (const text of ['Thanks', 'Bye']) expect(await agent.say(id, text)).toBe('end_turn');
  // One refusal is allowed for both questions together, so the change must not be found out anew
  // with each of them.
  expect(played.refused).toHaveLength(1);
});
