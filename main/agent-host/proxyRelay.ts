import { once } from 'node:events';
import { createServer, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { type AddressInfo, connect } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';

interface Proxy {
  isSecure: boolean;
  host: string;
  port: number;
}

/** The first way that is known here, in an answer like `PROXY one:8080; DIRECT`; null is no proxy. */
export function readProxyAnswer(answer: string): Proxy | null {
  for (const way of answer.split(';')) {
    const [, kind = '', host = '', port] = /^(\w+)(?: (\S+):(\d+))?$/.exec(way.trim()) ?? [];
    if (kind === 'DIRECT') return null;
    if (port === undefined || (kind !== 'PROXY' && kind !== 'HTTPS')) continue;
    return { isSecure: kind === 'HTTPS', host: host.replace(/^\[|\]$/g, ''), port: Number(port) };
  }
  return null;
}

/** `target` is a host with its port. */
async function openTunnel(target: string, proxy: Proxy | null): Promise<Duplex> {
  if (!proxy) {
    const { hostname, port } = new URL(`https://${target}`);
    const socket = connect(Number(port || 443), hostname.replace(/^\[|\]$/g, ''));
    await once(socket, 'connect');
    return socket;
  }
  const { isSecure, host, port } = proxy;
  const headers = { Host: target };
  const options = { host, port, method: 'CONNECT', path: target, headers, agent: false } as const;
  const asking = (isSecure ? requestHttps : requestHttp)(options).end();
  const [reply, socket] = (await once(asking, 'connect')) as [{ statusCode: number }, Duplex];
  if (reply.statusCode === 200) return socket;
  socket.destroy();
  throw new Error(`The proxy answered ${reply.statusCode}.`);
}

/**
 * A proxy on this computer for programs that cannot ask the platform which way leads to a host. It
 * asks for every connection, so that it follows when the system's proxy is switched on or off.
 * A plain request is answered with 200 if `isNeeded`, else with 204. Answers its address.
 */
export async function startProxyRelay(
  findWay: (url: string) => Promise<string>,
  isNeeded: Promise<boolean>,
): Promise<string> {
  const relay = createServer((_request, response) => {
    void isNeeded.then((needed) => response.writeHead(needed ? 200 : 204).end());
  });
  relay.on('connect', async ({ url: target = '' }, client, head) => {
    client.on('error', () => client.destroy());
    try {
      const way = await findWay(`https://${target}/`);
      const server = await openTunnel(target, readProxyAnswer(way));
      client.write('HTTP/1.1 200 Connection established\r\n\r\n');
      server.write(head);
      pipeline(client, server, client, () => undefined);
    } catch {
      client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    }
  });
  await once(relay.listen(0, '127.0.0.1').unref(), 'listening');
  return `http://127.0.0.1:${(relay.address() as AddressInfo).port}`;
}
