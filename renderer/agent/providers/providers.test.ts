/*
 * Tests the provider functions through the real client against a scripted agent, which answers by
 * method name and records its calls. Each test first serves its answers, then checks both the
 * result and the requests that led to it. The scripts for refreshing, readiness and session
 * options imitate the states an agent can report, including a refresh that does not end and an
 * option that is not an object.
 */
import { bridge } from '../../../tests/window.ts';
import { afterEach, expect, test, vi } from 'vitest';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { getAcpClient, reconnectAcp } from '../connection/acpConnection.ts';
import {
  acpCreateCustomProviderFromRequest,
  acpEnableProvider,
  acpListCatalogProviderDetails,
  acpRefreshProviderDetails,
  acpSetSessionProviderModel,
} from './providers.ts';

let agent: ScriptedAgent;

/**
 * The connection info has to point to the new agent before reconnecting; otherwise the client
 * could return to the agent of the previous test.
 */
async function serve(answers: Parameters<typeof startScriptedAgent>[0]): Promise<void> {
  agent = await startScriptedAgent(answers);
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  reconnectAcp();
}
afterEach(() => agent.stop());

const entry = {
  providerId: 'p',
  providerName: 'Provider P',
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
  models: [],
  stale: false,
};
const methods = () => agent.calls.map(({ method }) => method);

/** A provider whose refresh lasts for `checks` looks at it. */
const refreshingFor = (checks: number) => {
  // With `checks` at 2, look 1 is idle, looks 2 and 3 are refreshing and look 4 is idle again.
  let looks = 0;
  return () => {
    looks += 1;
    // The first look comes before the refresh.
    return { entries: [{ ...entry, refreshing: looks > 1 && looks <= checks + 1 }] };
  };
};

// Both replies must lead to waiting: one lists the provider as refreshed, the other skips it
// because a refresh already runs.
test.each([
  ['started here', { refreshed: ['p'] }],
  [
    'already running',
    { refreshed: [], skipped: [{ providerId: 'p', reason: 'already_refreshing' }] },
  ],
])('a refresh %s is waited for', async (_name, reply) => {
  await serve({
    'providers/list': refreshingFor(2),
    'providers/readiness/check': () => ({ providerId: 'p', ready: true }),
    'providers/inventory/refresh': () => reply,
  });
  const { provider, connectionChecked } = await acpRefreshProviderDetails('p');
  // The six calls are the first list, the readiness check, the refresh and three more lists, of
  // which the last finds the provider idle.
  expect({
    refreshing: provider.is_refreshing,
    connectionChecked,
    looks: methods().length,
  }).toEqual({
    refreshing: false,
    connectionChecked: true,
    looks: 6,
  });
});

test('a refresh that was not started is looked at once', async () => {
  await serve({
    'providers/list': refreshingFor(99),
    'providers/readiness/check': () => ({ providerId: 'p', ready: true }),
    'providers/inventory/refresh': () => ({
      refreshed: [],
      skipped: [{ providerId: 'p', reason: 'not_configured' }],
    }),
  });
  // The reason `not_configured` allows a single look. The script still reports a refresh there, so
  // the check gives up after one pause instead of 300.
  await expect(acpRefreshProviderDetails('p')).rejects.toThrow(
    'Timed out while checking Provider P',
  );
});

test('a provider that is not there or not ready ends the check', async () => {
  await serve({
    'providers/list': ({ providerIds: [id] }: { providerIds: string[] }) => ({
      entries: [{ ...entry, providerId: id, available: id === 'p' }],
    }),
    'providers/readiness/check': () => ({ providerId: 'p', ready: false }),
  });
  // The script marks every id but "p" as unavailable, which ends the check after the first list,
  // before readiness is asked.
  expect(await acpRefreshProviderDetails('absent')).toMatchObject({ connectionChecked: false });
  expect(methods()).toEqual(['providers/list']);
  // The readiness answer has no error text, so the fallback wording is expected.
  expect(await acpRefreshProviderDetails('p')).toMatchObject({
    connectionChecked: true,
    readinessError: 'Provider is not ready',
  });
});

test('stopping the check ends its pause at once', async () => {
  const stop = new AbortController();
  await serve({
    'providers/config/save': () => ({ status: { providerId: 'p', isConfigured: true } }),
    'providers/list': () => ({ entries: [{ ...entry, refreshing: true }] }),
  });
  // The connection is made before the timers are replaced, so connecting does not depend on a
  // faked clock.
  await getAcpClient();
  // Only these two are faked. `setImmediate` stays real because the loop below needs it to let the
  // agent's answers arrive.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The expectation is attached before the abort, so the rejection has a handler when it comes.
  const enabling = expect(acpEnableProvider('p', stop.signal)).rejects.toMatchObject({
    name: 'AbortError',
  });
  // A pending timer shows that the code has reached its pause. Aborting sooner would test the
  // checks between requests instead.
  while (vi.getTimerCount() === 0) await new Promise((resolve) => setImmediate(resolve));
  stop.abort();
  await enabling;
  // No timer may be left, which shows that the abort cleared it and did not merely reject.
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

test('a model choice is sent in steps and answered by what the agent then uses', async () => {
  const select = (id: string, currentValue: string) => ({ id, type: 'select', currentValue });
  // The agent answers "m2" although "m" is requested, to prove that the result comes from the
  // answer. The option "mode" and the bare 7 must be skipped without an error.
  await serve({
    'session/set_config_option': () => ({
      configOptions: [select('provider', 'p'), select('model', 'm2'), select('mode', 'auto'), 7],
    }),
  });
  const choice = await acpSetSessionProviderModel('s', 'p', 'm', 'off');
  // An empty model and no effort leave only the provider step, which is the fourth call in the
  // list below.
  await acpSetSessionProviderModel('s', 'p', '');
  expect(choice).toEqual({ providerId: 'p', modelId: 'm2' });
  expect(agent.calls.map(({ params }) => Object(params).configId)).toEqual([
    'provider',
    'model',
    'thinking_effort',
    'provider',
  ]);
});

test('the form of a custom provider keeps the stored key when none was typed', async () => {
  const status = { providerId: 'custom_p', isConfigured: true };
  await serve({ 'providers/custom/create': () => ({ providerId: 'custom_p', status }) });
  const created = await acpCreateCustomProviderFromRequest({
    engine: 'openai_compatible',
    display_name: 'P',
    api_url: 'https://p.example',
    api_key: '',
    models: ['m'],
    requires_auth: true,
    toolshim: false,
  });
  expect(created).toEqual({ provider_name: 'custom_p' });
  // The empty key must arrive as null, not as an empty string, while absent headers must not
  // appear as a property at all.
  expect(agent.calls[0]?.params).toMatchObject({ apiKey: null, basePath: null });
  expect(agent.calls[0]?.params).not.toHaveProperty('headers');
});

test('a catalogue entry shows the host that it talks to', async () => {
  const known = { name: 'P', format: 'openai', modelCount: 1, docUrl: '', envVar: '' };
  await serve({
    'providers/catalog/list': () => ({
      providers: [{ ...known, providerId: 'p', apiUrl: 'https://p.example:8080/v1' }],
    }),
  });
  const [provider] = await acpListCatalogProviderDetails();
  // The port belongs to the expected host; the scheme and the path do not.
  expect([provider?.name, provider?.metadata.description]).toEqual(['catalog_p', 'p.example:8080']);
});
