/*
 * Tests the tool bridges by playing the agent server: it reads the nonce, proves a payload with
 * the secret from the bridge value and collects the answer until the connection ends. `ask` does
 * all this and can bend the key or the line to send something unproven. The knowledge test uses
 * tools that echo what they get, and raises the shared `revision` to act out a change of account.
 */
import { createHmac } from 'node:crypto';
import { existsSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { app } from 'electron';
import { afterAll, expect, test, vi } from 'vitest';
import { expectMode } from '../../tests/expectMode.ts';
import {
  closeBridgeServers,
  serveKnowledgeBridge,
  startBridgeServer,
  startChannelsBridge,
  startKnowledgeBridge,
} from './toolBridges.ts';

afterAll(closeBridgeServers);

let revision = 1;
const request = vi.fn(async (_revision: number, method: string, args: object) => ({
  method,
  args,
}));
const tools = {
  search: async (query: unknown) => [{ title: query }],
  video: async (read: object) => ({ read }),
  revision: () => revision,
  request,
};

/**
 * A connection that closes before its nonce came counts as refused. Once the nonce is there the
 * promise is settled, and a later close changes nothing.
 */
async function openConnection(bridge: string): Promise<{ socket: Socket; nonce: string }> {
  const socket = connect(bridge.split('|')[0] ?? '');
  // Without a listener a socket error would be thrown; the close that follows it is what rejects.
  socket.on('error', () => {});
  const nonce = await new Promise<string>((resolve, reject) => {
    socket.setEncoding('utf8').once('data', (line: string) => resolve(line.trimEnd()));
    socket.once('close', () => reject(new Error('refused')));
  });
  return { socket, nonce };
}

interface Frame {
  key?: string | Buffer;
  change?: (line: string) => string;
}

/** Asks as an agent server does; an empty text means that the bridge hung up without a word. */
async function ask(bridge: string, payload: string, { key, change }: Frame = {}): Promise<string> {
  const { socket, nonce } = await openConnection(bridge);
  // The secret serves as the hex text it is written in, not as the bytes behind it.
  const secret = key ?? bridge.split('|')[1] ?? '';
  const proof = createHmac('sha256', secret)
    .update(nonce + payload)
    .digest('hex');
  const line = `${JSON.stringify({ proof, payload })}\n`;
  const sent = change?.(line) ?? line;
  // Sent in two pieces, so that the bridge has to join them. `end` closes only this side, and the
  // answer still comes back on the other.
  socket.write(sent.slice(0, 30));
  setTimeout(() => socket.end(sent.slice(30)), 5);
  return text(socket).catch(() => '');
}

test('a bridge serves proven requests and hangs up on all others', async () => {
  const bridge = await startBridgeServer('channels', async (value) => {
    if (value === 'fail') throw new Error('没有权限');
    return { result: value };
  });
  const [, secret = ''] = bridge.split('|');

  // Capitalises the name `proof` along with its digits; the caller restores the name, so that only
  // the digits differ.
  const upperCase = (line: string) => line.replace(/"proof":"\w+"/, (proof) => proof.toUpperCase());
  // A handler that throws is the one failure here with an answer, because its request was already
  // proven. The long text has 80,000 characters before the frame is added, which takes the line
  // over the limit of the channels bridge.
  const answers = {
    right: await ask(bridge, '{"client":"中文"}'),
    failing: await ask(bridge, '"fail"'),
    wrongKey: await ask(bridge, '1', { key: 'another' }),
    decodedKey: await ask(bridge, '1', { key: Buffer.from(secret, 'hex') }),
    upperCase: await ask(bridge, '1', {
      change: (line) => upperCase(line).replace('PROOF', 'proof'),
    }),
    notJson: await ask(bridge, '1', { change: () => `${'x'.repeat(60)}\n` }),
    tooLong: await ask(bridge, JSON.stringify('x'.repeat(80_000))),
  };
  expect(answers).toEqual({
    right: '{"result":{"client":"中文"}}',
    failing: '{"error":"没有权限"}',
    wrongKey: '',
    decodedKey: '',
    upperCase: '',
    notJson: '',
    tooLong: '',
  });
});

test('twelve connections are served at once, the thirteenth is refused', async () => {
  const bridge = await startBridgeServer('channels', async () => ({}));
  const open = await Promise.all(Array.from({ length: 12 }, () => openConnection(bridge)));
  await expect(openConnection(bridge)).rejects.toThrow('refused');
  open[0]?.socket.destroy();
  // The server learns of the closed socket a little later, and until then `ask` rejects and is
  // tried again.
  await expect.poll(() => ask(bridge, '1')).toBe('{}');
  for (const { socket } of open) socket.destroy();
});

test('the knowledge bridge binds its clients to the account they registered for', async () => {
  const bridge = await serveKnowledgeBridge(tools);
  // Writes a number as 48 hex digits, the form in which a client is accepted here; 128 ends in 80
  // after 46 zeros.
  const client = (number: number) => number.toString(16).padStart(48, '0');
  const call = async (method: string, args: unknown = {}, id = client(0)) => {
    return ask(bridge, JSON.stringify({ client: id, method, args }));
  };
  const changed = '{"error":"账号已变化，请重新打开对话。"}';
  const list = '{"result":{"method":"library_list","args":{}}}';

  // A bare string is a search and needs no registered client.
  expect(await ask(bridge, '"合同"')).toBe('{"hits":[{"title":"合同"}]}');
  expect(await call('library_list')).toBe(changed);
  expect(await call('register')).toBe('{"result":{"ready":true}}');
  expect(await call('library_list')).toBe(list);
  expect(await call('library_list', [])).toBe('{"error":"未知的资料库工具或参数无效。"}');
  expect(await call('toString')).toBe('{"error":"未知的资料库工具或参数无效。"}');
  expect(await call('register', {}, 'x')).toBe('{"error":"资料库工具会话无效。"}');

  // With the frame around it this exceeds the 8,192 characters of a small request, so the bridge
  // hangs up on the read and lets only the edit through.
  const long = { text: 'x'.repeat(8_192) };
  expect(await call('library_read', long)).toBe('');
  expect(await call('enterprise_knowledge_edit', long)).toContain('xxx');

  // The registration made under the former revision no longer counts, and the client has to
  // register again.
  revision += 1;
  expect(await call('library_list')).toBe(changed);
  await call('register');
  // Together with client 0 these make 128, and client 0 still works. One more registration and it
  // has to register anew, although it was used just before.
  for (let other = 1; other <= 127; other += 1) await call('register', {}, client(other));
  expect(await call('library_list')).toBe(list);
  await call('register', {}, client(128));
  expect(await call('library_list')).toBe(changed);
});

test('each bridge starts once, and only where there is one', async () => {
  const { platform } = process;
  const pretend = (value: string) => Object.defineProperty(process, 'platform', { value });
  // A packaged app on Linux has no bridges. The empty answers are not remembered, so the starts
  // further down are real ones.
  pretend('linux');
  const { isPackaged } = app;
  // Has to be configurable, or the value could not be put back below.
  Object.defineProperty(app, 'isPackaged', { value: true, configurable: true });
  expect([await startKnowledgeBridge(), await startChannelsBridge()]).toEqual(['', '']);
  Object.defineProperty(app, 'isPackaged', { value: isPackaged });
  // Restored before the real starts, since the platform decides between a named pipe and a socket
  // file.
  pretend(platform);
  // The second channels call comes while the first is still starting and must share its promise,
  // and so its address and secret.
  const bridges = [startKnowledgeBridge(), startChannelsBridge(), startChannelsBridge()];
  const [knowledge = '', channels = '', again] = await Promise.all(bridges);
  expect(channels).toBe(again);
  expect(await ask(channels, '{"method":"register"}')).toBe('{"error":"渠道工具会话无效。"}');
  const video = JSON.stringify({ method: 'native_video', id: 'v', model: 'm' });
  // The tools behind this bridge are the real ones, so only the shape of the error is expected and
  // not its words.
  expect(await ask(knowledge, video)).toMatch(/^{"error":"/);
});

// On Windows a bridge has no folder.
test.skipIf(process.platform === 'win32')('closed bridges leave nothing on disk', async () => {
  const bridge = await startBridgeServer('knowledge', async () => ({}));
  const folder = dirname(bridge.split('|')[0] ?? '');
  expectMode(folder, 0o700);
  // Closes every running bridge, not just this one. The folder goes with the server's `close`
  // event, which comes later, hence the polling.
  closeBridgeServers();
  await expect.poll(() => existsSync(folder)).toBe(false);
});
