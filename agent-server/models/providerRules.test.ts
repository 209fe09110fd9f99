/*
 * Plays model services that each enforce a rule of their own, and checks that an agent still
 * finishes its turns with them. A reply function gets the request body and gives back streamed
 * pieces, a whole answer or a refusal, so a rule is tested by what the agent sends, not by its
 * inner state. The player collects bodies in `accepted` and `refused`, and the number of refusals
 * shows how often the agent had to learn. The store is shared by the whole file, while agents,
 * sessions and players are made within each test. Some tests empty `refused` halfway, so that only
 * later requests count.
 */
import { createHash } from 'node:crypto';
import { expect, test, vi, onTestFinished } from 'vitest';
import { exportJson, readImport } from '../sessions/exchange.ts';
import { textOf } from '../sessions/messages.ts';
import { mustGet } from '../sessions/sessionStore.ts';
import { openTestStore } from '../sessions/testSessions.ts';
import {
  deltas,
  playProvider,
  readCall,
  refuse,
  testAgent,
  type Body,
  type Reply,
} from './testProvider.ts';

const opened = openTestStore();
const { store } = opened;

/**
 * Only the last message counts. Once a tool result stands behind "Read it", the same conversation
 * no longer asks for a call, and the answer "Done" can end the turn.
 */
const wantsCall = ({ messages }: Body) => JSON.stringify(messages.at(-1)).includes('Read it');
const answers = ({ messages }: Body) => messages.filter(({ role }) => role === 'assistant');
const callsIn = (body: Body) => answers(body).flatMap(({ tool_calls = [] }) => tool_calls);
/**
 * Searches the serialized body, so a field name is found at any depth, and so is the same word
 * within a text.
 */
const holds = (body: Body, words: string) => JSON.stringify(body).includes(words);

/** Calls the tool when it is asked to read, else says "Done"; `first` comes before either. */
const usual = (body: Body, first: object[] = [], calls: object[] = [readCall()]) =>
  deltas(
    ...first,
    ...(wantsCall(body) ? calls.map((call) => ({ tool_calls: [call] })) : [{ content: 'Done' }]),
  );

/**
 * Tests the type and not the truth of the field: an empty string passes, a missing field does not.
 * One earlier answer without it is enough for a refusal.
 */
const deepSeek = (reasoning: string) => (body: Body) =>
  answers(body).some((answer) => typeof answer['reasoning_content'] !== 'string')
    ? refuse('The reasoning_content in the thinking mode must be passed back to the API.')
    : usual(body, [{ reasoning_content: reasoning }]);

/** Signs its calls with a key that may change; what its documentation names passes too. */
function gemini(body: Body, key = 'SECRET'): Reply {
  // Keeps an undefined entry for a call without a signature. The next check passes over it, so a
  // missing signature and a wrong one get different refusals.
  const signatures = callsIn(body).map((call) => call.extra_content?.google.thought_signature);
  if (signatures.some((it) => it && it !== key && it !== 'skip_thought_signature_validator')) {
    return refuse('Unable to submit request because Thought signature is not valid.');
  }
  if (signatures.includes(undefined)) {
    const message = 'Function call is missing a thought_signature in functionCall parts.';
    // This error comes as a list with one record in it, unlike the plain refusals, so the agent
    // has to find the message in that shape too.
    return { status: 400, body: [{ error: { code: 400, message } }] };
  }
  if (holds(body, '$schema')) return refuse('Unknown name "$schema"');
  const extra_content = { google: { thought_signature: key } };
  return usual(body, [], [readCall('a', { extra_content })]);
}

function mistral(body: Body): Reply {
  // Takes the first name in the order of this list: a body with both fields is refused for
  // `reasoning_content` first, and for `stream_options` only when it comes again without the
  // other.
  const field = ['reasoning_content', 'stream_options'].find((name) => holds(body, name));
  if (field) {
    const detail = [{ loc: ['body', field], msg: 'Extra inputs are not permitted', input: {} }];
    return { status: 422, body: { object: 'error', message: { detail } } };
  }
  // An id must have exactly nine letters or digits; "call_1" fails for its length and its
  // underscore.
  if (callsIn(body).some(({ id }) => !/^[a-zA-Z\d]{9}$/.test(id))) return refuse('Bad call id');
  // The joined roles read like "user,assistant,tool,user", so one search finds a user message
  // right behind a tool result anywhere in the conversation.
  const roles = body.messages.map(({ role }) => role).join();
  if (roles.includes('tool,user')) return refuse("Unexpected role 'user' after role 'tool'");
  const thinking = { type: 'thinking', thinking: [{ type: 'text', text: 'SECRET' }] };
  if (wantsCall(body)) return usual(body, [{ content: [thinking] }]);
  // Without a call, thought and text share one content list, so the agent must take them apart for
  // the visible text to be just "Done".
  return deltas({ content: [thinking, { type: 'text', text: 'Done' }] });
}

/** Signs thinking together with all that stands before it, and puts a redacted block beside it. */
function claude(body: Body): Reply {
  // Hashes the system text, the tools and the first `count` messages. A change in any of these
  // makes the signatures behind it void.
  const sign = (count: number) => {
    const before = [body['system'], body['tools'], body.messages.slice(0, count)];
    // Cache marks are left out at any depth, so the agent may move them between requests without
    // breaking a signature.
    const text = JSON.stringify(before, (key, value) =>
      key === 'cache_control' ? undefined : value,
    );
    return createHash('sha256').update(text).digest('hex');
  };
  for (const [index, { content }] of body.messages.entries()) {
    // Looks at the first two blocks only. Messages that begin with something else pass, so an
    // agent may drop a void thought altogether, but may not keep it without its redacted
    // neighbour.
    const [first, second] = content;
    if (first.type !== 'thinking') continue;
    if (first.signature !== sign(index)) {
      return refuse(`messages.${index}.content.0: The block is bound to a different conversation.`);
    }
    if (second.data !== 'SECRET') return refuse('A block is missing.');
  }
  // The limit is checked after the thoughts, so a body with both troubles is refused for the
  // thought first.
  if (body['max_tokens'] > 8_192) return refuse('max_tokens: 32000 > 8192, which is the maximum');
  // The answer is signed over all messages of this request, and their number is the index it will
  // have when it comes back. After one message it returns as `messages[1]` and is checked with
  // `sign(1)`.
  const content = [
    { type: 'thinking', thinking: 'Hm', signature: sign(body.messages.length) },
    { type: 'redacted_thinking', data: 'SECRET' },
    wantsCall(body)
      ? { type: 'tool_use', id: 'c', name: 'files__read', input: { path: 'a' } }
      : { type: 'text', text: 'Done' },
  ];
  // The reason is "end_turn" even beside a tool call, so the agent has to go by the blocks to know
  // that a tool must run.
  return { whole: { type: 'message', content, stop_reason: 'end_turn' } };
}

function router(body: Body): Reply {
  // What the two pieces below must become: "Hm" and ", so" joined to "Hm, so", with the signature
  // that only the second one brings.
  const whole = [{ type: 'reasoning.text', index: 0, text: 'Hm, so', signature: 'SECRET' }];
  // Compares serialized text, so the order of the fields matters as well as their values.
  const isWhole = (answer: Body['messages'][number]) =>
    JSON.stringify(answer['reasoning_details']) === JSON.stringify(whole);
  if (!answers(body).every(isWhole)) return refuse('Provider returned error');
  const piece = { type: 'reasoning.text', index: 0 };
  return usual(body, [
    { reasoning: 'Hm', reasoning_details: [{ ...piece, text: 'Hm' }] },
    { reasoning: ', so', reasoning_details: [{ ...piece, text: ', so', signature: 'SECRET' }] },
  ]);
}

function cloudflare(body: Body): Reply {
  // Finds null only, not a missing field or an empty text. The index goes into the error, as in
  // '/messages/1/content' for the first answer of a conversation.
  const at = body.messages.findIndex(({ content }) => content === null);
  if (at < 0) return usual(body);
  const message = `AiError: Bad input: Error: Type mismatch of '/messages/${at}/content', 'null' not in 'string'`;
  return { status: 400, body: { errors: [{ message, code: 5006 }], success: false, result: {} } };
}

const noTools =
  'Function tools with reasoning_effort are not supported for m in /v1/chat/completions.';
const newerForm = 'Please use /v1/responses instead';

/** Encrypts its reasoning for one model, and with a key that may change. */
function gpt(body: Body, key = 'SECRET'): Reply {
  // A body with `messages` is in the chat form. Refusing it leads the agent to the newer form,
  // which carries `input` instead.
  if (body.messages) return refuse(`${noTools} ${newerForm}.`);
  const { model, input } = body as Record<string, any>;
  // Holds both key and model, as in "SECRET of m", so a change of either makes earlier reasoning
  // foreign.
  const encrypted_content = `${key} of ${model}`;
  const isForeign = (item: Record<string, unknown>) =>
    item['type'] === 'reasoning' && item['encrypted_content'] !== encrypted_content;
  if (input.some(isForeign)) return refuse('The encrypted content could not be verified.');
  const answer = JSON.stringify(input.at(-1)).includes('Read it')
    ? { type: 'function_call', call_id: 'c', name: 'files__read', arguments: '{"path":"a"}' }
    : { type: 'message', content: [{ type: 'output_text', text: 'Done' }] };
  const summary = [{ type: 'summary_text', text: 'Hm' }];
  const output = [{ type: 'reasoning', id: 'rs', summary, encrypted_content }, answer];
  return { whole: { status: 'completed', output } };
}

/** Keeps the reasoning to itself, and misses it behind each part that it knows by its id. */
function gateway(body: Body): Reply {
  if (body.messages) return refuse(`${noTools} ${newerForm}.`);
  const { input } = body as Record<string, any>;
  // One item with an id is enough for a refusal, because the reasoning that belongs to it was
  // given without encrypted content and cannot come back.
  if (input.some(({ id }: { id?: string }) => id)) {
    return refuse("Item 'i' was provided without its required 'reasoning' item: 'rs'.");
  }
  const answer = JSON.stringify(input.at(-1)).includes('Read it')
    ? { type: 'function_call', call_id: 'c', name: 'files__read', arguments: '{"path":"a"}' }
    : { type: 'message', content: [{ type: 'output_text', text: 'Done' }] };
  // A status without an id is refused too. As ids are already ruled out above, an item passes only
  // when both fields are left off.
  if (input.some(({ id, status }: Record<string, string>) => status && !id)) {
    return refuse("Missing required parameter: 'input[1].id'.");
  }
  const output = [
    { type: 'reasoning', id: 'rs', summary: [] },
    { ...answer, id: 'i', status: 'completed' },
  ];
  return { whole: { status: 'completed', output } };
}

/**
 * Both calls come in one answer, for "a" and for "b"; the arguments override fields of each, to
 * make the two hard to tell apart.
 */
const twoCalls = (first: object, second: object) => (body: Body) =>
  usual(body, [], [readCall('a', first), readCall('b', second)]);
/**
 * An undefined `index` drops out of the JSON, while the empty `id` stays in it.
 */
const nameless = { index: undefined, id: '' };

interface Rule {
  rule: string;
  reply: (body: Body) => Reply;
  /** How many refusals it takes to learn it. */
  refusals?: number;
  /**
   * Patterns for the tool results in the order of the calls, one for each result; without them a
   * single "Text of a" is expected.
   */
  results?: RegExp[];
}

/**
 * Compares the function itself, so `claude` wrapped in another function would count as 'openai'.
 * Tests that wrap it name the engine themselves.
 */
const engineFor = (reply: Rule['reply']) => (reply === claude ? 'anthropic' : 'openai');

// A row without `refusals` must succeed with none at all: the agent has to know such a rule
// beforehand or take it from the answer.
test.for<Rule>([
  { rule: 'reasoning comes back', reply: deepSeek('Hm') },
  { rule: 'empty reasoning comes back', reply: deepSeek('') },
  { rule: 'a call comes back with its signature', reply: gemini },
  { rule: 'short ids, few fields, content as a list', reply: mistral, refusals: 1 },
  { rule: 'signed and redacted thinking, a lower limit', reply: claude, refusals: 1 },
  { rule: 'details of reasoning come back joined', reply: router },
  ...["To use function tools, use /v1/responses or set reasoning_effort to 'none'", newerForm].map(
    (wayOut) => ({
      rule: `tools only without effort: ${wayOut}`,
      // Only the top-level field with the value 'none' opens the way. A body in the newer form is
      // refused as well, although the message names that form as a way out.
      reply: (body: Body) =>
        body['reasoning_effort'] === 'none' ? usual(body) : refuse(`${noTools} ${wayOut}.`),
      refusals: 2,
    }),
  ),
  { rule: 'a gateway leaves out the encrypted reasoning', reply: gateway, refusals: 1 },
  {
    rule: 'its own reasoning is not wanted back',
    // The mere presence of the field is refused, even if it is empty. It can first happen in the
    // request that follows the first answer.
    reply: (body) =>
      answers(body).some((answer) => 'reasoning' in answer)
        ? refuse("'messages.2' : property 'reasoning' is unsupported")
        : usual(body, [{ reasoning: 'Hm' }]),
    refusals: 1,
  },
  {
    rule: 'thinking in tags',
    // The pieces join to "\n<think>Hm</think>\n\n", with both tags cut in the middle. The text
    // must still be exactly "Done", so neither the tags nor the line breaks around them may stay.
    reply: (body) =>
      usual(
        body,
        ['\n<th', 'ink>H', 'm</thi', 'nk>\n\n'].map((content) => ({ content })),
      ),
  },
  {
    rule: 'two calls with one index',
    reply: twoCalls({}, { id: 'other' }),
    results: [/of a/, /of b/],
  },
  {
    rule: 'two calls without index and id',
    reply: twoCalls(nameless, nameless),
    results: [/of a/, /of b/],
  },
  {
    rule: 'two calls with one index and one id',
    reply: twoCalls({}, {}),
    results: [/of a/, /of b/],
  },
  {
    rule: 'the name with each piece of a call',
    // The arguments join to {"path":"a"}, but the name comes twice. It has to be taken once, not
    // appended like the arguments.
    reply: (body) =>
      usual(
        body,
        [],
        ['{"path":', '"a"}'].map((piece) =>
          readCall('', { id: '', function: { name: 'files__read', arguments: piece } }),
        ),
      ),
  },
  {
    rule: 'broken arguments',
    // The quotes around "hi" end the string too early, so the arguments cannot be parsed. The
    // model gets the error with its raw text as the result, and the turn goes on.
    reply: (body) => {
      const broken = { name: 'files__read', arguments: '{"content":"say "hi""}' };
      return usual(body, wantsCall(body) ? [{ content: 'Well' }] : [], [
        readCall('', { function: broken }),
      ]);
    },
    results: [/不是有效的 JSON.*say/],
  },
  {
    rule: 'a call that the output limit cut',
    reply: (body) => {
      if (!wantsCall(body)) return usual(body);
      // These arguments are 13 characters long, the number that the expected result names. The
      // model learns that the limit cut them, not merely that the JSON is broken.
      const cut = { function: { name: 'files__read', arguments: '{"path":"a lo' } };
      const choice = { delta: { tool_calls: [readCall('', cut)] }, finish_reason: 'length' };
      return [{ choices: [choice] }];
    },
    results: [/输出上限在写了 13 个字符后截断/],
  },
  {
    rule: 'arguments encoded twice',
    reply: (body) => {
      // Parsing this once yields a string that holds JSON, and only a second parse yields the
      // object with the path.
      const twice = JSON.stringify(JSON.stringify({ path: 'a' }));
      return usual(
        body,
        [],
        [readCall('', { function: { name: 'files__read', arguments: twice } })],
      );
    },
  },
  {
    rule: 'null as arguments',
    // "null" parses without an error but is no object. The tool runs all the same, without a path,
    // and reads "undefined".
    reply: (body) =>
      usual(body, [], [readCall('', { function: { name: 'files__read', arguments: 'null' } })]),
    results: [/Text of undefined/],
  },
  {
    rule: 'the whole answer again in the last record',
    // The last record repeats what the pieces have already said. Adding it up would give
    // "DoneDone" or a second call, and the exact comparisons of the test would fail.
    reply: (body) => {
      const message = wantsCall(body) ? { tool_calls: [readCall()] } : { content: 'Done' };
      // The repeated call has no index, so the index cannot serve to recognize it.
      const { index: _index, ...again } = readCall();
      const repeated = wantsCall(body) ? { tool_calls: [again] } : message;
      return [...deltas(message), { choices: [{ message: repeated, finish_reason: 'stop' }] }];
    },
  },
  {
    rule: 'only whole answers for who is not verified',
    reply: (body) => {
      if (body['stream']) return refuse('Your organization must be verified to stream this model.');
      const message = wantsCall(body) ? { tool_calls: [readCall()] } : { content: 'Done' };
      return { whole: { choices: [{ message, finish_reason: 'stop' }] } };
    },
    refusals: 1,
  },
  {
    rule: 'a stream that is labelled as a record',
    reply: (body) => ({ mislabelled: usual(body) }),
  },
  { rule: 'a text in each answer', reply: cloudflare, refusals: 1 },
  {
    rule: 'a whole answer without a reason for its end',
    // An empty reason must not pass for a broken answer: the turn is still expected to end with
    // 'end_turn'.
    reply: (body) => {
      const message = wantsCall(body) ? { tool_calls: [readCall()] } : { content: 'Done' };
      return { whole: { choices: [{ message, finish_reason: '' }] } };
    },
  },
])('a tool call and the next message end well: $rule', async (row) => {
  const { reply, refusals = 0, results = [/Text of a/] } = row;
  const played = await playProvider(reply);
  const agent = testAgent(opened);
  const provider = await agent.addProvider(played.url, engineFor(reply));
  // The second session belongs to a server that only has the files of the first.
  for (const id of [agent.newSession(provider), agent.newSession(provider)]) {
    // "Read it" takes two accepted requests, one for the call and one with its result; "Thanks"
    // takes one.
    expect([await agent.say(id, 'Read it'), await agent.say(id, 'Thanks')]).toEqual([
      'end_turn',
      'end_turn',
    ]);
    // Six messages are expected: question, call, results, "Done", "Thanks", "Done". The results
    // are therefore at index 2 and the closing texts are the last three.
    const messages = store.messages(id);
    expect(messages.slice(-3).map(textOf)).toEqual(['Done', 'Thanks', 'Done']);
    expect(messages[2]?.parts.map((part) => JSON.stringify(part))).toEqual(
      results.map((result) => expect.stringMatching(result)),
    );
    // The list is not emptied between the sessions, so the second one may not add a refusal: what
    // was learned must outlast the restart.
    expect(played.refused).toHaveLength(refusals);
    agent.restart();
  }
});

test.for<Rule>([
  { rule: 'reasoning', reply: deepSeek('SECRET') },
  { rule: 'a signed call', reply: gemini },
  { rule: 'thinking in a list', reply: mistral },
  { rule: 'redacted thinking', reply: claude },
  { rule: 'details of reasoning', reply: router },
  { rule: 'encrypted reasoning', reply: (body) => gpt(body) },
  {
    rule: 'thinking in tags',
    // Tags in the text hide the secret here, so it has to be kept apart from the answer and yet
    // sent back.
    reply: (body) => usual(body, [{ content: '<think>SECRET</think>' }]),
  },
])('$rule goes back to its sender alone, from a fork and an import too', async ({ reply }) => {
  const sender = await playProvider(reply);
  const other = await playProvider((body) => usual(body));
  const agent = testAgent(opened);
  const provider = await agent.addProvider(sender.url, engineFor(reply));
  const id = agent.newSession(provider);
  await agent.say(id, 'Read it');
  agent.restart();
  const session = mustGet(store, id);
  // The messages pass through the export format and back, so whatever the sender needs again must
  // survive in the exported JSON.
  const { messages } = readImport(exportJson(session, store.messages(id)));
  const copies = [store.fork(session, {}), store.import(agent.sessionValues(provider), messages)];
  for (const copy of [session, ...copies]) await agent.say(copy.id, 'Thanks');
  // The original, the fork and the import speak one after the other with one request each, so the
  // last three bodies are theirs in this order. They must not differ in anything.
  const [own, ...others] = sender.accepted.slice(-3);
  expect(JSON.stringify(own)).toContain('SECRET');
  expect(others).toEqual([own, own]);

  store.update(id, { provider: await agent.addProvider(other.url) });
  await agent.say(id, 'And you?');
  expect(JSON.stringify(other.accepted)).toContain('Text of a');
  // The quote before Hm and the quote or comma behind it catch thoughts such as "Hm" and "Hm, so"
  // that have no secret in them.
  expect(JSON.stringify(other.accepted)).not.toMatch(/SECRET|"Hm[",]/);
});

test.for<Rule>([
  { rule: 'reasoning with each answer', reply: deepSeek('Hm'), refusals: 1 },
  { rule: 'a signature with each call', reply: gemini, refusals: 1 },
  { rule: 'no user behind a tool', reply: mistral, refusals: 2 },
  { rule: 'signed thinking only', reply: claude, refusals: 1 },
])(
  'a turn stopped at a tool goes on with a provider that wants $rule',
  async ({ reply, refusals }) => {
    const first = await playProvider(deepSeek('Hm'));
    const second = await playProvider(reply);
    // The tool cancels its own turn while it runs. `id` is declared further down, which works
    // because this function is not called before the first message.
    const agent = testAgent(opened, () => {
      agent.sessions.cancel(id);
      return 'Half';
    });
    const id = agent.newSession(await agent.addProvider(first.url));
    expect(await agent.say(id, 'Read it')).toBe('cancelled');
    // The new provider gets a conversation that the old one began, with a call whose turn has no
    // closing answer.
    store.update(id, { provider: await agent.addProvider(second.url, engineFor(reply)) });
    for (const text of ['Never mind', 'Thanks']) expect(await agent.say(id, text)).toBe('end_turn');
    expect(second.refused).toHaveLength(refusals ?? 0);
  },
);

test('a chat without tools keeps its earlier calls where their tools must be named, and gets tools again', async () => {
  // Earlier calls and results are only accepted together with a list of tools; all other rules are
  // those of `claude`.
  const played = await playProvider((body) => {
    const isCalled = /"tool_(use|result)"/.test(JSON.stringify(body.messages));
    return isCalled && !body['tools']
      ? refuse('Requests which include `tool_use` or `tool_result` blocks must define tools')
      : claude(body);
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url, 'anthropic'));
  await agent.say(id, 'Read it');
  // Kept to give the session its tools back later, after the part without them.
  const { extensions } = mustGet(store, id);
  store.update(id, { extensions: [] });
  // Empties the list in place, so that the refusal for the output limit is not counted below.
  played.refused.length = 0;
  // The first of these is refused for the missing tools. That is one of the three refusals counted
  // at the end.
  for (const text of ['Thanks', 'And now?']) expect(await agent.say(id, text)).toBe('end_turn');
  expect(JSON.stringify(played.accepted.at(-1))).toMatch(/Text of a.*Thanks.*And now/);
  store.update(id, { extensions });
  expect(await agent.say(id, 'Read it')).toBe('end_turn');
  // The last request has the call of the first turn and that of this one, so the old call was
  // neither lost nor doubled.
  expect(JSON.stringify(played.accepted.at(-1)).match(/"tool_use"/g)).toHaveLength(2);
  // The thoughts were bound to the other tools, twice.
  expect(played.refused).toHaveLength(3);
});

test('thinking that a changed system text made void is refused once, and new thinking goes back', async () => {
  const played = await playProvider(claude);
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url, 'anthropic'));
  await agent.say(id, 'Read it');
  played.refused.length = 0;
  // The system text is part of what `claude` signs, so all thoughts so far become void.
  agent.instructions = 'The user likes tea.';
  await agent.say(id, 'Thanks');
  agent.restart();
  await agent.say(id, 'Read it');
  expect(played.refused).toHaveLength(1);
  const starts = answers(played.accepted.at(-1)!).map(({ content }) => content[0].type);
  // The two answers from before the change have lost their thoughts and begin with the call and
  // the text. The two after it keep theirs, even over the restart.
  expect(starts).toEqual(['tool_use', 'text', 'thinking', 'thinking']);
});

/** Once asked to think, it wants a thought at the start of the running turn. */
function thinker(body: Body): Reply {
  // Tool results also come under the role of the user, so a message counts as said only if it has
  // some other block.
  const isSaid = ({ role, content }: Body['messages'][number]) =>
    role === 'user' && content.some(({ type }: { type: string }) => type !== 'tool_result');
  const turn = body.messages.slice(body.messages.findLastIndex(isSaid) + 1);
  // Undefined while the turn has no answer yet; such a request may ask for thinking freely.
  const start = turn[0]?.['content'][0].type;
  if (body['thinking'] && start && start !== 'thinking') {
    return refuse(`messages.1.content.0.type: Expected \`thinking\`, but found \`${start}\`.`);
  }
  const thought = { type: 'thinking', thinking: 'Hm', signature: 'S' };
  const call = { type: 'tool_use', id: 'c', name: 'files__read', input: {} };
  // Each call adds two messages, the answer and its result. With 0, 2 and 4 messages it calls
  // again, and with 6 it says "Done", so a turn has four accepted requests.
  const said = turn.length < 6 ? call : { type: 'text', text: 'Done' };
  const content = [...(body['thinking'] ? [thought] : []), said];
  return { whole: { type: 'message', content, stop_reason: 'end_turn' } };
}

test('a turn that was begun without thinking ends so after one refusal, and the next one thinks', async () => {
  const played = await playProvider(thinker);
  // Turns thinking on in the middle of the first turn, whose first answer has no thought. The next
  // request then asks for what `thinker` refuses.
  const agent = testAgent(opened, () => {
    store.update(id, { thinkingEffort: 'high' });
    return 'Text';
  });
  const id = agent.newSession(await agent.addProvider(played.url, 'anthropic'));
  for (const text of ['Read them all', 'Once more']) await agent.say(id, text);
  expect(played.refused).toHaveLength(1);
  const asked = played.accepted.map((body) => Boolean(body['thinking']));
  // The first turn keeps its four accepted requests without thinking although the setting has
  // changed; the new setting starts with the second turn.
  expect(asked).toEqual([...Array(4).fill(false), ...Array(4).fill(true)]);
});

test.for<[end: string, last: object, outcome: string, stop_reason?: string]>([
  ['its output limit', { type: 'thinking', thinking: 'Hm' }, 'end_turn', 'max_tokens'],
  ['a filter', { type: 'thinking', thinking: 'Hm', signature: 'S' }, 'refusal', 'refusal'],
])(
  'an answer that %s ended within a thought goes back without that thought',
  async ([, last, outcome, stop_reason]) => {
    const text = { type: 'text', text: 'Well' };
    const call = { type: 'tool_use', id: 'c', name: 'files__read', input: {} };
    const content = [text, call, last];
    const played = await playProvider(({ messages }) => {
      // Only the opening request gets the broken-off answer, with a thought as its last block.
      if (messages.length === 1) return { whole: { type: 'message', content, stop_reason } };
      const isOpen = messages.some(
        ({ role, content: blocks }) => role === 'assistant' && blocks.at(-1).type === 'thinking',
      );
      return isOpen
        ? refuse('messages.1: The final block in an assistant message cannot be `thinking`.')
        : { whole: { type: 'message', content: [text], stop_reason: 'end_turn' } };
    });
    const agent = testAgent(opened);
    const id = agent.newSession(await agent.addProvider(played.url, 'anthropic'));
    expect([await agent.say(id, 'Hi'), await agent.say(id, 'Go on')]).toEqual([
      outcome,
      'end_turn',
    ]);
    // No refusal is allowed, so the agent must leave the unfinished thought out by itself and not
    // wait to be told.
    expect(played.refused).toEqual([]);
  },
);

test('encrypted reasoning goes back to its model alone; with another key it is refused once', async () => {
  let key = 'FIRST';
  // Reads `key` with each request, so assigning it later changes the key of the running service.
  const played = await playProvider((body) => gpt(body, key));
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await agent.say(id, 'Read it');
  store.update(id, { model: 'another' });
  await agent.say(id, 'Read it');
  // Bodies with `messages` may be refused on the way to the newer form. A refused body without
  // them would mean that reasoning went to the wrong model.
  expect(played.refused.filter(({ messages }) => !messages)).toEqual([]);
  key = 'SECOND';
  played.refused.length = 0;
  for (const text of ['Thanks', 'Read it', 'Bye']) {
    await agent.say(id, text);
    agent.restart();
  }
  expect(played.refused).toHaveLength(1);
  // Three answers were made with the new key before "Bye": one to "Thanks" and two to "Read it",
  // the call and the text. Each brings its reasoning back.
  expect(JSON.stringify(played.accepted.at(-1)).match(/SECOND of another/g)).toHaveLength(3);
});

test('calls that were signed with another key are refused once; thoughts and new signatures go back', async () => {
  let key = 'FIRST';
  const played = await playProvider((body) => {
    const answer = gemini(body, key);
    // Streamed pieces come as an array and get a thought in front; refusals are objects and pass
    // unchanged.
    return Array.isArray(answer) ? [...deltas({ reasoning_content: 'Hm' }), ...answer] : answer;
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  for (const text of ['Read it', 'Read it']) await agent.say(id, text);
  key = 'SECOND';
  played.refused.length = 0;
  for (const text of ['Read it', 'Read it', 'Bye']) {
    await agent.say(id, text);
    agent.restart();
  }
  expect(played.refused).toHaveLength(1);
  const last = played.accepted.at(-1)!;
  // Only calls carry a signature, and two were made since the key changed, one for each "Read it".
  expect(JSON.stringify(last).match(/SECOND/g)).toHaveLength(2);
  // A set shows that every answer has the same thought: one answer without it would add undefined.
  // The void signatures may go, but not the thoughts beside them.
  expect(new Set(answers(last).map((answer) => answer['reasoning_content']))).toEqual(
    new Set(['Hm']),
  );
});

test('a lesson holds for one model and a day, and a change that did not help is none', async () => {
  let isBroken = true;
  const played = await playProvider((body) => {
    // Names a field that the agent can leave out, but refuses the request without it too, so that
    // change does not help.
    if (isBroken) return refuse('Cannot handle stream_options right now');
    return body['model'] === 'm' ? mistral(body) : usual(body);
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await expect(agent.say(id, 'Hi')).rejects.toThrow('Cannot handle stream_options');
  isBroken = false;
  played.refused.length = 0;
  await agent.say(id, 'Hi');
  // Proves that nothing was learned from the outage. Had the agent kept leaving out the field,
  // `mistral` would have had nothing to refuse here.
  expect(played.refused).toHaveLength(1);

  store.update(id, { model: 'another' });
  await agent.say(id, 'Hi');
  // The other model still gets the field, since the lesson was learned for "m" only.
  expect(played.accepted.at(-1)).toHaveProperty('stream_options');

  store.update(id, { model: 'm' });
  // Moves the clock 25 hours on, one more than a lesson lasts. Only `Date` is faked, so real
  // timers keep running for the requests.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await agent.say(id, 'Hi');
  // The second refusal shows that the lesson had expired and was learned again.
  expect(played.refused).toHaveLength(2);
});
