import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { textOf } from '../sessions/messages.ts';
import { openTestStore } from '../sessions/testSessions.ts';
import { playProvider, refuse, testAgent, type Body, type Reply } from './testProvider.ts';

const opened = openTestStore();
const { store } = opened;

/** Eight calls, two in each answer, with a thought before each of them. */
const steps = [1, 3, 5, 7].map((first) => [first, first + 1]);

/** The blocks of an answer as the events that bring them. */
const streamed = (blocks: Record<string, any>[]) => [
  ...blocks.flatMap(({ input, thinking, signature, ...block }, index) => [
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

/** Takes its earlier answers only as it has given them, each signed thought in its place. */
function claude() {
  const said: object[][] = [];
  return (body: Body): Reply => {
    const returned = body.messages.flatMap(({ role, content }) =>
      role === 'assistant'
        ? [content.map(({ id: _id, cache_control: _mark, ...block }: Body) => block)]
        : [],
    );
    if (!isDeepStrictEqual(returned, said)) {
      return refuse('`thinking` blocks in the latest assistant message cannot be modified.');
    }
    const think = (at: number) => ({ type: 'thinking', thinking: `Hm ${at}`, signature: `S${at}` });
    const answer = steps[said.length]?.flatMap((at) => [
      think(at),
      { type: 'tool_use', name: 'files__read', input: { path: `f${at}` } },
    ]) ?? [think(9), { type: 'text', text: 'Done' }];
    said.push(answer);
    return streamed(answer);
  };
}

test.for([['anthropic', claude]] as const)(
  'no request of a long job is refused, and no thought of it is lost: %s',
  async ([engine, play]) => {
    const played = await playProvider(play());
    const agent = testAgent(opened);
    const id = agent.newSession(await agent.addProvider(played.url, engine));
    expect(await agent.say(id, 'Read them all')).toBe('end_turn');
    expect(played.refused).toEqual([]);
    expect(textOf(store.messages(id).at(-1)!)).toBe('Done');
    agent.restart();
    expect(await agent.say(id, 'Thanks')).toBe('end_turn');
    expect(played.refused).toEqual([]);
  },
);
