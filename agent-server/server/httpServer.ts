import { createHash, timingSafeEqual } from 'node:crypto';
import { type IncomingMessage, type Server, createServer } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { appProxyPage } from './appProxyPage.ts';
import type { ServerCertificate } from './certificate.ts';

const MESSAGE_LIMIT_BYTES = 64 * 1024 * 1024;

const digest = (text: string) => createHash('sha256').update(text).digest();

export interface ServerOptions {
  secret: string;
  certificate?: ServerCertificate;
  /** Until then the server only says that it is not ready. */
  isReady: () => boolean;
  onConnection: (socket: WebSocket) => void;
}

function addressOf({ url = '/' }: IncomingMessage): URL {
  const base = 'http://127.0.0.1';
  return URL.parse(url, base) ?? new URL(base);
}

/** The one port of the agent: its state, the protocol's socket, and the frame for extension pages. */
export function createHttpServer(options: ServerOptions): Server {
  const { certificate, isReady, onConnection } = options;
  const expected = digest(options.secret);
  const isSecret = (given: unknown) =>
    typeof given === 'string' && timingSafeEqual(digest(given), expected);

  const server: Server = certificate ? createTlsServer(certificate) : createServer();
  server.on('request', (request, response) => {
    const { pathname, searchParams } = addressOf(request);
    const answer = (status: number, text: string) =>
      response.writeHead(status, { 'Content-Type': 'text/plain' }).end(text);
    if (!isReady()) return answer(503, 'Starting');
    if (pathname === '/status') return answer(200, 'ok');
    if (pathname === '/acp') {
      // Callers tell by the status whether the secret is right before they open a socket.
      if (!isSecret(request.headers['x-secret-key'])) return answer(401, 'Unauthorized');
      return answer(406, 'Connect with a WebSocket.');
    }
    if (pathname === '/mcp-app-proxy') {
      if (!isSecret(searchParams.get('secret'))) return answer(401, 'Unauthorized');
      const { headers, body } = appProxyPage(searchParams);
      return response.writeHead(200, headers).end(body);
    }
    return answer(404, 'Not found');
  });

  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MESSAGE_LIMIT_BYTES,
    perMessageDeflate: false,
  });
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    const { pathname, searchParams } = addressOf(request);
    if (isReady() && pathname === '/acp' && isSecret(searchParams.get('token'))) {
      return sockets.handleUpgrade(request, socket, head, onConnection);
    }
    const status = pathname === '/acp' ? '401 Unauthorized' : '404 Not Found';
    // Whoever is refused may be gone before the answer is written.
    socket.on('error', () => socket.destroy());
    socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);
  });
  return server;
}
