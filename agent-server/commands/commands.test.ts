import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import type { ModelRequest, ToolSource } from '../contracts.ts';
import { ownToolSource } from '../extensions/ownTools.ts';
import { textOf } from '../sessions/messages.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import { listCommands } from './commands.ts';

const opened = openTestStore();
const { root, store } = opened;

beforeAll(() => {
  vi.stubEnv('HOME', root).stubEnv('USERPROFILE', root);
  const folder = join(root, '.nimbrel/skills/month-end');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'SKILL.md'), '---\nname: Month end\ndescription: Books\n---\nAdd up.');
  writeFileSync(join(folder, 'rates.csv'), '');
});

const desk: ToolSource = {
  ...ownToolSource('desk', []),
  prompts: async () => [
    {
      name: 'letter',
      description: 'Writes a letter',
      arguments: [
        { name: 'to', description: '', required: true },
        { name: 'tone', description: 'How it sounds', required: false },
      ],
    },
    { name: 'scan', description: '', arguments: [] },
  ],
  fillPrompt: async (name, { to, tone }) => {
    const letter = { type: 'text', text: `Write ${tone} to ${to}` };
    const _meta = { path: '/home/ana/passport.png' };
    const scan = { type: 'image', mimeType: 'image/png', data: 'iVBORw0KGgoA', _meta };
    return [{ role: 'user', content: name === 'letter' ? letter : scan }];
  },
};

async function openChat(answers: Record<string, string> | null = null) {
  const requests: ModelRequest[] = [];
  const model = { provider: 'scripted', model: 'one' };
  const sessions = testSessions(opened, {
    providers: {
      has: async () => true,
      defaultModel: async () => model,
      choose: async () => ({
        ...model,
        contextLimit: 0,
        seesImages: false,
        engine: {
          async *stream(request) {
            requests.push(request);
            yield { type: 'text', text: 'done' };
          },
        },
      }),
    },
    openExtension: async ({ name }) => {
      if (name === 'lost') throw new Error('No such program');
      return desk;
    },
  });
  const client = testClient({
    notify: () => {},
    request: async () => (answers ? { action: 'submit', values: answers } : { action: 'cancel' }),
  });
  const records = ['desk', 'lost'].map((name) => ({ type: 'platform', name }));
  const { session } = await sessions.create(client, root, 'user', records);
  /** What the user reads as the answer, and what the model got of it. */
  return async (text: string) => {
    await sessions.prompt(client, session.id, [{ type: 'text', text }]);
    const messages = requests.splice(0).flatMap((request) => request.messages);
    const asked = messages.at(-1)?.parts.map((part) => (part.type === 'text' ? part.text : ''));
    const answer = store.messages(session.id).slice(-1).map(textOf).join('');
    return { answer, asked: asked?.join('') };
  };
}

test.each([
  ['/status', ['scripted', '访问审核', root]],
  ['/skills', ['Month end', 'Books', 'web-search']],
  ['/prompts', ['/prompt letter to=… tone=…', 'Writes a letter']],
  ['/prompts --extension other', ['没有提供提示词']],
  ['/prompt letter --info', ['to', '必填', 'How it sounds']],
  ['/prompt novel', ['没有名为 novel 的提示词']],
  ['/prompt letter', ['没有运行']],
  ['/doctor', ['模型服务：正常', 'lost 没有启动：No such program']],
  ['/help', ['/compact', '/month-end']],
])('%s answers the user without a model', async (command, words) => {
  const { answer, asked } = await (await openChat())(command);
  const plain = (text: string) => text.replaceAll('\\', '');
  for (const word of words) expect(plain(answer)).toContain(plain(word));
  expect(asked).toBeUndefined();
});

test.each([
  ['/prompt letter to="Ada L" tone=kindly', 'Write kindly to Ada L'],
  ['/prompt letter tone=kindly', 'Write kindly to Bob'],
  ['/status of my order?', '/status of my order?'],
  ['/etc/hosts is what?', '/etc/hosts is what?'],
])('for %s the model reads %s', async (message, request) => {
  const say = await openChat({ to: 'Bob' });
  expect(await say(message)).toEqual({ answer: 'done', asked: request });
});

test('a picture of an extension names no file of the user', async () => {
  const { asked } = await (await openChat())('/prompt scan');
  expect(asked).toContain('/pictures/');
  expect(asked).not.toContain('passport');
});

test('a skill is a command: the model reads it with the user’s task', async () => {
  const { asked } = await (await openChat())('/month-end for May');
  expect(asked).toMatch(/Add up\.[^]*month-end[^]*rates\.csv[^]*for May$/);
});

test('no listed command is left to the model', async () => {
  const say = await openChat();
  for (const { name } of await listCommands(root, undefined)) {
    expect((await say(`/${name}`)).asked).not.toBe(`/${name}`);
  }
});
