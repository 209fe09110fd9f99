import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { JsonObject, ModelEvent, ModelRequest } from '../contracts.ts';
import { openDeveloper } from '../extensions/developer/developer.ts';
import { ownTool, ownToolSource, success, text } from '../extensions/ownTools.ts';
import { textOf } from '../sessions/messages.ts';
import { openTestStore, testClient, testSessions } from '../sessions/testSessions.ts';
import { prepareRecipe } from './prepareRecipe.ts';
import type { Recipe } from './recipe.ts';
import { openRecipeTools } from './recipeTools.ts';

const opened = openTestStore();
const { root, store } = opened;
const folder = join(root, 'recipes');
mkdirSync(folder);
writeFileSync(
  join(folder, 'count.yaml'),
  `title: Count
description: Counts one shop
instructions: Count {{ what }} of {{ shop }} in {{ recipe_dir }}, {{ pace }}
parameters:
  - { key: shop, input_type: number, requirement: required, description: Which shop }
  - { key: what, input_type: string, requirement: required, description: What }
extensions: [{ type: builtin, name: files, available_tools: [read] }]
settings: { nimbrel_provider: other, nimbrel_model: small }
`,
);

const source = (name: string, ...tools: string[]) =>
  ownToolSource(
    name,
    tools.map((tool) =>
      ownTool({
        name: tool,
        description: '',
        input: z.object({}),
        readOnly: true,
        run: async () => success(text(tool)),
      }),
    ),
  );
const use = (name: string, input: JsonObject): ModelEvent => ({
  type: 'tool_call',
  id: crypto.randomUUID(),
  name,
  input,
});

/** Runs one prompt; `answer` gives the model's next events, of the parent and of sub-agents. */
async function runRecipe(
  recipe: Recipe,
  answer: (request: ModelRequest) => ModelEvent[] | Promise<ModelEvent[]>,
  extension = 'files',
) {
  const requests: ModelRequest[] = [];
  async function* stream(request: ModelRequest): AsyncIterable<ModelEvent> {
    requests.push(request);
    yield* await answer(request);
  }
  const providers = {
    choose: async (provider: string, model: string) => ({
      provider,
      model,
      contextLimit: 0,
      seesImages: false,
      engine: { stream },
    }),
    has: async () => true,
    defaultModel: async () => ({ provider: 'usual', model: 'large' }),
  };
  const sessions = testSessions(opened, {
    providers,
    openExtension: async (record) => {
      if (record.name === 'recipe') return openRecipeTools(record);
      return record.name === 'files' ? source('files', 'read', 'write') : openDeveloper(60);
    },
  });
  const told: unknown[] = [];
  const client = testClient({ notify: (_method, params) => told.push(params) });
  const prepared = await prepareRecipe(recipe, {}, folder);
  const records = [{ type: 'builtin', name: extension }];
  const values = { recipe: prepared, mode: 'auto' } as const;
  const { session } = await sessions.create(client, root, 'user', records, values);
  await sessions.prompt(client, session.id, [{ type: 'text', text: 'Go' }]);
  return { requests, told, answer: textOf(store.messages(session.id).at(-1)!) };
}

const parent = { title: 'All', description: '', prompt: 'Go' };

test('a sub-recipe is a tool that works with its own instructions, tools and model', async () => {
  const part = { name: 'count', path: './count.yaml', values: { what: 'chairs', pace: 'slowly' } };
  const { requests, answer } = await runRecipe({ ...parent, sub_recipes: [part] }, (request) => {
    if (request.system.includes('Count chairs')) {
      return [use('recipe__final_output', { summary: `7 at ${request.model}` })];
    }
    const isAnswered = request.messages.at(-1)?.parts[0]?.type === 'tool_result';
    if (!isAnswered) return [use('subrecipe__count', { shop: 3 })];
    return [{ type: 'text', text: JSON.stringify(request.messages.at(-1)) }];
  });
  expect(answer).toContain('completed 7 at small');
  const [first, child] = requests;
  expect(first?.tools.map(({ name }) => name)).toEqual([
    'files__read',
    'files__write',
    'subrecipe__count',
  ]);
  expect(first?.tools.at(-1)?.inputSchema).toMatchObject({
    properties: { shop: { type: 'number', description: 'Which shop' } },
    required: ['shop'],
  });
  expect(child?.system).toContain(`Count chairs of 3 in ${folder}, slowly`);
  expect(child?.tools.map(({ name }) => name)).toEqual(['files__read', 'recipe__final_output']);
});

test('the parent hears that an answer was cut, though the checks of the sub-recipe have passed', async () => {
  const retry = { max_retries: 0, checks: [{ type: 'shell', command: 'true' }] };
  const report = { title: 'Report', description: '', prompt: 'Report all', retry };
  writeFileSync(join(folder, 'report.yaml'), JSON.stringify(report));
  const part = { name: 'report', path: './report.yaml' };
  const { requests } = await runRecipe(
    { ...parent, sub_recipes: [part] },
    ({ messages }) => {
      if (messages.length > 1) return [{ type: 'text', text: 'ok' }];
      if (!JSON.stringify(messages).includes('Report all')) return [use('subrecipe__report', {})];
      return [
        { type: 'text', text: 'Half' },
        { type: 'end', reason: 'length' },
      ];
    },
    'developer',
  );
  const [result] = requests.at(-1)?.messages.at(-1)?.parts ?? [];
  expect(result?.type === 'tool_result' && result.parts).toMatchObject([
    { text: expect.stringMatching(/completed Half\n\n模型达到了输出上限，结果不完整。$/) },
  ]);
});

test('parameters of a sub-recipe have names in any script, and fields that each provider takes', async () => {
  const parameter = { input_type: 'string', requirement: 'required', description: 'Where' };
  const recipe = {
    title: 'Sales',
    description: '',
    prompt: 'Sum up {{区域}} in {{ cafe\u0301 }}',
    parameters: [{ ...parameter, key: '区域' }],
  };
  writeFileSync(join(folder, 'sales.yaml'), JSON.stringify(recipe));
  const part = { name: 'sales', path: './sales.yaml', values: { café: 'May' } };
  const { requests } = await runRecipe({ ...parent, sub_recipes: [part] }, ({ messages }) =>
    messages.length > 1 || JSON.stringify(messages).includes('Sum up')
      ? [{ type: 'text', text: 'ok' }]
      : [use('subrecipe__sales', { parameter_1: '华东' })],
  );
  expect(requests[0]?.tools.at(-1)?.inputSchema).toMatchObject({
    properties: { parameter_1: { description: '区域: Where' } },
  });
  expect(JSON.stringify(requests[1]?.messages)).toContain('Sum up 华东 in May');
});

test('calls of a sub-recipe run side by side, or one after another when it says so', async () => {
  const runs = async (isSequential: boolean) => {
    const part = { name: 'count', path: './count.yaml', sequential_when_repeated: isSequential };
    const bothBegan = Promise.withResolvers<void>();
    let begun = 0;
    const { requests } = await runRecipe({ ...parent, sub_recipes: [part] }, async (request) => {
      const { system, messages } = request;
      if (system.includes('Count x') && messages.length < 3) {
        begun += 1;
        if (begun === 2) bothBegan.resolve();
        if (!isSequential) await bothBegan.promise;
        return [use('files__read', {})];
      }
      if (system.includes('Count x')) return [use('recipe__final_output', { summary: 'done' })];
      if (messages.length > 1) return [{ type: 'text', text: 'ok' }];
      return [1, 2].map((shop) => use('subrecipe__count', { shop, what: 'x' }));
    });
    return requests.flatMap(({ system }) => /Count x of (\d)/.exec(system)?.[1] ?? []).join('');
  };
  expect(await runs(false)).toMatch(/^(12|21)/);
  expect(await runs(true)).toBe('1122');
});

test('a result in the wrong form goes back to the model, but not for ever, the right one to the window', async () => {
  const schema = { type: 'object', properties: { sum: { type: 'number' } }, required: ['sum'] };
  const recipe = { ...parent, response: { json_schema: schema }, settings: { temperature: 0.2 } };
  const { requests, told, answer } = await runRecipe(recipe, ({ messages }) => [
    use('recipe__final_output', { sum: messages.length > 1 ? 2 : 'two' }),
  ]);
  expect(requests).toHaveLength(2);
  expect(requests[0]).toMatchObject({ temperature: 0.2, tools: [{}, {}, { inputSchema: schema }] });
  expect(answer).toBe('```json\n{\n  "sum": 2\n}\n```');
  expect(JSON.stringify(told).split(JSON.stringify(answer))).toHaveLength(2);
  const vain = await runRecipe(recipe, () => [use('recipe__final_output', { sum: 'two' })]);
  expect(vain.requests).toHaveLength(10);
});

test.each([
  [{ name: 'gone', path: './gone.yaml' }, '子工作流“gone”无法使用'],
  [{ name: 'self', path: '{{ recipe_dir }}/nested.yaml' }, '不能再有子工作流'],
])('a recipe whose part %j cannot run does not start', async (part, reason) => {
  const nested = `title: N\ndescription: ''\nprompt: p\nsub_recipes: [{ name: a, path: a.yaml }]\n`;
  writeFileSync(join(folder, 'nested.yaml'), nested);
  const starting = prepareRecipe({ ...parent, sub_recipes: [part] }, {}, folder);
  await expect(starting).rejects.toThrow(reason);
});
