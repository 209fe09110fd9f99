import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import type { AcpConnectionInfo } from '../shared/bridge.ts';

/** A line between a window and its agent server that can break while both live on. */
export interface Relay {
  /** The address that leads to this agent server through the relay. */
  to(info: AcpConnectionInfo): AcpConnectionInfo;
  /** Breaks the connections without a word; what is on its way is lost. */
  cut(): void;
  stop(): void;
}

export async function startRelay(): Promise<Relay> {
  const sockets = new Set<Socket>();
  let agentPort = 0;
  const forward = (from: Socket, to: Socket) => {
    sockets.add(from);
    from.setNoDelay().pipe(to);
    from.on('error', () => to.destroy()).on('close', () => sockets.delete(from));
  };
  const server = createServer((window) => {
    const agent = connect(agentPort, '127.0.0.1');
    forward(window, agent);
    forward(agent, window);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const cut = () => sockets.forEach((socket) => socket.destroy());
  return {
    to: (info) => {
      const url = new URL(info.acpUrl);
      agentPort = Number(url.port);
      url.port = String((server.address() as AddressInfo).port);
      return { ...info, acpUrl: url.href };
    },
    cut,
    stop: () => {
      cut();
      server.close();
    },
  };
}
