import { bridge } from '../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../tests/agentServer.ts';
import { AgentWindow } from '../../tests/agentWindow.ts';
import { acpChatController } from '../agent/conversation/chatController.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../agent/conversation/chatSessionStore.ts';
import { getTextAndImages } from '../agent/message.ts';
import { shareSessionEvents } from './otherWindows.ts';

let server: TestAgentServer;
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
  bridge.on = () => () => {};
});
afterAll(() => server.stop());

test('what was said in another window is there when its turn has ended', async () => {
  const stopSharing = shareSessionEvents();
  const { id } = await acpChatController.createSession(server.workingDir);
  const other = new AgentWindow(server.connectionInfo.acpUrl);
  await other.open();
  await other.prompt(id, '1 + 1');
  const channel = new BroadcastChannel('orvane-sessions');
  const listener = new BroadcastChannel('orvane-sessions');
  channel.postMessage({ continued: id });
  const shown = () => {
    const { messages = [], chatState } = acpChatSessionStore.getSnapshot(id) ?? {};
    const texts = messages.map((message) => getTextAndImages(message).textContent);
    return [chatState, ...texts];
  };
  await expect.poll(shown).toEqual(['idle', '1 + 1', expect.stringContaining('1 + 1 = 2')]);

  // The next one ends while this window works in the session.
  const { messages = [] } = acpChatSessionStore.getSnapshot(id) ?? {};
  acpChatSessionActions.setChatState(id, 'thinking');
  await other.prompt(id, '2 + 2');
  acpChatSessionActions.setMessages(id, messages);
  const heard = new Promise((resolve) => (listener.onmessage = resolve));
  channel.postMessage({ continued: id });
  await heard;
  expect(acpChatSessionStore.getSnapshot(id)?.messages).toHaveLength(2);
  acpChatSessionActions.setChatState(id, 'idle');
  await expect.poll(shown).toHaveLength(5);
  channel.close();
  listener.close();
  other.close();
  stopSharing();
});
