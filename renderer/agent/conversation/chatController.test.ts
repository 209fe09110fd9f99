/*
 * Drives the chat controller from outside, as a screen would, against a test agent server reached
 * through a relay that can cut the connection. Each test opens its own session, sends texts to it,
 * and compares two records: what the store shows and what the submit callbacks reported. Many
 * tests then load the session again, because that replaces the window's view with the agent's own
 * copy and shows whether the two agree. Turns are mostly started without awaiting them, since they
 * end only after the test has answered a question, released a tool or stopped them. Server, relay
 * and the handlers registered with the controller are shared by all tests, so those that must not
 * leak are put back.
 */
import { bridge } from '../../../tests/window.ts';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startAgentServer, type TestAgentServer } from '../../../tests/agentServer.ts';
import { AgentWindow } from '../../../tests/agentWindow.ts';
import { startRelay, type Relay } from '../../../tests/relay.ts';
import { getAcpClient, subscribeAcpReconnecting } from '../connection/acpConnection.ts';
import { appEvents, listenAppEvent } from '../appEvents.ts';
import {
  acpChatController,
  sendSteer,
  serveCloudReferences,
  serveKnowledgeRequests,
  type SubmitOutcome,
} from './chatController.ts';
import { acpChatSessionActions, acpChatSessionStore } from './chatSessionStore.ts';
import type { AcpChatSessionSnapshot } from './snapshot.ts';
import {
  createUserMessage,
  getTextAndImages,
  getToolConfirmation,
  isElicitationPart,
  type Message,
} from '../message.ts';
import { submitElicitation } from '../decisions/elicitations.ts';
import { answerPermissionRequest } from '../decisions/permissions.ts';
import { getModelSwitchState, requestModelSwitch } from './modelSwitches.ts';
import { isBusy } from './promptAttempts.ts';
import { acpSetSessionProviderModel } from '../providers/providers.ts';
import { callTool, longPageCalls } from '../extensions/tools.ts';

let server: TestAgentServer;
let relay: Relay;

beforeAll(async () => {
  server = await startAgentServer();
  relay = await startRelay();
  // The address is worked out on each call and waits for a running server, so a connection made
  // after `server.restart()` does not rely on what was true at the start.
  bridge.getAcpConnectionInfo = async () => relay.to(await server.whenRunning());
});
afterAll(async () => {
  relay.stop();
  await server.stop();
});

/** Acts on a session as its screen does, and notes how each message ended. */
class Chat {
  /**
   * Only `onFinish` adds to this, so a message that was stopped leaves no entry at all. Tests rely
   * on that gap: after a stop and one more message the list holds one pair, not two.
   */
  readonly outcomes: [text: string, outcome: SubmitOutcome][] = [];
  /** What the user got back. */
  readonly unsent: string[] = [];
  readonly id: string;

  constructor(id: string) {
    this.id = id;
  }

  static async open(): Promise<Chat> {
    return new Chat((await acpChatController.createSession(server.workingDir)).id);
  }

  /**
   * Reads the store anew on each access. A test that wants to compare before and after must
   * therefore keep the value first, as `const { texts } = chat` does.
   */
  get snapshot() {
    const snapshot = acpChatSessionStore.getSnapshot(this.id);
    if (!snapshot) throw new Error('No such session');
    return snapshot;
  }

  /** What was said, in order; tool steps and cards left out. */
  get texts(): string[] {
    // A message without text gives an empty string, which the filter drops, so indexes into the
    // result count spoken texts and not messages.
    return this.snapshot.messages
      .map((message) => getTextAndImages(message).textContent)
      .filter(Boolean);
  }

  callbacks(text: string) {
    return {
      getCurrentSnapshot: () => this.snapshot,
      onFinish: (outcome: SubmitOutcome) => this.outcomes.push([text, outcome]),
      onUnsent: (messages: readonly Message[]) =>
        this.unsent.push(...messages.map((message) => getTextAndImages(message).textContent)),
    };
  }

  async send(text: string): Promise<void> {
    const message = createUserMessage(text);
    // The message has to be in the conversation before it is submitted: `submitMessage` sends it
    // but does not add it. If the submit is then refused, the text stays visible all the same.
    acpChatSessionActions.setMessages(this.id, [...this.snapshot.messages, message]);
    await acpChatController.submitMessage(this.id, message, this.callbacks(text));
  }

  edit(text: string, newText: string, mode: 'edit' | 'fork' = 'edit'): Promise<void> {
    // With several equal texts the first one is taken. The callbacks carry the new text, so an
    // edit is noted under what it became and not under what it replaced.
    const { id = '' } = this.messageWith(text);
    return acpChatController.updateMessage(this.id, id, newText, mode, [], this.callbacks(newText));
  }

  messageWith(text: string): Message {
    const message = this.snapshot.messages.find(
      (known) => getTextAndImages(known).textContent === text,
    );
    if (!message) throw new Error(`Nobody said ${text}`);
    return message;
  }

  /** Looks at every change, so that it also sees what lasts a moment only. */
  until(condition: (snapshot: AcpChatSessionSnapshot) => boolean): Promise<void> {
    // The condition may hold already, and then no further change need come to wake a subscriber.
    if (condition(this.snapshot)) return Promise.resolve();
    return new Promise((resolve) => {
      const stop = acpChatSessionStore.subscribe(this.id, (snapshot) => {
        if (!condition(snapshot)) return;
        stop();
        resolve();
      });
    });
  }

  /** Loads the session again as soon as a lost connection is back. */
  heal(): Promise<void> {
    // Call this before the connection is cut, since it waits for the next report that reconnecting
    // is over. Reports that it has begun are passed over. The promise resolves with the load
    // itself, so whoever awaits it finds the conversation loaded and not merely the connection
    // restored.
    return new Promise((resolve) => {
      const stop = subscribeAcpReconnecting((isReconnecting) => {
        if (isReconnecting) return;
        stop();
        resolve(acpChatController.restoreSession(this.id));
      });
    });
  }

  async waitForQuestion() {
    await this.until(({ chatState }) => chatState === 'waitingForUserInput');
    // Earlier cards stay in the conversation, so the newest one is the one that is asking now.
    const card = this.snapshot.messages.map(getToolConfirmation).findLast(Boolean);
    if (!card?.generation) throw new Error('No card');
    return { toolCallId: card.id, generation: card.generation };
  }

  async allow(): Promise<void> {
    const { toolCallId, generation } = await this.waitForQuestion();
    expect(answerPermissionRequest(this.id, toolCallId, generation, 'allow_once')).toBe(true);
  }

  /** Resolves when the agent, too, has ended the turn. */
  waitForAgent(): Promise<void> {
    return this.until((snapshot) => !isBusy(snapshot));
  }
}

const completed = { status: 'completed' };

test('an approved tool runs, and the conversation is the same when it is loaded again', async () => {
  const chat = await Chat.open();
  // Not awaited yet: the turn cannot end before the approval below, and waiting here would block
  // forever.
  const turn = chat.send('运行 `echo hello`');
  await chat.allow();
  await turn;
  expect(chat.outcomes).toEqual([['运行 `echo hello`', completed]]);
  const { texts } = chat;
  expect(texts.at(-1)).toBe('结果是：「hello」。');
  await acpChatController.restoreSession(chat.id);
  expect(chat.texts).toEqual(texts);
});

// The three stages take different ways through the controller. In the first two the agent has the
// prompt and must be told to cancel; in the last the stop comes while the attempt is still being
// prepared, and the checks between its waits keep the prompt from being sent.
test.each<[string, (chat: Chat) => Promise<unknown>]>([
  ['asks for an approval', (chat) => chat.waitForQuestion()],
  ['runs a tool', (chat) => chat.allow()],
  ['has only begun', async () => undefined],
])(
  'a stop while the turn %s reports nothing, and the next message is answered',
  async (_when, reach) => {
    const chat = await Chat.open();
    // The held tool is never released here, so once it runs only the stop can end the turn.
    const stopped = chat.send(server.heldTool().request);
    await reach(chat);
    acpChatController.stop(chat.id);
    expect(chat.snapshot.chatState).toBe('idle');
    // Idle on the screen does not mean ready. The cancellation stays pending until the stopped
    // `submitMessage` clears it, which is why the next line waits for that call before sending
    // again.
    await expect(chat.send('too early')).rejects.toThrow('prompt cancellation is pending');
    await stopped;
    await chat.send('1 + 1');
    expect(chat.outcomes).toEqual([['1 + 1', completed]]);
    expect(chat.texts.at(-1)).toContain('1 + 1 = 2');
  },
);

test('a model outside the cloud gets the texts that a message only names, or no message', async () => {
  // The handler is asked only for providers outside the cloud, as in this chat. When it throws,
  // the attempt fails before the prompt goes out, so `hasArrived` is false and the message is
  // handed back through `onUnsent`.
  serveCloudReferences(async (text) => {
    if (text.includes('gone')) throw new Error('No such skill');
    return text.replace('【sum】', '1 + 1');
  });
  const chat = await Chat.open();
  await chat.send('【sum】');
  await chat.send('【gone】');
  // The first text is the replaced one: the conversation is changed to show what the agent was
  // sent, not what was typed.
  expect(chat.texts.slice(0, 2)).toEqual(['1 + 1', expect.stringContaining('1 + 1 = 2')]);
  expect([chat.outcomes[1]?.[1], chat.unsent]).toEqual([
    { status: 'failed', message: 'No such skill', hasArrived: false },
    ['【gone】'],
  ]);
  // The handler belongs to the module and not to the chat, so it is set back to one that changes
  // nothing.
  serveCloudReferences(async (text) => text);
});

test('a message that is still being looked up comes back at once when it is stopped', async () => {
  const begun = Promise.withResolvers<void>();
  const lookUp = () => {
    begun.resolve();
    // This promise never settles. Only the race against the stop inside the controller can let the
    // attempt go on to its end.
    return new Promise<string>(() => undefined);
  };
  serveKnowledgeRequests((text) => (text === 'Look it up' ? { lookUp } : undefined));
  const chat = await Chat.open();
  const stopped = chat.send('Look it up');
  // Makes sure that the stop falls into the lookup itself and not into the preparation before it.
  await begun.promise;
  acpChatController.stop(chat.id);
  await stopped;
  await chat.send('3 + 3');
  expect([chat.unsent, chat.outcomes]).toEqual([['Look it up'], [['3 + 3', completed]]]);
});

test('an edit gives up the turn that waits for an approval and answers the new text only', async () => {
  const chat = await Chat.open();
  await chat.send('1 + 1');
  const given = chat.send('运行 `echo old`');
  // An edit gives up a running turn only while it waits for an approval. In any other working
  // state it would be refused and the new text would come back unsent.
  await chat.waitForQuestion();
  await chat.edit('运行 `echo old`', '2 + 2');
  await given;
  expect(chat.outcomes).toEqual([
    ['1 + 1', completed],
    ['2 + 2', completed],
  ]);
  const texts = ['1 + 1', expect.stringContaining('= 2'), '2 + 2', expect.stringContaining('= 4')];
  expect(chat.texts).toEqual(texts);
  // The first comparison shows what the window cut away; this load shows that the agent has cut
  // its copy at the same place.
  await acpChatController.restoreSession(chat.id);
  expect(chat.texts).toEqual(texts);
});

test('an edit keeps the earlier notices of a conversation that was loaded again', async () => {
  const chat = await Chat.open();
  // Without a usable key the first turn gets a notice in place of an answer. That is the second
  // entry expected below; the edit removes `2 + 2` with its answer and adds the last two.
  await acpSetSessionProviderModel(chat.id, 'openai', 'without-a-key');
  await chat.send('1 + 1');
  await acpSetSessionProviderModel(chat.id, 'demo', 'orvane-demo');
  await chat.send('2 + 2');
  await acpChatController.restoreSession(chat.id);
  await chat.edit('2 + 2', '3 + 3');
  const kinds = () => chat.snapshot.messages.map(({ content }) => content[0]?.type);
  expect(kinds()).toEqual(['text', 'systemNotification', 'text', 'text']);
});

test('a message that waits for an idle session goes after the edited one', async () => {
  const chat = await Chat.open();
  const given = chat.send('运行 `echo old`');
  await chat.waitForQuestion();
  const waiting = Promise.withResolvers<void>();
  const stopWaiting = acpChatSessionStore.subscribe(chat.id, (snapshot) => {
    // While the edit cancels the old turn, the state is idle for a moment with the cancellation
    // still pending, then `thinking`. Both are passed over, so the first match comes after the
    // edited message has had its turn.
    if (snapshot.chatState !== 'idle' || snapshot.pendingCancelPromptAttemptId) return;
    stopWaiting();
    // A screen could do so this soon.
    queueMicrotask(() => waiting.resolve(chat.send('3 + 3')));
  });
  await chat.edit('运行 `echo old`', '2 + 2');
  // `waiting` was resolved with the promise of `send`, so this waits for the whole third turn and
  // not only for its start.
  await Promise.all([given, waiting.promise]);
  expect(chat.outcomes).toEqual([
    ['2 + 2', completed],
    ['3 + 3', completed],
  ]);
});

test('an edit that is stopped before it was sent gives its text back', async () => {
  const chat = await Chat.open();
  await chat.send('1 + 1');
  const edit = chat.edit('1 + 1', '2 + 2');
  // The edit has set the state to `thinking` and is waiting for the agent to cut the conversation.
  // The stop sets it to idle, which the edit reads afterwards as no longer wanted. The cut itself
  // is still carried out, so `1 + 1` and its answer are gone and `texts` is empty.
  acpChatController.stop(chat.id);
  await edit;
  expect(chat).toMatchObject({ texts: [], unsent: ['2 + 2'], outcomes: [['1 + 1', completed]] });
});

test('a fork holds what was said before, and leaves the chat alone', async () => {
  const chat = await Chat.open();
  await chat.send('1 + 1');
  await chat.send('2 + 2');
  const forked = Promise.withResolvers<Chat>();
  // Listening has to begin before the edit, because the event is sent while `updateMessage` runs.
  const stopListening = listenAppEvent(appEvents.SESSION_FORKED, ({ newSessionId }) =>
    forked.resolve(new Chat(newSessionId)),
  );
  const before = chat.snapshot;
  await chat.edit('2 + 2', '3 + 3', 'fork');
  const copy = await forked.promise;
  stopListening();
  await acpChatController.loadSession(copy.id);
  expect(copy.texts).toEqual(chat.texts.slice(0, 2));
  // Compares identity and not content: a fork must not write to the original session in the store
  // even once.
  expect(chat.snapshot).toBe(before);
  // The fork does not send the changed text by itself; it only passes it along in the event. Here
  // the test sends it, in the part a screen would play.
  await copy.send('3 + 3');
  // Side by side in the lists, two of one name could not be told apart.
  expect([chat, copy].map(({ snapshot }) => snapshot.session?.name)).toEqual(['1 + 1', '3 + 3']);
});

test('a message sent into the running turn stands in the conversation once', async () => {
  const chat = await Chat.open();
  const tool = server.heldTool();
  const turn = chat.send(tool.request);
  await chat.allow();
  const message = createUserMessage('5 + 5');
  // The tool is still held, so the run cannot end between reading its id and adding the message to
  // it.
  const { messageId } = await sendSteer(chat.id, message, chat.snapshot.activeRunId ?? '');
  acpChatSessionActions.addPendingLocalSteerMessage(chat.id, {
    ...message,
    id: messageId,
    metadata: { ...message.metadata, steer: true },
  });
  tool.end();
  await turn;
  // The added message has no outcome of its own; it belongs to the turn that took it in.
  expect(chat.outcomes).toEqual([[tool.request, completed]]);
  expect(chat.texts.filter((text) => text === '5 + 5')).toHaveLength(1);
  expect(chat.texts.at(-1)).toContain('5 + 5 = 10');
  const { texts } = chat;
  await acpChatController.restoreSession(chat.id);
  expect(chat.texts).toEqual(texts);
});

test('a model asked for during a turn is set when it ends, before the next message goes out', async () => {
  const chat = await Chat.open();
  const own = chat.snapshot.session?.model_config?.model_name ?? '';
  const log: string[] = [];
  // `apply` notes when it really runs and takes 50 ms, long enough for a message to be sent while
  // the switch is under way.
  const switchTo = (name: string, succeeds: boolean, changesEffort = false) =>
    requestModelSwitch(chat.id, chat.snapshot, {
      target: { name, provider: name === own ? 'demo' : 'other' },
      changesEffort,
      apply: async () => {
        log.push(`switch to ${name}`);
        await new Promise((resolve) => setTimeout(resolve, 50));
        return succeeds;
      },
    });
  const turn = chat.send('运行 `true`');
  await chat.waitForQuestion();
  // Resolves while the turn still waits for its approval, so false means here that the switch was
  // not made yet, not that it was tried and failed.
  expect(await switchTo('first', true)).toBe(false);
  // Asking for the model already in use withdraws the waiting switch, as there is nothing left to
  // change. With a changed effort, as in the next request, it stays pending even for the same
  // model.
  await switchTo(own, true);
  expect(getModelSwitchState(chat.id)?.pending).toBeUndefined();
  await switchTo(own, true, true);
  expect(getModelSwitchState(chat.id)?.pending).toBeDefined();
  expect(await switchTo('second', true)).toBe(false);
  expect(log).toEqual([]);
  await chat.allow();
  await turn;
  await chat.send('1 + 1');
  // Of the requests made during the turn only the last is carried out: `first` was withdrawn and
  // the effort change was replaced by `second`.
  expect(log).toEqual(['switch to second']);
  expect(getModelSwitchState(chat.id)?.changes).toMatchObject([{ to: 'second', show: true }]);

  void switchTo('broken', false);
  const unsent = chat.send('2 + 2');
  // The session must be busy before the switch has ended, or a second message could slip in during
  // those 50 ms.
  expect(chat.snapshot.chatState).toBe('streaming');
  await unsent;
  expect(chat.outcomes).toEqual([
    ['运行 `true`', completed],
    ['1 + 1', completed],
    ['2 + 2', { status: 'failed', message: '模型切换失败，本条消息未发送。', hasArrived: false }],
  ]);
});

test('without credits one notice tells so, and new model limits are told to the agent once', async () => {
  const shop = 'https://example.com/credits';
  const cloud = createServer((_request, response) => {
    response.writeHead(402, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ error: { message: '积分已用完', url: shop } }));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(cloud, 'listening');
  const address = cloud.address();
  const port = typeof address === 'object' && address?.port;
  const { connection, nimbrel } = await getAcpClient();
  const { providerId: value } = await nimbrel.providersCustomCreate_unstable({
    engine: 'openai_compatible',
    displayName: 'Orvane Cloud',
    apiUrl: `http://127.0.0.1:${port}/v1`,
    apiKey: 'key',
    models: ['cloud'],
    supportsStreaming: true,
    requiresAuth: true,
    catalogProviderId: null,
    basePath: null,
    preservesThinking: null,
    toolshim: false,
  });
  const chats = [await Chat.open(), await Chat.open()];
  for (const { id: sessionId, snapshot } of chats) {
    const option = { sessionId, configId: 'provider', value };
    await connection.agent.request('session/set_config_option', option);
    // The request above tells the agent; this tells the store. Both are needed, because the
    // controller reads the provider from the store when it prepares a message.
    const session = { ...snapshot.session!, provider_name: value };
    acpChatSessionActions.setSessionMetadata(sessionId, session);
  }
  // Placed after the setup, so that the two provider requests above are not counted below.
  const request = vi.spyOn(connection.agent, 'request');
  const detail = { model: 'cloud', context: 64_000 };
  window.dispatchEvent(new CustomEvent('orvane-model-settings-updated', { detail }));
  for (const chat of chats) {
    await chat.send('Hello');
    // No message is given with the failure, because the notice in the conversation gives the
    // reason already.
    expect(chat.outcomes).toEqual([['Hello', { status: 'failed', hasArrived: true }]]);
    const shown = () => chat.snapshot.messages.map(({ content }) => content);
    const notice = {
      notificationType: 'creditsExhausted',
      msg: expect.stringContaining('积分已用完'),
      data: { top_up_url: shop },
    };
    expect(shown()).toMatchObject([[{ text: 'Hello' }], [notice]]);
    await acpChatController.restoreSession(chat.id);
    // The window writes a notice itself when the request fails. After the load the conversation
    // comes from the agent, and there must still be exactly one.
    expect(shown()).toMatchObject([[{ text: 'Hello' }], [notice]]);
  }
  const calls = request.mock.calls.map(([method]) => method);
  expect(calls.filter((method) => method === 'session/set_config_option')).toHaveLength(1);
  // The connection is shared with the tests that follow, so the spy must not stay on it.
  request.mockRestore();
  cloud.close();
});

test('a conversation loaded while an answer streams holds each word once', async () => {
  const chat = await Chat.open();
  const turn = chat.send('你好');
  // The second message is the beginning of the answer, so the load falls into the stream. Words
  // sent before it and words still arriving must join without overlap.
  await chat.until(({ messages }) => messages.length === 2);
  await acpChatController.restoreSession(chat.id);
  await turn;
  const { texts } = chat;
  await acpChatController.restoreSession(chat.id);
  expect(chat.texts).toEqual(texts);
});

test('a question answered in another window lets the turn go on here', async () => {
  const chat = await Chat.open();
  const tool = server.heldTool();
  const turn = chat.send(tool.request);
  await chat.waitForQuestion();
  // Connects to the server directly, not through the relay, as a second client of the same
  // session.
  const other = new AgentWindow(server.connectionInfo.acpUrl);
  await other.open();
  await other.load(chat.id, server.workingDir);
  // This chat never answers the question itself. The held tool keeps the turn from ending before
  // the change to `streaming` can be seen.
  await chat.until(({ chatState }) => chatState === 'streaming');
  tool.end();
  await turn;
  other.close();
  expect(chat.outcomes).toEqual([[tool.request, completed]]);
});

test('an app that asks between two turns leaves the session idle', async () => {
  const chat = await Chat.open();
  // No prompt is running, yet the command needs an approval, so the call is awaited only after
  // that is given.
  const called = callTool(chat.id, 'developer', 'shell', { command: 'echo hello' });
  await chat.allow();
  expect((await called).content).toMatchObject([{ text: 'hello\n' }]);
  expect(chat.snapshot.chatState).toBe('idle');
});

test('a stop between two turns ends what an app has started', async () => {
  const chat = await Chat.open();
  const called = callTool(chat.id, 'developer', 'shell', { command: 'sleep 600' });
  await chat.allow();
  // Waits until the command is approved and counted as running. A stop without an active prompt
  // cancels at the agent only when the session is idle, so one that came during the question would
  // take another path.
  await expect.poll(() => longPageCalls.get()).toEqual([chat.id]);
  acpChatController.stop(chat.id);
  // The stopped call resolves with an error result and does not reject, so the app gets an answer
  // either way.
  expect(await called).toMatchObject({ isError: true });
  expect(longPageCalls.get()).toEqual([]);
});

test('two sessions at once keep their answers apart', async () => {
  const chats = await Promise.all([Chat.open(), Chat.open()]);
  // Both turns run over one connection. The sums differ, 100 and 101, so an answer that reached
  // the wrong session would show.
  await Promise.all(chats.map((chat, index) => chat.send(`${index} + 100`)));
  expect(chats.map(({ texts, outcomes }) => ({ texts, outcomes }))).toEqual(
    [0, 1].map((index) => ({
      texts: [`${index} + 100`, expect.stringContaining(`= ${100 + index}`)],
      outcomes: [[`${index} + 100`, completed]],
    })),
  );
});

test('a turn goes on when its socket is cut, and is reported once it has ended', async () => {
  // `whole` goes through the same request undisturbed and gives the texts that the interrupted
  // chat must match.
  const [whole, chat] = await Promise.all([Chat.open(), Chat.open()]);
  // The question behind the first words keeps the turn from ending before the cut.
  const request = '运行 `echo hello`';
  await Promise.all([whole.send(request), whole.allow()]);
  const turn = chat.send(request);
  await chat.until(({ messages }) => messages.length > 1);
  // The second cut meets a turn that has been taken up again already, which is a different state
  // from the first.
  for (const _time of [1, 2]) {
    const healed = chat.heal();
    relay.cut();
    await healed;
  }
  // A lost request says nothing about the turn. The controller leaves the attempt to the agent and
  // follows it, so nothing may be reported before it has really ended.
  expect(chat.outcomes).toEqual([]);
  await chat.allow();
  await turn;
  expect(chat.texts).toEqual(whole.texts);
  await chat.send('1 + 1');
  expect(chat.outcomes).toEqual([
    [request, completed],
    ['1 + 1', completed],
  ]);
});

test('a turn that outlived the connection is taken up again and can be stopped', async () => {
  const chat = await Chat.open();
  const turn = chat.send('运行 `echo hello`');
  await chat.waitForQuestion();
  const healed = chat.heal();
  relay.cut();
  await healed;
  await chat.waitForQuestion();
  // The attempt was given a new id during the load. A stop has to work on this one, since the id
  // that `submitMessage` started with is no longer the active one.
  expect(chat.snapshot.activePromptAttemptId).toMatch(/^restored:/);
  acpChatController.stop(chat.id);
  // The call from before the cut ends as well, and reports nothing because the turn was stopped.
  await turn;
  await chat.send('1 + 1');
  expect(chat.outcomes).toEqual([['1 + 1', completed]]);
});

test('a form that is being filled in outlives the connection', async () => {
  const chat = await Chat.open();
  const turn = chat.send('用表单问我');
  const findForm = () =>
    chat.snapshot.messages.flatMap(({ content }) => content).find(isElicitationPart)?.data;
  await chat.until(({ chatState }) => chatState === 'waitingForUserInput');
  const form = findForm();
  const healed = chat.heal();
  relay.cut();
  await healed;
  // The same data includes the same id, which is what lets the answer below reach the question
  // asked before the cut.
  expect(findForm()).toEqual(form);
  expect(submitElicitation(chat.id, form?.id ?? '', { 称呼: '小王' })).toBe(true);
  await turn;
  expect(chat.texts.at(-1)).toContain('小王');
});

test('an agent that dies in mid-turn fails the message once, and the session goes on', async () => {
  const chat = await Chat.open();
  await chat.send('1 + 1');
  const tool = server.heldTool();
  const turn = chat.send(tool.request);
  await chat.allow();
  const healed = chat.heal();
  // Unlike a cut, this ends the turn itself: nothing is left to take up, so the followed message
  // must end as failed.
  await server.restart();
  await turn;
  // The conversation tells what happened.
  expect(chat.outcomes.slice(1)).toEqual([[tool.request, { status: 'failed', hasArrived: true }]]);
  await healed;
  // Loads once more to show that the notice about the interruption is kept by the agent and is not
  // added again with each load.
  await acpChatController.restoreSession(chat.id);
  const notices = chat.snapshot.messages.filter(({ metadata }) => !metadata.agentVisible);
  expect(notices.map(({ content }) => content)).toMatchObject([
    [{ msg: expect.stringContaining('中断') }],
  ]);
  await chat.send('2 + 2');
  expect(chat.outcomes.at(-1)).toEqual(['2 + 2', completed]);
  expect(chat.texts.at(-1)).toContain('= 4');
});
