import { setTimeout as sleep } from 'node:timers/promises';
import type { Stream } from '@agentclientprotocol/sdk/unstable';
import type { WebSocket } from 'ws';
import type { Client } from '../contracts.ts';

/** A reader that falls behind this far is waited for before more of a conversation is sent. */
const KEEPS_UP_BYTES = 1024 * 1024;

/**
 * One socket as the protocol library reads and writes it, and as a client that is told updates.
 * Updates go out at once, without the library's queue: nearly all that is sent are answer chunks.
 */
export function openClientSocket(socket: WebSocket): { stream: Stream } & Omit<Client, 'request'> {
  const closed = new AbortController();
  const send = (message: unknown) => {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message));
  };
  let gathered: unknown[] | undefined;
  let reading = true;
  const stream: Stream = {
    readable: new ReadableStream({
      start(controller) {
        socket.on('message', (data) => {
          try {
            controller.enqueue(JSON.parse(Buffer.isBuffer(data) ? data.toString() : ''));
          } catch {
            socket.close(1007, 'Messages are JSON texts.');
          }
        });
        socket.once('close', () => {
          closed.abort();
          if (reading) controller.close();
        });
        socket.on('error', () => socket.terminate());
      },
      cancel() {
        reading = false;
        socket.close();
      },
    }),
    writable: new WritableStream({ write: send, close: () => socket.close() }),
  };
  return {
    stream,
    closed: closed.signal,
    notify(method, params) {
      const message = { jsonrpc: '2.0', method, params };
      if (gathered) gathered.push(message);
      else send(message);
    },
    notifyAtOnce(work) {
      gathered = [];
      try {
        work();
      } finally {
        if (gathered.length > 0) send(gathered);
        gathered = undefined;
      }
    },
    async drained() {
      await new Promise((resolve) => setImmediate(resolve));
      while (socket.bufferedAmount > KEEPS_UP_BYTES && !closed.signal.aborted) await sleep(1);
    },
  };
}
