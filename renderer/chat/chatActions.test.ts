import { bridge } from '../../tests/window.ts';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../tests/agentServer.ts';
import { acpChatController } from '../agent/chatController.ts';
import { acpChatSessionStore } from '../agent/chatSessionStore.ts';
import { getTextAndImages, getToolConfirmation } from '../agent/message.ts';
import { answerPermissionRequest } from '../agent/permissions.ts';
import { requestModelSwitch } from '../agent/promptAttempts.ts';
import { keptQueue } from '../composer/sendQueue.ts';
import { steerSession, submitToSession } from './chatActions.ts';

let server: TestAgentServer;
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = async () => server.connectionInfo;
});
afterAll(() => server.stop());

const image = { data: 'iVBORw0KGgo=', mimeType: 'image/png' };

async function openChat() {
  const { id } = await acpChatController.createSession(server.workingDir);
  const snapshot = () => acpChatSessionStore.getSnapshot(id)!;
  return {
    id,
    snapshot,
    isIdle: () => vi.waitFor(() => expect(snapshot().activePromptAttemptId).toBeNull(), 5_000),
    shown: () => snapshot().messages.map((message) => getTextAndImages(message).textContent),
    waiting: () => keptQueue(id).state.get(),
  };
}

test('a message that could not be sent waits in the composer as it was', async () => {
  const { id, snapshot, isIdle, shown, waiting } = await openChat();
  const target = { name: 'broken', provider: 'other' };
  void requestModelSwitch(id, snapshot(), { target, apply: async () => false });
  const msg = '1 + 1\n\n<orvane-context-v1>\nTeam\n</orvane-context-v1>';
  expect(submitToSession(id, { msg, images: [image] })).toBe(true);
  expect(shown()).toEqual([msg]);
  await isIdle();
  expect(shown()).toEqual([]);
  expect(waiting()).toMatchObject({
    messages: [{ content: '1 + 1', context: 'Team', images: [image] }],
    isPaused: true,
  });
});

test('a message sent into a turn is not lost with the agent that had taken it', async () => {
  const { id, snapshot, isIdle, shown, waiting } = await openChat();
  submitToSession(id, { msg: '运行 `sleep 30`', images: [] });
  const card = await vi.waitFor(() => {
    const found = snapshot().messages.map(getToolConfirmation).find(Boolean);
    expect(found).toBeDefined();
    return found!;
  }, 5_000);
  answerPermissionRequest(id, card.id, card.generation!, 'allow_once');
  expect(await steerSession(id, { msg: '5 + 5', images: [] })).toBe(true);
  await server.restart();
  await isIdle();
  expect(waiting().messages.map(({ content }) => content)).toEqual(['5 + 5']);
  await acpChatController.restoreSession(id);
  expect(shown()[0]).toBe('运行 `sleep 30`');
});
