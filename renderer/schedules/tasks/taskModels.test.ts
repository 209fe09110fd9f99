/*
 * Checks which models a new task is offered and which one is chosen, for the cloud and for other
 * providers. A scripted agent serves the default provider and model from `defaults` and a list of
 * two models for whichever provider is asked about, while the cloud's models come from the bridge.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ScriptedAgent, startScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { listTaskModels } from './taskModels.ts';

let agent: ScriptedAgent;
/**
 * Read at the time of each request, so a test sets it before it calls `listTaskModels`.
 */
let defaults: { providerId: string | null; modelId: string | null };
/** A provider of the user's own. */
const provider = {
  providerId: 'own',
  providerName: 'Own',
  description: '',
  defaultModel: '',
  configured: true,
  available: true,
  providerType: 'Custom',
  featured: false,
  visibleInSetup: true,
  deprecated: false,
  configKeys: [],
  setupSteps: [],
  supportsRefresh: true,
  refreshing: false,
  models: ['big', 'small'].map((id) => ({ id, name: id })),
  stale: false,
};

beforeAll(async () => {
  agent = await startScriptedAgent({
    'defaults/read': () => defaults,
    'providers/list': ({ providerIds: [providerId] }) => ({
      entries: [{ ...provider, providerId }],
    }),
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
});
afterAll(() => agent.stop());

/**
 * Holds one name twice and an image model with a capital letter. Of the five entries `gpt-7.2` and
 * `orvane-demo` remain.
 */
const cloudModels = ['claude-haiku-4-1', 'gpt-7.2', 'gpt-7.2', 'gpt-Image-2', 'orvane-demo'];

// In the first row the default has been filtered out, so another model is chosen. In the last, the
// default `new` is not listed by its provider and is put in front of the list.
test.each([
  ['the cloud', 'custom_orvane_cloud_2', 'claude-haiku-4-1', 'gpt-7.2', ['gpt-7.2', 'orvane-demo']],
  ['the cloud', 'custom_orvane_cloud', 'orvane-demo', 'orvane-demo', ['gpt-7.2', 'orvane-demo']],
  ['another provider', 'custom_orvane_cloudx', null, 'big', ['big', 'small']],
  ['another provider', 'own', 'new', 'new', ['new', 'big', 'small']],
])('of %s (%s) with the default %s, %s is chosen', async (_name, id, used, selected, models) => {
  defaults = { providerId: id, modelId: used };
  bridge.orvaneGetChatModels = async () => cloudModels;
  expect(await listTaskModels()).toMatchObject({ provider: id, selected, models });
});

test('without a provider or a chat model the user learns what to do', async () => {
  defaults = { providerId: null, modelId: null };
  await expect(listTaskModels()).rejects.toThrow('请先在设置中选择模型提供商。');
  defaults = { providerId: 'custom_orvane_cloud', modelId: 'gpt-image-2' };
  // The only model is one for images, so the filtered list is empty and nothing can be chosen.
  bridge.orvaneGetChatModels = async () => ['gpt-image-2'];
  await expect(listTaskModels()).rejects.toThrow('未能获取可用模型，请检查模型设置后重试。');
});
