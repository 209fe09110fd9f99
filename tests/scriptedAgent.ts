import type { AgentContext, AnyMessage } from '@agentclientprotocol/sdk';
import { agent } from '@agentclientprotocol/sdk';
import type { WebSocket } from 'ws';
import { WebSocketServer } from 'ws';
import type { AcpConnectionInfo } from '../shared/bridge.ts';

// eslint-disable-next-line typescript/no-explicit-any -- a test knows what it asked for
type Answers = Record<string, (params: any) => unknown>;

export interface ScriptedAgent {
  readonly connectionInfo: AcpConnectionInfo;
  /** The calls so far, `initialize` left out, methods without their common prefix. */
  readonly calls: { method: string; params: unknown }[];
  /** The window's side of the newest connection. */
  client(): AgentContext;
  /** Breaks the connections without a word. */
  cut(): void;
  stop(): Promise<void>;
}

/** An agent for what the real one never does; it answers each method as `answers` says. */
export async function startScriptedAgent(answers: Answers): Promise<ScriptedAgent> {
  const calls: ScriptedAgent['calls'] = [];
  let client: AgentContext | undefined;
  const app = agent().onRequest('*', ({ method, params }) => {
    if (method === 'initialize') return { protocolVersion: 1, agentCapabilities: {} };
    const name = method.replace('_nimbrel/unstable/', '');
    calls.push({ method: name, params });
    return answers[name]?.(params) ?? {};
  });
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket) => {
    client = app.connect(streamOf(socket)).client;
  });
  await new Promise((resolve) => server.once('listening', resolve));
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('No port');
  const cut = () => {
    for (const socket of server.clients) socket.terminate();
  };
  return {
    connectionInfo: { acpUrl: `ws://127.0.0.1:${address.port}/acp`, isManagedBackend: true },
    calls,
    client: () => {
      if (!client) throw new Error('No window has connected');
      return client;
    },
    cut,
    stop: async () => {
      cut();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function streamOf(socket: WebSocket) {
  return {
    readable: new ReadableStream<AnyMessage>({
      start(controller) {
        socket.addEventListener('message', ({ data }) => {
          if (typeof data === 'string') controller.enqueue(JSON.parse(data));
        });
        socket.on('close', () => controller.close());
      },
    }),
    writable: new WritableStream<AnyMessage>({
      write: (message) => socket.send(JSON.stringify(message)),
    }),
  };
}
