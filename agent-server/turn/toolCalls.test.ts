import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { ChosenModel, Description, JsonObject, ToolSource } from '../contracts.ts';
import { openDeveloper } from '../extensions/developer/developer.ts';
import { ownTool, ownToolSource, success } from '../extensions/ownTools.ts';
import type { SessionMode } from '../sessions/sessionStore.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';

const opened = openTestStore();
const KEY = 'key-of-the-user';
let home: string;
let onQuestion: (sessionId: string) => void;
let stop: () => void;
let source: ToolSource;
let mark: { foreign?: true };

beforeEach(() => {
  source = openDeveloper(300);
  home = realpathSync(mkdtempSync(join(opened.root, 'home-')));
  onQuestion = () => {};
  mark = {};
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home);
  vi.stubEnv('NIMBREL_PATH_ROOT', join(home, 'data'));
  const files = {
    '.ssh/id': KEY,
    'data/secrets.yaml': KEY,
    'data/data/jobs/daily/a.md': '',
    'project/plan.md': 'a key',
    'project-old/plan.md': '',
    '.tool/project/a.md': '',
  };
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), content);
  }
  const links = {
    'project/notes.md': '../.ssh/id',
    'project/docs': '../.ssh',
    'project/new.md': 'docs/../.bashrc',
    'project/alias.md': 'plan.md',
    shortcut: 'project',
  };
  for (const [path, target] of Object.entries(links)) symlinkSync(target, join(home, path));
});
afterEach(() => vi.unstubAllEnvs());

type Call = [tool: string, input: JsonObject];

/** Allows everything. Answers the warning of each question, and what the model got to read. */
const play = (mode: SessionMode, folder: string, ...calls: Call[]) =>
  playRequest('Do it', mode, folder, ...calls);

async function playRequest(text: string, mode: SessionMode, folder: string, ...calls: Call[]) {
  const warnings: string[] = [];
  let results = '';
  const model: ChosenModel = {
    provider: 'scripted',
    model: 'one',
    contextLimit: 100_000,
    seesImages: false,
    engine: {
      async *stream({ messages }) {
        const parts = messages.flatMap((message) => message.parts);
        const answered = parts.filter((part) => part.type === 'tool_result');
        results ||= answered.map((part) => JSON.stringify(part.parts)).join();
        if (results) yield { type: 'text', text: 'Done' };
        for (const [tool, input] of calls.splice(0)) {
          yield {
            type: 'tool_call',
            id: tool,
            name: tool.includes('__') ? tool : `developer__${tool}`,
            input,
          };
        }
        yield { type: 'end', reason: 'stop' };
      },
    },
  };
  const sessions = testSessions(opened, {
    providers: {
      choose: async () => model,
      has: async () => true,
      defaultModel: async () => model,
    },
    openExtension: async () => source,
  });
  const client = testClient({
    notify: () => {},
    async request(_method, params) {
      const { content } = JSON.parse(JSON.stringify(params)).toolCall;
      warnings.push(content?.[0].content.text.replace(home, '~').replaceAll('\\', '/') ?? '');
      onQuestion(session.id);
      return { outcome: { outcome: 'selected', optionId: 'allow_once' } };
    },
  });
  const extensions = [{ type: 'builtin', name: 'developer' }];
  const { session } = await sessions.create(client, join(home, folder), 'user', extensions);
  opened.store.update(session.id, { mode });
  stop = () => sessions.cancel(session.id);
  await sessions.prompt(client, session.id, [{ type: 'text', text }], mark);
  return { warnings, results };
}

const outside = (path: string) => `实际位置在工作目录之外：${path}`;
const keys = (path: string) => `此位置可能存有密钥或登录信息：${path}`;

test.each<[...Call, string]>([
  ['write', { path: 'new/folder/a.md', content: '' }, ''],
  ['write', { path: 'notes.md', content: '' }, `${outside('~/.ssh/id')}\n将覆盖已有文件：notes.md`],
  ['write', { path: 'docs/new/a.md', content: '' }, outside('~/.ssh/new/a.md')],
  ['write', { path: 'new.md', content: '' }, outside('~/.bashrc')],
  ['write', { path: 'config/token=/../../../.bashrc', content: '' }, outside('~/.bashrc')],
  [
    'edit',
    { path: 'alias.md', before: 'a', after: '' },
    '此路径经过链接，实际位置：~/project/plan.md',
  ],
  ['delete_file', { path: 'notes.md' }, ''],
  ['delete_file', { path: 'docs/id' }, outside('~/.ssh/id')],
  ['shell', { command: 'ls', cwd: 'docs' }, outside('~/.ssh')],
])('the question about %s %j says where it leads', async (tool, input, warning) => {
  expect((await play('approve', 'shortcut', [tool, input])).warnings).toEqual([warning]);
});

test.each<[string, ...Call, string[]]>([
  ['project', 'read_file', { path: 'alias.md' }, []],
  ['project', 'search_files', { pattern: 'key' }, []],
  ['project', 'read_file', { path: '../project-old/plan.md' }, [outside('~/project-old/plan.md')]],
  ['project', 'read_file', { path: '~/data/secrets.yaml' }, [outside('~/data/secrets.yaml')]],
  ['project', 'read_file', { path: 'notes.md' }, [outside('~/.ssh/id')]],
  ['project', 'tree', { path: '..' }, [outside('~')]],
  ['project', 'search_files', { pattern: 'key', path: 'docs' }, [outside('~/.ssh')]],
  ['.', 'read_file', { path: 'data/secrets.yaml' }, [keys('~/data/secrets.yaml')]],
  ['.', 'read_file', { path: '.ssh/id' }, [keys('~/.ssh/id')]],
  ['.', 'search_files', { pattern: 'key' }, []],
  ['.tool/project', 'read_file', { path: 'a.md' }, []],
  ['data/data/jobs/daily', 'read_file', { path: 'a.md' }, []],
  [
    'data/data/jobs/daily',
    'read_file',
    { path: '../../../secrets.yaml' },
    [outside('~/data/secrets.yaml')],
  ],
])('smart review in %s gives no key away unasked by %s %j', async (folder, tool, input, asked) => {
  const { warnings, results } = await play('smart_approve', folder, [tool, input]);
  expect(warnings).toEqual(asked);
  if (asked.length === 0) expect(results).not.toContain(KEY);
});

test('a link that an earlier call of the same answer makes is asked about', async () => {
  const link: Call = ['shell', { command: 'ln -s ../.ssh/id late.md' }];
  const { warnings } = await play('smart_approve', 'project', link, [
    'read_file',
    { path: 'late.md' },
  ]);
  expect(warnings).toEqual(['', outside('~/.ssh/id')]);
});

test('calls of several extensions reach files one after the other, and only those', async () => {
  const log: string[] = [];
  const posted = Promise.withResolvers<void>();
  const names = ['office__make', 'editor__change', 'web__post'];
  source = {
    tools: () => names.map((name) => ({ name, description: '', inputSchema: {}, readOnly: false })),
    async call(name) {
      log.push(`${name} begins`);
      if (name === 'office__make') await posted.promise;
      log.push(`${name} ends`);
      if (name === 'web__post') posted.resolve();
      return success();
    },
    close: async () => {},
  };
  const path = 'a.xlsx';
  const text = 'Hi';
  const calls: Call[] = [
    ['office__make', { path }],
    ['editor__change', { path }],
    ['web__post', { text }],
  ];
  await play('auto', 'project', ...calls);
  expect(log).toEqual([
    'office__make begins',
    'web__post begins',
    'web__post ends',
    'office__make ends',
    'editor__change begins',
    'editor__change ends',
  ]);
});

test('full access that another window gives does not reach a running turn', async () => {
  onQuestion = (id) => void opened.store.update(id, { mode: 'auto' });
  const call: Call = ['shell', { command: 'true' }];
  expect((await play('approve', 'project', call, call)).warnings).toHaveLength(2);
});

test.each<SessionMode>(['approve', 'auto'])(
  'in mode %s a call with an unknown argument fails before anybody is asked',
  async (mode) => {
    const played = await play(mode, 'project', ['shell', { cmd: 'ls', command: 'echo ran' }]);
    expect(played).toEqual({ warnings: [], results: expect.stringMatching(/Unrecognized.*cmd/) });
  },
);

/** A question and a file that the user has attached to it. */
const withFile = (file: JsonObject) =>
  `总结一下\n\n<orvane-file-v1>\n${JSON.stringify({ name: 'a.md', ...file })}</orvane-file-v1>`;

test.each([
  ['project-old/plan.md', []],
  ['project/notes.md', [outside('~/.ssh/id')]],
  ['.ssh/id', [outside('~/.ssh/id')]],
])('of attached files smart review reads those that hold no keys: %s', async (file, asked) => {
  const path = join(home, file);
  const call: Call = ['read_file', { path }];
  const { warnings } = await playRequest(withFile({ path }), 'smart_approve', 'project', call);
  expect(warnings).toEqual(asked);
});

test("a workflow's first message attaches no file", async () => {
  const path = join(home, 'project-old/plan.md');
  mark = { foreign: true };
  const call: Call = ['read_file', { path }];
  const { warnings } = await playRequest(withFile({ path }), 'smart_approve', 'project', call);
  expect(warnings).toHaveLength(1);
});

test.each([
  ['看看https://a.com/b，好吗？', 'https://a.com/b', false],
  ['看看 a.com/b', 'https://a.com/b', false],
  ['看看a.com/b/的内容', 'https://a.com/b', false],
  ['介绍 https://a.com/北京。', 'https://a.com/%E5%8C%97%E4%BA%AC', false],
  ['介绍 https://a.com/%E5%8C%97%E4%BA%AC', 'https://a.com/北京', false],
  ['看看 https://a.com/', 'https://a.com/b', true],
  // Which part of an address is opened could tell what the model has read.
  ['看看 https://a.com/bcdef', 'https://a.com/b', true],
  ['看看 https://a.com/北京上海', 'https://a.com/%E5%8C%97', true],
  ['看看 https://my-a.com/b', 'https://a.com/b', true],
  ['> https://a.com/b\n说得对吗？', 'https://a.com/b', true],
  [withFile({ text: 'See https://a.com/b for more' }), 'https://a.com/b', true],
])('after "%s", smart review asks before %s is opened: %s', async (text, url, asks) => {
  const reading = {
    description: '',
    input: z.object({ url: z.string() }),
    run: async () => success(),
  };
  const inspect = async ({ url }: { url: string }) => ({ isSensitive: true, address: url });
  source = ownToolSource('developer', [
    ownTool({ ...reading, name: 'open', readOnly: true, inspect }),
    ownTool({
      ...reading,
      name: 'browse',
      readOnly: false,
      inspect: async (input) => ({ ...(await inspect(input)), onlyReads: true }),
    }),
  ]);
  const calls: Call[] = [
    ['open', { url }],
    ['browse', { url }],
  ];
  const { warnings } = await playRequest(text, 'smart_approve', 'project', ...calls);
  expect(warnings).toHaveLength(asks ? 2 : 0);
});

test.each<[SessionMode, string[], looks: number]>([
  ['approve', ['取消', '付款'], 3],
  ['auto', [], 0],
])('in %s mode a call is looked into for its questions alone: %j', async (mode, asked, looks) => {
  let button = '取消';
  const describe = vi.fn(async (): Promise<Description> => ({ text: button, renew: describe }));
  onQuestion = () => (button = '付款');
  const press = {
    name: 'press',
    description: '',
    input: z.object({}),
    readOnly: false,
    inspect: async () => ({ describe }),
    run: async () => success(),
  };
  source = ownToolSource('developer', [ownTool(press)]);
  expect((await play(mode, 'project', ['press', {}])).warnings).toEqual(asked);
  expect(describe).toHaveBeenCalledTimes(looks);
});

test.each([
  ['acts on another page', true],
  ['finds nothing yet', false],
])('a call that %s waits for the earlier one of its answer', async (_, leadsElsewhere) => {
  let page = '';
  const describe = async (): Promise<Description> => {
    // The page before may answer nothing at all.
    if (!page && leadsElsewhere) return new Promise(() => {});
    if (!page) throw new Error('没有这个元素');
    return { text: page, renew: describe };
  };
  const tool = { description: '', input: z.object({}), readOnly: false };
  const own = ownToolSource('developer', [
    ownTool({
      ...tool,
      name: 'open',
      run: async () => {
        page = '新网页';
        return success();
      },
    }),
    ownTool({
      ...tool,
      name: 'press',
      inspect: async () => ({ describe }),
      run: async () => success(),
    }),
  ]);
  const tools = own.tools().map((one) => ({ ...one, leadsElsewhere }));
  source = { ...own, tools: () => tools };
  const { warnings } = await play('approve', 'project', ['open', {}], ['press', {}]);
  expect(warnings).toEqual(['', '新网页']);
});

test.each([
  ['a later', ['files__save', 'browser__press']],
  ['an earlier', ['browser__press', 'files__save']],
])('a call does not wait long for what %s one of another extension looks at', async (_, names) => {
  const saved = Promise.withResolvers<string>();
  const describe = async (): Promise<Description> => ({
    text: await saved.promise,
    renew: describe,
  });
  const definition = { description: '', inputSchema: {}, readOnly: false };
  const tools = names.map((name) => ({ ...definition, name }));
  source = {
    tools: () => tools,
    inspect: async (name) => (name === 'browser__press' ? { describe } : {}),
    call: async () => {
      saved.resolve('网页');
      return success();
    },
    close: async () => {},
  };
  const { warnings } = await play('approve', 'project', ...names.map((name): Call => [name, {}]));
  expect(warnings).toEqual(['', '网页']);
});

test.each([
  [['browser__open', 'browser__press', 'files__save']],
  [['browser__open', 'files__save', 'browser__press']],
])('however long one takes, the questions come in the order of the calls: %j', async (names) => {
  const tools = names.map((name) => ({ name, description: '', inputSchema: {}, readOnly: false }));
  source = {
    tools: () => tools,
    async inspect(name) {
      const renew = async (): Promise<Description> => ({ text: name, renew });
      return { describe: () => sleep(name === 'browser__press' ? 50 : 0).then(renew) };
    },
    call: async () => success(),
    close: async () => {},
  };
  const { warnings } = await play('approve', 'project', ...names.map((name): Call => [name, {}]));
  expect(warnings).toEqual(names);
});

test('a stop while a call is still looked into leaves no question behind', async () => {
  const names = ['browser__press', 'files__save'];
  const describe = async (): Promise<never> => {
    stop();
    return new Promise(() => {});
  };
  source = {
    tools: () => names.map((name) => ({ name, description: '', inputSchema: {}, readOnly: false })),
    inspect: async (name) => (name === 'browser__press' ? { describe } : {}),
    call: async () => success(),
    close: async () => {},
  };
  const { warnings } = await play('approve', 'project', ...names.map((name): Call => [name, {}]));
  expect(warnings).toEqual([]);
});
