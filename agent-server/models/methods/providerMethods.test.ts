import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createNimbrelClient } from '../../../renderer/agent/connection/agentMethods.ts';
import { expectMode } from '../../../tests/expectMode.ts';
import { startModelServer } from '../../../tests/journeys/modelServer.ts';
import { configMethods } from '../../config/methods.ts';
import { openConfigStore } from '../../config/store.ts';
import type { JsonObject } from '../../contracts.ts';
import { openProviders } from '../directory.ts';
import { providerMethods } from './providerMethods.ts';

/** The requests a provider got: path and key. */
const asked: [string | undefined, string | undefined][] = [];
let url = '';

const provider = createServer((request, response) => {
  const { authorization } = request.headers;
  asked.push([request.url, authorization]);
  if (request.url === '/api/show') {
    const facts = { model_info: { 'x.context_length': 4_096 }, capabilities: ['vision'] };
    return response.end(JSON.stringify(facts));
  }
  const allowed = authorization === 'Bearer good-key';
  response.writeHead(allowed ? 200 : 401, { 'content-type': 'application/json' });
  const data = [{ id: 'gpt-9', context_length: 9_000 }, { id: 'text-embedding-9' }];
  return response.end(JSON.stringify(allowed ? { data } : { error: { message: 'No' } }));
});

beforeAll(async () => {
  await new Promise<void>((resolve) => provider.listen(0, '127.0.0.1', resolve));
  const address = provider.address();
  url = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
});

afterAll(() => void provider.close());

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'models-'));
  asked.length = 0;
  for (const name of Object.keys(process.env)) {
    if (/^(NIMBREL_|OPENAI_|ANTHROPIC_|OLLAMA_|HF_)/.test(name)) vi.stubEnv(name, undefined);
  }
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(root, { recursive: true });
});

/** The methods as a window calls them, which also checks each answer. */
function open() {
  const config = openConfigStore(root);
  const providers = openProviders(root, config);
  const methods = { ...configMethods(config), ...providerMethods(providers) };
  const client = createNimbrelClient(async (name, params) => {
    const answer = methods[name.replace('_nimbrel/unstable/', '')]!(params as JsonObject);
    return JSON.parse(JSON.stringify(await answer)) as unknown;
  });
  return { client, providers };
}

const cloud = {
  engine: 'openai_compatible',
  displayName: 'Orvane Cloud',
  apiUrl: 'https://cloud.example/',
  apiKey: 'cloud-key',
  models: ['claude-opus-5', 'plain-1'],
  supportsStreaming: true,
  requiresAuth: true,
  catalogProviderId: null,
  basePath: 'v1/chat/completions',
  preservesThinking: true,
  toolshim: false,
};

test('signing in again keeps the key and what the desktop program wrote about models', async () => {
  const { client, providers } = open();
  const { providerId, status } = await client.providersCustomCreate_unstable(cloud);
  expect([providerId, status.isConfigured]).toEqual(['custom_orvane_cloud', true]);
  const path = join(root, 'config/custom_providers/custom_orvane_cloud.json');
  const file = JSON.parse(await readFile(path, 'utf8')) as { models: JsonObject[] };
  expect(file).toMatchObject({
    name: 'custom_orvane_cloud',
    display_name: 'Orvane Cloud',
    engine: 'openai',
    base_url: 'https://cloud.example/',
    models: [{ name: 'claude-opus-5' }, { name: 'plain-1' }],
  });
  expectMode(path, 0o600);
  file.models[0]!['supports_vision'] = true;
  await writeFile(path, JSON.stringify({ ...file, later: 1 }));

  const models = ['new-1', 'claude-opus-5'];
  await client.providersCustomUpdate_unstable({ ...cloud, providerId, apiKey: null, models });
  expect(JSON.parse(await readFile(path, 'utf8'))).toMatchObject({
    later: 1,
    models: [{ name: 'new-1' }, { name: 'claude-opus-5', supports_vision: true }],
  });
  const read = await client.providersCustomRead_unstable({ providerId });
  expect(read.provider).toMatchObject({ engine: 'openai_compatible', apiKeySet: true, models });
  expect(JSON.stringify(read)).not.toContain('cloud-key');
  const seeing = await Promise.all(models.map((model) => providers.choose(providerId, model)));
  expect(seeing.map((chosen) => chosen.seesImages)).toEqual([false, true]);

  const second = await client.providersCustomCreate_unstable(cloud);
  expect(second.providerId).toBe('custom_orvane_cloud_1');
  await client.providersCustomDelete_unstable({ providerId });
  const { secrets } = await client.providersSecretsList_unstable({});
  expect(secrets.map(({ name }) => name)).toEqual(['CUSTOM_ORVANE_CLOUD_1_API_KEY']);

  const alike = { ...cloud, displayName: 'Orvane Cloud 2' };
  expect(await client.providersCustomCreate_unstable(alike)).toMatchObject({
    providerId: 'custom_own_orvane_cloud_2',
  });
});

test('what nobody sees in a copied key goes; what no request can carry is refused', async () => {
  const { client, providers } = open();
  const copied = { apiKey: '\u200Bcloud-key\uFEFF ', headers: { 'X-Team': 'red\u200B' } };
  const { providerId } = await client.providersCustomCreate_unstable({ ...cloud, ...copied });
  const provider = (await providers.settings.find(providerId))!;
  expect((await providers.settings.withSecrets(provider)).values).toEqual({
    CUSTOM_ORVANE_CLOUD_API_KEY: 'cloud-key',
  });
  expect(provider.custom?.headers).toEqual({ 'X-Team': 'red' });
  for (const [wrong, named] of [
    [{ apiKey: '密钥：cloud-key' }, 'API 密钥'],
    [{ headers: { 'X-Team': '红队' } }, 'X-Team'],
    [{ headers: { 团队: 'red' } }, '团队'],
  ] as const) {
    const saving = client.providersCustomUpdate_unstable({ ...cloud, ...wrong, providerId });
    await expect(saving).rejects.toThrow(named);
  }
  const fields = [{ key: 'OPENAI_API_KEY', value: 'ｋｅｙ' }];
  const saving = client.providersConfigSave_unstable({ providerId: 'openai', fields });
  await expect(saving).rejects.toThrow('API 密钥');
});

test('models that think are marked, but not the cloud’s, which keeps an effort for each', async () => {
  const { client } = open();
  const models = ['anthropic/claude-opus-5', 'qwen3:8b', 'plain-1'];
  for (const displayName of ['Gateway', 'Orvane Cloud']) {
    await client.providersCustomCreate_unstable({ ...cloud, displayName, models });
  }
  const providerIds = ['custom_gateway', 'custom_orvane_cloud'];
  const { entries } = await client.providersList_unstable({ providerIds });
  expect(entries.map((entry) => entry.models.map((model) => model.reasoning))).toEqual([
    [true, true, false],
    [false, false, false],
  ]);
});

test('a provider becomes ready with its key, lists its models and forgets the key', async () => {
  const { client, providers } = open();
  const openai = async () => {
    const { entries } = await client.providersList_unstable({ providerIds: ['openai'] });
    return entries[0]!;
  };
  expect(await openai()).toMatchObject({ configured: false, models: [] });
  await expect(providers.choose('openai', 'gpt-9')).rejects.toMatchObject({ kind: 'sign-in' });

  const save = (OPENAI_API_KEY: string) => {
    const values = { OPENAI_API_KEY, OPENAI_HOST: url };
    const fields = Object.entries(values).map(([key, value]) => ({ key, value }));
    return client.providersConfigSave_unstable({ providerId: 'openai', fields });
  };
  await save('bad-key');
  expect(await client.providersReadinessCheck_unstable({ providerId: 'openai' })).toMatchObject({
    ready: false,
    error: expect.stringContaining('API Key') as string,
  });
  await save('good-key');
  expect(await openai()).toMatchObject({
    configured: true,
    defaultModel: 'gpt-9',
    models: [{ id: 'gpt-9', contextLimit: 9_000 }],
    stale: false,
  });
  expect(asked.at(-1)).toEqual(['/v1/models', 'Bearer good-key']);
  expect(await providers.choose('openai', 'gpt-9')).toMatchObject({ contextLimit: 9_000 });
  const read = await client.providersConfigRead_unstable({ providerId: 'openai' });
  expect(read.fields.map(({ key, value }) => [key, value])).toEqual([
    ['OPENAI_API_KEY', '••••••••'],
    ['OPENAI_HOST', url],
    ['OPENAI_BASE_PATH', null],
  ]);
  expect(await client.providersInventoryRefresh_unstable({})).toEqual({
    refreshed: ['openai'],
    skipped: [
      { providerId: 'demo', reason: 'does_not_support_refresh' },
      { providerId: 'local', reason: 'does_not_support_refresh' },
      { providerId: 'anthropic', reason: 'not_configured' },
      { providerId: 'ollama', reason: 'not_configured' },
      { providerId: 'huggingface', reason: 'not_configured' },
    ],
  });
  await expect.poll(async () => (await openai()).refreshing).toBe(false);
  await client.providersSecretsDelete_unstable({ id: 'secret_store:OPENAI_API_KEY' });
  expect((await openai()).configured).toBe(false);
});

test('a typed token of Hugging Face opens its model hub too, also after a sign-in has ended', async () => {
  const { client, providers } = open();
  await providers.config.changeSecrets({ HF_TOKEN: 'of-the-sign-in' });
  await providers.config.change({ HF_TOKEN_ENDS_AT: Date.now() - 1 });
  expect(await providers.local.hubHeaders()).toEqual({});

  const values = { HF_TOKEN: 'good-key', HF_INFERENCE_HOST: `${url}/v1` };
  const fields = Object.entries(values).map(([key, value]) => ({ key, value }));
  await client.providersConfigSave_unstable({ providerId: 'huggingface', fields });
  expect(asked).toEqual([['/v1/models', 'Bearer good-key']]);
  expect(await providers.local.hubHeaders()).toEqual({ Authorization: 'Bearer good-key' });
  const { secrets } = await client.providersSecretsList_unstable({});
  expect(secrets.map(({ id }) => id)).toEqual(['provider_cache:huggingface']);
});

test.each([
  [
    'anthropic',
    'ANTHROPIC_HOST',
    { ANTHROPIC_API_KEY: 'bad-key' },
    { ANTHROPIC_API_KEY: 'good-key' },
  ],
  ['ollama', 'OLLAMA_HOST', {}, undefined],
])('%s tells a refusal from a list without models', async (providerId, host, refused, accepted) => {
  const { client } = open();
  const [locked, empty] = await Promise.all([
    startModelServer('good-key'),
    startModelServer(accepted && 'good-key'),
  ]);
  empty.models = [];
  const save = async (values: Record<string, string>) => {
    const fields = Object.entries(values).map(([key, value]) => ({ key, value }));
    await client.providersConfigSave_unstable({ providerId, fields });
  };
  const entries = async () =>
    (await client.providersList_unstable({ providerIds: [providerId] })).entries;
  await save({ ...refused, [host]: locked.url });
  await expect
    .poll(entries)
    .toMatchObject([{ lastRefreshError: expect.stringContaining('API Key') as string }]);
  expect(JSON.stringify(await entries())).not.toContain('bad-key');
  await save({ ...accepted, [host]: empty.url });
  await expect.poll(entries).toMatchObject([{ models: [], lastRefreshError: null }]);
  await Promise.all([locked.stop(), empty.stop()]);
});

test('a corrected address counts at once, while the wrong one still keeps a question waiting', async () => {
  const { client, providers } = open();
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const openai = (await providers.settings.find('openai'))!;
  const OPENAI_HOST = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  const values = { OPENAI_HOST, OPENAI_API_KEY: 'good-key' };
  const waiting = providers.inventories.refresh({ ...openai, values, configured: true });
  await once(silent, 'request');
  const fields = Object.entries({ ...values, OPENAI_HOST: url }).map(([key, value]) => ({
    key,
    value,
  }));
  await client.providersConfigSave_unstable({ providerId: 'openai', fields });
  silent.close().closeAllConnections();
  await waiting;
  await expect
    .poll(async () => (await client.providersList_unstable({ providerIds: ['openai'] })).entries)
    .toMatchObject([{ models: [{ id: 'gpt-9' }], lastRefreshError: null, refreshing: false }]);
});

test('a local server tells what its models can do', async () => {
  vi.stubEnv('OLLAMA_HOST', url.replace('http://', ''));
  const { providers } = open();
  const chosen = await providers.choose('ollama', 'small');
  expect(chosen).toMatchObject({ contextLimit: 4_096, seesImages: true });
});

test('a new session gets the stored default, else the environment’s, else the demo', async () => {
  const { client, providers } = open();
  const defaults = async () => [
    await client.defaultsRead_unstable({}),
    await providers.defaultModel(),
  ];
  const demo = { provider: 'demo', model: 'orvane-demo' };
  const none = { providerId: null, modelId: null };
  expect(await defaults()).toEqual([none, demo]);

  vi.stubEnv('OPENAI_API_KEY', 'costs money');
  expect((await defaults())[1]).toEqual(demo);

  vi.stubEnv('NIMBREL_PROVIDER', 'ollama');
  vi.stubEnv('NIMBREL_MODEL', 'llama');
  expect((await defaults())[1]).toEqual({ provider: 'ollama', model: 'llama' });

  await client.defaultsSave_unstable({ providerId: 'anthropic', modelId: 'claude-9' });
  expect(await defaults()).toEqual([
    { providerId: 'anthropic', modelId: 'claude-9' },
    { provider: 'anthropic', model: 'claude-9' },
  ]);
  await client.defaultsClear_unstable({});
  expect((await defaults())[1]).toEqual({ provider: 'ollama', model: 'llama' });
});

test('settings keep their kind and have one value under both their names', async () => {
  const { client } = open();
  await client.configUpsert_unstable({ key: 'NIMBREL_MAX_TURNS', value: '20' });
  await client.configUpsert_unstable({ key: 'NIMBREL_SLASH_COMMANDS_ENABLED', value: 'false' });
  await client.configUpsert_unstable({ key: 'NIMBREL_MODEL', value: '4711' });
  const wrong = client.configUpsert_unstable({ key: 'NIMBREL_MAX_TURNS', value: 'many' });
  await expect(wrong).rejects.toThrow('需要一个数字');
  for (const [key, value] of [
    ['NIMBREL_MAX_TURNS', '0'],
    ['SECURITY_PROMPT_THRESHOLD', '80'],
    ['NIMBREL_MODE', 'banana'],
  ] as const) {
    await expect(client.configUpsert_unstable({ key, value })).rejects.toThrow('只能是');
  }
  await client.preferencesSave_unstable({ values: [{ key: 'autoCompactThreshold', value: 0.5 }] });
  await client.configUpsert_unstable({ key: 'ORVANE_IMAGE_API_KEY', value: 's3', isSecret: true });
  const { config } = await client.configReadAll_unstable({});
  expect(config).toEqual({
    NIMBREL_MODE: 'approve',
    NIMBREL_MAX_TURNS: 20,
    NIMBREL_SLASH_COMMANDS_ENABLED: false,
    NIMBREL_MODEL: '4711',
    NIMBREL_AUTO_COMPACT_THRESHOLD: 0.5,
  });
  const secret = { key: 'ORVANE_IMAGE_API_KEY', isSecret: true };
  expect((await client.configRead_unstable(secret)).value).toBe('••••••••');
  await client.configRemove_unstable(secret);
  expect((await client.configRead_unstable(secret)).value).toBeNull();
});

test('an extension comes back as it was sent', async () => {
  const { client } = open();
  const extension = {
    type: 'mcp' as const,
    server: { name: 'My Tool', command: 'x', args: ['-y'], env: [] },
    envKeys: ['A'],
    bundled: true,
  };
  await client.configExtensionsAdd_unstable({ extension, enabled: false });
  await client.configExtensionsSetEnabled_unstable({ configKey: 'mytool', enabled: true });
  const { extensions } = await client.configExtensionsList_unstable({});
  expect(extensions.at(-1)).toEqual({ extension, enabled: true, configKey: 'mytool' });
  const unknown = client.configExtensionsSetEnabled_unstable({ configKey: 'no', enabled: true });
  await expect(unknown).rejects.toThrow('没有扩展');
});

test('what is known of a model: its limit, and a price for few', async () => {
  const { client } = open();
  await client.configUpsert_unstable({ key: 'OPENAI_API_KEY', value: 'good-key', isSecret: true });
  const ask = async (id: string, model: string) =>
    (await client.providersCanonicalModelInfo_unstable({ provider: id, model })).modelInfo;
  expect(await ask('openai', 'gpt-4.1')).toMatchObject({
    contextLimit: 128_000,
    inputTokenCost: 2,
  });
  expect(await ask('openai', 'gpt-9')).not.toHaveProperty('inputTokenCost');
  expect(await ask('nobody', 'gpt-9')).toBeNull();
});
