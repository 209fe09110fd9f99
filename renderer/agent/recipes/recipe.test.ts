import { bridge } from '../../../tests/window.ts';
import { RequestError } from '@agentclientprotocol/sdk';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { generateDeepLink, parseDeeplink } from './recipe.ts';
import { recipe as recipeRecord, type Recipe } from '../records/recipes.ts';
import { listSavedRecipes, saveRecipe } from './savedRecipes.ts';

let agent: ScriptedAgent;

beforeAll(async () => {
  agent = await startScriptedAgent({
    'recipes/encode': ({ recipe }: { recipe: Recipe }) => ({
      deeplink: btoa(JSON.stringify(recipe)),
    }),
    'recipes/decode': ({ deeplink }: { deeplink: string }) => ({
      recipe: JSON.parse(atob(deeplink)),
    }),
    'recipes/list': () => ({ recipes: [] }),
    'recipes/save': () => {
      throw new RequestError(-32603, 'Internal error', 'The folder is read-only.');
    },
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
});
afterAll(() => agent.stop());
afterEach(() => vi.restoreAllMocks());

const tidy = recipeRecord.parse({ title: 'Tidy', description: 'Sorts files', prompt: 'a+b=c' });

test('a recipe survives its link', async () => {
  const link = await generateDeepLink({ ...tidy, extensions: [] });
  expect(await parseDeeplink(` ${link} `)).toEqual(tidy);
  expect(await parseDeeplink(link.replace('orvane:', 'nimbrel:'))).toEqual(tidy);
});

test('what only other programs know of a recipe stays in it', () => {
  const foreign = {
    ...tidy,
    author: { contact: 'ann', team: 'a' },
    retry: { max_retries: 2, checks: [{ type: 'shell', command: 'true', shell: 'zsh' }] },
    settings: { temperature: 0.5, seed: 7 },
    extensions: [{ type: 'inline', name: 'notes', code: 'x' }],
    theme: 'dark',
  };
  expect(recipeRecord.parse(foreign)).toEqual(foreign);
});

test('a link holds no credential', async () => {
  const extension = (token: string, login: string) => ({
    type: 'streamable_http',
    name: 'tracker',
    uri: `https://${login && `${login}@`}tracker.example/mcp?api_key=${token}&team=a&key=\${KEY}`,
    args: ['-y', 'tracker=1', `--token=${token}`, '--api-key', token, '--team', 'a'],
    headers: { Authorization: token, 'X-Team': 'a', 'X-Api-Key': 'Bearer ${TRACKER}' },
    envs: { TRACKER_TOKEN: token, REGION: 'eu' },
    server: { name: 'tracker', headers: [{ name: 'Cookie', value: login }] },
  });
  const link = await generateDeepLink({ ...tidy, extensions: [extension('t0p', 'id=7')] });
  expect((await parseDeeplink(link))?.extensions).toEqual([extension('', '')]);
});

test.each([
  ['another address', () => 'orvane://recipe?id=1'],
  ['nothing behind the prefix', () => 'orvane://recipe?config='],
  ['a text that the agent cannot read', () => 'orvane://recipe?config=%%%'],
  ['no description', () => generateDeepLink({ ...tidy, description: '' })],
  ['nothing to do', () => generateDeepLink({ ...tidy, prompt: null })],
])('a link with %s holds no recipe', async (_name, link) => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  expect(await parseDeeplink(await link())).toBeNull();
  expect(log).toHaveBeenCalledWith('Failed to parse deeplink:', expect.any(Error));
});

test('the library is read once for callers at the same time', async () => {
  await Promise.all([listSavedRecipes(), listSavedRecipes()]);
  await listSavedRecipes();
  expect(agent.calls.filter(({ method }) => method === 'recipes/list')).toHaveLength(2);
});

test("a failure carries the agent's own words", async () => {
  await expect(saveRecipe(tidy)).rejects.toThrow('The folder is read-only.');
});
