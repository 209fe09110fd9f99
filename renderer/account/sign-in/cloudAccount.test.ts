/*
 * Registers a cloud account against a running test agent, with the desktop bridge stubbed, while
 * the extensions of the start are still being settled. The image extension must be enabled once
 * both have finished.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { getConfiguredExtensions } from '../../agent/extensions/extensions.ts';
import { extensionsAtStart } from '../../shell/config/extensionsAtStart.ts';
import { registerCloudAccount } from './cloudAccount.ts';

let agent: TestAgentServer;

beforeAll(async () => {
  agent = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  bridge.orvaneGetProfile = async () => null;
  bridge.declareCloudVision = async () => false;
});
afterAll(() => agent.stop());

test('whoever signs in while the agent still gets its extensions can make pictures', async () => {
  const account = { username: 'lin', apiUrl: 'https://cloud.example', apiKey: 'sk-lin' };
  // Not awaited yet, so that the two overlap: registration itself waits for `extensionsAtStart`
  // before it enables the image extension.
  const start = extensionsAtStart();
  await registerCloudAccount({ ...account, models: ['gpt-7'] });
  await start;
  const { extensions } = await getConfiguredExtensions();
  expect(extensions.find(({ name }) => name === 'orvane-image')).toMatchObject({ enabled: true });
});
