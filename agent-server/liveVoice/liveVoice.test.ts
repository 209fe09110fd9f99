/*
 * Tests live calls against a local server that plays the provider: one port answers the request
 * that creates a session and takes the socket that attaches to it. The store and the configuration
 * are opened on a test folder, while the sessions are a stub with three methods. The stubbed task
 * ends only when the test says so, which lets a test choose the order of speech, hang-up and
 * result.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { openConfigStore } from '../config/store.ts';
import { ProviderSettings } from '../models/providers.ts';
import { textOf } from '../sessions/messages.ts';
import type { Sessions } from '../sessions/sessions.ts';
import { openTestStore, testClient } from '../sessions/testSessions.ts';
import { LiveVoice } from './liveVoice.ts';

const { root, store } = openTestStore();

/** A session that takes calls, a task that ends when the test lets it, and a provider. */
async function open({ isRefused = false } = {}) {
  const chosen = { type: 'user', mode: 'approve', provider: 'demo', model: 'one' } as const;
  const { id: sessionId } = store.create({ ...chosen, workingDir: root });
  const told: string[] = [];
  // `begun` tells the test that the task is running; `task` holds it open until `endTask`.
  const [begun, task] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
  const sessions: Partial<Record<keyof Sessions, unknown>> = {
    watched: () => ({ id: sessionId, send: ({ update }: any) => told.push(update.sessionUpdate) }),
    untilIdle: async () => {},
    answer() {
      begun.resolve();
      return task.promise;
    },
  };
  const server = createServer((_request, response) =>
    response.end(JSON.stringify({ session: { id: 'call' }, transport: { sdp: 'answer' } })),
  ).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  // A refusal here fails the handshake of the socket with 401, while the HTTP request before it
  // still succeeds.
  const sockets = new WebSocketServer({ server, verifyClient: () => !isRefused });
  // Listens before the call starts, since the connection is made during `start` and its event
  // would be missed afterwards.
  const listener = once(sockets, 'connection') as Promise<[WebSocket]>;
  const config = openConfigStore(root);
  const { port } = server.address() as AddressInfo;
  await config.change({
    NIMBREL_LIVE_VOICE_ENABLED: true,
    OPENAI_HOST: `http://127.0.0.1:${port}`,
  });
  await config.changeSecrets({ OPENAI_API_KEY: 'key' });
  const settings = new ProviderSettings(root, config);
  const { methods } = new LiveVoice({ sessions: sessions as never, store, config, settings });
  const client = testClient({ notify: () => {} });
  return {
    start: () =>
      methods['session/live-voice/start']!({ sessionId, offerSdp: 'offer' }, client, client.closed),
    listener,
    taskBegun: begun.promise,
    endTask: () => task.resolve('end_turn'),
    told,
    written: () => store.messages(sessionId).map(textOf),
  };
}

test('a provider that takes the call but no listener fails the start, and nothing else', async () => {
  const { start, told } = await open({ isRefused: true });
  await expect(start()).rejects.toThrow('401');
  // The start failed before the call was registered, so no end of a call is announced either.
  expect(told).toEqual([]);
});

test('what is said during a task stays, though the call ends before the task', async () => {
  const { start, listener, taskBegun, endTask, told, written } = await open();
  await start();
  const [voice] = await listener;
  const say = (type: string, more: object) => voice.send(JSON.stringify({ type, ...more }));
  say('session.input_transcript.delta', { delta: '整理桌面' });
  say('session.delegation.created', { delegation: { id: 'task' } });
  // From here the transcript is held, so the next words must wait for the end of the task.
  await taskBegun;
  say('session.input_transcript.delta', { delta: '谢谢，再见' });
  say('session.closed', { reason: 'remote_hangup' });
  await expect.poll(() => told).toContain('live_voice_interaction_ended');
  endTask();
  // The first message was stored when the task took hold of the transcript, the second after its
  // release, although the call was over by then.
  await expect.poll(written).toEqual(['整理桌面', '谢谢，再见']);
});
