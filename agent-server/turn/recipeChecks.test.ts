import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ModelRequest } from '../contracts.ts';
import { openDeveloper } from '../extensions/developer/developer.ts';
import { fillRecipe, type RecipeRetry } from '../recipes/recipe.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';

const opened = openTestStore();

/**
 * A chat with a recipe whose model says "Done" and is cut there, which only the checks can judge; the
 * user allows commands or refuses them.
 */
async function openChat(retry: RecipeRetry, answer = 'allow_once', extensions = ['developer']) {
  const requests: ModelRequest[] = [];
  const notices: string[] = [];
  async function* stream(request: ModelRequest) {
    requests.push(request);
    yield { type: 'text' as const, text: 'Done' };
    yield { type: 'end' as const, reason: 'length' as const };
  }
  const chosen = { provider: 'scripted', model: 'one' };
  const sessions = testSessions(opened, {
    providers: {
      choose: async () => ({ ...chosen, contextLimit: 0, seesImages: false, engine: { stream } }),
      has: async () => true,
      defaultModel: async () => chosen,
    },
    openExtension: async () => openDeveloper(60),
  });
  const client = testClient({
    notify(_method, params) {
      const { status } = JSON.parse(JSON.stringify(params)).update;
      if (status?.type === 'notice') notices.push(status.message);
    },
    request: async () => ({ outcome: { outcome: 'selected', optionId: answer } }),
  });
  const recipe = { title: 'Build', description: '', prompt: 'Build it', retry };
  const { session } = await sessions.create(
    client,
    mkdtempSync(join(opened.root, 'work-')),
    'user',
    extensions.map((name) => ({ type: 'platform', name })),
    { recipe: fillRecipe(recipe, { file: 'the result' }), mode: 'approve' },
  );
  const say = (text: string) =>
    sessions
      .prompt(client, session.id, [{ type: 'text', text }])
      .catch((error: Error) => error.message);
  return { requests, notices, say };
}

const exists = { type: 'shell' as const, command: 'test -f {{ file }}' };
const checks = [{ type: 'shell' as const, command: 'true' }, exists];

test('a recipe starts over when a check fails, and follows talk without one', async () => {
  const retry = { max_retries: 2, checks, on_failure: 'echo x >> {{ file }}' };
  const { requests, notices, say } = await openChat(retry);
  expect(await say('Build it')).toBe('end_turn');
  expect(notices).toEqual(["检查没有通过，工作流重新开始（1/2）：test -f 'the result'"]);
  const read = requests.map(({ messages }) => JSON.stringify(messages));
  expect(read).toHaveLength(2);
  expect(read[1]).toMatch(/^(?!.*Done).*Build it.*failed its check.*Exit code 1/);
  await say('Thanks');
  expect(requests).toHaveLength(3);
});

test('an attempt that never passes is a failure', async () => {
  const { requests, say } = await openChat({ max_retries: 1, checks });
  expect(await say('Build it')).toBe("工作流没有通过检查：test -f 'the result'");
  expect(requests).toHaveLength(2);
});

test.each([
  ['the user refuses it', 'reject_once', ['developer'], '用户未允许'],
  ['the chat has no shell', 'allow_once', [], '没有名为'],
])('nothing starts over for a check that cannot run: %s', async (_, answer, extensions, reason) => {
  const { requests, say } = await openChat({ max_retries: 3, checks }, answer, extensions);
  expect(await say('Build it')).toMatch(new RegExp(`检查没有执行.*true\n${reason}`));
  expect(requests).toHaveLength(1);
});

test('a check that hangs ends in time', async () => {
  const hang = { type: 'shell' as const, command: 'sleep 60' };
  const { say } = await openChat({ max_retries: 0, checks: [hang], timeout_seconds: 1 });
  expect(await say('Build it')).toContain('没有通过检查');
});
