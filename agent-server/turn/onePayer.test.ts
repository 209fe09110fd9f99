import { expect, test } from 'vitest';
import { textOf } from '../sessions/messages.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import { BrokenTurnError } from './turn.ts';

const opened = openTestStore();

test("a turn that one account began is not finished at another one's cost", async () => {
  const settings = { ORVANE_KEY_OWNER: 'lin' };
  const payers: string[] = [];
  const choice = { provider: 'custom_orvane_cloud', model: 'one' };
  const sessions = testSessions(
    opened,
    {
      openExtension: () => Promise.reject(new Error('There is none.')),
      providers: {
        has: async () => true,
        defaultModel: async () => choice,
        choose: async () => ({
          ...choice,
          contextLimit: 10_000,
          seesImages: false,
          engine: {
            async *stream() {
              payers.push(settings.ORVANE_KEY_OWNER);
              if (payers.length === 1) {
                yield { type: 'tool_call', id: 'x', name: 'files__look', input: {} };
                settings.ORVANE_KEY_OWNER = 'wang';
              } else yield { type: 'text', text: 'Done' };
              yield { type: 'end', reason: 'stop' };
            },
          },
        }),
      },
    },
    settings,
  );
  const client = testClient({ notify: () => {} });
  const { session } = await sessions.create(client, opened.root, 'user', []);
  const say = (text: string) => sessions.prompt(client, session.id, [{ type: 'text', text }]);
  await expect(say('Look')).rejects.toThrow(BrokenTurnError);
  expect(payers).toEqual(['lin']);
  await say('Go on');
  expect(payers).toEqual(['lin', 'wang']);
  expect(textOf(opened.store.messages(session.id).at(-1)!)).toBe('Done');
});
