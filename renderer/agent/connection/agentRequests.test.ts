/*
 * Runs the ACP client against a scripted agent over a real connection and checks what the agent's
 * notifications and questions do to the chat store, the app windows and the answers sent back. One
 * agent serves the whole run, and the chat store outlives each test, so the tests use session ids
 * of their own. A test sends through agent.client(), then waits with settle or a poll, because the
 * effect shows up later on the other side. The last two tests cut the connection, and the final
 * one needs the client to connect again.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { getAcpClient, subscribeAcpReconnecting } from './acpConnection.ts';
import { listenPlatformEvents, subscribeLiveVoiceEnded } from './agentRequests.ts';
import { listenAppEvent } from '../appEvents.ts';
import { acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import { submitElicitation } from '../decisions/elicitations.ts';
import { getPendingConfirmationIds, isElicitationPart } from '../message.ts';
import { getRecipeParamRequests, submitRecipeParams } from '../recipes/recipeParams.ts';
import { acpLoadSession } from '../session/sessions.ts';

const clock = { name: 'clock', uri: 'ui://apps/clock', mcpServers: ['apps'] };
const SESSION_UPDATE = '_nimbrel/unstable/session/update';

let agent: ScriptedAgent;
let stopListening: () => void;
/** What the agent does while it loads a session. */
let askAgain = () => {};

// The order matters: the agent has to run before the bridge can give out its connection info, and
// the bridge has to give that out before getAcpClient connects.
beforeAll(async () => {
  agent = await startScriptedAgent({
    'apps/list': () => ({ apps: [clock] }),
    'session/info': ({ sessionId }) => ({ session: { sessionId, cwd: '/' } }),
    'session/load': () => {
      // Looked up at the time of the load, so a test can still replace askAgain long after the
      // agent has started. The question goes out before the load is answered.
      askAgain();
      return {};
    },
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  await getAcpClient();
});
afterAll(() => agent.stop());
// New mocks for each test keep the calls of one table row from being counted in the next.
beforeEach(() => {
  bridge.launchApp = vi.fn(async () => undefined);
  bridge.closeApp = vi.fn(async () => undefined);
  stopListening = listenPlatformEvents();
});
afterEach(() => {
  stopListening();
  vi.restoreAllMocks();
  // Done here and not at the end of the test, so that real timers also come back when an
  // expectation fails halfway.
  vi.useRealTimers();
});

const update = (sessionId: string, fields: object) =>
  agent.client().notify<object>('session/update', { sessionId, update: fields });

/** Messages arrive in order, so the answer to a question comes after what was sent before it. */
const settle = () =>
  agent.client().request('elicitation/create', {
    mode: 'url',
    sessionId: 's',
    message: '',
    elicitationId: 'e',
    url: 'https://example.org',
  });

// The second update has no title, so it must not send the event again, neither with the old name
// nor with undefined.
test('a new title is told once', async () => {
  const names: string[] = [];
  const stop = listenAppEvent('session-renamed', ({ newName }) => names.push(newName));
  await update('titled', { sessionUpdate: 'session_info_update', title: 'Trip' });
  await update('titled', { sessionUpdate: 'session_info_update', _meta: {} });
  await settle();
  stop();
  expect(names).toEqual(['Trip']);
});

// An app is launched only if the list knows it and the tool still runs. Closing needs no list
// entry: "gone" is not in apps/list and is closed all the same.
test.each([
  ['app_created', 'clock', 'in_progress', { launched: [[clock]], closed: [] }],
  ['app_created', 'unknown', 'in_progress', { launched: [], closed: [] }],
  ['app_created', 'clock', 'completed', { launched: [], closed: [] }],
  ['app_deleted', 'gone', 'in_progress', { launched: [], closed: [['gone']] }],
])('%s of "%s" while the tool is %s', async (event_type, app_name, status, expected) => {
  const params = { extension: 'apps', event_type, app_name };
  const before = agent.calls.length;
  await update('apps', {
    sessionUpdate: 'tool_call_update',
    toolCallId: 't',
    status,
    _meta: { toolNotification: { type: 'platform_event', params } },
  });
  await settle();
  // A running tool makes the handler ask for apps/list, which is the one extra call. A completed
  // tool sends no platform event, so there is nothing to wait for. The settle that follows lets
  // the list's answer arrive before the mocks are read.
  if (status === 'in_progress') await expect.poll(() => agent.calls.length).toBe(before + 1);
  await settle();
  const calls = (mock: unknown) => vi.mocked(mock as () => void).mock.calls;
  expect({ launched: calls(bridge.launchApp), closed: calls(bridge.closeApp) }).toEqual(expected);
});

test('the end of a voice talk reaches its listeners and not the chat', async () => {
  const heard: unknown[] = [];
  const stop = subscribeLiveVoiceEnded((ended) => heard.push(ended));
  const ended = {
    sessionId: 'voice',
    update: {
      sessionUpdate: 'live_voice_interaction_ended',
      interactionId: 'i',
      outcome: 'stopped',
    },
  };
  await agent.client().notify(SESSION_UPDATE, ended);
  await settle();
  stop();
  // toEqual treats a missing key like undefined, so leaving out chat demands that the store has no
  // snapshot for this session.
  expect({ heard, chat: acpChatSessionStore.getSnapshot('voice') }).toEqual({ heard: [ended] });
});

test('a notification that breaks its record changes nothing', async () => {
  // Keeps the expected error out of the test output; restoreAllMocks brings the real console.error
  // back.
  vi.spyOn(console, 'error').mockReturnValue();
  const usage = { contextLimit: 1, accumulatedInputTokens: 1, accumulatedOutputTokens: 1 };
  await agent.client().notify(SESSION_UPDATE, {
    sessionId: 'usage',
    update: { sessionUpdate: 'usage_update', used: -1, ...usage },
  });
  await settle();
  expect(acpChatSessionStore.getSnapshot('usage')).toBeUndefined();
});

/**
 * The spaces around the requester are deliberate: the card is expected to show "weather" without
 * them.
 */
const form = (sessionId: string) =>
  agent.client().request('elicitation/create', {
    mode: 'form',
    sessionId,
    message: 'Which city?',
    requestedSchema: { type: 'object', properties: { city: { type: 'string' } } },
    _meta: { nimbrel: { elicitationRequester: ' weather ' } },
  });
const shownForm = (sessionId: string) =>
  (acpChatSessionStore.getSnapshot(sessionId)?.messages ?? [])
    .flatMap(({ content }) => content)
    .find(isElicitationPart)?.data;

test('a form is answered by the user, once', async () => {
  const answer = form('asked');
  await expect.poll(() => shownForm('asked')).toBeDefined();
  const { id, requester } = shownForm('asked')!;
  // Both calls are made before the answer is awaited. The first takes the question and returns
  // true, the second finds it already answered and returns false.
  const submitted = [submitElicitation('asked', id, { city: 'Wuhan' })];
  submitted.push(submitElicitation('asked', id, { city: 'Wuhan' }));
  expect({ requester, submitted, answer: await answer }).toEqual({
    requester: 'weather',
    submitted: [true, false],
    answer: { action: 'accept', content: { city: 'Wuhan' } },
  });
});

test('a form that nobody answers is cancelled after five minutes', async () => {
  // Has to come before the form is asked, so that its time limit runs on the fake clock.
  // setImmediate stays real, which lets the loop below give way to the connection until the card
  // is there. 300,000 ms are five minutes.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const answer = form('forgotten');
  while (!shownForm('forgotten')) await new Promise((resolve) => setImmediate(resolve));
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await answer).toEqual({ action: 'cancel' });
  expect(shownForm('forgotten')?.isCancelled).toBe(true);
});

test('questions end with the connection that asked them', async () => {
  const lost = [
    form('lost'),
    agent.client().request('_nimbrel/unstable/session/recipe/request-params', {
      sessionId: 'lost',
      parameters: [],
    }),
    agent.client().request('session/request_permission', {
      sessionId: 'lost',
      toolCall: { toolCallId: 't', title: 'ls' },
      options: [],
    }),
  ];
  const shown = () => [
    shownForm('lost')?.isCancelled ?? 'none',
    getRecipeParamRequests().length,
    getPendingConfirmationIds(acpChatSessionStore.getSnapshot('lost')?.messages ?? []).size,
  ];
  await expect.poll(shown).toEqual(['none', 1, 1]);
  agent.cut();
  // allSettled, because the cut may reject these requests and only the state left on the user's
  // side matters here.
  await Promise.allSettled(lost);
  await expect.poll(shown).toEqual([true, 0, 0]);
});

test('a dialog for parameters stays when its question comes again over the next connection', async () => {
  const parameters = [
    { key: 'city', description: 'Where', input_type: 'string', requirement: 'required' },
  ];
  const ask = () =>
    agent.client().request('_nimbrel/unstable/session/recipe/request-params', {
      sessionId: 'kept',
      parameters,
    });
  const lost = ask();
  await expect.poll(getRecipeParamRequests).toHaveLength(1);
  const [shown] = getRecipeParamRequests();
  // The answer is wrapped in an object on purpose. Resolving with the bare promise would make
  // again.promise wait for the answer itself, which comes only after the parameters are submitted
  // further down, so the test would hang.
  const again = Promise.withResolvers<{ answer: Promise<unknown> }>();
  askAgain = () => again.resolve({ answer: ask() });
  const stop = subscribeAcpReconnecting((isReconnecting) => {
    if (!isReconnecting) void acpLoadSession('kept');
  });
  agent.cut();
  await expect(lost).rejects.toThrow();
  const { answer } = await again.promise;
  stop();
  // Uses the id of the dialog from before the cut, which proves that the repeated question took
  // over the same dialog. It polls because that question may not have arrived yet.
  await expect.poll(() => submitRecipeParams(shown?.id ?? '', { city: 'Xi’an' })).toBe(true);
  expect(await answer).toEqual({ action: 'submit', values: { city: 'Xi’an' } });
});
