import { once } from 'node:events';
import { createServer, get, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { normalizeExternalBackendUrl } from '../../shared/externalBackendUrl.ts';
import { appSettingsDefaults, type ExternalBackendSetting } from '../../shared/settings.ts';
import { agentSecret } from './agentServer.ts';
import {
  checkExternalBackend,
  resolveExternalBackend,
  type RequestHop,
  type RequestOnce,
} from './externalServer.ts';

const secret = 'the secret';
const servers: Server[] = [];
afterEach(() => {
  vi.unstubAllEnvs();
  for (const server of servers.splice(0)) server.close();
});

type Answer = { status: number; location?: string; headers?: Record<string, string> };
type Routes = Record<string, Answer | ((headers: IncomingHttpHeaders) => Answer)>;

/** Answers where the server listens and which secrets it was sent. */
async function serve(routes: Routes): Promise<{ origin: string; secrets: unknown[] }> {
  const secrets: unknown[] = [];
  const server = createServer(({ url = '', headers }, response) => {
    if (headers['x-secret-key']) secrets.push(headers['x-secret-key']);
    const route = routes[url] ?? { status: 404 };
    const { status, location, ...answer } = typeof route === 'function' ? route(headers) : route;
    response.writeHead(status, { ...answer.headers, ...(location && { location }) }).end('body');
  });
  servers.push(server);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, secrets };
}

/** An agent server answers `/acp` like this without an upgrade to a WebSocket. */
const guarded = ({ 'x-secret-key': sent }: IncomingHttpHeaders) => ({
  status: sent === secret ? 406 : 401,
});

/** One request without the desktop's network stack, which needs a running Chromium. */
const request: RequestOnce = (url, { headers = {} }) =>
  new Promise((resolve, reject) => {
    get(url, { headers, agent: false }, (response) => {
      response.resume();
      const { statusCode: status = 0, statusMessage: statusText = '' } = response;
      const header = (name: string) => String(response.headers[name.toLowerCase()] ?? '');
      resolve({ status, statusText, header, location: header('location') || null });
    }).on('error', reject);
  });
const check = (baseUrl: string, pinnedHostname: string | null = null) =>
  checkExternalBackend({ baseUrl, serverSecret: secret, pinnedHostname, request });

test('an agent server that accepts the secret can be used', async () => {
  const { origin } = await serve({ '/base/status': { status: 200 }, '/base/acp': guarded });
  expect(await check(`${origin}/base/`)).toEqual({
    ok: true,
    steps: [
      { name: 'URL', ok: true, detail: `${origin}/base` },
      { name: 'Reachable', ok: true, detail: 'GET /status returned 200.' },
      { name: 'Secret key', ok: true, detail: 'The backend accepted the secret key.' },
    ],
    failure: null,
    acpUrl: `${origin.replace('http', 'ws')}/base/acp?token=the+secret`,
  });
});

test('the address follows the redirects of the status request', async () => {
  const { origin } = await serve({
    '/status': { status: 308, location: '/v2/status' },
    '/v2/status': { status: 204 },
    '/v2/acp': guarded,
  });
  const { steps, acpUrl } = await check(origin);
  expect(steps[2]).toEqual({ name: 'Redirect', ok: true, detail: `Followed to ${origin}/v2.` });
  expect(acpUrl).toContain('/v2/acp?token=');
});

test('a server that the agent server redirects to never sees the secret', async () => {
  const other = await serve({ '/acp': guarded });
  const first = await serve({
    '/status': { status: 200 },
    '/acp': { status: 307, location: `${other.origin}/acp` },
  });
  expect((await check(first.origin)).failure).toBe(
    `Redirect: /status and /acp resolved to different origins (${first.origin} and ${other.origin}).`,
  );
  expect([first.secrets, other.secrets]).toEqual([[], []]);
});

test.each<{ routes: Routes; failure: string; pinnedHostname?: string }>([
  {
    routes: { '/status': { status: 200 }, '/acp': { status: 401 } },
    failure:
      'Secret key: The backend rejected the secret key (HTTP 401). It must match NIMBREL_SERVER__SECRET_KEY on the backend.',
  },
  {
    routes: { '/status': { status: 404, headers: { 'Proxy-Status': 'edge; error=dns_error' } } },
    failure:
      'Reachable: GET /status returned 404 Not Found. A proxy in front of the backend reported "edge; error=dns_error".',
  },
  {
    routes: { '/status': { status: 302, location: '/health' }, '/health': { status: 200 } },
    failure:
      'Redirect: /status resolved to <origin>/health, so the ACP path cannot be derived from it.',
  },
  {
    routes: { '/status': { status: 302, location: '/status' } },
    failure: 'Reachable: Exceeded 5 redirects starting at <origin>/status.',
  },
  {
    routes: { '/status': { status: 302, location: 'ftp://127.0.0.1/status' } },
    failure: 'Reachable: Redirect to ftp: is not allowed, only http: and https:.',
  },
  {
    routes: { '/status': { status: 302, location: 'http://localhost:1/status' } },
    pinnedHostname: '127.0.0.1',
    failure:
      'Reachable: Redirect to localhost is not allowed because a certificate fingerprint is configured for 127.0.0.1.',
  },
])('the check says: $failure', async ({ routes, failure, pinnedHostname = null }) => {
  const { origin } = await serve(routes);
  const result = await check(origin, pinnedHostname);
  expect(result).toMatchObject({
    ok: false,
    failure: failure.replace('<origin>', origin),
    acpUrl: null,
  });
});

test('a server that is still starting is asked again, a downgrade to http never followed', async () => {
  const hop = (status: number, location: string | null = null): RequestHop => {
    return { status, statusText: '', header: () => undefined, location };
  };
  const answer = vi.fn(async (_url: string) => hop(406));
  answer.mockResolvedValueOnce(hop(503));
  answer.mockRejectedValueOnce(new Error('net::ERR_CONNECTION_REFUSED'));
  answer.mockResolvedValueOnce(hop(200));
  const baseUrl = 'https://agent.example';
  expect((await checkExternalBackend({ baseUrl, serverSecret: secret, request: answer })).ok).toBe(
    true,
  );

  answer.mockClear();
  answer.mockResolvedValueOnce(hop(301, 'http://agent.example/status'));
  const { failure } = await checkExternalBackend({
    baseUrl,
    serverSecret: secret,
    request: answer,
  });
  expect(failure).toContain('Redirect from HTTPS to HTTP is not allowed');
  expect(answer).toHaveBeenCalledTimes(1);
});

test.each([
  ['https://a.example/base/', 'https://a.example/base'],
  [' http://user:word@a.example ', 'http://a.example'],
  ['', 'External ACP backend URL is required'],
  ['ftp://a.example', 'External ACP backend URL must use http: or https:, got ftp:'],
  [
    'https://a.example/?x=1',
    'External ACP backend URL must not include query parameters or fragments',
  ],
  ['https://a.example/acp/', 'External ACP backend URL must be the base URL before /acp'],
])('the base address of "%s" is %s', (text, expected) => {
  const attempt = () => normalizeExternalBackendUrl(text);
  if (expected.startsWith('http')) expect(attempt()).toBe(expected);
  else expect(attempt).toThrow(expected);
});

test('the environment comes before the settings, which come before a server of our own', () => {
  const setting = { enabled: true, url: 'https://a.example', secret: '', workingDir: '/project' };
  const resolve = (externalNimbreld: ExternalBackendSetting) => {
    return resolveExternalBackend({ ...appSettingsDefaults, externalNimbreld });
  };
  vi.stubEnv('NIMBREL_SERVER__SECRET_KEY', '');
  expect(resolve({ ...setting, enabled: false })).toBeNull();
  expect(resolve(setting)).toMatchObject({
    source: 'settings',
    url: setting.url,
    secret: agentSecret,
  });
  vi.stubEnv('NIMBREL_EXTERNAL_BACKEND', '1');
  vi.stubEnv('NIMBREL_PORT', '4000');
  expect(() => resolve(setting)).toThrow('NIMBREL_SERVER__SECRET_KEY must be set');
  vi.stubEnv('NIMBREL_SERVER__SECRET_KEY', secret);
  expect(resolve(setting)).toEqual({
    source: 'env',
    url: 'http://127.0.0.1:4000',
    secret,
    workingDir: '/project',
  });
});
