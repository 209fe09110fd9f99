/*
 * Checks how a window connects to its agent server, shares that connection, loses it and gets it
 * back. Each test loads the window's modules afresh and steers them through
 * `bridge.getAcpConnectionInfo`, which says where the agent is or fails. Most use a scripted agent
 * whose connection can be cut; two start an agent server for whole conversations. Where pauses or
 * time limits matter, only some timer functions are faked, so that sockets go on working in real
 * time.
 */
import { bridge } from '../../../tests/window.ts';
import { once } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { backendLostMessage } from '../../../shared/backendLost.ts';
import { startAgentServer } from '../../../tests/agentServer.ts';
import { startScriptedAgent, type ScriptedAgent } from '../../../tests/scriptedAgent.ts';

/**
 * Imitates a failed call over Electron's IPC, which puts its own words before the core's message.
 * The window must therefore find backendLostMessage inside a longer text.
 */
const backendLost = () => {
  throw new Error(`Error invoking remote method: ${backendLostMessage}`);
};

/** The modules of a window that has just been opened. */
async function openWindow() {
  // The connection and the stores live in module state. After one reset, the four imports share a
  // new set of modules, so they belong together but know nothing of the previous test.
  vi.resetModules();
  return {
    ...(await import('./acpConnection.ts')),
    ...(await import('../session/sessions.ts')),
    ...(await import('../conversation/chatController.ts')),
    ...(await import('../conversation/chatSessionStore.ts')),
  };
}

let page: Awaited<ReturnType<typeof openWindow>>;
let agent: ScriptedAgent;

beforeEach(async () => {
  page = await openWindow();
  agent = await startScriptedAgent({});
  bridge.getAcpConnectionInfo = vi.fn(async () => agent.connectionInfo);
});

afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // Ends whatever this window still tries.
  bridge.getAcpConnectionInfo = async () => backendLost();
  // Overtakes a running attempt or pause, so the core is asked at once and its answer ends the
  // retries. Otherwise a retry could run on into the next test.
  page.reconnectAcp();
  await agent.stop();
});

/** To be asked before the act: the flag may be up for a moment only. */
function whenReconnecting(wanted: boolean): Promise<void> {
  return new Promise((resolve) => {
    // The listener uses `stop`, so the wanted value must not be reported before the subscribe call
    // has returned.
    const stop = page.subscribeAcpReconnecting((isReconnecting) => {
      if (isReconnecting !== wanted) return;
      stop();
      resolve();
    });
  });
}

test('a call fails when its agent dies, and the next one waits for the new agent', async () => {
  const server = await startAgentServer();
  try {
    // Asked again at each attempt, because the restart below replaces the server that the first
    // answer described.
    bridge.getAcpConnectionInfo = () => server.whenRunning();
    const { sessionId } = await page.acpNewSession(server.workingDir);
    const { connection } = await page.getAcpClient();
    const turn = connection.agent.request('session/prompt', {
      sessionId,
      prompt: [{ type: 'text', text: '运行 `pwd`' }],
    });
    const state = () => page.acpChatSessionStore.getSnapshot(sessionId)?.chatState;
    // The turn now waits for the user's permission, so the restart is sure to hit a request that
    // is still open.
    await expect.poll(state).toBe('waitingForUserInput');
    const changes: boolean[] = [];
    page.subscribeAcpReconnecting((isReconnecting) => changes.push(isReconnecting));

    const restarted = server.restart();
    // The rejection is expected before the restart is awaited; otherwise it could occur while
    // nobody handles it.
    await expect(turn).rejects.toThrow('与 Orvane 本地服务的连接已断开，请重试。');
    await restarted;
    const { sessionInfo } = await page.acpLoadSession(sessionId);

    // Exactly one loss and one recovery are allowed, and the session must still be there under its
    // old id.
    expect({ id: sessionInfo.sessionId, changes }).toEqual({
      id: sessionId,
      changes: [true, false],
    });
  } finally {
    await server.stop();
  }
});

test('a long conversation arrives whole and in order, in pieces and between other messages', async () => {
  const server = await startAgentServer();
  try {
    bridge.getAcpConnectionInfo = async () => server.connectionInfo;
    // 300 rounds of four messages make 1200. Text alternates with tool calls and their results, so
    // pieces that bypass the protocol library come between messages that pass through it, and any
    // overtaking would change the order.
    const conversation = Array.from({ length: 300 }, (_, index) => [
      { role: 'user', content: [{ type: 'text', text: `question ${index}` }] },
      {
        role: 'assistant',
        content: [
          { type: 'text', text: `step ${index}` },
          {
            type: 'toolRequest',
            id: `call${index}`,
            toolCall: { status: 'success', value: { name: 'developer__tree', arguments: {} } },
          },
        ],
      },
      {
        role: 'user',
        content: [
          {
            type: 'toolResponse',
            id: `call${index}`,
            toolResult: { status: 'success', value: { content: [{ type: 'text', text: 'a' }] } },
          },
        ],
      },
      { role: 'assistant', content: [{ type: 'text', text: `answer ${index}` }] },
    ]).flat();
    const { nimbrel } = await page.getAcpClient();
    const record = { name: 'Long', working_dir: server.workingDir, conversation };
    const input = JSON.stringify(record);
    const { sessionId } = await nimbrel.sessionImport_unstable({ input });

    await page.acpChatController.loadSession(sessionId);

    // Keeps the role and the first two values of each part, for example "assistant: text step 0:
    // toolRequest call0". This relies on `type` coming first, followed by the text or id. A
    // missing snapshot gives an empty list, which fails the comparison plainly.
    const outline = (messages: readonly { role: string; content: readonly object[] }[] = []) =>
      messages.map(({ role, content }) =>
        [role, ...content.map((part) => Object.values(part).slice(0, 2).join(' '))].join(': '),
      );
    const snapshot = page.acpChatSessionStore.getSnapshot(sessionId);
    expect(outline(snapshot?.messages)).toEqual(outline(conversation));
  } finally {
    await server.stop();
  }
});

test('callers share one attempt; a failed one is not repeated by itself', async () => {
  bridge.getAcpConnectionInfo = vi.fn(async () => null);
  const failed = await Promise.allSettled([page.getAcpClient(), page.getInitializeResponse()]);
  expect(failed.map((result) => result.status)).toEqual(['rejected', 'rejected']);
  // A window that never had a connection does not count as reconnecting, so the failure starts no
  // retries.
  expect(page.isAcpReconnecting()).toBe(false);
  expect(bridge.getAcpConnectionInfo).toHaveBeenCalledTimes(1);

  bridge.getAcpConnectionInfo = vi.fn(async () => agent.connectionInfo);
  // The earlier failure is not remembered: a new call starts a new attempt, and both callers get
  // the same client.
  const [first, second] = await Promise.all([page.getAcpClient(), page.getAcpClient()]);
  expect(second).toBe(first);
  expect(bridge.getAcpConnectionInfo).toHaveBeenCalledTimes(1);
});

test('a lost connection is tried again after growing pauses, without end', async () => {
  await page.getAcpClient();
  // Date is faked too, because the pauses are measured with it. The clock then moves only when the
  // test advances it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // Pins the random part just below its maximum, which makes the pauses predictable.
  vi.spyOn(Math, 'random').mockReturnValue(0.999_999);
  const attempts = [Date.now()];
  bridge.getAcpConnectionInfo = async () => {
    attempts.push(Date.now());
    throw new Error('still starting');
  };
  const lost = whenReconnecting(true);
  agent.cut();
  await lost;
  // The list starts with the time of the loss, so nine entries mean eight attempts and eight
  // pauses.
  while (attempts.length < 9) await vi.advanceTimersToNextTimerAsync();

  const pauses = attempts.slice(1).map((time, index) => time - (attempts[index] ?? 0));
  // The upper bound doubles from 500 to 16,000 ms; the next step would be 32,000 but is held at
  // 30,000. Each pause falls one millisecond short, since the random value stays below 1.
  expect(pauses).toEqual([499, 999, 1999, 3999, 7999, 15_999, 29_999, 29_999]);
});

test('it stops when the core says that the agent server is gone, until somebody asks', async () => {
  await page.getAcpClient();
  // Without a random share the retry comes at once, so real timers will do.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const ask = vi.fn(async () => backendLost());
  bridge.getAcpConnectionInfo = ask;
  const givenUp = whenReconnecting(false);
  agent.cut();
  await givenUp;
  // After giving up, a wake-up alone must not ask the core again, hence still one call below. Only
  // getAcpClient starts anew.
  page.reconnectAcp();
  expect(page.isAcpReconnecting()).toBe(false);
  expect(ask).toHaveBeenCalledTimes(1);

  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  await expect(page.getAcpClient()).resolves.toBeDefined();
});

test('waking up replaces only a connection over which no answer comes', async () => {
  const client = await page.getAcpClient();
  const flags: boolean[] = [];
  page.subscribeAcpReconnecting((isReconnecting) => flags.push(isReconnecting));
  await page.reconnectUnlessAnswered();
  expect(await page.getAcpClient()).toBe(client);
  expect(flags).toEqual([]);

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The socket stays open but the probe's promise never settles, which is how a connection looks
  // that died during sleep.
  vi.spyOn(client.connection.agent, 'request').mockReturnValue(new Promise(() => undefined));
  const woken = page.reconnectUnlessAnswered();
  // After five seconds without an answer the connection counts as dead and is replaced.
  await vi.advanceTimersByTimeAsync(5_000);
  await woken;
  expect(await page.getAcpClient()).not.toBe(client);
  expect(flags).toEqual([true, false]);
});

test('waking up during the first attempt overtakes it', async () => {
  const overtaken = page.getAcpClient();
  page.reconnectAcp();
  // Asked after the wake-up, so this call belongs to the new attempt while the first one is
  // rejected.
  const next = page.getAcpClient();
  await expect(overtaken).rejects.toThrow('ACP connection attempt is no longer current');
  expect(await next).toBe(await page.getAcpClient());
  expect(page.isAcpReconnecting()).toBe(false);
});

test('waking up during a pause lets nobody wait for its end', async () => {
  await page.getAcpClient();
  // Nobody advances these timers, so the pause can end only through reconnectAcp.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const lost = whenReconnecting(true);
  agent.cut();
  await lost;
  // Not awaited yet: the load hangs on the pause, and its rejection needs a handler before
  // reconnectAcp causes it.
  const overtaken = expect(page.acpLoadSession('s')).rejects.toThrow('no longer current');
  const healed = whenReconnecting(false);
  page.reconnectAcp();
  await healed;
  // The chats are loaded again now; they must not join a load that is bound to fail.
  expect(page.isSessionLoading('s')).toBe(false);
  await overtaken;
});

test('an agent that never answers is given up after ten seconds and its socket closed', async () => {
  // Accepts sockets but never replies. Port 0 lets the system choose a free one, which is read
  // back below.
  const silent = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(silent, 'listening');
  const address = silent.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  bridge.getAcpConnectionInfo = async () => ({
    acpUrl: `ws://127.0.0.1:${port}`,
    isManagedBackend: true,
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const connecting = page.getAcpClient();
  const failure = expect(connecting).rejects.toThrow('ACP initialize timed out after 10000ms');
  const [socket] = await once(silent, 'connection');
  // Once the first message has arrived, the socket is open and the window is waiting only for the
  // reply.
  await once(socket, 'message');
  // Listened for before the clock moves, or the close event could be missed.
  const closed = once(socket, 'close');
  await vi.advanceTimersByTimeAsync(10_000);
  await failure;
  await closed;
  silent.close();
});
