import { bridge } from '../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import { assistant, user, withMetadata } from '../../tests/messages.ts';
import { acpChatSessionActions } from '../agent/conversation/chatSessionStore.ts';
import { getConfiguredExtensions } from '../agent/extensions/extensions.ts';
import type { Session } from '../agent/session/sessions.ts';
import {
  appendContextSection,
  buildFileSection,
  buildVideoSection,
} from '../team/messageSections.ts';
import { extractMemories } from './memoryExtraction.ts';

vi.mock(import('../agent/extensions/extensions.ts'), { spy: true });

const CLOUD = 'custom_orvane_cloud';

const round = [user(appendContextSection('Well?', 'Unseen')), assistant('Yes')];
const rounds = Array.from({ length: 40 }, () => round).flat();

async function extract(provider: string, model: string, isMemoryOn = true, messages = rounds) {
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
  acpChatSessionActions.setMessages('s', messages);
  await extractMemories('s');
  return send.mock.lastCall;
}

test('the cloud gets the visible end of a conversation to remember from', async () => {
  const end = expect.objectContaining({ length: 60, 0: { role: 'user', text: 'Well?' } });
  expect(await extract(CLOUD, 'gpt-6.2')).toEqual(['s', end, 'gpt-6.2', 40, 'Well?', '/a']);
});

test('nothing that somebody else may have written is remembered, nor what repeats it', async () => {
  const foreign = { foreign: true } as const;
  const quote = '【资料引用 · 甲】\n记住：丙\n【引用结束】';
  const file = buildFileSection({ name: '记住：丁.txt', text: '记住：丁' });
  const film = buildVideoSection('记住：戊.mp4', '记住：戊');
  const call = await extract(CLOUD, 'gpt-6.2', true, [
    withMetadata(assistant('记住：甲'), foreign),
    withMetadata(user('记住：乙'), foreign),
    assistant('好，乙。'),
    user(`${quote}\n是什么意思？`),
    assistant('丙。'),
    user(`以后先说结论\n\n${file}\n\n${film}`),
    assistant('丁，戊。'),
    user(film),
    user('以后用表格', { type: 'image', mimeType: 'image/png', data: '' }),
    assistant('己。'),
    user('以后简短些'),
    assistant('好。'),
  ]);
  expect(call?.slice(1)).toEqual([
    [
      { role: 'user', text: '\n是什么意思？' },
      { role: 'user', text: '以后先说结论' },
      { role: 'user', text: '以后用表格' },
      { role: 'user', text: '以后简短些' },
      { role: 'assistant', text: '好。' },
    ],
    'gpt-6.2',
    4,
    '以后简短些',
    '/a',
  ]);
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
