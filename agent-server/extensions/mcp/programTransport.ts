import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client';
import spawn from 'cross-spawn';
import { endGroup, watchGroup } from '../processGroup.ts';

export interface Program {
  command: string;
  args: readonly string[];
  cwd: string;
  env: Record<string, string>;
  /** Some programs need longer than others to end once their input has. */
  endGraceMs?: number;
}

const MESSAGE_LIMIT = 64 * 1024 * 1024;
const ERROR_OUTPUT_LIMIT = 2_000;
/** How long a program may take to end once its input has. */
const END_GRACE_MS = 500;

/** Talks to a program over its standard streams and ends it with all that it started. */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  /** The end of what the program wrote as errors. */
  errorOutput = '';
  readonly #program: Program;
  #child: ChildProcessWithoutNullStreams | undefined;

  constructor(program: Program) {
    this.#program = program;
  }

  async start(): Promise<void> {
    const { command, args, cwd, env } = this.#program;
    const detached = process.platform !== 'win32';
    const options = { cwd, env, detached, windowsHide: true, stdio: 'pipe' } as const;
    const child = spawn(command, args, options) as ChildProcessWithoutNullStreams;
    // A program that did not start may lack its streams, as when too many files are open.
    await once(child, 'spawn');
    watchGroup(child);
    this.#child = child;
    this.#listen(child);
  }

  #listen(child: ChildProcessWithoutNullStreams): void {
    child.on('error', (error) => {
      // On Windows a shell starts the program, so a missing one is only found out now. What the
      // shell says of it is in the system's own encoding.
      child.stderr.destroy();
      this.errorOutput = error.message;
      this.onclose?.();
    });
    // A program that ended while it was written to is noticed by its exit.
    child.stdin.on('error', () => undefined);
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.errorOutput = (this.errorOutput + text).slice(-ERROR_OUTPUT_LIMIT);
    });
    let pieces: string[] = [];
    let length = 0;
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      const lines = text.split('\n');
      const rest = lines.pop() ?? '';
      for (const line of lines) {
        this.#receive([...pieces, line].join(''));
        pieces = [];
        length = 0;
      }
      pieces.push(rest);
      length += rest.length;
      if (length > MESSAGE_LIMIT) void this.close();
    });
    const drained = new Promise((resolve) => child.once('close', resolve));
    child.once('exit', () => {
      // What it started must not outlive it.
      void endGroup(child);
      // The program's last words may still be on their way.
      void Promise.race([drained, sleep(END_GRACE_MS)]).then(() => this.onclose?.());
    });
  }

  #receive(line: string): void {
    if (!line.trimStart().startsWith('{')) return;
    try {
      this.onmessage?.(JSON.parse(line) as JSONRPCMessage);
    } catch (error) {
      this.onerror?.(error instanceof Error ? error : new Error(String(error)));
    }
  }

  send(message: JSONRPCMessage): Promise<void> {
    const stdin = this.#child?.stdin;
    if (!stdin?.writable) return Promise.reject(new Error('The program has ended.'));
    return new Promise((resolve) => {
      stdin.write(`${JSON.stringify(message)}\n`, () => resolve());
    });
  }

  async close(): Promise<void> {
    const child = this.#child;
    this.#child = undefined;
    if (child?.pid === undefined) return;
    const ended = new Promise((resolve) => child.once('exit', resolve));
    child.stdin.end();
    if (child.exitCode === null && child.signalCode === null) {
      await Promise.race([ended, sleep(this.#program.endGraceMs ?? END_GRACE_MS)]);
    }
    await endGroup(child);
  }
}
