import { bridge } from '../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../tests/agentServer.ts';
import { AgentWindow } from '../../tests/agentWindow.ts';
import { acpChatController } from '../agent/conversation/chatController.ts';
import { acpChatSessionStore } from '../agent/conversation/chatSessionStore.ts';
import { getTextAndImages } from '../agent/message.ts';
import { shareSessionEvents } from './otherWindows.ts';

let server: TestAgentServer;
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
});
afterAll(() => server.stop());

test('what was said in another window is there when its turn has ended', async () => {
  const stopSharing = shareSessionEvents();
  const { id } = await acpChatController.createSession(server.workingDir);
  const other = new AgentWindow(server.connectionInfo.acpUrl);
  await other.open();
  await other.prompt(id, '1 + 1');
  const channel = new BroadcastChannel('orvane-sessions');
  channel.postMessage({ continued: id });
  const shown = () => {
    const { messages = [], chatState } = acpChatSessionStore.getSnapshot(id) ?? {};
    const texts = messages.map((message) => getTextAndImages(message).textContent);
    return [chatState, ...texts];
  };
  await expect.poll(shown).toEqual(['idle', '1 + 1', expect.stringContaining('1 + 1 = 2')]);
  channel.close();
  other.close();
  stopSharing();
});
