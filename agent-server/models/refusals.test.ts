/*
 * Plays whole chats against a scripted provider whose reply is a function of the request body, and
 * checks that a refused request leads to one that is accepted, or to a fault told in plain words.
 * Most tests share one path: start the provider, build an agent on the shared store, open a
 * session, say something, then look at the stored messages and at what the provider refused or
 * accepted. One store serves the whole file, so tests keep apart by session id. Two tables near
 * the end skip the chat and pass error bodies straight through describeFailure and toModelError.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { textOf, type Notice } from '../sessions/messages.ts';
import { openTestStore } from '../sessions/testSessions.ts';
import { describeFailure, toModelError } from './refusals.ts';
import {
  deltas,
  refuse,
  playProvider,
  readCall,
  testAgent,
  type Body,
  type Reply,
} from './testProvider.ts';

/**
 * Opened once for all tests. testAgent gets the same object, so reading the store directly shows
 * what the agent wrote.
 */
const opened = openTestStore();
const { store } = opened;

/**
 * Patterns run over the JSON text of the body. A pattern such as '"tools":' finds the key itself,
 * since quotes inside a message would be escaped, and `.*` can span the whole request because line
 * breaks are escaped too.
 */
const holds = (body: Body, words: string | RegExp) => new RegExp(words).test(JSON.stringify(body));
/**
 * Looks at the last message alone. Once a tool's answer stands last, this turns false and the
 * scripted model ends the turn with 'Done' instead of calling again.
 */
const wantsCall = ({ messages }: Body) => JSON.stringify(messages.at(-1)).includes('Read it');
/** Writes its calls as text when the request names no tools. */
function usual(body: Body) {
  if (!wantsCall(body)) return deltas({ content: 'Done' });
  const inText = '<tool_call>{"name":"files__read","input":{"path":"a"}}</tool_call>';
  // The same call in two forms, so a chat whose tools were refused can still reach the tool
  // through plain text.
  return deltas(body['tools'] ? { tool_calls: [readCall()] } : { content: inText });
}
/**
 * Holds no state: it refuses for as long as the words are in the request, so the chat goes on only
 * if they are really left out. Compare atFirst, which gives in by itself.
 */
const refuseIf =
  (words: string | RegExp, message: string, status = 400) =>
  (body: Body) =>
    holds(body, words) ? { status, body: { error: { message } } } : usual(body);

const picture = (data = 'iVBORw0KGgo=', mimeType = 'image/png') =>
  ({ type: 'image', data, mimeType }) as const;

/** Refuses once with each of these, then answers. */
function atFirst(...refusals: Reply[]) {
  // shift() empties the list that the closure holds, so a reply built this way works for one run:
  // after the last refusal it answers as usual for good.
  return (body: Body) => refusals.shift() ?? usual(body);
}

/** This provider wants words for each failure, and looks into each picture. */
function strict(body: Body): Reply {
  const parts = body.messages.flatMap(({ content }) => content);
  // A failed tool result needs a first text that is not empty; a missing content, an empty list
  // and an empty text are all refused alike.
  if (parts.some(({ is_error, content }) => is_error && !content?.[0]?.text)) {
    return refuse('messages.2: content cannot be empty if `is_error` is true');
  }
  // Goes by the declared type, not by the data: a picture passes as image/jpeg and nothing else.
  // The row that uses this expects no refusal, so the type has to be put right before the first
  // request.
  const isFalse = parts.some(({ source }) => source && source.media_type !== 'image/jpeg');
  if (isFalse)
    return refuse('The image was specified using image/png but appears to be image/jpeg');
  const call = { type: 'tool_use', id: 'c', name: 'files__read', input: { path: 'a' } };
  const content = [wantsCall(body) ? call : { type: 'text', text: 'Done' }];
  // The stop reason stays 'end_turn' even when the content is a call, so the call has to be
  // noticed from the content itself.
  return { whole: { type: 'message', content, stop_reason: 'end_turn' } };
}

/**
 * A stream of one chunk that ends at once. With the default delta it carries no text, so nothing
 * of an answer has been shown when the reason arrives.
 */
const ending = (finish_reason: string, delta = {}) => [{ choices: [{ delta, finish_reason }] }];
const claudeRefuses = { type: 'message', content: [], stop_reason: 'refusal' };

/** What stands in an answer that is none. */
const filters: { filter: string; answer: Reply; engine?: 'anthropic'; isSeen?: true }[] = [
  { filter: 'Claude', answer: { whole: claudeRefuses }, engine: 'anthropic' },
  { filter: 'Gemini', answer: ending('content_filter: PROHIBITED_CONTENT') },
  ...['SAFETY', 'prohibited_content', 'RECITATION', 'refusal'].map((reason) => ({
    filter: `a relay (${reason})`,
    answer: ending(reason),
  })),
  {
    filter: 'MiniMax',
    answer: [{ base_resp: { status_code: 1026, status_msg: 'input new_sensitive' } }],
  },
  { filter: 'GLM', answer: [{ error: { code: '1301', message: '系统检测到不安全内容' } }] },
  {
    filter: 'Qwen',
    answer: [{ error: { code: 'data_inspection_failed', message: 'Output data may contain …' } }],
  },
  {
    filter: 'Qwen, behind thoughts',
    isSeen: true,
    answer: [
      { choices: [{ delta: { reasoning_content: 'Hm' } }] },
      { error: { code: 'data_inspection_failed', message: 'Output data may contain …' } },
    ],
  },
];

function gemma(body: Body): Reply {
  // The system role is tested before the tools, so a request with both hears of the first fault
  // alone and has to learn the second from a further refusal.
  const hasSystem = body.messages[0]?.['role'] === 'system';
  const part = hasSystem ? 'Developer instruction' : body['tools'] && 'Function calling';
  if (part) return refuse(`${part} is not enabled for models/gemma-3-27b-it`);
  // Leaving the system message out is not enough: its text must turn up elsewhere in the request,
  // or this refuses again.
  return holds(body, 'You can use tools') ? usual(body) : refuse('The system text is missing.');
}

/**
 * One chat that meets a refusal. What a row leaves out is filled in by the test: it says 'Look',
 * sends no pictures and expects one refusal.
 */
interface Row {
  refusal: string;
  reply: (body: Body) => Reply;
  engine?: 'anthropic' | 'ollama';
  /**
   * The exact text 'Read it' makes the scripted model call a tool, and the test then demands a
   * tool result in the chat; with other texts it demands that there is none.
   */
  says?: string;
  pictures?: ReturnType<typeof picture>[];
  otherTools?: string[];
  /** What the tool answers. */
  read?: string | Error;
  /** The first message itself is what is refused. */
  fails?: RegExp;
  /** What the user is told. */
  told?: RegExp;
  /**
   * Refused requests over the whole chat, the turn after the restart included. Rows whose refusal
   * comes inside an answer expect 0, as the request itself was taken.
   */
  refusals?: number;
}

test.for<Row>([
  {
    refusal: 'a server that knows only text',
    reply: refuseIf('image_url', 'messages[1]: unknown variant `image_url`, expected `text`'),
    pictures: [picture()],
    told: /看不了图片/,
  },
  {
    refusal: 'no place for pictures, as a fault of the server',
    reply: refuseIf('image_url', 'image input is not supported - hint: provide the mmproj', 500),
    pictures: [picture()],
    told: /看不了图片/,
  },
  {
    refusal: 'one picture',
    reply: refuseIf('image_url', 'Could not process image'),
    pictures: [picture()],
    told: /没有接受对话中的图片/,
  },
  {
    refusal: 'a picture, without a word about it',
    reply: refuseIf('image_url', 'Bad request'),
    pictures: [picture()],
    told: /没有接受对话中的图片/,
  },
  {
    refusal: 'too much at once',
    reply: refuseIf(/(data:image.*){2}/, 'Request Entity Too Large', 413),
    pictures: [picture(), picture('iVBORw0KGgoA')],
    told: /没有接受对话中的图片/,
  },
  {
    refusal: 'what the user said',
    reply: refuseIf('BAD', 'Output data may contain inappropriate content.'),
    says: 'BAD',
    fails: /inappropriate/,
    told: /没有接受之前的一条消息/,
    refusals: 2,
  },
  {
    refusal: 'what a tool answered',
    reply: refuseIf('BAD', 'Content Exists Risk'),
    says: 'Read it',
    read: 'BAD',
    told: /没有接受工具返回的内容/,
  },
  ...(
    [
      ['xAI', 403, 'Content violates usage guidelines. Team: t, API key ID: k, Model: m'],
      ['StepFun', 451, 'censorship_blocked'],
      ['OpenAI', 400, "Invalid prompt: we've limited access to this content for safety reasons."],
    ] as const
  ).map(([filter, status, message]) => ({
    refusal: `what the user said, by ${filter}`,
    reply: refuseIf('BAD', message, status),
    says: 'BAD',
    fails: /没有通过.*审核/,
    told: /没有接受之前的一条消息/,
    refusals: 2,
  })),
  ...filters.flatMap(({ filter, answer, engine, isSeen }) => {
    // An answer has to come in the form of the engine under test, so the anthropic rows fall back
    // to strict and the others to usual.
    const reply = (body: Body) => {
      if (holds(body, 'BAD')) return answer;
      return engine ? strict(body) : usual(body);
    };
    const row = { reply, ...(engine && { engine }), refusals: 0 };
    const fails = /没有通过.*审核.*修改消息/;
    // Here the tool's answer is what the filter objects to, so the first turn is expected to
    // succeed without it. The user's own words are different: that turn fails and asks for another
    // message.
    const read = { says: 'Read it', read: 'BAD', told: /没有接受工具返回的内容/ };
    const said = { says: 'BAD', fails, told: /没有接受之前的一条消息/ };
    // Two rows for each filter. Where thoughts were streamed before the error (isSeen), the tool
    // row is expected to fail in its first turn as well, and to recover in the next.
    return [
      {
        ...row,
        ...read,
        ...(isSeen && { fails }),
        refusal: `what a tool answered, within an answer, by ${filter}`,
      },
      { ...row, ...said, refusal: `what the user said, within an answer, by ${filter}` },
    ];
  }),
  {
    refusal: 'tools',
    reply: refuseIf(
      '"tools":',
      'registry.ollama.ai/library/llama3.2-vision does not support tools',
    ),
    says: 'Read it',
    told: /改用文字调用工具/,
  },
  {
    refusal: 'tools, as a fault of the server',
    reply: refuseIf('"tools":', 'tools param requires --jinja flag', 500),
    says: 'Read it',
    told: /改用文字调用工具/,
  },
  {
    refusal: 'the system text, then tools',
    reply: gemma,
    says: 'Read it',
    told: /改用文字调用工具/,
    refusals: 3,
  },
  {
    refusal: 'what one tool says of itself',
    reply: refuseIf('odd__look', "Invalid schema for function 'odd__look': 'x' is not valid."),
    otherTools: ['odd__look', 'odd__see'],
    says: 'Read it',
    told: /少了 1 个，来自扩展 odd/,
  },
  {
    refusal: 'more than 128 tools, of which our own and the latest stay',
    // Being short enough does not suffice: developer__shell stands last among the other tools, so
    // a cut that kept the first 128 would be refused again. The 251 other names and one tool of
    // the agent's own make 252, and 252 − 128 gives the 124 that the notice names. The length is
    // read without a check, so requests must keep their tools here.
    reply: (body) =>
      body['tools'].length > 128 || !holds(body, 'developer__shell')
        ? refuse("Invalid 'tools': array too long. Expected an array with maximum length 128.")
        : usual(body),
    otherTools: [
      ...Array.from({ length: 250 }, (_, at) => `old${at % 5}__t${at}`),
      'developer__shell',
    ],
    says: 'Read it',
    told: /少了 124 个，来自扩展 old0、old1、old2/,
  },
  {
    refusal: 'everything for a moment',
    reply: atFirst(
      { status: 503, body: { error: { message: 'Loading model', type: 'unavailable_error' } } },
      { status: 429, body: { error: { message: 'Slow' } }, headers: { 'retry-after-ms': '2100' } },
    ),
    refusals: 2,
  },
  {
    refusal: 'the call that its model wrote',
    reply: atFirst({
      status: 400,
      body: { error: { code: 'tool_use_failed', message: 'Failed to call a function.' } },
    }),
    says: 'Read it',
  },
  ...['function_call_filter: MALFORMED_FUNCTION_CALL', 'network_error'].map((finish_reason) => ({
    refusal: `its own answer, with ${finish_reason}`,
    reply: atFirst([{ choices: [{ index: 0, delta: {}, finish_reason }] }]),
    refusals: 0,
  })),
  {
    refusal: 'a JPEG that is called a PNG, and a failure without a word',
    reply: strict,
    engine: 'anthropic',
    says: 'Read it',
    read: new Error(''),
    pictures: [picture('/9j/4AAQSkZJRg==')],
    refusals: 0,
  },
])('a chat goes on after a refusal of $refusal', async (row) => {
  const { reply, engine, says = 'Look', pictures = [], refusals = 1 } = row;
  const played = await playProvider(reply);
  // An Error is returned here, not thrown; a row uses one with an empty message to play a failure
  // without words.
  const agent = testAgent(opened, () => row.read ?? 'Text');
  agent.otherTools = row.otherTools ?? [];
  const id = agent.newSession(await agent.addProvider(played.url, engine));
  // Not awaited yet, because the row decides whether this first turn must reject or end normally.
  const begun = agent.say(id, says, ...pictures);
  if (row.fails) await expect(begun).rejects.toThrow(row.fails);
  else expect(await begun).toBe('end_turn');
  // Taken before the later turns and compared at the end: a cure may change what is sent, but
  // never the stored message of the user.
  const stored = JSON.stringify(store.messages(id)[0]);

  // The refused content is still in the history, so these turns show that the chat is not stuck on
  // it. They run one after the other, since each awaits its answer.
  for (const text of ['And now?', 'Thanks']) expect(await agent.say(id, text)).toBe('end_turn');
  expect(textOf(store.messages(id).at(-1)!)).toBe('Done');
  const called = store
    .messages(id)
    .some(({ parts }) => parts.some(({ type }) => type === 'tool_result'));
  expect(called).toBe(says === 'Read it');
  // What was refused once is not sent again, by another process neither.
  agent.restart();
  expect(await agent.say(id, 'Bye')).toBe('end_turn');
  // Counted over all four turns. Had a turn, or the restarted agent, forgotten what was learned,
  // the provider would have refused once more and the count would be too high.
  expect(played.refused).toHaveLength(refusals);
  expect(JSON.stringify(store.messages(id)[0])).toBe(stored);
  const notices = store
    .messages(id)
    .flatMap(({ parts }) => parts.filter((part): part is Notice => part.type === 'notice'));
  // Without an expected text, `row.told?.test` yields undefined and the filter drops everything,
  // which fits the 0 below.
  const told = notices.map(({ text }) => text).filter((text) => row.told?.test(text));
  // Exactly one notice over the whole chat: the user is told when something is first left out, not
  // again in each turn.
  expect(told).toHaveLength(row.told ? 1 : 0);
});

// 'constructor' is inherited by plain objects, so a lookup by message text in such an object would
// find a value though nothing was ever recorded under it.
test('a message that is the name of something built in is answered without a notice', async () => {
  const played = await playProvider(usual);
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await agent.say(id, 'constructor');
  expect(store.messages(id).map(textOf)).toEqual(['constructor', 'Done']);
});

// Each row gives the texts said to the first model and a pattern for the last request to the
// second. In the third row both the user's words and the tool's answer are refused.
test.for<[place: string, says: string[], left: RegExp]>([
  ['in the last turn', ['Fine', 'a BAD word'], /Fine.*left out.*And now/],
  ['before the last turn', ['a BAD word', 'Fine'], /left out.*And now/],
  ['in both', ['a BAD word', 'Read it'], /left out.*And now/],
])('what another model took %s is left out for one that refuses it', async ([, says, left]) => {
  // Model 'm' takes everything, so the bad words get into the history unhindered; any other model
  // filters them. `at(-2)` depends on the order of the filters table: it picks the error that
  // comes with no thoughts before it.
  const played = await playProvider((body) =>
    body['model'] !== 'm' && holds(body, 'BAD') ? filters.at(-2)!.answer : usual(body),
  );
  const agent = testAgent(opened, () => 'BAD');
  const id = agent.newSession(await agent.addProvider(played.url));
  for (const text of says) await agent.say(id, text);
  store.update(id, { model: 'another' });
  // Emptied in place, so the limit below counts the requests of the 'And now?' turn alone.
  // Filtered ones are among them, because their refusal comes inside an accepted request.
  played.accepted.length = 0;
  expect(await agent.say(id, 'And now?')).toBe('end_turn');
  expect(played.accepted.length).toBeLessThanOrEqual(3);
  expect(await agent.say(id, 'Thanks')).toBe('end_turn');
  // Checked on the 'Thanks' request, one turn later, so the replacement must have lasted and the
  // question after it must still be there.
  expect(holds(played.accepted.at(-1)!, left)).toBe(true);
});

test('half an answer that a filter has ended is told, and its chat goes on', async () => {
  const played = await playProvider((body) => {
    if (!holds(body, 'BAD')) return usual(body);
    // The first request holds at most two messages and gets 'Half' before the filter ends it.
    // Later ones that still hold the word get an empty end.
    return ending('content_filter', body.messages.length > 2 ? {} : { content: 'Half' });
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  // The turn resolves with 'refusal' rather than rejecting, as part of an answer has already
  // arrived. That part stays stored, with a notice of the failure after it.
  expect(await agent.say(id, 'BAD')).toBe('refusal');
  const [answer, notice] = store.messages(id).slice(-2);
  expect([textOf(answer!), notice?.parts]).toMatchObject(['Half', [{ failure: 'model' }]]);
  expect(await agent.say(id, 'Go on')).toBe('end_turn');
  expect(textOf(store.messages(id).at(-1)!)).toBe('Done');
});

test('a filter is answered at once by a model that finds old signatures void, too', async () => {
  // The signature is simply the model's name, so a request shows whose signature it still carries.
  const sign = (model: string) => ({ extra_content: { google: { thought_signature: model } } });
  const played = await playProvider((body) => {
    const { model } = body as { model?: string };
    if (model === 'm')
      return wantsCall(body) ? deltas({ tool_calls: [readCall('a', sign('m'))] }) : usual(body);
    // Tested before the filter, so after the change of model a single turn has to get past two
    // different refusals: first the old signature, then the tool's answer.
    if (holds(body, '"thought_signature":"m"')) return refuse('Thought signature is not valid.');
    return holds(body, 'BAD') ? ending('content_filter: PROHIBITED_CONTENT') : usual(body);
  });
  const agent = testAgent(opened, () => 'BAD');
  const id = agent.newSession(await agent.addProvider(played.url));
  await agent.say(id, 'Read it');
  store.update(id, { model: 'another' });
  expect(await agent.say(id, 'Thanks')).toBe('end_turn');
  expect(textOf(store.messages(id).at(-1)!)).toBe('Done');
});

test('a message that a filter refused and took the second time stays with its task', async () => {
  // The last filter sends a thought before its error, so the first try fails visibly instead of
  // being repeated unseen. After that one answer the provider takes the same words.
  const played = await playProvider(atFirst(filters.at(-1)!.answer));
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await expect(agent.say(id, 'Read it')).rejects.toThrow(/没有通过.*审核/);
  expect(await agent.say(id, 'Read it')).toBe('end_turn');
  // toMatchObject also compares the length of a list, so there are exactly four messages: the text
  // was said twice but stands in one user message, and it is not replaced by a note that something
  // was left out.
  expect(played.accepted.at(-1)!.messages).toMatchObject([
    { role: 'system' },
    { role: 'user', content: expect.stringContaining('Read it') },
    { role: 'assistant' },
    { role: 'tool' },
  ]);
});

// Each refusal hints at many things that could be left out one by one, which without a limit would
// cost a request apiece.
test.for<[refusal: string, reply: Reply]>([
  ['one tool after another', refuse("Invalid 'tools[0].function': bad schema")],
  [
    'each field that may be left out',
    refuse('tools[0], reasoning_effort, stream_options, max_completion_tokens, reasoning_content'),
  ],
  ['any length, without a word about the limit', refuse('context length exceeded')],
  ['any size', { status: 413, body: {} }],
  ['tools, in each interface that it names', refuse('Function tools: use /v1/responses instead.')],
])('a refusal of %s costs no more than ten requests, in a long chat too', async ([, refusal]) => {
  let isBroken = false;
  // While broken, the provider gives the same refusal whatever the request leaves out, so no cure
  // can work and only the limit ends the search.
  const played = await playProvider((body) => (isBroken ? refusal : usual(body)));
  const agent = testAgent(opened);
  agent.otherTools = Array.from({ length: 20 }, (_, at) => `more${at}__look`);
  const id = agent.newSession(await agent.addProvider(played.url));
  // Three turns of 80,000 characters each, with a different picture every time, give the search
  // plenty of old content to shorten or drop.
  for (const end of ['A', 'B', 'C']) {
    await agent.say(id, 'word '.repeat(16_000), picture(`iVBORw0KGgo${end}`));
  }
  isBroken = true;
  // Done twice with new pictures, so the limit has to hold again after an earlier search has
  // failed.
  for (const end of ['D', 'E']) {
    played.refused.length = 0;
    const pictures = [picture(`iVBORw0KGgo${end}`), picture(`iVBORw0KGgoA${end}`)];
    await expect(agent.say(id, 'And now?', ...pictures)).rejects.toThrow();
    expect(played.refused.length).toBeLessThanOrEqual(10);
  }
  isBroken = false;
  // The failed searches must not have spoiled the session: once the provider recovers, the same
  // chat goes on.
  expect(await agent.say(id, 'Thanks')).toBe('end_turn');
});

test('waiting for a busy provider uses up no try, and the last refusal is nobody’s to cure', async () => {
  // Just two replies are prepared, so a third request would find none.
  const replies: Reply[] = [
    { status: 429, body: { error: { message: 'Slow' } } },
    refuse('stream_options, image_url'),
  ];
  const played = await playProvider(() => replies.shift()!);
  const agent = testAgent(opened);
  const { engine } = await agent.providers.choose(await agent.addProvider(played.url), 'm');
  const said = [{ type: 'text' as const, text: 'Hi' }, picture()];
  const messages = [{ role: 'user' as const, parts: said }];
  // Both calls below share this one `tries` object. If the 429 used up the single try, the second
  // call would start with none left.
  const request = { model: 'm', system: '', messages, tools: [], tries: { left: 1 } };
  const ask = async () => {
    // Returning at the first event also closes the stream. Calling the engine directly keeps the
    // chat's own handling out of the test.
    for await (const event of engine.stream(request, AbortSignal.timeout(60_000))) return event;
    return undefined;
  };
  await expect(ask()).rejects.toMatchObject({ kind: 'temporary', details: { isBusy: true } });
  await expect(ask()).rejects.toMatchObject({ kind: 'other', details: {} });
  // One request per call: the second refusal names two things to leave out, yet it is passed on
  // instead of being answered with another request.
  expect(played.refused).toHaveLength(2);
});

test('where a request may hold only some pictures, the latest message keeps all of its own', async () => {
  const played = await playProvider(refuseIf(/(data:image.*){4}/, 'Too many images: at most 3'));
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  const [one, two, three, four] = ['A', 'B', 'C', 'D'].map((end) => picture(`iVBORw0KGgo${end}`));
  // Two pictures pass. The next message brings the total to four, which is refused, and the
  // request that is then accepted holds C and D: both older pictures go, although three would have
  // been allowed.
  await agent.say(id, 'Look', one!, two!);
  await agent.say(id, 'Compare these', three!, four!);
  expect(JSON.stringify(played.accepted.at(-1)).match(/(?<=Ggo)[A-D]/g)).toEqual(['C', 'D']);
});

/**
 * The dates in the table count from here: 03:30 GMT is 1,800 seconds later, and so is NOW +
 * 1,800,000 milliseconds.
 */
const NOW = Date.parse('2026-01-02T03:00:00Z');

// The wait may stand in a header, in the message or deep in the error. A reset time counts only
// when nothing remains: with '0' left, 6m0s gives 360 seconds, with '9' left it gives no wait. In
// a text, 1m47.5s is 60 + 47.5 = 107.5 seconds.
test.for<[headers: Record<string, string>, error: object, seconds: number | undefined]>([
  [{ 'retry-after': '17' }, {}, 17],
  [{ 'retry-after': 'Fri, 02 Jan 2026 03:30:00 GMT' }, {}, 1_800],
  [{ 'x-ratelimit-remaining-tokens': '0', 'x-ratelimit-reset-tokens': '6m0s' }, {}, 360],
  [{ 'x-ratelimit-remaining-tokens': '9', 'x-ratelimit-reset-tokens': '6m0s' }, {}, undefined],
  [{}, { message: 'Rate limit reached for m. Please try again in 1m47.5s.' }, 107.5],
  [{}, { message: 'Rate limited, please try again after 30 seconds' }, 30],
  [{}, { details: [{ '@type': 'QuotaFailure' }, { retryDelay: '47s' }] }, 47],
  [{}, { metadata: { headers: { 'X-RateLimit-Reset': String(NOW + 1_800_000) } } }, 1_800],
])('a limit with %j and %j is over after %d seconds', ([headers, error, seconds]) => {
  // Dates are compared with the present, so the clock must stand still before the failure is
  // described. Only Date is replaced; timers keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: NOW });
  onTestFinished(() => void vi.useRealTimers());
  const endpoint = { url: 'https://a.example', headers: {} };
  const failure = describeFailure({ error }, 429, endpoint, new Headers(headers));
  const refusal = toModelError(failure);
  expect(refusal).toMatchObject({ kind: 'temporary', details: { isBusy: true } });
  // An undefined wait passes through the `&&` unchanged; otherwise seconds become milliseconds, so
  // 107.5 is 107,500.
  expect(refusal.details.waitMs).toBe(seconds && seconds * 1_000);
});

// Several rows depend on the order of checks in toModelError. 'Allocated quota exceeded' has a
// code for missing credits, but a 429 with words of a minute's limit is looked at first and is
// temporary. 'Limit 30000, Requested 342389' also speaks of a minute, yet counts as too long,
// since no wait would make that request fit. A limit per day is 'other' even where a wait of 47s
// is named.
test.for<[status: number, error: object, meaning: string]>([
  [429, { code: 'insufficient_quota', message: 'You exceeded your current quota' }, 'credits'],
  [429, { code: 'insufficient_quota', message: 'Allocated quota exceeded' }, 'temporary'],
  [
    429,
    {
      code: 'insufficient_quota',
      message: 'You exceeded your current quota. See: https://help.example/error-code#token-limit',
    },
    'temporary',
  ],
  [429, { code: '1113', message: 'Recharge' }, 'credits'],
  [403, { code: 'billing_blocked', message: '当前计费账户不可用，请切换计费账户。' }, 'credits'],
  [429, { message: 'Please retry in 47s. Limit: GenerateRequestsPerDayPerProject' }, 'other'],
  [
    429,
    {
      message: 'You exceeded your current quota. Please retry in 47s.',
      details: [{ violations: [{ quotaId: 'GenerateRequestsPerDayPerProjectPerModel-FreeTier' }] }],
    },
    'other',
  ],
  [429, { message: 'Request too large for m on TPM: Limit 30000, Requested 342389' }, 'context'],
  [413, { message: 'Request Entity Too Large' }, 'context'],
  [400, { code: 'tool_use_failed', message: 'Failed to call a function.' }, 'temporary'],
  [200, { code: 1002, message: 'Slower' }, 'temporary'],
  [403, { message: 'Your input was flagged. Your account may be suspended.' }, 'content'],
  [400, { message: 'input new_sensitive' }, 'content'],
  [404, { message: 'No such model. Names are case-sensitive.' }, 'other'],
  [400, { message: '模型名称大小写敏感' }, 'other'],
  [403, { message: 'Your account has been flagged for potential abuse.' }, 'other'],
  [403, { message: 'Your team was suspended: it violates our usage guidelines.' }, 'other'],
  [403, { message: '您的账号因违规已被封禁' }, 'other'],
])('%d %j is %s', ([status, error, meaning]) => {
  const failure = describeFailure({ error }, status, { url: 'https://a.example', headers: {} });
  const { kind, details } = toModelError(failure);
  // Refused content has the kind 'other', so it is told apart by its details first; otherwise it
  // would look the same as the rows where the account itself is refused.
  expect(details.refused === 'content' ? 'content' : kind).toBe(meaning);
});

// The provider accepts these requests and puts the fault inside the answer, at times after half of
// the text.
test.for<[name: string, answer: Reply, fault: RegExp]>([
  [
    'a number of the maker',
    {
      whole: {
        choices: null,
        base_resp: { status_code: 1008, status_msg: 'insufficient balance' },
      },
    },
    /insufficient balance.*充值/,
  ],
  ['a record without an answer', { whole: { code: 20012, message: 'No such model' } }, /No such/],
  [
    'an error beside half an answer',
    [
      { choices: [{ delta: { content: 'Half' } }] },
      { choices: [{ error: { message: 'Upstream' } }] },
    ],
    /Upstream/,
  ],
  [
    'half an answer for want of machines',
    [{ choices: [{ delta: { content: 'Half' }, finish_reason: 'insufficient_system_resource' }] }],
    /中断了/,
  ],
])('%s inside an answer is told as what it says', async ([, answer, fault]) => {
  // The same answer comes to each request, so trying again does not help and the fault must reach
  // the user.
  const played = await playProvider(() => answer);
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  // These turns reject even after 'Half' has arrived, unlike an answer cut short by a filter,
  // which ends as 'refusal'.
  await expect(agent.say(id, 'Hi')).rejects.toThrow(fault);
});
