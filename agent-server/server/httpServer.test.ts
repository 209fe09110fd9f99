import { once } from 'node:events';
import { get } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { checkExternalBackend } from '../../main/agent-host/externalServer.ts';
import { createHttpServer } from './httpServer.ts';

const secret = 'a secret & more';
const server = createHttpServer({
  secret,
  isReady: () => true,
  onConnection: (socket) => socket.close(1000, 'welcome'),
});
let address: string;

beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  address = `127.0.0.1:${port}`;
});
afterAll(() => server.close());

const check = (serverSecret: string) =>
  checkExternalBackend({
    baseUrl: `http://${address}`,
    serverSecret,
    async request(url, { headers = {} }) {
      const { status, statusText, headers: answered } = await fetch(url, { headers });
      return {
        status,
        statusText,
        header: (name) => answered.get(name) ?? undefined,
        location: null,
      };
    },
  });

test('a server started by hand passes the check of the application, with the right secret only', async () => {
  const { ok, acpUrl } = await check(secret);
  expect(ok).toBe(true);
  const socket = new WebSocket(acpUrl ?? '');
  expect(String((await once(socket, 'close'))[1])).toBe('welcome');

  expect((await check('another')).failure).toMatch(/^Secret key: /);
  const refused = new WebSocket(`ws://${address}/acp?token=another`);
  expect(String((await once(refused, 'error'))[0])).toContain('401');
});

test.each([
  ['//', 404],
  ['/mcp-app-proxy?connect_domains=https://a.example', 401],
])('%s without a secret answers %i', async (path, status) => {
  const [response] = await once(get(`http://${address}`, { path }), 'response');
  expect(response.statusCode).toBe(status);
});

test('someone who is refused and leaves at once does not end the server', async () => {
  const { port } = server.address() as AddressInfo;
  for (let count = 0; count < 50; count++) {
    const socket = connect(port, '127.0.0.1');
    await once(socket, 'connect');
    const upgrade = 'Connection: Upgrade\r\nUpgrade: websocket';
    socket.write(`GET /acp?token=no HTTP/1.1\r\nHost: a\r\n${upgrade}\r\n\r\n`);
    setImmediate(() => socket.resetAndDestroy());
    await once(socket, 'close');
  }
  expect((await fetch(`http://${address}/status`)).status).toBe(200);
});

test('the lists of an extension page cannot add rules to its policy', async () => {
  const query = new URLSearchParams({
    secret,
    connect_domains: "https://a.example,https://b.example; script-src *,'self'",
  });
  const response = await fetch(`http://${address}/mcp-app-proxy?${query}`);
  const policy = response.headers.get('Content-Security-Policy')?.split('; ') ?? [];
  expect(policy).toContain('connect-src https://a.example data: blob:');
  expect(policy.filter((rule) => rule.startsWith('script-src'))).toEqual([
    "script-src 'unsafe-inline' 'unsafe-eval' blob:",
  ]);
});
