/** Plays the services that people connect: each at an address of its own on this machine. */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import type { Double, ServiceReply, ServiceRequest } from './contract.ts';

/** What happens to the next request to a path instead of a plain answer. */
export interface Disturbance {
  /** `unheard`: the service never learns of it. `unanswered`: the work is done, its answer is lost. */
  connection?: 'unheard' | 'unanswered';
  /** Given instead of doing the work. */
  answer?: ServiceReply;
  /** Called when the request has arrived, which then waits for it. */
  meanwhile?: () => Promise<unknown>;
}

export interface RunningDouble<Kind extends Double> {
  double: Kind;
  address: string;
  /** The requests that have reached it, oldest first. */
  requests: ServiceRequest[];
  disturbNext: (path: string, disturbance: Disturbance) => void;
  stop: () => Promise<void>;
}

export async function startDouble<Kind extends Double>(double: Kind): Promise<RunningDouble<Kind>> {
  const requests: ServiceRequest[] = [];
  const disturbances = new Map<string, Disturbance>();

  async function handle(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(message.url ?? '/', double.origin);
    const disturbance = disturbances.get(pathname);
    disturbances.delete(pathname);
    if (disturbance?.connection === 'unheard') return void message.destroy();
    const request: ServiceRequest = {
      method: message.method ?? 'GET',
      path: pathname,
      query: searchParams,
      headers: message.headers,
      body: await buffer(message),
    };
    requests.push(request);
    await disturbance?.meanwhile?.();
    const reply = disturbance?.answer ?? (await double.answer(request));
    // The request has been read to its end, so only its connection is left to close.
    if (disturbance?.connection === 'unanswered') return void message.socket.destroy();
    const isRaw = typeof reply.body === 'string' || reply.body instanceof Uint8Array;
    const type = isRaw ? {} : { 'Content-Type': 'application/json' };
    response.writeHead(reply.status ?? 200, { ...type, ...reply.headers });
    response.end(isRaw ? reply.body : JSON.stringify(reply.body));
  }

  // Callers close a connection that rests: ended from here, it could take their next request with it.
  const server = createServer({ keepAliveTimeout: 0 }, (message, response) => {
    void handle(message, response).catch((error: unknown) => {
      console.error(`The double of ${double.origin} failed:`, error);
      message.destroy();
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    double,
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    disturbNext: (path, disturbance) => void disturbances.set(path, disturbance),
    stop: async () => {
      await double.stop?.();
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/** The value of `ORVANE_ORIGIN_MAP`. */
export function originMapOf(running: readonly RunningDouble<Double>[]): string {
  return running
    .flatMap(({ double, address }) =>
      [double.origin, ...(double.aliases ?? [])].map((origin) => `${origin}=${address}`),
    )
    .join(',');
}

/** All that an application has to find in its environment to use these doubles. */
export function settingsOf(running: readonly RunningDouble<Double>[]): Record<string, string> {
  const settings = running.map(({ double, address }) => ({
    ...double.settings,
    ...(double.addressSetting && { [double.addressSetting]: address }),
  }));
  return Object.assign({ ORVANE_ORIGIN_MAP: originMapOf(running) }, ...settings);
}
