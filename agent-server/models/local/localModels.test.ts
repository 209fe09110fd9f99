import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { defaultLocalModelSettings } from '../../../shared/localModelSettings.ts';
import { createDemoHub, DEMO_REPOSITORY } from '../../../standins/services/modelHub/demoModels.ts';
import { startDouble } from '../../../standins/services/services.ts';
import type { ModelEvent, ModelMessage, ToolDefinition } from '../../contracts.ts';
import { LocalModels } from './localModels.ts';

/** A model as small as this one only loses time to more threads. */
const settings = { ...defaultLocalModelSettings, nThreads: 1 };
const root = mkdtempSync(join(tmpdir(), 'local-models-'));
const models = new LocalModels(root, {
  read: async () => undefined,
  secret: async () => undefined,
});
const running = await startDouble(await createDemoHub());
let id = '';

/**
 * `download` answers an id without promising complete files, so this polls `ready` for up to 60
 * seconds before handing the id on.
 */
async function fetchModel(repository: string, variant = 'Q4_K_M'): Promise<string> {
  const fetched = await models.download(repository, variant);
  await vi.waitFor(async () => expect(await models.ready()).toContain(fetched), 60_000);
  return fetched;
}

beforeAll(async () => {
  // The address has to be in place before the first download, which asks the hub for its file
  // list.
  vi.stubEnv('HF_ENDPOINT', running.address);
  id = await fetchModel(DEMO_REPOSITORY);
  // Settings can be saved only for a known download, hence after the fetch.
  await models.saveSettings(id, settings);
});
afterAll(async () => {
  // Engines and downloads end first, then the hub they talk to, and the folder goes last, when
  // they no longer need its files.
  await models.close();
  await running.stop();
  rmSync(root, { recursive: true, force: true });
});

const tree: ToolDefinition = {
  name: 'developer__tree',
  description: 'Lists a folder.',
  inputSchema: {
    type: 'object',
    properties: { path: { type: 'string' }, depth: { type: 'integer' } },
  },
  readOnly: true,
};

const said = (text: string): ModelMessage => ({ role: 'user', parts: [{ type: 'text', text }] });

/**
 * Rejects when the stream fails, and the events collected so far are then lost to the caller;
 * `onEvent` is the way to see them.
 */
async function ask(
  model: string,
  messages: ModelMessage[],
  {
    signal = new AbortController().signal,
    onEvent = (_event: ModelEvent) => {},
    thinkingEffort = 'high',
    maxTokens = 1_000,
  } = {},
): Promise<ModelEvent[]> {
  const { engine } = await models.choose(model);
  const events: ModelEvent[] = [];
  const request = {
    model,
    system: 'You help.',
    messages,
    tools: [tree],
    thinkingEffort,
    maxTokens,
  };
  for await (const event of engine.stream(request, signal)) {
    events.push(event);
    // Runs before the next event is awaited, so a callback can abort or evict in the middle of an
    // answer.
    onEvent(event);
  }
  return events;
}

const textOf = (events: ModelEvent[], type: 'text' | 'thinking' = 'text') =>
  events.map((event) => (event.type === type ? event.text : '')).join('');

test('a downloaded model streams text, thinks, calls a tool and reads its result', async () => {
  const greeting = await ask(id, [said('你好')]);
  expect(textOf(greeting)).toBe('你好，我是在这台电脑上运行的小模型。');
  // Several text events show that the answer arrives in pieces and not as one block at the end.
  expect(greeting.filter(({ type }) => type === 'text').length).toBeGreaterThan(2);
  expect(greeting.at(-1)).toEqual({ type: 'end', reason: 'stop' });
  const thoughtful = await ask(id, [said('想一想')]);
  expect([textOf(thoughtful, 'thinking'), textOf(thoughtful)]).toEqual(['嗯……', '想好了。']);
  const quick = await ask(id, [said('想一想')], { thinkingEffort: 'off' });
  expect([textOf(quick, 'thinking'), textOf(quick)]).toEqual(['', '想好了。']);

  const events = await ask(id, [said('看看文件夹')]);
  const call = events.find((event) => event.type === 'tool_call');
  expect(call).toMatchObject({ name: 'developer__tree', input: { path: '.' } });
  expect(events.at(-1)).toEqual({ type: 'end', reason: 'tool_calls' });
  // Four tokens end the answer inside the tool call. The call is still reported, marked with
  // `cutAfter`, and the reason is `length` instead of `tool_calls`.
  const cut = await ask(id, [said('看看文件夹')], { maxTokens: 4 });
  expect(cut.slice(-3)).toMatchObject([
    { type: 'tool_call', name: 'developer__tree', cutAfter: expect.any(Number) as number },
    { type: 'usage' },
    { type: 'end', reason: 'length' },
  ]);
  const result = { type: 'text' as const, text: 'diary.txt' };
  // The call event itself goes back as the assistant's part, and `callId` ties the result to it.
  const answer = await ask(id, [
    said('看看文件夹'),
    { role: 'assistant', parts: [call!] },
    {
      role: 'user',
      parts: [{ type: 'tool_result', callId: call!.id, parts: [result], failed: false }],
    },
  ]);
  expect(textOf(answer)).toBe('文件夹里有一篇日记。');
});

test('a model in several files is downloaded whole and answers', async () => {
  const parted = await fetchModel(DEMO_REPOSITORY, 'Q6_K');
  // Settings belong to one model id, so the single thread has to be set for this variant too.
  await models.saveSettings(parted, settings);
  expect(textOf(await ask(parted, [said('晚安')]))).toBe('好梦。');
});

test('an endless answer stops at once, and the next one comes', async () => {
  const stop = new AbortController();
  const endless = ask(id, [said('数星星')], {
    signal: stop.signal,
    // The first piece of text triggers the abort, and its reason is the error that `ask` rejects
    // with.
    onEvent: ({ type }) => type === 'text' && stop.abort(new Error('Stopped')),
  });
  await expect(endless).rejects.toThrow('Stopped');
  expect(textOf(await ask(id, [said('晚安')]))).toBe('好梦。');
});

test('each failure to answer is a plain sentence, and the next question is answered', async () => {
  // Settings are read anew for each question, so the small context counts although the model has
  // already answered with another.
  await models.saveSettings(id, { ...settings, contextSize: 512 });
  const long = said('x'.repeat(5_000));
  await expect(ask(id, [long])).rejects.toMatchObject({
    kind: 'context',
    details: { contextLimit: 512 },
  });

  const chatTemplate = { type: 'custom_inline' as const, template: '{% for %}' };
  // Built from `settings` again, which also takes back the context size of 512.
  await models.saveSettings(id, { ...settings, chatTemplate });
  await expect(ask(id, [said('你好')])).rejects.toThrow(/^模型设置中的对话模板无法使用/);

  await models.saveSettings(id, { ...settings, toolCalling: 'force_emulated' });
  // `evict` is not awaited here: it takes the engine out of the map at once and ends it with the
  // error that this question then rejects with.
  const evicted = ask(id, [said('数星星')], {
    onEvent: ({ type }) => void (type === 'text' && models.evict(id)),
  });
  await expect(evicted).rejects.toThrow('模型已从内存中卸载，回答到此为止。');
  expect(models.isLoaded(id)).toBe(false);
  expect(textOf(await ask(id, [said('晚安')]))).toBe('好梦。');
});

test('a file that is no model is refused in a plain sentence, and takes no other model along', async () => {
  // Makes sure the good model is in memory, so that the check below can tell whether the broken
  // one pushed it out.
  await ask(id, [said('晚安')]);
  const broken = await fetchModel('orvane-demo/broken-chat-GGUF');
  await expect(ask(broken, [said('你好')])).rejects.toThrow(/^这个模型文件无法加载/);
  expect([models.isLoaded(broken), models.isLoaded(id)]).toEqual([false, true]);
  // Leaves just the four letters a GGUF file begins with, and no content after them.
  writeFileSync(join(models.downloads.folderOf(broken), 'broken-chat-Q4_K_M.gguf'), 'GGUF');
  await expect(ask(broken, [said('你好')])).rejects.toThrow(/^这个模型文件无法加载/);
  await models.delete(broken);
  // After the deletion the refusal comes from `choose`, before an engine is involved.
  await expect(ask(broken, [said('你好')])).rejects.toThrow(/不在这台电脑上/);
});
