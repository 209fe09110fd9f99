import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import {
  type JSONRPCMessage,
  ReadBuffer,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client';
import { endProcessTree, startProcess } from '../../../lib/childProcesses.ts';

const END_GRACE_MS = 500;

/**
 * Talks to a program over its standard streams. Unlike the library's own transport it gives the
 * program no variable but the listed ones, and the program ends with the core.
 */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #program: string;
  readonly #args: readonly string[];
  readonly #env: NodeJS.ProcessEnv;
  #child: ChildProcess | undefined;

  constructor(program: string, args: readonly string[], env: NodeJS.ProcessEnv) {
    this.#program = program;
    this.#args = args;
    this.#env = env;
  }

  async start(): Promise<void> {
    const child = startProcess(this.#program, this.#args, {
      env: this.#env,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    await once(child, 'spawn');
    this.#child = child;
    const received = new ReadBuffer();
    child.stdout?.on('data', (piece: Buffer) => this.#receive(received, piece));
    // A program that ended while it was written to is noticed by its exit.
    child.stdin?.on('error', () => undefined);
    child.once('close', () => this.onclose?.());
  }

  #receive(received: ReadBuffer, piece: Buffer): void {
    try {
      received.append(piece);
      for (let message = received.readMessage(); message; message = received.readMessage()) {
        this.onmessage?.(message);
      }
    } catch (error) {
      this.onerror?.(error as Error);
      void this.close();
    }
  }

  send(message: JSONRPCMessage): Promise<void> {
    const stdin = this.#child?.stdin;
    if (!stdin?.writable) return Promise.reject(new Error('The program has ended.'));
    return new Promise((resolve) => {
      stdin.write(serializeMessage(message), () => resolve());
    });
  }

  async close(): Promise<void> {
    const child = this.#child;
    this.#child = undefined;
    if (!child) return;
    child.stdin?.end();
    await endProcessTree(child, { graceMs: END_GRACE_MS });
  }
}
