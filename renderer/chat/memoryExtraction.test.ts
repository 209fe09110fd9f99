import { bridge } from '../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { assistant, user } from '../../tests/messages.ts';
import { acpChatSessionActions } from '../agent/conversation/chatSessionStore.ts';
import { getConfiguredExtensions } from '../agent/extensions/extensions.ts';
import type { Session } from '../agent/session/sessions.ts';
import { appendContextSection } from '../team/messageSections.ts';
import { extractMemories } from './memoryExtraction.ts';

vi.mock(import('../agent/extensions/extensions.ts'), { spy: true });

const CLOUD = 'custom_orvane_cloud';

async function extract(provider: string, model: string, isMemoryOn = true) {
  vi.mocked(getConfiguredExtensions).mockResolvedValue({
    extensions: [{ type: 'builtin', name: 'memory', description: '', enabled: isMemoryOn }],
    warnings: [],
  });
  const send = vi.fn(async (..._args: unknown[]) => ({ attempted: false, saved: 0 }));
  bridge.orvaneAutoExtractMemory = send;
  const session = {
    provider_name: provider,
    model_config: { model_name: model },
    working_dir: '/a',
  };
  acpChatSessionActions.setSessionMetadata('s', session as Session);
  const round = [user(appendContextSection('Well?', 'Unseen')), assistant('Yes')];
  acpChatSessionActions.setMessages('s', Array.from({ length: 40 }, () => round).flat());
  await extractMemories('s');
  return send.mock.lastCall;
}

test('the cloud gets the visible end of a conversation to remember from', async () => {
  const end = expect.objectContaining({ length: 60, 0: { role: 'user', text: 'Well?' } });
  expect(await extract(CLOUD, 'gpt-6.2')).toEqual(['s', end, 'gpt-6.2', 40, 'Well?', '/a']);
});

test.each([
  ['custom_own', 'gpt-6.2'],
  [CLOUD, 'gpt-image-2'],
  [CLOUD, 'demo'],
])('a conversation with %s and %s is sent nowhere', async (provider, model) => {
  expect(await extract(provider, model)).toBeUndefined();
});

test('nor is any while the memory is switched off', async () => {
  expect(await extract(CLOUD, 'gpt-6.2', false)).toBeUndefined();
});
