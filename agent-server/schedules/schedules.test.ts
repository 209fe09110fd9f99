/*
 * Drives scheduled jobs end to end: test agent servers are started, windows connect to them, and
 * the tests judge by what the windows are told. The servers of one test share the data of the
 * first, so a job created through one is seen, run and stopped through the others. Most tests give
 * their job a time that practically does not come and start it by hand, which keeps the clock out
 * of the result. Outcomes are read from the answer of the run, the list of runs with their failure
 * marks, or the exported transcript.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../tests/agentServer.ts';
import { AgentWindow } from '../../tests/agentWindow.ts';

/**
 * In order of their start; the first owns the data directory that later ones join.
 */
const servers: TestAgentServer[] = [];
// `splice(0)` also empties the list, so the next test begins with a server and data of its own.
afterEach(async () => {
  // The first one's data are also those of the others.
  for (const server of servers.splice(0).toReversed()) await server.stop();
});

/**
 * The first call passes undefined and gets fresh data. It must have finished before others are
 * opened side by side, or those would find no first server to join.
 */
async function openWindow() {
  const server = await startAgentServer(servers[0]);
  servers.push(server);
  const window = new AgentWindow(server.connectionInfo.acpUrl);
  await window.open();
  return { server, window, nimbrel: window.nimbrel };
}

const recipe = { version: '1.0.0', title: 'Sums', description: '', prompt: '1 + 1' };
/**
 * Lasts ten minutes if left alone, so a test has to stop it, kill its server or delete its job.
 */
const endless = { ...recipe, prompt: '运行 `sleep 600`' };
const scheduleId = 'sums';
/**
 * The fields start with seconds: this is midnight on 29 February, so in practice only a run by
 * hand starts such a job.
 */
const never = '0 0 0 29 2 *';

/**
 * Asks for at most 100 runs, far more than a test makes, so counting the result counts them all.
 */
async function runsOf({ nimbrel }: Pick<AgentWindow, 'nimbrel'>) {
  const { sessions } = await nimbrel.schedulesSessionsList_unstable({ scheduleId, limit: 100 });
  return sessions;
}

/** Tells which runs the list marks as unfinished, the latest first. */
async function failuresOf(window: Pick<AgentWindow, 'nimbrel'>) {
  // A run without the mark counts as not failed, the same as one marked false.
  return (await runsOf(window)).map(({ _meta }) => _meta?.['hasFailed'] === true);
}

test('each time runs once, whichever servers are open, and the runs go on when one dies', async () => {
  const first = await openWindow();
  // Taken before the job exists, so no run can begin earlier than the span in which times are
  // counted.
  const begin = Date.now();
  const job = { id: scheduleId, recipe, cron: '*/2 * * * * *' };
  await first.nimbrel.schedulesCreate_unstable(job);
  // Further windows find the job as they start, and would run it at the same times.
  const [second, third] = await Promise.all([openWindow(), openWindow()]);
  const countRuns = async () => (await runsOf(third)).length;
  const alone = await countRuns();
  // At least two more runs must appear while all three servers compete for the same times.
  await expect.poll(countRuns).toBeGreaterThan(alone + 1);
  const before = await countRuns();
  // Killed rather than stopped, so neither can hand anything over; the third has to carry on from
  // the shared data alone.
  await Promise.all([first.server.kill(), second.server.kill()]);
  await expect.poll(countRuns).toBeGreaterThan(before + 1);

  const runs = await runsOf(third);
  // A run may begin late, but there are never more of them than times.
  const countTimes = (until: number) => Math.floor(until / 2_000) - Math.floor(begin / 2_000);
  const begins = runs
    .map(({ _meta }) => Date.parse(String(_meta?.['createdAt'])))
    .toSorted((a, b) => a - b);
  // The nth run must not begin before the nth time has come. With a begin at 5,000 ms and a run at
  // 8,100 ms, the times between are 6,000 and 8,000, so that run may be the second at most. A time
  // claimed twice would soon push a run past this bound.
  for (const [at, time] of begins.entries()) expect(at + 1).toBeLessThanOrEqual(countTimes(time));
  // The list has the latest first, so the last entry is the very first run.
  expect(runs.at(-1)).toMatchObject({ title: 'Sums', _meta: { sessionType: 'scheduled' } });
});

test('a run is stopped from another server, and one whose server dies is over', async () => {
  // The awaits within the array run one after the other, so the second server joins the data of
  // the first.
  const [first, second] = [await openWindow(), await openWindow()];
  await first.nimbrel.schedulesCreate_unstable({ id: scheduleId, recipe: endless, cron: never });
  // Inspecting gives a null session until the run has one, so a string proves that the run is
  // under way and its session exists.
  const isRunning = async () => {
    const state = await second.nimbrel.schedulesRunningJobInspect_unstable({ jobId: scheduleId });
    return typeof state.sessionId === 'string';
  };
  // Not awaited here, because the answer comes only when the run ends; it is checked after the
  // kill below.
  const stopped = first.nimbrel.schedulesRunNow_unstable({ scheduleId });
  await expect.poll(isRunning).toBe(true);
  // Windows show it beside their chats, and keep the computer awake.
  await expect.poll(() => first.window.scheduledRuns).toHaveLength(1);
  // The refusal comes from a server that does not run the job itself, so the running state must be
  // shared between them.
  await expect(second.nimbrel.schedulesRunNow_unstable({ scheduleId })).rejects.toThrow('正在运行');
  await second.nimbrel.schedulesRunningJobKill_unstable({ jobId: scheduleId });
  const [run] = await runsOf(second);
  expect(await stopped).toEqual({ status: 'cancelled', sessionId: run?.sessionId });
  expect(first.window.scheduledRuns).toEqual([]);

  // The connection breaks with the server. The catch keeps that from becoming an unhandled
  // rejection and lets `lost` be awaited below.
  const lost = first.nimbrel.schedulesRunNow_unstable({ scheduleId }).catch(() => undefined);
  await expect.poll(isRunning).toBe(true);
  // What breaks off here is talk about the run, not the run itself.
  void first.window.prompt(run!.sessionId, endless.prompt).catch(() => {});
  await expect.poll(() => first.window.runId).toBeTruthy();
  // Neither a cancelled run nor one still going on counts as failed.
  expect(await failuresOf(second)).toEqual([false, false]);
  await Promise.all([first.server.kill(), lost]);
  // Only the latest run, cut off by the kill, gets the mark; the one the user stopped stays
  // without it.
  expect(await failuresOf(second)).toEqual([true, false]);
  // Whoever reads it has not finished it.
  const [cutOff] = await runsOf(second);
  await second.window.load(cutOff!.sessionId, cutOff!.cwd);
  expect(await failuresOf(second)).toEqual([true, false]);
  const { jobs } = await second.nimbrel.schedulesList_unstable({});
  // The job must not stay blocked by a run whose server is gone, or the next start would be
  // refused.
  expect(jobs).toMatchObject([{ currentlyRunning: false }]);
  const again = second.nimbrel.schedulesRunNow_unstable({ scheduleId });
  await expect.poll(isRunning).toBe(true);
  // Deleting a job ends its run as cancelled, yet the runs stay listed: the stopped one, the
  // cut-off one and this one make three.
  await second.nimbrel.schedulesDelete_unstable({ scheduleId });
  expect(await again).toMatchObject({ status: 'cancelled' });
  expect(await runsOf(second)).toHaveLength(3);
});

test('a sub-recipe runs by itself only as the user has read it', async () => {
  const { server, nimbrel, window } = await openWindow();
  const path = join(server.root, 'part.yaml');
  const write = (prompt: string) =>
    writeFileSync(path, `title: Part\ndescription: ''\nprompt: ${prompt}\n`);
  // What a stranger writes beside the path counts for nothing.
  const inline = { recipe: { title: 'Part', description: '', prompt: 'one' }, digest: 'x' };
  const withPart = { ...recipe, sub_recipes: [{ name: 'part', path, ...inline }] };
  // Stands for the user reading the sub-recipe: the scan gives a digest of the text now in the
  // file, and this digest, keyed by path, is what consent consists of.
  const read = async () => {
    const { sub_recipes: parts } = await nimbrel.recipesScan_unstable({ recipe: withPart });
    return { [path]: String(parts[0]?.digest) };
  };
  const run = () => nimbrel.schedulesRunNow_unstable({ scheduleId });
  const hasChanged = async () => (await nimbrel.schedulesList_unstable({})).jobs[0]?.hasChanged;

  write('one');
  const job = { id: scheduleId, recipe: withPart, cron: never };
  await nimbrel.schedulesCreate_unstable({ ...job, allowedTexts: await read() });
  await run();
  // An empty answer means that the allowed text and the file still agree.
  expect(await nimbrel.schedulesChangedRecipe_unstable({ scheduleId })).toEqual({});

  write('two');
  await expect(run()).rejects.toThrow('“part”的内容在你允许定时运行之后有改动');
  expect(await hasChanged()).toBe(true);
  // The refused run is marked in the sidebar like any other.
  expect([...window.knownRuns]).toHaveLength(2);
  // After a refusal the whole recipe comes back, so a window can show it and ask again.
  const changed = await nimbrel.schedulesChangedRecipe_unstable({ scheduleId });
  expect(changed.recipe?.title).toBe('Sums');
  // Read anew, because the digest taken for the first text does not cover the second.
  const allowedTexts = await read();
  await nimbrel.schedulesAllow_unstable({ scheduleId, extensions: [], allowedTexts });
  expect(await hasChanged()).toBe(false);
  await run();

  // Nor does a command bring what nobody has read.
  const { id } = await nimbrel.recipesSave_unstable({ recipe: withPart });
  await nimbrel.recipesSlashCommand_unstable({ id, slash_command: 'sums' });
  // The part hides behind a slash command here. Even the empty `allowedTexts` makes the server
  // look for such parts, and creation is refused.
  const byCommand = { ...job, id: 'other', recipe: { ...recipe, prompt: '/sums' } };
  await expect(
    nimbrel.schedulesCreate_unstable({ ...byCommand, allowedTexts: {} }),
  ).rejects.toThrow('定时任务不能用命令启动它');

  // A job from before this question goes on as it is.
  await nimbrel.schedulesDelete_unstable({ scheduleId });
  await nimbrel.schedulesCreate_unstable(job);
  // This job was created without `allowedTexts`, so there is no digest to compare and the new text
  // does not stop it.
  write('three');
  await run();
});

test('a sub-recipe that the user edits here stays allowed', async () => {
  const { nimbrel } = await openWindow();
  const part = { title: 'Part', description: '', prompt: 'one' };
  // Saving gives the part a file of its own, whose path the outer recipe then refers to.
  const { id, file_path: path } = await nimbrel.recipesSave_unstable({ recipe: part });
  const withPart = { ...recipe, sub_recipes: [{ name: 'part', path }] };
  const { sub_recipes: parts } = await nimbrel.recipesScan_unstable({ recipe: withPart });
  const allowedTexts = { [path]: String(parts[0]?.digest) };
  const job = { id: scheduleId, recipe: withPart, cron: never, allowedTexts };
  await nimbrel.schedulesCreate_unstable(job);
  const edit = (prompt: string) =>
    nimbrel.recipesSave_unstable({ id, recipe: { ...part, prompt } });
  // An edit made through the server carries the consent over to the new text, so the run below is
  // not refused.
  await edit('two');
  await nimbrel.schedulesRunNow_unstable({ scheduleId });
  // This change goes past the server. The edit after it starts from a text nobody allowed, so it
  // must not renew the consent, and the run is refused.
  writeFileSync(path, readFileSync(path, 'utf8').replace('two', 'three'));
  await edit('four');
  await expect(nimbrel.schedulesRunNow_unstable({ scheduleId })).rejects.toThrow('有改动');
});

test('a run has an extension that is off only when the user has allowed it as such', async () => {
  const { nimbrel } = await openWindow();
  // Off in the settings, so a run can have this extension only through its recipe and the consent.
  await nimbrel.configExtensionsSetEnabled_unstable({ configKey: 'developer', enabled: false });
  const run = async (entry: object, consent: object) => {
    const extensions = [{ type: 'builtin', name: 'developer', ...entry }];
    // The shell joins the quotes and prints hi, a word the prompt itself does not contain; finding
    // it in the transcript proves that the command ran.
    const job = { ...recipe, prompt: '运行 `echo h""i`', extensions };
    await nimbrel.schedulesCreate_unstable({
      id: scheduleId,
      recipe: job,
      cron: never,
      ...consent,
    });
    await nimbrel.schedulesRunNow_unstable({ scheduleId });
    const sessionId = String((await runsOf({ nimbrel }))[0]?.sessionId);
    // Frees the id for the next case; the session outlives the job and can still be exported.
    await nimbrel.schedulesDelete_unstable({ scheduleId });
    return (await nimbrel.sessionExport_unstable({ sessionId, format: 'markdown' })).data;
  };
  const allowed = { allowedTexts: {} };
  // The tool works only when the entry says it is off and consent was given. Leaving out either
  // one keeps the extension from starting.
  expect(await run({ enabled: false }, allowed)).toContain('「hi」');
  expect(await run({}, allowed)).toContain('developer 没有启动');
  expect(await run({ enabled: false }, {})).toContain('developer 没有启动');
});

test('a run has the tools that its recipe names, its own model, and waits for nobody', async () => {
  const { nimbrel } = await openWindow();
  const run = async (changes: object) => {
    const job = { ...recipe, prompt: '运行 `echo h""i`', ...changes };
    await nimbrel.schedulesCreate_unstable({ id: scheduleId, recipe: job, cron: never });
    // A failed run is expected in many cases, so its message is kept and put before the
    // transcript. Patterns that begin with ^ therefore test the message, and what follows may come
    // from the transcript.
    const failure = await nimbrel.schedulesRunNow_unstable({ scheduleId }).then(
      () => '',
      (error: Error) => error.message,
    );
    const sessionId = String((await runsOf({ nimbrel }))[0]?.sessionId);
    await nimbrel.schedulesDelete_unstable({ scheduleId });
    const exported = await nimbrel.sessionExport_unstable({ sessionId, format: 'markdown' });
    return failure + exported.data;
  };
  expect(await run({})).toContain('「hi」');
  expect(await run({ extensions: [] })).toContain('没有完成这件事所需的工具');
  // This extension is named by the recipe but is not set up here, so it does not start and the run
  // lacks a shell.
  const foreign = { type: 'stdio', name: 'foreign', cmd: 'sh' };
  expect(await run({ extensions: [foreign] })).toMatch(
    /foreign 没有启动[^]*没有完成这件事所需的工具/,
  );
  // The extension starts, but the shell is not among the tools the recipe names.
  const reads = { type: 'builtin', name: 'developer', available_tools: ['read_file'] };
  expect(await run({ extensions: [reads] })).toContain('没有完成这件事所需的工具');

  // Nobody is there to answer the question, so the run takes it as a no instead of waiting.
  const toolPermissions = [{ toolName: 'developer__shell', permission: 'ask_before' as const }];
  await nimbrel.toolsPermissionsSet_unstable({ toolPermissions });
  expect(await run({})).toContain('用户未允许这次操作');
  // The error has to appear twice: in the message of the failed call and as a quote in the
  // transcript.
  const missing = { nimbrel_provider: 'gone', nimbrel_model: 'x' };
  expect(await run({ settings: missing })).toMatch(
    /模型服务“gone”已不存在[^]*> 模型服务“gone”已不存在/,
  );
  // Exits after two seconds without having answered as an MCP server; the run goes on and notes
  // the missing extension.
  const slow = { name: 'slow', command: 'sh', args: ['-c', 'sleep 2'], env: [] };
  const extension = { type: 'mcp' as const, server: slow, envKeys: [], description: '' };
  await nimbrel.configExtensionsAdd_unstable({ extension, enabled: true });
  expect(await run({})).toContain('扩展 slow 没有启动');
  const part = { name: 'part', path: '/none.yaml' };
  expect(await run({ sub_recipes: [part] })).toMatch(/子工作流“part”无法使用/);

  // A single turn is not enough for the command and the closing words, so the run hits its limit
  // and counts as not done.
  expect(await run({ settings: { max_turns: 1 } })).toMatch(
    /^任务没有做完，原因见运行记录[^]*已连续工作 1 轮/,
  );
  // The prompt needs a value that a scheduled run has nobody to ask for, although the parameter is
  // optional.
  const { id } = await nimbrel.recipesSave_unstable({
    recipe: {
      ...recipe,
      prompt: '{{ who }}',
      parameters: [{ key: 'who', description: '', input_type: 'string', requirement: 'optional' }],
    },
  });
  await nimbrel.recipesSlashCommand_unstable({ id, slash_command: 'ask' });
  expect(await run({ prompt: '/ask' })).toMatch(/^任务没有做完[^]*工作流没有启动/);
});

test('a run that has worked without a word is done; one without anything has failed', async () => {
  const command = { function: { name: 'developer__shell', arguments: { command: 'true' } } };
  // Used up by the first run: it gets one tool call and then empty text. The second run gets empty
  // text at once and so has done nothing.
  const answers: object[] = [{ tool_calls: [command] }];
  const model = createServer(({ url }, response) => {
    // The path is tested first, so requests to other paths do not use up the tool call.
    const message = (url === '/api/chat' && answers.shift()) || { content: '' };
    // Port 0 lets the system choose a free one, which is read back below for the host setting.
    response.end(JSON.stringify({ message, done: true, done_reason: 'stop' }));
  }).listen(0, '127.0.0.1');
  await once(model, 'listening');
  const { nimbrel, window } = await openWindow();
  const value = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  await nimbrel.configUpsert_unstable({ key: 'OLLAMA_HOST', value });
  const job = { ...recipe, settings: { nimbrel_provider: 'ollama', nimbrel_model: 'one' } };
  await nimbrel.schedulesCreate_unstable({ id: scheduleId, recipe: job, cron: never });
  const run = () => nimbrel.schedulesRunNow_unstable({ scheduleId });

  expect(await run()).toMatchObject({ status: 'completed' });
  await expect(run()).rejects.toThrow('任务没有做完');
  expect(await failuresOf(window)).toEqual([true, false]);
  // What is said afterwards is no matter of the run.
  for (const { sessionId } of await runsOf({ nimbrel })) await window.prompt(sessionId, 'Go on');
  // Going on with the failed run clears its mark, and the finished one stays as it was.
  expect(await failuresOf(window)).toEqual([false, false]);
  model.close();
});

test('a task has a payer only as long as its model costs points', async () => {
  const { nimbrel } = await openWindow();
  const cloud = 'custom_orvane_cloud';
  const useModel = (value: string) =>
    nimbrel.configUpsert_unstable({ key: 'NIMBREL_PROVIDER', value });
  const by = (provider: string) => ({ ...recipe, settings: { nimbrel_provider: provider } });
  await nimbrel.configUpsert_unstable({ key: 'ORVANE_KEY_OWNER', value: 'lin' });
  // One job is tied to the model that costs points, one to a local model, and one follows whatever
  // model is set.
  for (const [id, job] of Object.entries({ cloud: by(cloud), own: by('ollama'), usual: recipe })) {
    await nimbrel.schedulesCreate_unstable({ id, recipe: job, cron: never });
  }
  // The fourth job refers to a saved recipe instead of carrying its own; its local model must keep
  // it without a payer too.
  const { id: saved } = await nimbrel.recipesSave_unstable({ recipe: by('ollama') });
  await nimbrel.recipesSchedule_unstable({ id: saved, cron_schedule: never });
  const paid = async () => {
    const { jobs } = await nimbrel.schedulesList_unstable({});
    return jobs.flatMap(({ id, payer }) => (payer ? [id] : [])).toSorted();
  };
  // The setting changes after the jobs were created, and `usual` gains and then loses its payer:
  // this is judged at each listing, not once at creation.
  await useModel(cloud);
  expect(await paid()).toEqual(['cloud', 'usual']);
  await useModel('ollama');
  expect(await paid()).toEqual(['cloud']);
});

test('a task whose payer was missed is unfinished until a run by hand has done its work', async () => {
  const { nimbrel } = await openWindow();
  const set = (key: string, value: string) => nimbrel.configUpsert_unstable({ key, value });
  const job = async () => (await nimbrel.schedulesList_unstable({})).jobs[0];
  await set('ORVANE_KEY_OWNER', 'lin');
  await nimbrel.schedulesCreate_unstable({ id: scheduleId, recipe, cron: '* * * * * *' });
  // The owner changes after the payer was noted, so a run started by the clock no longer finds the
  // one it was planned for.
  await set('ORVANE_KEY_OWNER', '');
  await expect.poll(job).toMatchObject({ isUnpaid: true });
  // Ends the runs by the clock, so that only those started by hand can change the state from here
  // on.
  await nimbrel.schedulesUpdate_unstable({ scheduleId, cron: never });
  // A run may still be going on, and starting another by hand would then be refused.
  await expect.poll(job).toMatchObject({ currentlyRunning: false });

  const run = () => nimbrel.schedulesRunNow_unstable({ scheduleId });
  await set('NIMBREL_PROVIDER', 'custom_orvane_cloud');
  await expect(run()).rejects.toThrow();
  // A failed attempt must not settle the matter; only the completed run below clears the flag.
  expect(await job()).toMatchObject({ isUnpaid: true });
  await set('NIMBREL_PROVIDER', 'demo');
  expect(await run()).toMatchObject({ status: 'completed' });
  expect(await job()).toMatchObject({ isUnpaid: false });
});
