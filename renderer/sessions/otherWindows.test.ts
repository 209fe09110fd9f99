/*
 * Checks that shareSessionEvents keeps this window's chats in step with turns that ran elsewhere.
 * An AgentWindow plays the other window, and a BroadcastChannel carries what windows tell each
 * other. The tests share one agent server and create a session of their own; each stops the
 * sharing at its end, so that it does not answer the messages of the next.
 */
import { bridge } from '../../tests/window.ts';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../tests/agentServer.ts';
import { AgentWindow } from '../../tests/agentWindow.ts';
import { acpChatController } from '../agent/conversation/chatController.ts';
import {
  acpChatSessionActions,
  acpChatSessionStore,
} from '../agent/conversation/chatSessionStore.ts';
import { appEvents, sendAppEvent } from '../agent/appEvents.ts';
import { getTextAndImages, isFailure } from '../agent/message.ts';
import { shareSessionEvents } from './otherWindows.ts';

let server: TestAgentServer;
let tellServerEnded = () => {};
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
  // Keeps the listener registered last, whatever its event, so that a test can call it as if the
  // server had ended.
  bridge.on = (_event, listener) => {
    tellServerEnded = listener as () => void;
    return () => {};
  };
});
afterAll(() => server.stop());

test('what was said in another window is there when its turn has ended', async () => {
  const stopSharing = shareSessionEvents();
  const { id } = await acpChatController.createSession(server.workingDir);
  const other = new AgentWindow(server.connectionInfo.acpUrl);
  await other.open();
  await other.prompt(id, '1 + 1');
  const channel = new BroadcastChannel('orvane-sessions');
  // A BroadcastChannel does not hear its own messages, so a second one is needed to notice when a
  // message has been delivered.
  const listener = new BroadcastChannel('orvane-sessions');
  channel.postMessage({ continued: id });
  // The chat state comes first and then one text for each message, so a finished turn gives three
  // entries and two turns give five.
  const shown = () => {
    const { messages = [], chatState } = acpChatSessionStore.getSnapshot(id) ?? {};
    const texts = messages.map((message) => getTextAndImages(message).textContent);
    return [chatState, ...texts];
  };
  await expect.poll(shown).toEqual(['idle', '1 + 1', expect.stringContaining('1 + 1 = 2')]);

  // The next one ends while this window works in the session.
  const { messages = [] } = acpChatSessionStore.getSnapshot(id) ?? {};
  // While the session is busy, the news of the other turn must not replace its messages.
  acpChatSessionActions.setChatState(id, 'thinking');
  await other.prompt(id, '2 + 2');
  // Sets the store back to the two messages of the first turn, so that the count below has a known
  // start.
  acpChatSessionActions.setMessages(id, messages);
  const heard = new Promise((resolve) => (listener.onmessage = resolve));
  channel.postMessage({ continued: id });
  await heard;
  expect(acpChatSessionStore.getSnapshot(id)?.messages).toHaveLength(2);
  // Once the session is idle, the turn that was held off has to appear without another message.
  acpChatSessionActions.setChatState(id, 'idle');
  await expect.poll(shown).toHaveLength(5);
  channel.close();
  listener.close();
  other.close();
  stopSharing();
});

test('a chat that a closed window was at is loaded anew, and others hear of it once', async () => {
  const stopSharing = shareSessionEvents();
  const { id } = await acpChatController.createSession(server.workingDir);
  const second = await startAgentServer(server);
  const other = new AgentWindow(second.connectionInfo.acpUrl);
  await other.open();
  await other.load(id, server.workingDir);
  // The server stops in the middle of this turn, so its rejection is expected and caught from the
  // start.
  const turn = other.prompt(id, server.heldTool().request).catch(() => undefined);
  // Waits until the turn has begun to answer; otherwise the stop might come before there is
  // anything to cut off.
  await expect.poll(() => other.messages).not.toEqual([]);
  await second.stop();
  await turn;

  const listener = new BroadcastChannel('orvane-sessions');
  const heard: unknown[] = [];
  listener.onmessage = ({ data }) => void heard.push(data);
  tellServerEnded();
  const hasFailed = () => acpChatSessionStore.getSnapshot(id)?.messages.some(isFailure);
  await expect.poll(hasFailed).toBe(true);
  // Serves as an end mark: when it has arrived, whatever was sent before it has too, so the exact
  // list below shows that the cut-off chat was announced once.
  sendAppEvent(appEvents.SESSIONS_CHANGED, 'latest');
  await expect.poll(() => heard).toContainEqual({ change: 'latest' });
  expect(heard).toEqual([{ continued: id, isCutOff: true }, { change: 'latest' }]);
  listener.close();
  stopSharing();
});
