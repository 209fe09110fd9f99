import { expect, test } from 'vitest';
import { z } from 'zod';
import type { JsonObject, ModelEngine } from '../contracts.ts';
import { ownTool, ownToolSource, success } from '../extensions/ownTools.ts';
import { textOf } from '../sessions/messages.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import { AbsentPayerError } from './onePayer.ts';
import { BrokenTurnError, userMessage } from './turn.ts';

const opened = openTestStore();
const client = testClient({ notify: () => {} });
const use = (name: string) => ({ type: 'tool_call', id: 'x', name, input: {} }) as const;

/** Sessions whose one model is that of `provider`, with a tool that costs points. */
function openSessions(
  provider: string,
  stream: ModelEngine['stream'],
  settings: JsonObject,
  draw = () => {},
) {
  const choice = { provider, model: 'one' };
  const images = ownToolSource('images', [
    ownTool({
      name: 'draw',
      description: '',
      input: z.object({}),
      readOnly: false,
      costsPoints: true,
      run: async () => {
        draw();
        return success();
      },
    }),
  ]);
  const chosen = { ...choice, contextLimit: 10_000, seesImages: false, engine: { stream } };
  const providers = {
    has: async () => true,
    defaultModel: async () => choice,
    choose: async () => chosen,
  };
  return testSessions(opened, { openExtension: async () => images, providers }, settings);
}

test("a turn that one account began is not finished at another one's cost", async () => {
  const settings = { ORVANE_KEY_OWNER: 'lin' };
  const payers: string[] = [];
  async function* stream(): ReturnType<ModelEngine['stream']> {
    payers.push(settings.ORVANE_KEY_OWNER);
    if (payers.length === 1) {
      yield use('files__look');
      settings.ORVANE_KEY_OWNER = 'wang';
    } else yield { type: 'text', text: 'Done' };
    yield { type: 'end', reason: 'stop' };
  }
  const sessions = openSessions('custom_orvane_cloud', stream, settings);
  const { session } = await sessions.create(client, opened.root, 'user', []);
  const say = (text: string) => sessions.prompt(client, session.id, [{ type: 'text', text }]);
  await expect(say('Look')).rejects.toThrow(BrokenTurnError);
  expect(payers).toEqual(['lin']);
  await say('Go on');
  expect(payers).toEqual(['lin', 'wang']);
  expect(textOf(opened.store.messages(session.id).at(-1)!)).toBe('Done');
});

const nobody = undefined;
test.each([
  ['lin', 'custom_orvane_cloud', 'answered with a picture'],
  ['wang', 'custom_orvane_cloud', 'refused'],
  ['wang', 'openai', 'refused at the picture'],
  ['lin, then wang', 'custom_orvane_cloud', 'refused at the picture'],
  [nobody, 'custom_orvane_cloud', 'refused'],
  [nobody, 'openai', 'refused at the picture'],
  // The model of the account has gone with it, and this one would pass for it.
  [nobody, 'demo', 'refused'],
])("lin's scheduled task, while %s is signed in, by a model of %s is %s", async (...row) => {
  const [owners, provider, expected] = row;
  const [owner, nextOwner] = owners?.split(', then ') ?? [];
  const seen = { requests: 0, pictures: 0 };
  async function* stream(): ReturnType<ModelEngine['stream']> {
    if (nextOwner) settings['ORVANE_KEY_OWNER'] = nextOwner;
    if (++seen.requests === 1) yield use('images__draw');
    else yield { type: 'text', text: 'Done' };
    yield { type: 'end', reason: 'stop' };
  }
  const settings: JsonObject = owner ? { ORVANE_KEY_OWNER: owner } : {};
  const sessions = openSessions(provider, stream, settings, () => seen.pictures++);
  const images = [{ type: 'builtin', name: 'images' }];
  const values = { mode: 'auto' } as const;
  const { session } = await sessions.create(client, opened.root, 'scheduled', images, values);
  const prompt = userMessage([{ type: 'text', text: 'Draw' }]);
  const refusal = await sessions.answer(client, session.id, prompt, 'lin').then(
    () => undefined,
    (error: Error) => error.cause,
  );
  // Who reads that nothing was done runs it again.
  const told =
    refusal instanceof AbsentPayerError && /没有执行|没有做完/.exec(refusal.message)?.[0];
  expect([told, seen]).toEqual(
    {
      'answered with a picture': [false, { requests: 2, pictures: 1 }],
      refused: ['没有执行', { requests: 0, pictures: 0 }],
      'refused at the picture': ['没有做完', { requests: 1, pictures: 0 }],
    }[expected],
  );
});
