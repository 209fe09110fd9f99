/*
 * Wraps the child process of an agent server and keeps what it learns from it in fields that
 * others can read. Lines of stdout are searched for the certificate fingerprint, masked lines of
 * stderr go into short logs, and the process events record the exit or a failed start. A caller
 * waits with `pause` and looks at `fingerprint` and `isUnavailable`; `stop` ends the process,
 * collects its last output and flushes the recorder. Listening begins in the constructor, so it
 * has to be called right after the spawn or early events are lost.
 */
import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { endProcessTree } from '../lib/childProcesses.ts';
import { isFatalStderrLine, type ExitDetails } from './agentHealth.ts';
import type { StartupRecorder } from './startupDiagnostics.ts';

/** How long the last words of a server that is gone are waited for. */
const LAST_OUTPUT_MS = 500;
const ERROR_LOG_LINES = 100;
const STDERR_TAIL_LINES = 80;
const FINGERPRINT_PREFIX = 'NIMBRELD_CERT_FINGERPRINT=';

export interface ServerLog {
  info(message: string, ...values: unknown[]): void;
  error(message: string, ...values: unknown[]): void;
}

/** Follows the process of an agent server: what it announces, what it complains of, its end. */
export class WatchedServer {
  fingerprint: string | null = null;
  exit: ExitDetails | null = null;
  spawnFailed = false;
  readonly errorLog: string[] = [];
  readonly #child: ChildProcess;
  readonly #logger: ServerLog;
  readonly #recorder: StartupRecorder | null;
  /**
   * Resolved by the fingerprint or by the exit, so a `pause` before the announcement does not sit
   * out its time for a server that has ended.
   */
  readonly #announced = Promise.withResolvers<void>();
  /**
   * `close` comes after `exit`, once the output streams have ended too, which makes it the sign
   * that no more lines will follow.
   */
  readonly #closed: Promise<unknown>;
  readonly #listeners: (() => void)[] = [];

  constructor(
    child: ChildProcess,
    place: string,
    mask: (text: string) => string,
    logger: ServerLog,
    recorder: StartupRecorder | null,
  ) {
    this.#child = child;
    this.#logger = logger;
    this.#recorder = recorder;
    this.#closed = new Promise((resolve) => child.once('close', resolve));
    if (recorder) recorder.diagnostics.pid = child.pid ?? null;
    recorder?.record('spawn_success', { pid: child.pid ?? null });
    this.#listen(child.stdout, (line) => this.#noteOutput(line));
    // Masked before anything else sees the line, so logs and diagnostics hold only the masked
    // text.
    this.#listen(child.stderr, (line) => this.#noteError(mask(line), place));
    child.once('exit', (code, signal) => {
      this.exit = { code, signal };
      const end = `exited with code ${code} and signal ${signal}`;
      logger.info(`Orvane 本地服务 process ${end} for ${place}`);
      if (recorder) {
        Object.assign(recorder.diagnostics, { childExitCode: code, childExitSignal: signal });
      }
      recorder?.record('child_exit', { code, signal });
      this.#announced.resolve();
    });
    child.on('error', (error) => {
      // Node also emits `error` when a running child can't be killed or sent a message. Only a
      // child without a pid never started.
      if (child.pid !== undefined) return;
      this.spawnFailed = true;
      keepLast(this.errorLog, error.message, ERROR_LOG_LINES);
      logger.error(`Failed to start Orvane 本地服务 on ${place}`, error);
      recorder?.record('spawn_error', { message: error.message, name: error.name });
    });
  }

  #listen(stream: Readable | null, receive: (line: string) => void): void {
    if (stream) this.#listeners.push(readLines(stream, receive));
  }

  #noteOutput(line: string): void {
    // The first fingerprint stands; later announcements are ignored.
    if (this.fingerprint !== null || !line.startsWith(FINGERPRINT_PREFIX)) return;
    const fingerprint = line.slice(FINGERPRINT_PREFIX.length).trim();
    if (!fingerprint) return;
    this.fingerprint = fingerprint;
    this.#logger.info(`Pinned cert fingerprint: ${fingerprint}`);
    this.#recorder?.record('fingerprint_received', { certFingerprint: fingerprint });
    this.#announced.resolve();
  }

  #noteError(line: string, place: string): void {
    if (!line.trim()) return;
    keepLast(this.errorLog, line, ERROR_LOG_LINES);
    if (this.#recorder) keepLast(this.#recorder.diagnostics.stderrTail, line, STDERR_TAIL_LINES);
    if (isFatalStderrLine(line)) {
      this.#logger.error(`Orvane 本地服务 stderr for ${place}: ${line}`);
    }
  }

  isUnavailable(): boolean {
    return this.exit !== null || this.spawnFailed;
  }

  /** Ends early when the server announces its certificate: then it is ready to answer. */
  async pause(limitMs: number): Promise<void> {
    // Once the fingerprint is known the promise is settled and would end each pause at once, so a
    // caller that pauses in a loop would spin. Hence the plain sleep.
    if (this.fingerprint === null) await withinTime(this.#announced.promise, limitMs);
    else await sleep(limitMs);
  }

  /** From now on the output runs into nothing: a full pipe would stop the server. */
  stopListening(): void {
    // `splice(0)` empties the list, so a second call does nothing and `stop` then skips its wait
    // for last lines.
    for (const stopListening of this.#listeners.splice(0)) stopListening();
  }

  async stop(): Promise<void> {
    if (!this.isUnavailable()) {
      this.#logger.info('Terminating Orvane 本地服务');
      await endProcessTree(this.#child).catch((error: unknown) => {
        this.#logger.error('Error while terminating Orvane 本地服务 process:', error);
      });
    }
    // The last lines of the server, which explain an exit, may still be on their way.
    if (this.#listeners.length > 0) await withinTime(this.#closed, LAST_OUTPUT_MS);
    this.stopListening();
    this.#recorder?.flush();
  }
}

function keepLast(lines: string[], line: string, limit: number): void {
  lines.push(line);
  // One line is added at a time, so removing one is enough to keep the limit.
  if (lines.length > limit) lines.shift();
}

async function withinTime(work: Promise<unknown>, limitMs: number): Promise<void> {
  const waiting = new AbortController();
  // The abort below makes this sleep reject, which is expected and swallowed. Without the abort
  // the timer would run on after the work is done and could hold up the end of the process.
  const late = sleep(limitMs, undefined, { signal: waiting.signal }).catch(() => {});
  await Promise.race([work, late]);
  waiting.abort();
}

/** Hands over whole lines, which may arrive in pieces. Returns what ends it and lets the rest drain. */
function readLines(stream: Readable, receive: (line: string) => void): () => void {
  let rest = '';
  const read = (chunk: string) => {
    const lines = (rest + chunk).split(/\r?\n/);
    // The last piece has no line end yet and waits for the next chunk: `ab\ncd` and then `ef\n`
    // give `ab` and `cdef`. A `\r` cut off from its `\n` is joined again in the same way.
    rest = lines.pop() ?? '';
    for (const line of lines) receive(line);
  };
  // Hands over a last line without a line end. After a complete one this is an empty string, which
  // both receivers skip.
  const readRest = () => receive(rest);
  // With an encoding set, the stream holds back a character whose bytes are split between two
  // chunks until it is whole.
  stream.setEncoding('utf8').on('data', read).once('end', readRest);
  return () => void stream.off('data', read).off('end', readRest).resume();
}
