/*
 * Runs `checkAccount` against a test agent whose saved defaults are real, while the bridge plays
 * the core and the cloud. The cases share one agent and one custom provider, so each saves its own
 * defaults first and then checks the answer, the table also what is saved afterwards.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { backendLostMessage } from '../../../shared/backendLost.ts';
import {
  acpCreateCustomProviderFromRequest,
  acpReadDefaults,
  acpSaveDefaults,
} from '../../agent/providers/providers.ts';
import { checkAccount } from './onboarding.ts';

let agent: TestAgentServer;
let provider = '';

beforeAll(async () => {
  agent = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  bridge.orvaneGetProfile = async () => null;
  const created = await acpCreateCustomProviderFromRequest({
    engine: 'openai_compatible',
    display_name: 'Orvane Cloud',
    api_url: 'https://cloud.example',
    models: ['gpt-6-old'],
    requires_auth: true,
    toolshim: false,
  });
  provider = created.provider_name;
});
afterAll(() => agent.stop());

// Without a session the retired model stays even though `gpt-7` is offered, because `isReady`
// returns before it looks at models. The lost core ends the attempts at the first error, without
// the one-second waits between tries.
test.each([
  { case: 'nobody is signed in', session: false, offered: ['gpt-7'], state: 'signed out' },
  { case: 'a retired model is replaced', offered: ['claude-sonnet-5', 'gpt-7'], model: 'gpt-7' },
  { case: 'a retired model stays when there is no other', offered: [] },
  { case: 'the core has given up on the agent', lost: true, state: { failure: undefined } },
])(
  '$case',
  async ({ session = true, lost, offered = [], state = 'signed in', model = 'gpt-6-old' }) => {
    await acpSaveDefaults(provider, 'gpt-6-old');
    bridge.orvaneHasSession = async () => {
      if (lost) throw new Error(backendLostMessage);
      return session;
    };
    bridge.orvaneGetChatModels = async () => offered;
    expect(await checkAccount(new AbortController().signal)).toEqual(state);
    expect(await acpReadDefaults()).toEqual({ providerId: provider, modelId: model });
  },
);

test("one's own provider needs no word of a cloud that never answers", async () => {
  await acpSaveDefaults('demo', 'orvane-demo');
  bridge.orvaneHasSession = async () => true;
  // This promise never settles, so `undoBrokenSignIn` hangs. For a provider that is not the
  // cloud's, `isReady` races it against a 500 ms timer and goes on.
  bridge.orvaneGetProfile = () => new Promise(() => undefined);
  expect(await checkAccount(new AbortController().signal)).toBe('signed in');
});
