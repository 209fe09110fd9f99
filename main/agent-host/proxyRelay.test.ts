/*
 * Tests how a proxy answer is read and how the relay follows it, using real servers on the local
 * machine. An echo server stands for the destination and a small proxy records each target it is
 * asked for. One relay serves all connections while the answer it is given changes from proxy to
 * direct.
 */
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { type AddressInfo, connect, createServer as createEcho, type Socket } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { readProxyAnswer, startProxyRelay } from './proxyRelay.ts';

test.each([
  ['PROXY one:8080; PROXY two:80; DIRECT', { isSecure: false, host: 'one', port: 8_080 }],
  ['SOCKS5 one:1080; HTTPS [::1]:443', { isSecure: true, host: '::1', port: 443 }],
  ['DIRECT; PROXY one:80', null],
  ['SOCKS5 one:1080', null],
  ['', null],
])('the way %j leads through %j', (answer, proxy) => {
  expect(readProxyAnswer(answer)).toEqual(proxy);
});

test('each connection takes the way that the system names at that moment', async () => {
  const echo = createEcho((socket) => socket.pipe(socket)).listen(0, '127.0.0.1');
  const seen: unknown[] = [];
  // Lets one host name through and refuses others; since it always connects to the echo server,
  // the name need not resolve.
  const proxy = createServer().on('connect', ({ url = '' }, client) => {
    seen.push(url);
    if (!url.startsWith('site.invalid:')) return client.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    return client.pipe(connect(portOf(echo), '127.0.0.1')).pipe(client);
  });
  // Both waits begin before control returns to the event loop, so neither `listening` event is
  // missed.
  await Promise.all([once(echo, 'listening'), once(proxy.listen(0, '127.0.0.1'), 'listening')]);
  onTestFinished(() => [echo, proxy].forEach((server) => void server.close()));

  let way = `PROXY 127.0.0.1:${portOf(proxy)}`;
  const relay = await startProxyRelay(async () => way, Promise.resolve(true));
  expect((await fetch(relay)).status).toBe(200);
  const say = async (path: string) => {
    const asking = request(relay, { method: 'CONNECT', path, agent: false }).end();
    const [{ statusCode }, socket] = (await once(asking, 'connect')) as [any, Socket];
    if (statusCode !== 200) return statusCode;
    socket.write('你好');
    const [answer] = await once(socket, 'data');
    socket.destroy();
    return String(answer);
  };
  expect(await say('site.invalid:443')).toBe('你好');
  // The proxy's 403 reaches the client as the relay's own 502.
  expect(await say('refused.invalid:443')).toBe(502);
  way = 'DIRECT';
  expect(await say(`127.0.0.1:${portOf(echo)}`)).toBe('你好');
  // The direct connection is absent here, so it went past the proxy although the relay was the
  // same.
  expect(seen).toEqual(['site.invalid:443', 'refused.invalid:443']);
});

/**
 * May stand below its uses, as the tests run after the module has been evaluated.
 */
const portOf = (server: { address(): unknown }) => (server.address() as AddressInfo).port;
