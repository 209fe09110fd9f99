/*
 * Plays whole conversations of a test agent against a scripted provider, and checks which requests
 * that provider accepted or refused. `modelWith` builds a provider that refuses what passes a
 * token limit, answers requests for a summary itself and leaves the others to the test. Many tests
 * look for the task, or for numbered facts, in the recorded requests to see what survived a
 * summary. One store serves them all, so each test opens sessions of its own.
 */
import { expect, test, vi } from 'vitest';
import {
  deltas,
  playProvider,
  readCall,
  refuse,
  testAgent,
  type Body,
  type Reply,
} from '../models/testProvider.ts';
import { SUMMARY_GUARD } from '../prompts/templates.ts';
import { openTestStore } from '../sessions/testSessions.ts';

const opened = openTestStore();
const TASK = 'Rename the blue widgets';

/**
 * The guard text at the end of the first message tells a summary request from a step of a turn.
 */
const isSummaryRequest = ({ messages }: Body) => messages[0]?.['content'].endsWith(SUMMARY_GUARD);
/**
 * The set drops repeats, so a fact found in the summary and in a quoted result counts once. The
 * pattern takes one digit, enough for the files 0 to 7.
 */
const factsIn = (body: Body) => [...new Set(JSON.stringify(body.messages).match(/Fact \d/g) ?? [])];
const listFacts = (body: Body) => factsIn(body).join(', ');
/** Takes `count` steps, each of which reads a file. */
function readFiles(count: number) {
  // Kept across requests, so the steps go on after a summary, and each step's number becomes the
  // path of its file.
  let step = 0;
  return () => deltas(step < count ? { tool_calls: [readCall(`${step++}`)] } : { content: 'Done' });
}
const knowsTask = (body: Body) => JSON.stringify(body).includes(TASK);

/** Counts more tokens than the agent estimates. Its summary names the task only if it saw it. */
function modelWith(
  limit: number,
  refusal: string,
  answer: (body: Body) => object[],
  summarise = (body: Body): string => (knowsTask(body) ? `Wanted: ${TASK}` : 'Nothing'),
) {
  return playProvider((body): Reply => {
    // A body of about 115,200 characters makes 32,000 tokens here. The check comes before the
    // answer, so a refused request uses up no step.
    const tokens = Math.ceil(JSON.stringify(body).length / 3.6);
    if (tokens > limit) return refuse(refusal);
    const events = isSummaryRequest(body) ? deltas({ content: summarise(body) }) : answer(body);
    return [...events, { usage: { prompt_tokens: tokens, completion_tokens: 10 } }];
  });
}

// The long turn makes 13 calls: 13 times 40,000 characters of results are 520 KB, and 13 times
// 50,000 characters of arguments are 650 KB.
test.for([
  { work: 'reads 520 KB', before: [TASK], path: 'a', result: 'code '.repeat(8_000) },
  {
    work: 'reads 520 KB for an earlier task',
    before: [TASK, 'Yes'],
    path: 'a',
    result: 'code '.repeat(8_000),
  },
  { work: 'writes 650 KB', before: [TASK], path: 'code '.repeat(10_000), result: 'Written' },
])('the task is known during and after a turn that $work', async ({ before, path, result }) => {
  let callsLeft = 0;
  const played = await modelWith(128_000, 'context_length_exceeded', () =>
    deltas(callsLeft-- > 0 ? { tool_calls: [readCall(path)] } : { content: 'Done' }),
  );
  const agent = testAgent(opened, () => result);
  const id = agent.newSession(await agent.addProvider(played.url));
  for (const text of before) {
    // The count falls with each ordinary answer and ends below zero, so it is set anew for each
    // text; only the last one gets the long work.
    callsLeft = text === before.at(-1) ? 13 : 0;
    expect(await agent.say(id, text)).toBe('end_turn');
  }
  expect(await agent.say(id, 'go on')).toBe('end_turn');
  expect(played.accepted.at(-1)?.messages.at(-1)?.['content']).toContain('go on');
  expect(played.accepted.filter((body) => !knowsTask(body)).length).toBe(0);
  expect(played.accepted.filter(isSummaryRequest).length).toBeLessThanOrEqual(2);
  expect(played.refused.length).toBe(0);
});

test.for([
  { window: 'a named one', refusal: "This model's maximum context length is 32000 tokens." },
  { window: 'an unnamed one', refusal: 'Prompt exceeds max length' },
])('what a turn has read outlives $window that holds half of it', async ({ refusal }) => {
  // Eight results of some 28,000 characters come to about 62,000 tokens, twice the window. They
  // cannot all stand in one request, so earlier facts must come through the summaries that
  // `listFacts` writes.
  const played = await modelWith(32_000, refusal, readFiles(8), listFacts);
  const agent = testAgent(opened, (path) => `Fact ${String(path)}. ${'word '.repeat(5_600)}`);
  await agent.say(agent.newSession(await agent.addProvider(played.url)), TASK);
  expect(factsIn(played.accepted.at(-1)!)).toHaveLength(8);
});

test('what one request cannot take is summarised in two', async () => {
  const large = await modelWith(128_000, '', readFiles(8));
  const small = await modelWith(32_000, 'Prompt exceeds max length', readFiles(0), listFacts);
  const half = 'word '.repeat(2_000);
  // The fact stands in the middle, where shortening a text would lose it. Eight results make about
  // 44,500 tokens, more than one request to the small model can hold.
  const agent = testAgent(opened, (path) => `${half} Fact ${String(path)}. ${half}`);
  const id = agent.newSession(await agent.addProvider(large.url));
  await agent.say(id, TASK);
  opened.store.update(id, { provider: await agent.addProvider(small.url) });
  await agent.say(id, 'go on');
  expect(small.accepted.filter(isSummaryRequest)).toHaveLength(2);
  expect(factsIn(small.accepted.at(-1)!)).toHaveLength(8);
});

// `later` is the number of refusals in a second session: none where the refusal names the limit,
// one where it gives no number to remember.
test.for([
  { limit: 65_536, refusal: "This model's maximum context length is 65536 tokens.", later: 0 },
  { limit: 30_720, refusal: 'Range of input length should be [1, 30720]', later: 0 },
  { limit: 65_536, refusal: 'the request exceeds the available context size', later: 1 },
  { limit: 8_192, refusal: 'Prompt exceeds max length', later: 1 },
  { limit: 50_000, refusal: 'Bad request', later: 1 },
])(
  '60 messages keep the task with a model that says "$refusal"',
  async ({ limit, refusal, later }) => {
    const played = await modelWith(limit, refusal, () =>
      deltas({ content: 'word '.repeat(1_000) }),
    );
    const agent = testAgent(opened);
    const provider = await agent.addProvider(played.url);
    const talk = async () => {
      const id = agent.newSession(provider);
      await agent.say(id, TASK);
      for (let count = 2; count <= 60; count++) await agent.say(id, 'more '.repeat(1_000));
      expect(await agent.say(id, '/compact')).toBe('end_turn');
      // Emptying the list makes each talk report its own refusals only.
      return played.refused.splice(0).length;
    };
    expect(await talk()).toBe(1);
    // A limit that was named holds for the next session too.
    expect(await talk()).toBe(later);
    expect(played.accepted.filter((body) => !knowsTask(body)).length).toBe(0);
  },
);

test('a long conversation is summarised for a much smaller model, and a paste too long for it harms nothing', async () => {
  const answer = () => deltas({ content: 'word '.repeat(4_000) });
  const large = await modelWith(128_000, '', answer);
  const small = await modelWith(16_000, 'Prompt exceeds max length', answer);
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(large.url));
  for (const text of [TASK, ...Array.from({ length: 15 }, () => 'More')]) await agent.say(id, text);
  opened.store.update(id, { provider: await agent.addProvider(small.url) });
  expect(await agent.say(id, '/compact')).toBe('end_turn');
  // The paste alone is about 83,000 tokens for a window of 16,000, so summarising the earlier talk
  // cannot make room. The next message must go through without the whole of it.
  await expect(agent.say(id, 'paste '.repeat(50_000))).rejects.toThrow('对话太长');
  expect(await agent.say(id, 'go on')).toBe('end_turn');
  expect(small.accepted.map(knowsTask)).not.toContain(false);
});

test('a chat goes on after its database has lost a message', async () => {
  const played = await playProvider(({ messages }) => {
    // At place 0 there is no message before, and the pattern reads `undefined` as a word that does
    // not match, so a result there counts as one without its call.
    const hasCall = messages.every(
      ({ role }, at) => role !== 'tool' || /tool|assistant/.test(messages[at - 1]?.['role']),
    );
    if (!hasCall) return refuse("messages with role 'tool' must follow 'tool_calls'");
    return deltas(messages.length < 3 ? { tool_calls: [readCall()] } : { content: 'Done' });
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await agent.say(id, TASK);
  // The second message of the turn is the tool call. Deleting it leaves its result alone, which
  // the provider above would refuse.
  const [, call] = opened.store.messages(id);
  opened.database.run('DELETE FROM messages WHERE session_id = ? AND id = ?', id, call!.id);
  opened.store.dropMessages(id);
  expect(await agent.say(id, 'go on')).toBe('end_turn');
  expect(played.refused).toHaveLength(0);
});

test.for([
  { by: 'by the model that refused them', first: 'strict', refusals: 0, left: 'Fine' },
  { by: 'by another model', first: 'm', refusals: 1, left: 'go on' },
])('a summary $by does not bring refused words back, and keeps the task', async (row) => {
  const { first, refusals, left } = row;
  const played = await playProvider((body) => {
    const isRefused = body['model'] === 'strict' && JSON.stringify(body).includes('BAD');
    if (isRefused) return refuse('Content Exists Risk');
    return deltas({ content: isSummaryRequest(body) ? 'In short' : 'Done' });
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  opened.store.update(id, { model: first });
  await agent.say(id, TASK);
  // The model `strict` refuses this text and the other one takes it, so the turn may fail or not.
  await agent.say(id, 'a BAD word').catch(() => {});
  await agent.say(id, 'Fine');
  played.refused.length = 0;
  expect(await agent.say(id, '/compact')).toBe('end_turn');
  opened.store.update(id, { model: 'strict' });
  for (const text of ['go on', 'Thanks']) expect(await agent.say(id, text)).toBe('end_turn');
  expect(played.refused).toHaveLength(refusals);
  // The pattern also fixes the order: summary, task, later words. JSON escapes line breaks, so
  // `.*` can run across all of it.
  expect(JSON.stringify(played.accepted.at(-1))).toMatch(new RegExp(`In short.*${TASK}.*${left}`));
});

test('a summary that breaks off is asked for again, since nobody has seen it', async () => {
  // The first stream stops without a `finish_reason`, which marks it as broken off. There are just
  // two summaries to hand out.
  const summaries = [[{ choices: [{ delta: { content: 'Half' } }] }], deltas({ content: 'Whole' })];
  const played = await playProvider((body) =>
    isSummaryRequest(body) ? summaries.shift()! : deltas({ content: 'Done' }),
  );
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  for (const text of [TASK, '/compact', 'go on'])
    expect(await agent.say(id, text)).toBe('end_turn');
  expect(JSON.stringify(played.accepted.at(-1))).toMatch(/Whole.*go on/);
});

test.for([
  { end: 'is refused halfway', delta: { content: 'Half' }, finish_reason: 'content_filter' },
  { end: 'ends in thoughts', delta: { reasoning_content: 'Hm' }, finish_reason: 'length' },
])('a summary that $end stands for nothing', async ({ delta, finish_reason }) => {
  const played = await playProvider((body) =>
    isSummaryRequest(body)
      ? [{ choices: [{ delta, finish_reason }] }]
      : deltas({ content: 'Done' }),
  );
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await agent.say(id, TASK);
  await expect(agent.say(id, '/compact')).rejects.toThrow('没有得到摘要，对话保持原样');
  await agent.say(id, 'go on');
  // Without the system message, the request must equal the plain conversation, with no trace of
  // the failed summary or of the command.
  expect(played.accepted.at(-1)?.messages.slice(1)).toEqual([
    { role: 'user', content: TASK },
    { role: 'assistant', content: 'Done' },
    { role: 'user', content: 'go on' },
  ]);
});

test('a refusal without a reason is taken for one of the length once, and leaves no summary if it is none', async () => {
  let isOdd = false;
  const played = await playProvider((body): Reply => {
    // Summary requests still get through, so the agent can shorten the talk and try again before
    // the second refusal ends the turn.
    if (isOdd && !isSummaryRequest(body)) return refuse('Odd');
    return deltas({ content: isSummaryRequest(body) ? 'In short' : 'word '.repeat(2_000) });
  });
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  for (const text of [TASK, ...Array.from({ length: 9 }, () => 'More')]) await agent.say(id, text);
  isOdd = true;
  await expect(agent.say(id, 'Now')).rejects.toThrow('Odd');
  isOdd = false;
  await agent.say(id, 'And now');
  expect(JSON.stringify(played.accepted.at(-1))).toContain(`${TASK}`);
  expect(JSON.stringify(played.accepted.at(-1))).not.toContain('In short');
});

test('a local server with a small context gets what fits, and says what to do when nothing does', async () => {
  const refusal = (limit: number) =>
    `request exceeds the available context size (${limit} tokens), try increasing it`;
  const answer = () => deltas({ content: 'Hello' });
  const small = await modelWith(2_000, refusal(2_000), answer);
  const agent = testAgent(opened);
  // Their definitions push the request past 2,000 tokens, about 7,200 characters; the read tool
  // has to stay when others are left out.
  agent.otherTools = Array.from({ length: 60 }, (_, at) => `other__tool${at}`);
  const id = agent.newSession(await agent.addProvider(small.url));
  for (const text of ['Hi', 'And now?']) expect(await agent.say(id, text)).toBe('end_turn');
  expect(small.refused).toHaveLength(1);
  expect(JSON.stringify(small.accepted[0]?.['tools'])).toContain('files__read');
  expect(JSON.stringify(opened.store.messages(id))).toContain('个工具没有带上');

  const tiny = await modelWith(10, refusal(10), answer);
  opened.store.update(id, { provider: await agent.addProvider(tiny.url) });
  await expect(agent.say(id, 'Hi')).rejects.toThrow(/上下文太小.*try increasing it/);
});

test('the steps of a turn read no earlier message again', async () => {
  let callsLeft = 5;
  const played = await playProvider(() =>
    deltas(callsLeft-- > 0 ? { tool_calls: [readCall()] } : { content: 'Done' }),
  );
  const agent = testAgent(opened);
  const id = agent.newSession(await agent.addProvider(played.url));
  await agent.say(id, TASK);
  const earlier = opened.store.messagesAfter(id, 0, 100).map(({ seq }) => seq);
  callsLeft = 5;
  // Set after the first turn, so it records only the reads of the second. The real method still
  // runs.
  const all = vi.spyOn(opened.database, 'all');
  await agent.say(id, 'Go on');
  const rows = all.mock.results.flatMap(({ value }) => value as { seq?: number }[]);
  all.mockRestore();
  // Nothing has asked for the end of the first answer yet.
  const [last] = earlier.slice(11);
  // Five calls, their five results, the request and the answer make 12 messages, so index 11 is
  // the first answer. A message read twice would stand here twice and fail.
  expect(rows.flatMap(({ seq }) => (seq && earlier.includes(seq) ? seq : []))).toEqual([last]);
});
