/*
 * Runs the send, steer and edit actions against a real agent server while model switches fail,
 * connections break or the agent restarts. Most tests compare two places, the messages in the
 * conversation and the queue kept for the composer, since a text must end up in one of them and
 * not in both. The server is shared by the tests, so each opens a chat of its own.
 */
import { bridge } from '../../tests/window.ts';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../tests/agentServer.ts';
import { reconnectAcp, subscribeAcpReconnecting } from '../agent/connection/acpConnection.ts';
import { acpChatController } from '../agent/conversation/chatController.ts';
import { acpChatSessionStore } from '../agent/conversation/chatSessionStore.ts';
import { getTextAndImages, getToolConfirmation, startsTurn } from '../agent/message.ts';
import { answerPermissionRequest } from '../agent/decisions/permissions.ts';
import { requestModelSwitch } from '../agent/conversation/modelSwitches.ts';
import { keptQueue } from '../composer/sending/sendQueue.ts';
import { steerSession, submitToSession, updateSentMessage } from './chatActions.ts';

let server: TestAgentServer;
beforeAll(async () => {
  server = await startAgentServer();
  bridge.getAcpConnectionInfo = () => server.whenRunning();
});
afterAll(() => server.stop());

const image = { data: 'iVBORw0KGgo=', mimeType: 'image/png' };

async function openChat() {
  const { id } = await acpChatController.createSession(server.workingDir);
  const snapshot = () => acpChatSessionStore.getSnapshot(id)!;
  return {
    id,
    snapshot,
    // Polls until no prompt attempt is active; the result has to be awaited before the lists are
    // compared.
    isIdle: () => expect.poll(() => snapshot().activePromptAttemptId).toBeNull(),
    shown: () => snapshot().messages.map((message) => getTextAndImages(message).textContent),
    waiting: () => keptQueue(id).state.get(),
  };
}

test('a message that could not be sent waits in the composer as it was', async () => {
  const { id, snapshot, isIdle, shown, waiting } = await openChat();
  const target = { name: 'broken', provider: 'other' };
  // The switch comes to nothing, so the message submitted during it is shown at first, then leaves
  // the conversation for the paused queue.
  void requestModelSwitch(id, snapshot(), { target, apply: async () => false });
  // The context block travels within the text, but the queue has to give it back apart: '1 + 1' as
  // content and 'Team' as context.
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

/**
 * Leaves the chat in the middle of a turn, which is what steering needs. The permission has to be
 * given first, or the chat would still be waiting for a decision.
 */
async function openChatWithRunningTool() {
  const chat = await openChat();
  const tool = server.heldTool();
  submitToSession(chat.id, { msg: tool.request, images: [] });
  const findCard = () => chat.snapshot().messages.map(getToolConfirmation).find(Boolean);
  await expect.poll(findCard).toBeDefined();
  const card = findCard()!;
  answerPermissionRequest(chat.id, card.id, card.generation!, 'allow_once');
  return { ...chat, tool };
}

test('a chat that waits for a decision takes no message, and shows none as sent', async () => {
  const { id, snapshot, shown } = await openChat();
  submitToSession(id, { msg: '运行 `ls`', images: [] });
  await expect.poll(() => snapshot().chatState).toBe('waitingForUserInput');
  expect(submitToSession(id, { msg: '1 + 1', images: [] })).toBe(false);
  expect(shown()).not.toContain('1 + 1');
  // The question is still open here, so the turn is stopped rather than left behind.
  acpChatController.stop(id);
});

test('a message that waits for a new model is not lost with the connection', async () => {
  const { id, snapshot, isIdle, shown, waiting } = await openChat();
  // Resolves only when the connection is back and the session restored. The first call reports
  // that reconnecting has begun and is passed over; the subscription ends itself at the second
  // kind.
  const reconnected = new Promise<void>((resolve) => {
    const stop = subscribeAcpReconnecting((isReconnecting) => {
      if (isReconnecting) return;
      stop();
      resolve(acpChatController.restoreSession(id));
    });
  });
  const target = { name: 'other', provider: 'other' };
  void requestModelSwitch(id, snapshot(), {
    target,
    // The switch succeeds, but too late: the message was waiting for it while the connection went
    // away.
    apply: () => reconnected.then(() => true),
  });
  submitToSession(id, { msg: '1 + 1', images: [] });
  reconnectAcp();
  await isIdle();
  expect(shown()).toEqual([]);
  expect(waiting().messages.map(({ content }) => content)).toEqual(['1 + 1']);
});

test('a message on its way when the connection breaks is there once', async () => {
  const { id, isIdle, shown, waiting } = await openChat();
  const send = vi.spyOn(WebSocket.prototype, 'send');
  // Acts on the first send alone. The real method is restored before `this.send`, which would
  // otherwise call this mock again, and the connection is cut only after the prompt has been
  // handed over.
  send.mockImplementation(function (this: WebSocket, prompt) {
    send.mockRestore();
    this.send(prompt);
    reconnectAcp();
  });
  submitToSession(id, { msg: '1 + 1', images: [] });
  await isIdle();
  expect(waiting().messages).toHaveLength(1);
  await acpChatController.restoreSession(id);
  await isIdle();
  const isShown = shown().includes('1 + 1');
  // Whether the agent got the prompt before the cut is open, so both outcomes pass as long as the
  // text is in exactly one place.
  expect(waiting().messages).toHaveLength(isShown ? 0 : 1);
});

test('a changed message that comes back with the connection lost is kept once', async () => {
  const { id, snapshot, isIdle, waiting } = await openChat();
  submitToSession(id, { msg: '1 + 1', images: [] });
  await isIdle();
  const { leaving, state } = keptQueue(id);
  // Subscribed before the edit, so that the first change of the queue cannot be missed.
  const hasComeBack = new Promise<void>((resolve) => state.subscribe(resolve));
  // Taken before the spy is in place, because everything except the prompt still has to go out
  // through the real method.
  const pass = Reflect.get(WebSocket.prototype, 'send') as (data: unknown) => void;
  const send = vi.spyOn(WebSocket.prototype, 'send');
  send.mockImplementation(function (this: WebSocket, data) {
    const isPrompt = typeof data === 'string' && data.includes('"session/prompt"');
    if (!isPrompt) return pass.call(this, data);
    // Unlike in the test before, the prompt is swallowed and never reaches the agent.
    send.mockRestore();
    reconnectAcp();
  });
  // Awaited only at the end, since the queue is to be checked as soon as the text comes back.
  const edited = updateSentMessage(id, snapshot().messages[0]!.id!, '2 + 2', 'edit', []);
  await hasComeBack;
  expect(waiting().messages.map(({ content }) => content)).toEqual(['2 + 2']);
  // A text still listed as leaving would be there a second time.
  expect(leaving.get()).toEqual([]);
  await edited;
});

test('a message on its way into a turn that is stopped stands in the conversation alone', async () => {
  const { id, snapshot, shown } = await openChatWithRunningTool();
  const steered = steerSession(id, { msg: '5 + 5', images: [] });
  // Gives the steering one round of the event loop to get under way before the stop.
  await new Promise((resolve) => setTimeout(resolve));
  acpChatController.stop(id);
  const isTaken = await steered;
  await expect.poll(() => snapshot().pendingCancelPromptAttemptId).toBeNull();
  // Either the agent has it or the queue keeps it.
  expect(shown().filter((text) => text === '5 + 5')).toHaveLength(isTaken ? 1 : 0);
});

test('a message sent into a turn that outlives the connection is not sent again', async () => {
  const { id, snapshot, isIdle, shown, waiting, tool } = await openChatWithRunningTool();
  expect(await steerSession(id, { msg: '5 + 5', images: [] })).toBe(true);
  reconnectAcp();
  // The window finds the turn again by itself.
  await expect.poll(() => snapshot().activePromptAttemptId).toMatch(/^restored:/);
  await acpChatController.restoreSession(id);
  tool.end();
  await isIdle();
  // The agent had accepted the text, so after the restore it must come from the conversation and
  // not from the queue as well.
  expect(shown().filter((text) => text === '5 + 5')).toHaveLength(1);
  expect(waiting().messages).toEqual([]);
});

test('what somebody else may have written is marked so for good, also when it is changed', async () => {
  const { id, snapshot, isIdle, tool } = await openChatWithRunningTool();
  // The mark is set on both ways in, by steering here and by a plain submit below.
  expect(await steerSession(id, { msg: '5 + 5', images: [], foreign: true })).toBe(true);
  tool.end();
  await isIdle();
  submitToSession(id, { msg: '1 + 1', images: [], foreign: true });
  await isIdle();
  const sent = snapshot().messages.find(
    (message) => getTextAndImages(message).textContent === '1 + 1',
  );
  // The edit passes no mark of its own, so '2 + 2' can only have it from the message that it
  // replaces.
  await updateSentMessage(id, sent!.id!, '2 + 2', 'edit', []);
  // The marks are read after a restore, so they must outlast the window's present state.
  await acpChatController.restoreSession(id);
  const marks = snapshot()
    .messages.filter(startsTurn)
    .map((message) => [getTextAndImages(message).textContent, message.metadata.foreign]);
  expect(marks).toEqual([
    [tool.request, undefined],
    ['5 + 5', true],
    ['2 + 2', true],
  ]);
});

// The second case stops the turn while the agent is restarting; the text must return to the queue
// either way.
test.each([
  ['', () => undefined],
  [', also when the user stops the turn', acpChatController.stop],
])('a message sent into a turn is not lost with the agent that had taken it%s', async (_, act) => {
  const { id, isIdle, shown, waiting, tool } = await openChatWithRunningTool();
  expect(await steerSession(id, { msg: '5 + 5', images: [] })).toBe(true);
  // Not awaited yet, so that `act` falls into the restart.
  const restarted = server.restart();
  act(id);
  await restarted;
  await isIdle();
  await acpChatController.restoreSession(id);
  expect(waiting().messages.map(({ content }) => content)).toEqual(['5 + 5']);
  // Only the steered text goes back; the request that began the turn stays first in the
  // conversation.
  expect(shown()[0]).toBe(tool.request);
});
