import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { resolveAgentBinary } from '../main/agent-host/agentEnvironment.ts';
import { type AgentServerHandle, startAgentServer } from '../main/agent-host/agentServer.ts';
import { isFailure, type Message } from '../renderer/agent/message.ts';
import { toolsLayout } from '../shared/toolsFolder.ts';
import { buildAgentServer } from '../tools/buildAgentServer.ts';
import { buildToolsFolder } from '../tools/buildToolsFolder.ts';
import { AgentWindow } from '../tests/agentWindow.ts';
import { isRunning } from '../tests/isRunning.ts';

const folder = mkdtempSync(join(tmpdir(), 'agent-server-'));
const work = join(folder, 'work');
const program = join(folder, 'bin', toolsLayout(process.platform).agentLauncher);
const servers = new Set<AgentServerHandle>();
const quiet = { info: () => {}, error: () => {} };

beforeAll(async () => {
  await buildToolsFolder(join(folder, 'built'));
  await buildAgentServer(join(folder, 'built'));
  // Whoever installs the application gets it in another place.
  renameSync(join(folder, 'built'), join(folder, 'bin'));
  vi.stubEnv('NIMBREL_BINARY', program);
  mkdirSync(work);
  writeFileSync(join(work, 'note.txt'), 'Buy milk\n');
});

afterEach(async () => {
  await Promise.all([...servers].map((server) => server.cleanup()));
  servers.clear();
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

async function start(root: string, env = {}): Promise<AgentServerHandle> {
  const server = await startAgentServer({
    serverSecret: 'the secret',
    tls: true,
    dir: work,
    env: { NIMBREL_PATH_ROOT: join(folder, root), ...env },
    loginShellPath: null,
    isPackaged: false,
    logger: quiet,
  });
  servers.add(server);
  return server;
}

async function openWindow({ acpUrl }: AgentServerHandle): Promise<AgentWindow> {
  const window = new AgentWindow(acpUrl);
  await window.open();
  return window;
}

/** Runs for longer than any test may, and writes its process id into the file of this name. */
const endlessCommand = (name: string) => `运行 \`echo $$ > ${name}; exec sleep 600\``;

async function processOf(name: string): Promise<number> {
  const path = join(work, name);
  const read = () => (existsSync(path) ? Number(readFileSync(path, 'utf8')) : 0);
  await expect.poll(read).toBeGreaterThan(0);
  return read();
}

/** Office files are made in a process of their own, which each form of the program starts. */
async function makeDocument(window: AgentWindow): Promise<void> {
  const place = mkdtempSync(join(folder, 'documents-'));
  const sessionId = await window.newSession(place);
  const extension = { type: 'builtin', name: 'orvane-office' } as const;
  await window.nimbrel.sessionExtensionsAdd_unstable({ sessionId, extension });
  await window.prompt(sessionId, '写一份文档：周报。本周：完成盘点');
  expect(readdirSync(place)).toEqual(['周报.docx']);
}

const textOf = (message: Message | undefined) =>
  message?.content.map((part) => (part.type === 'text' ? part.text : '')).join('');
/** A window shows the user's own messages itself. */
const withoutPrompts = (messages: readonly Message[]) =>
  messages.filter(({ role, content }) => role === 'assistant' || content[0]?.type !== 'text');

test('a chat runs an allowed tool, is stopped, and is the same after a reload and a restart', async () => {
  const server = await start('one');
  const window = await openWindow(server);
  const session = await window.newSession(work);

  expect(await window.prompt(session, '运行 `cat note.txt`')).toBe('end_turn');
  expect(window.asked.map(({ toolCall }) => toolCall.rawInput)).toEqual([
    { command: 'cat note.txt' },
  ]);
  expect(textOf(window.messages.at(-1))).toBe('结果是：「Buy milk」。');
  expect(window.title).toBe('运行 `cat note.txt`');

  const stopped = window.prompt(session, endlessCommand('stopped'));
  const command = await processOf('stopped');
  await window.cancel(session);
  expect(await stopped).toBe('cancelled');
  await expect.poll(() => isRunning(command)).toBe(false);

  const reloaded = await openWindow(server);
  await reloaded.load(session, work);
  expect(withoutPrompts(reloaded.messages)).toEqual(withoutPrompts(window.messages));
  expect(reloaded.messages.filter(({ role }) => role === 'user').map(textOf)).toEqual([
    '运行 `cat note.txt`',
    '',
    endlessCommand('stopped'),
    '',
  ]);

  await server.cleanup();
  const restarted = await openWindow(await start('one'));
  await restarted.load(session, work);
  expect(restarted.messages).toEqual(reloaded.messages);
  expect(await restarted.prompt(session, '1 + 1')).toBe('end_turn');
});

test.runIf(process.platform === 'linux')(
  'a command cannot read the secrets of the server that runs it',
  async () => {
    const bridges = {
      ORVANE_KNOWLEDGE_BRIDGE: '/tmp/none|the secret',
      ORVANE_CHANNELS_BRIDGE: '/tmp/none|the secret',
    };
    const window = await openWindow(await start('secret', bridges));
    await window.prompt(await window.newSession(work), '运行 `cat /proc/$PPID/environ`');
    const seen = JSON.stringify(window.messages);
    expect(seen).toContain('NIMBREL_PATH_ROOT');
    expect(seen).not.toContain('the secret');
  },
);

test('a stop that follows its message at once is not missed', async () => {
  const window = await openWindow(await start('hasty'));
  const session = await window.newSession(work);
  const answer = window.prompt(session, endlessCommand('hasty'));
  await window.cancel(session);
  expect(await answer).toBe('cancelled');
});

test('a server that is told to end takes its commands along', async () => {
  const server = await start('ended');
  const window = await openWindow(server);
  void window.prompt(await window.newSession(work), endlessCommand('ended')).catch(() => {});
  const command = await processOf('ended');
  await server.cleanup();
  expect(server.getExitDetails()).toEqual({ code: 0, signal: null });
  await expect.poll(() => isRunning(command)).toBe(false);
});

/** What ends the turn, and whether the user has asked for that. */
const ends = {
  quit: { isCutOff: true, end: (server: AgentServerHandle) => server.cleanup() },
  killed: {
    isCutOff: true,
    end: async ({ process }: AgentServerHandle) => process.kill('SIGKILL'),
  },
  stopped: {
    isCutOff: false,
    end: async (server: AgentServerHandle, stop: () => Promise<void>) => {
      await stop();
      await server.cleanup();
    },
  },
};

test.each(Object.entries(ends))(
  'a turn that was %s is told to be cut off once, unless its user wanted that',
  async (name, { isCutOff, end }) => {
    const server = await start(name);
    const window = await openWindow(server);
    const session = await window.newSession(work);
    const running = window.prompt(session, endlessCommand(name)).catch(() => {});
    await processOf(name);
    const copyOfRunning = await window.fork(session, work);
    const exit = once(server.process, 'exit');
    await end(server, () => window.cancel(session));
    await Promise.all([running, exit]);

    const restarted = await start(name);
    const other = await openWindow(restarted);
    const findCutOff = async () => {
      const listed = await other.list();
      return listed.flatMap(({ sessionId, _meta }) => (_meta?.['isCutOff'] ? sessionId : []));
    };
    const countFailures = async (id: string) => {
      const reader = await openWindow(restarted);
      await reader.load(id, work);
      return reader.messages.filter(isFailure).length;
    };
    expect(await findCutOff()).toEqual(isCutOff ? [session] : []);
    const copy = await other.fork(session, work);
    const told = isCutOff ? 1 : 0;
    for (const id of [session, session, copy]) expect(await countFailures(id)).toBe(told);
    expect(await countFailures(copyOfRunning)).toBe(1);
    expect(await findCutOff()).toEqual([]);
    expect(await other.prompt(session, '1 + 1')).toBe('end_turn');
  },
);

test('a scheduled run that is cut off tells it in its own words alone', async () => {
  const server = await start('scheduled');
  const { nimbrel } = await openWindow(server);
  const recipe = {
    title: 'Long',
    description: '',
    prompt: endlessCommand(join(work, 'scheduled')),
  };
  await nimbrel.schedulesCreate_unstable({ id: 'long', recipe, cron: '0 0 0 29 2 *' });
  nimbrel.schedulesRunNow_unstable({ scheduleId: 'long' }).catch(() => {});
  await processOf('scheduled');
  await server.cleanup();

  const window = await openWindow(await start('scheduled'));
  const runs = { scheduleId: 'long', limit: 1 };
  const { sessions } = await window.nimbrel.schedulesSessionsList_unstable(runs);
  expect(sessions).toMatchObject([{ _meta: { hasFailed: true } }]);
  const [run] = await window.list();
  await window.load(run!.sessionId, work);
  const notices = window.messages.flatMap(({ content }) =>
    content.flatMap((part) => (part.type === 'systemNotification' ? part.msg : [])),
  );
  expect(notices).toEqual(['执行这次任务的窗口已关闭，任务没有完成。']);
});

test('a server starts only with a secret, and does not outlive the application', async () => {
  const env = { PATH: process.env['PATH'], NIMBREL_PATH_ROOT: join(folder, 'orphan') };
  const refused = spawnSync(program, ['serve'], { env, encoding: 'utf8' });
  expect(refused).toMatchObject({ status: 1, stderr: 'NIMBREL_SERVER__SECRET_KEY must be set.\n' });

  const script = '"$0" serve --tls --platform desktop --not-known --port 0 & echo $!; wait';
  const application = spawn('sh', ['-c', script, program], {
    env: { ...env, NIMBREL_SERVER__SECRET_KEY: 'the secret' },
  });
  let output = '';
  application.stdout.on('data', (bytes) => (output += String(bytes)));
  await expect.poll(() => output).toMatch(/^NIMBRELD_CERT_FINGERPRINT=(\w\w:){31}\w\w$/m);
  application.kill('SIGKILL');
  await expect.poll(() => isRunning(Number(/^\d+$/m.exec(output)?.[0]))).toBe(false);
});

/** Runs its arguments where nobody sees this project. */
const withoutSource = ['-rm', 'sh', '-c', 'mount -t tmpfs none "$0" && exec "$@"', process.cwd()];

test.runIf(spawnSync('unshare', ['-rm', 'true']).status === 0)(
  'what an installer packs needs nothing of the folder in which it was built',
  async () => {
    vi.stubEnv('NIMBREL_BINARY', '');
    onTestFinished(() => void vi.stubEnv('NIMBREL_BINARY', program));
    const packed = resolveAgentBinary(true, folder);
    expect(packed).toBe(program);
    const hidden = join(folder, 'hidden');
    const command = ['exec unshare', ...[...withoutSource, packed].map((word) => `'${word}'`)];
    writeFileSync(hidden, `#!/bin/sh\n${command.join(' ')} "$@"\n`);
    chmodSync(hidden, 0o755);
    vi.stubEnv('NIMBREL_BINARY', hidden);
    const window = await openWindow(await start('packed'));
    await window.prompt(await window.newSession(work), `运行 \`ls '${process.cwd()}' | wc -l\``);
    expect(textOf(window.messages.at(-1))).toBe('结果是：「0」。');
    await makeDocument(window);

    const { runtime, agent } = toolsLayout(process.platform);
    const engine = [join(folder, 'bin', runtime), join(folder, 'bin', agent), 'engine'];
    const child = spawn('unshare', [...withoutSource, ...engine], {
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
    });
    onTestFinished(() => void child.kill());
    const ask = async (name: string, params: object): Promise<unknown> => {
      const answer = once(child, 'message');
      child.send({ id: 1, name, params });
      return (await answer)[0];
    };
    // Only an engine that runs can tell what is wrong with a file.
    const request = { messages: [], tools: [] };
    expect(await ask('answer', { path: '/none', settings: {}, request })).toMatchObject({
      result: { failure: { message: expect.stringContaining('这个模型文件无法加载') } },
    });
    const model = { folder, encoder: 'none', decoder: 'none', tokens: 'none' };
    expect(await ask('transcribe', { model, samples: new Float32Array(1) })).toMatchObject({
      error: 'Failed to create offline recognizer',
    });
  },
);

// macOS runs no program that was changed after it was signed.
test.skipIf(process.platform === 'darwin')(
  'the server also works as a real program, which Windows needs',
  { timeout: 600_000 },
  async () => {
    vi.stubEnv('NIMBREL_BINARY', await buildAgentServer(join(folder, 'other'), 'win32'));
    symlinkSync(join(folder, 'bin', 'orvane-node'), join(folder, 'other', 'orvane-node'));
    onTestFinished(() => void vi.stubEnv('NIMBREL_BINARY', program));
    const window = await openWindow(await start('executable'));
    await window.prompt(await window.newSession(work), '运行 `cat note.txt`');
    expect(textOf(window.messages.at(-1))).toBe('结果是：「Buy milk」。');
    await makeDocument(window);
  },
);

test('models are reached through the proxy of the environment, those on this computer directly', async () => {
  const seen: unknown[] = [];
  const proxy = createServer((request, response) => {
    seen.push(request.url);
    response.writeHead(500).end();
  }).on('connect', (request, socket) => {
    seen.push(request.url);
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  onTestFinished(() => void proxy.close());
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const window = await openWindow(await start('proxy', { HTTPS_PROXY: address }));
  for (const url of ['https://models.invalid', `http://${address}`]) {
    const providerId = await window.addProvider('Mine', url, 'one');
    await window.nimbrel.providersReadinessCheck_unstable({ providerId });
  }
  expect(seen).toEqual(['models.invalid:443', '/v1/models']);
});

test('a window that lost its connection finds the running turn and its open question again', async () => {
  const server = await start('lost');
  const first = await openWindow(server);
  const session = await first.newSession(work);
  first.decision = undefined;
  void first.prompt(session, '运行 `cat note.txt`').catch(() => {});
  await first.until(() => first.asked.length === 1);
  const run = first.runId;
  first.close();

  const second = await openWindow(server);
  await second.load(session, work);
  expect(second.runId).toBe(`resume_${run}`);
  await second.until(() => second.runId === null);
  expect(second.asked).toEqual(first.asked);
  expect(textOf(second.messages.at(-1))).toBe('结果是：「Buy milk」。');
});

test('a client that names a server when it loads a session gets its tools', async () => {
  const window = await openWindow(await start('brought'));
  const sessionId = await window.newSession(work);
  const args = [join(import.meta.dirname, 'extensions', 'mcp', 'testProgram.ts')];
  await window.load(sessionId, work, [{ name: 'mine', command: process.execPath, args, env: [] }]);
  const { tools } = await window.nimbrel.toolsList_unstable({ sessionId });
  expect(tools?.map(({ name }) => name)).toContain('mine__work');
});

test('two servers share their data, and only one runs a turn of a session', async () => {
  const [one, other] = await Promise.all([start('shared'), start('shared')]);
  const [window, elsewhere] = await Promise.all([openWindow(one), openWindow(other)]);
  const session = await window.newSession(work);
  window.decision = undefined;
  const running = window.prompt(session, '运行 `cat note.txt`').catch(() => undefined);
  await window.until(() => window.asked.length === 1);

  await elsewhere.load(session, work);
  // A look at the chat in another window must not change how it goes on here.
  for (const act of [elsewhere.prompt(session, '1 + 1'), elsewhere.setMode(session, 'auto')]) {
    await expect(act).rejects.toThrow('会话正在另一个窗口中运行。');
  }

  one.process.kill('SIGKILL');
  await Promise.all([running, once(one.process, 'exit')]);
  expect(await elsewhere.prompt(session, '1 + 1')).toBe('end_turn');
  expect(textOf(elsewhere.messages.at(-1))).toBe('1 + 1 = 2');
});

test('two servers that write at the same time lose nothing', async () => {
  const windows = await Promise.all([1, 2].map(async () => openWindow(await start('busy'))));
  const tasks = windows.flatMap((window, side) => [1, 2, 3, 4].map((n) => ({ window, side, n })));
  const sessions = await Promise.all(
    tasks.map(async ({ window, side, n }) => {
      const sessionId = await window.newSession(work);
      await Promise.all([
        window.prompt(sessionId, `${side} + ${n}`),
        window.nimbrel.configUpsert_unstable({ key: `KEY_${side}_${n}`, value: n }),
      ]);
      return sessionId;
    }),
  );
  for (const { nimbrel } of windows) {
    const { config } = await nimbrel.configReadAll_unstable({});
    for (const [index, { side, n }] of tasks.entries()) {
      const { data } = await nimbrel.sessionExport_unstable({ sessionId: sessions[index]! });
      expect(data).toContain(`${side} + ${n} = ${side + n}`);
      expect(config[`KEY_${side}_${n}`]).toBe(n);
    }
  }
});

test('recipes and their schedules are the same in every server', async () => {
  const { nimbrel } = await openWindow(await start('recipes'));
  const { nimbrel: elsewhere } = await openWindow(await start('recipes'));
  const recipe = { title: 'Week', description: 'd', prompt: '1 + 1', version: '1.0.0' };
  const { id, file_path: file } = await nimbrel.recipesSave_unstable({ recipe });
  await nimbrel.recipesSchedule_unstable({ id, cron_schedule: '0 0 8 * * 1' });
  await nimbrel.schedulesPause_unstable({ scheduleId: id });
  // Whoever sets a time is told that it will run then.
  await nimbrel.recipesSchedule_unstable({ id, cron_schedule: '0 0 9 * * 1' });
  await nimbrel.recipesSlashCommand_unstable({ id, slash_command: 'week' });
  const other = await nimbrel.recipesSave_unstable({ recipe: { ...recipe, description: 'e' } });
  const taken = nimbrel.recipesSlashCommand_unstable({ id: other.id, slash_command: 'week' });
  await expect(taken).rejects.toThrow('已用于另一个工作流');
  const invalid = nimbrel.schedulesCreate_unstable({ id: 'x', recipe, cron: '0 0 9 31 2 *' });
  await expect(invalid).rejects.toThrow('不会到来');
  await nimbrel.schedulesCreate_unstable({ id: 'own', recipe, cron: '0 0 9 * * *' });
  await nimbrel.schedulesPause_unstable({ scheduleId: 'own' });

  const { recipes } = await elsewhere.recipesList_unstable({});
  const listed = { schedule_cron: '0 0 9 * * 1', slash_command: 'week', recipe };
  expect(recipes.find((entry) => entry.id === id)).toMatchObject(listed);
  const { jobs } = await elsewhere.schedulesList_unstable({});
  expect(jobs).toMatchObject([
    { id: 'own', paused: true, currentlyRunning: false },
    { id, cron: '0 0 9 * * 1', paused: false },
  ]);
  rmSync(file);
  expect((await nimbrel.recipesSave_unstable({ recipe })).id).toBe(id);
  expect((await nimbrel.schedulesList_unstable({})).jobs).toHaveLength(1);
  await nimbrel.recipesSchedule_unstable({ id, cron_schedule: '0 0 9 * * 1' });
  await elsewhere.recipesDelete_unstable({ id });
  expect((await nimbrel.schedulesList_unstable({})).jobs).toHaveLength(1);
});

test('a saved recipe runs in a session of its own, or in any chat by its command', async () => {
  const window = await openWindow(await start('command'));
  const { nimbrel } = window;
  const parameter = { input_type: 'string', requirement: 'required', description: 'Sum' } as const;
  const recipe = { title: 'Sums', description: '', version: '1.0.0', prompt: '{{ sum }}' };
  const withParameter = { ...recipe, parameters: [{ ...parameter, key: 'sum' }] };
  const { id } = await nimbrel.recipesSave_unstable({ recipe: withParameter });
  await nimbrel.recipesSlashCommand_unstable({ id, slash_command: 'sum' });
  const chat = await window.newSession(work);
  await window.prompt(chat, '/sum 2 + 3');
  expect(window.messages.map(textOf).join()).toContain('2 + 3 = 5');
  await window.load(chat, work);
  expect(window.messages.map(textOf)[0]).toBe('/sum 2 + 3');

  await expect(window.newSession(work, { recipeId: id })).rejects.toThrow('没有启动');
  await nimbrel.recipesSave_unstable({ recipe: { ...recipe, instructions: 'Add' }, id });
  const sessionId = await window.newSession(work, { recipeId: id });
  const { session } = await nimbrel.sessionInfo_unstable({ sessionId });
  expect(session).toMatchObject({ title: 'Sums', _meta: { hasRecipe: true } });
});

test('a recipe switches on what it names, as the user has set it up and for its chat alone', async () => {
  const window = await openWindow(await start('named-extension'));
  const { nimbrel } = window;
  const developer = { type: 'builtin' as const, name: 'developer', description: '' };
  const extension = { ...developer, available_tools: ['tree'] };
  await nimbrel.configExtensionsAdd_unstable({ extension, enabled: false });
  const recipe = { title: 'Look', description: '', extensions: [{ ...developer, timeout: 1 }] };
  const { id: recipeId } = await nimbrel.recipesSave_unstable({ recipe });
  const extensionsOf = async (sessionId: string) =>
    (await nimbrel.sessionExtensionsList_unstable({ sessionId })).extensions;

  const chat = await window.newSession(work, { recipeId });
  const named = [{ extensionKey: 'developer', extension }];
  expect(await extensionsOf(chat)).toEqual(named);
  await window.load(chat, work);
  expect(await extensionsOf(await window.fork(chat, work))).toEqual(named);

  const limited = await window.newSession(work, { recipeId, enabledExtensions: [] });
  expect(await extensionsOf(limited)).toEqual([]);
  const keys = (await extensionsOf(await window.newSession(work))).map((it) => it.extensionKey);
  expect(keys).not.toContain('developer');
});

test('a chat loads an installed skill, whose files the model may read', async () => {
  const home = join(folder, 'skill-home');
  const skill = join(home, '.config/agents/skills/greeting');
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, 'SKILL.md'), '---\nname: greeting\ndescription: Greets\n---\nBe kind.');
  writeFileSync(join(skill, 'words.txt'), 'Good day\n');
  const window = await openWindow(await start('skill', { HOME: home, USERPROFILE: home }));
  const { sources } = await window.nimbrel.sourcesList_unstable({ type: 'skill' });
  expect(sources).toMatchObject([{ name: 'greeting', supportingFiles: ['words.txt'] }]);
  const { availableCommands } = await window.nimbrel.slashCommandsList_unstable({ cwd: work });
  expect(availableCommands).toContainEqual(
    expect.objectContaining({
      name: 'greeting',
      _meta: { commandType: 'Skill', sourcePath: skill },
    }),
  );
  expect(await window.nimbrel.agentMentionsList_unstable({ cwd: work })).toEqual({ agents: [] });
  await window.nimbrel.configUpsert_unstable({ key: 'NIMBREL_MODE', value: 'smart_approve' });
  const chat = await window.newSession(work);
  await window.prompt(chat, '请先使用 load_skill 加载技能 "greeting"，按其流程处理本次任务。');
  expect(textOf(window.messages.at(-1))).toContain('已读取技能「greeting」');
  await window.prompt(chat, '请先使用 load_skill 加载技能 "文件与命令"，按其流程处理本次任务。');
  expect(JSON.stringify(window.messages)).toContain('use its tools developer__');
  await window.prompt(chat, `读取 ${join(skill, 'words.txt')}`);
  expect(textOf(window.messages.at(-1))).toContain('Good day');
  expect(window.asked).toEqual([]);
});

test('what the server answers fits the records of the window', async () => {
  const window = await openWindow(await start('records'));
  const sessionId = await window.newSession(work);
  await window.prompt(sessionId, '1 + 1');
  const { nimbrel } = window;
  const { session } = await nimbrel.sessionInfo_unstable({ sessionId });
  expect(session).toMatchObject({ cwd: work, title: '1 + 1', _meta: { messageCount: 2 } });

  const { extensions } = await nimbrel.sessionExtensionsList_unstable({ sessionId });
  expect(extensions.map(({ extensionKey }) => extensionKey)).toContain('developer');
  for (const { extensionKey } of extensions) {
    await nimbrel.sessionExtensionsRemove_unstable({ sessionId, extensionKey });
  }
  expect(await nimbrel.toolsList_unstable({ sessionId })).toEqual({ tools: [] });
  for (const { extension } of extensions) {
    await nimbrel.sessionExtensionsAdd_unstable({ sessionId, extension });
  }
  expect(await nimbrel.sessionExtensionsList_unstable({ sessionId })).toEqual({ extensions });

  const toolName = 'developer__tree';
  const permission = 'always_allow' as const;
  await nimbrel.toolsPermissionsSet_unstable({ toolPermissions: [{ toolName, permission }] });
  const { tools } = await nimbrel.toolsList_unstable({ sessionId });
  const levels = new Map(tools?.map((tool) => [tool.name, tool.permission]));
  expect(
    [toolName, 'todo__update_list', 'developer__shell'].map((name) => levels.get(name)),
  ).toEqual([permission, permission, undefined]);
  const call = { sessionId, extensionName: 'developer', name: toolName, arguments: { path: '.' } };
  expect(await nimbrel.toolsCall_unstable(call)).toMatchObject({ isError: false });

  const { report } = await nimbrel.diagnosticsGet_unstable({ sessionId, level: 'full' });
  const content = expect.stringMatching(/"1 \+ 1".*\n.*1 \+ 1 = 2"/);
  expect(report).toMatchObject({ logs: { llm: [{ truncated: false, content }] } });

  const { data } = await nimbrel.sessionExport_unstable({ sessionId });
  expect(await nimbrel.sessionImport_unstable({ input: data })).toMatchObject({ messageCount: 2 });
  const { entries } = await nimbrel.providersList_unstable({});
  expect(entries.map(({ providerId }) => providerId)).toContain('demo');

  const voice = await nimbrel.sessionLiveVoiceAvailability_unstable({ sessionId });
  expect(voice.status).toBe('unavailable');
  expect(await nimbrel.schedulesList_unstable({})).toEqual({ jobs: [] });
});
