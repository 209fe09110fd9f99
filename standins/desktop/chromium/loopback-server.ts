/*
 * Answers HTTP requests on a loopback port that the system picks and passes them, as web `Request`
 * objects, to handlers registered by name. An address consists of the origin, the secret, the
 * handler's name and a rest that the handler interprets. The origin is empty until
 * `startLoopbackServer` has resolved, so addresses must be built after that. Handlers can be added
 * at any time, since the map is read anew for each request.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { arrayBuffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';

/** `path` is what follows the handler's name in the address. */
export type LoopbackHandler = (request: Request, path: string) => Response | Promise<Response>;

/** Only who knows it reaches the server: it stands in every address that the layer gives to a page. */
const secret = randomBytes(24).toString('base64url');
const handlers = new Map<string, LoopbackHandler>();
let origin = '';

export function loopbackOrigin(): string {
  return origin;
}

export function loopbackAddress(name: string): string {
  return `${origin}/${secret}/${name}/`;
}

export function serveLoopback(name: string, handler: LoopbackHandler): void {
  handlers.set(name, handler);
}

export async function startLoopbackServer(): Promise<void> {
  const server = createServer((incoming, outgoing) => void answer(incoming, outgoing));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  // The listening server alone does not keep the process alive.
  server.unref();
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('No loopback port');
  origin = `http://127.0.0.1:${address.port}`;
}

async function answer(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
  // The UI's pages have a file address, so every request of theirs comes from another origin.
  outgoing.setHeader('access-control-allow-origin', '*');
  // `/s/files/a/b` splits into an empty text, `s`, `files` and `['a', 'b']`, so the handler
  // `files` receives `a/b`. A query stays attached to the last part.
  const [, givenSecret, name = '', ...path] = (incoming.url ?? '').split('/');
  const handler = handlers.get(name);
  if (givenSecret !== secret || !handler) return void outgoing.writeHead(404).end();
  const dropped = new AbortController();
  outgoing.on('close', () => dropped.abort());
  try {
    const response = await handler(await toRequest(incoming, dropped.signal), path.join('/'));
    outgoing.writeHead(response.status, Object.fromEntries(response.headers));
    if (!response.body) return void outgoing.end();
    await pipeline(response.body, outgoing, { signal: dropped.signal });
  } catch (error) {
    // The page has hung up, so nobody is left to answer.
    if (dropped.signal.aborted) return;
    console.error('The desktop layer could not answer a page:', error);
    if (!outgoing.headersSent) outgoing.writeHead(500);
    outgoing.end();
  }
}

async function toRequest(incoming: IncomingMessage, signal: AbortSignal): Promise<Request> {
  const headers = new Headers();
  for (const [name, value] of Object.entries(incoming.headers)) {
    if (value !== undefined) headers.set(name, String(value));
  }
  const method = incoming.method ?? 'GET';
  // `Request` throws when a GET or HEAD carries a body. Other bodies are read whole before the
  // handler starts.
  const hasBody = method !== 'GET' && method !== 'HEAD';
  return new Request(`${origin}${incoming.url}`, {
    method,
    headers,
    signal,
    ...(hasBody && { body: await arrayBuffer(incoming) }),
  });
}
