import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { endProcessTree, startProcess } from '../lib/childProcesses.ts';
import {
  agentChildEnv,
  agentServerUrls,
  findFreePort,
  resolveAgentBinary,
  secretMask,
  type AgentServerUrls,
} from './agentEnvironment.ts';
import { probePinnedStatus, type ProbeResult } from './certificatePins.ts';
import {
  createStartupDiagnostics,
  type EventDetails,
  type StartupRecorder,
} from './startupDiagnostics.ts';

/** Shared by the core and every agent server it starts; it lives as long as the core. */
export const agentSecret = randomBytes(32).toString('hex');

const HEALTH_LIMIT_MS = 30_000;
const HEALTH_STEP_MS = 100;
const PLAIN_PROBE_LIMIT_MS = 1_000;
const FINGERPRINT_LIMIT_MS = 5_000;
/** How long the last words of a server that is gone are waited for. */
const LAST_OUTPUT_MS = 500;
const ERROR_LOG_LINES = 100;
const STDERR_TAIL_LINES = 80;
const FINGERPRINT_PREFIX = 'NIMBRELD_CERT_FINGERPRINT=';

export interface ServerLog {
  info(message: string, ...values: unknown[]): void;
  error(message: string, ...values: unknown[]): void;
}

export interface AgentServerOptions {
  /** The server's working folder; the core's own when absent. */
  dir?: string;
  serverSecret: string;
  /** With TLS the server must announce its certificate's fingerprint. */
  tls?: boolean;
  env?: Record<string, string | undefined>;
  loginShellPath: string | null;
  isPackaged: boolean;
  resourcesPath?: string;
  logger?: ServerLog;
  diagnosticsDir?: string;
}

export interface ExitDetails {
  code: number | null;
  signal: string | null;
}

/** A healthy agent server. */
export interface AgentServerHandle {
  /** Holds the secret. */
  acpUrl: string;
  workingDir: string;
  process: ChildProcess;
  /** Null only without TLS. */
  certFingerprint: string | null;
  /** Stops the server with all it started; resolves when it is gone. */
  cleanup(): Promise<void>;
  hasExited(): boolean;
  getExitDetails(): ExitDetails;
}

const consoleLog: ServerLog = {
  info: (message, ...values) => console.log(`[Orvane Service] ${message}`, ...values),
  error: (message, ...values) => console.error(`[Orvane Service] ${message}`, ...values),
};

/**
 * Starts an agent server and waits until it is healthy. A failed start leaves no process behind; its
 * message is for the user and names the file that tells what happened.
 */
export async function startAgentServer(options: AgentServerOptions): Promise<AgentServerHandle> {
  const { tls = false, logger = consoleLog, env = {}, loginShellPath } = options;
  const workingDir = options.dir || process.cwd();
  const recorder = createStartupDiagnostics(options.diagnosticsDir, workingDir);
  const failure = (message: string, cause?: unknown) => {
    return new Error(appendDiagnosticsPath(message, recorder?.diagnosticsPath ?? null), { cause });
  };

  const secret = options.serverSecret.trim();
  if (!secret) {
    const message = 'NIMBREL_SERVER__SECRET_KEY is required for Orvane 本地服务';
    recorder?.record('configuration_error', { message });
    throw failure(message);
  }
  let binaryPath: string;
  try {
    binaryPath = resolveAgentBinary(options.isPackaged, options.resourcesPath);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    recorder?.record('binary_resolve_error', { message });
    throw failure(message, error);
  }

  const port = await findFreePort();
  const urls = agentServerUrls(port, secret, tls ? 'https' : 'http');
  const args = ['serve', ...(tls ? ['--tls'] : []), '--platform', 'desktop', '--enable-scheduler'];
  args.push('--host', '127.0.0.1', '--port', String(port));
  logger.info(`Starting Orvane 本地服务 from: ${binaryPath} on port ${port} in dir ${workingDir}`);
  noteUrls(recorder, urls, binaryPath);
  recorder?.record('spawn_start', { binaryPath, port, tls, workingDir, args });

  const childEnv = agentChildEnv(secret, binaryPath, env, loginShellPath);
  const child = startProcess(binaryPath, args, {
    cwd: workingDir,
    env: childEnv,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const place = `port ${port} and dir ${workingDir}`;
  const server = new StartingServer(child, place, secretMask(childEnv), logger, recorder);

  let lastReason: string | null = null;
  const probe = async () => {
    const result = await (tls
      ? probePinnedStatus(port, server.fingerprint)
      : probePlainStatus(urls.statusUrl));
    lastReason = result.ok ? null : result.reason;
    return result;
  };
  const healthy = await waitForAgentHealth(
    urls.statusUrl,
    server.errorLog,
    () => server.isUnavailable(),
    {
      healthUrl: urls.healthUrl,
      probe,
      onEvent: (name, details) => recorder?.record(name, details),
    },
  );
  if (!healthy) {
    const { exit, spawnFailed } = server;
    recorder?.record('startup_failed', { exited: exit !== null, spawnFailed, reason: lastReason });
    await server.stop();
    const reason = exit ? describeAgentExit(exit.code, exit.signal) : describeReason(lastReason);
    throw failure(`Orvane 本地服务启动失败。${reason}${server.describeErrors()}`);
  }
  if (tls && !(await server.waitForFingerprint())) {
    const { exit } = server;
    const details = { exitCode: exit?.code ?? null, exitSignal: exit?.signal ?? null };
    const timeoutMs = FINGERPRINT_LIMIT_MS;
    await server.stop();
    recorder?.record('fingerprint_missing', { timeoutMs, exited: exit !== null, ...details });
    const reason = exit ? describeAgentExit(exit.code, exit.signal) : '';
    throw failure(`Orvane 本地服务未返回安全连接凭据。${reason}${server.describeErrors()}`);
  }
  server.stopListening();
  return {
    acpUrl: urls.acpUrl,
    workingDir,
    process: child,
    certFingerprint: server.fingerprint,
    cleanup: () => server.stop(),
    hasExited: () => server.exit !== null,
    getExitDetails: () => server.exit ?? { code: null, signal: null },
  };
}

function noteUrls(
  recorder: StartupRecorder | null,
  urls: AgentServerUrls,
  binaryPath: string,
): void {
  if (!recorder) return;
  const { httpBaseUrl, statusUrl, healthUrl, redactedAcpUrl: acpUrl } = urls;
  const readinessUrl = statusUrl;
  const known = { binaryPath, httpBaseUrl, readinessUrl, statusUrl, healthUrl, acpUrl };
  Object.assign(recorder.diagnostics, known);
}

/** Follows the process of an agent server: what it announces, what it complains of, its end. */
class StartingServer {
  fingerprint: string | null = null;
  exit: ExitDetails | null = null;
  spawnFailed = false;
  readonly errorLog: string[] = [];
  readonly #child: ChildProcess;
  readonly #logger: ServerLog;
  readonly #recorder: StartupRecorder | null;
  readonly #announced = Promise.withResolvers<void>();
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

  /** False when the server exits, or keeps silent for too long. */
  async waitForFingerprint(): Promise<boolean> {
    this.#recorder?.record('fingerprint_wait_start', { timeoutMs: FINGERPRINT_LIMIT_MS });
    await withinTime(this.#announced.promise, FINGERPRINT_LIMIT_MS);
    return this.fingerprint !== null;
  }

  describeErrors(): string {
    return this.errorLog.length > 0 ? ` Stderr: ${this.errorLog.join('\n')}` : '';
  }

  /** From now on the output runs into nothing: a full pipe would stop the server. */
  stopListening(): void {
    for (const stopListening of this.#listeners.splice(0)) stopListening();
  }

  async stop(): Promise<void> {
    if (!this.isUnavailable()) {
      this.#logger.info('Terminating Orvane 本地服务');
      await endProcessTree(this.#child).catch((error: unknown) => {
        this.#logger.error('Error while terminating Orvane 本地服务 process:', error);
      });
    }
    // Its last lines, the ones that explain an exit, may still be on their way.
    if (this.#listeners.length > 0) await withinTime(this.#closed, LAST_OUTPUT_MS);
    this.stopListening();
    this.#recorder?.flush();
  }
}

function keepLast(lines: string[], line: string, limit: number): void {
  lines.push(line);
  if (lines.length > limit) lines.shift();
}

async function withinTime(work: Promise<unknown>, limitMs: number): Promise<void> {
  const waiting = new AbortController();
  const late = sleep(limitMs, undefined, { signal: waiting.signal }).catch(() => {});
  await Promise.race([work, late]);
  waiting.abort();
}

/** Hands over whole lines, which may arrive in pieces. Returns what ends it and lets the rest drain. */
function readLines(stream: Readable, receive: (line: string) => void): () => void {
  let rest = '';
  const read = (chunk: string) => {
    const lines = (rest + chunk).split(/\r?\n/);
    rest = lines.pop() ?? '';
    for (const line of lines) receive(line);
  };
  const readRest = () => receive(rest);
  stream.setEncoding('utf8').on('data', read).once('end', readRest);
  return () => void stream.off('data', read).off('end', readRest).resume();
}

async function probePlainStatus(statusUrl: string): Promise<ProbeResult> {
  try {
    const answer = await fetch(statusUrl, { signal: AbortSignal.timeout(PLAIN_PROBE_LIMIT_MS) });
    await answer.body?.cancel();
    return answer.ok ? { ok: true } : { ok: false, reason: 'request_failed' };
  } catch {
    return { ok: false, reason: 'request_failed' };
  }
}

export interface HealthCheck {
  healthUrl: string;
  probe: () => Promise<ProbeResult>;
  onEvent: (name: string, details: EventDetails) => void;
}

/** Asks until the server is healthy; false as soon as it cannot become so any more. */
export async function waitForAgentHealth(
  statusUrl: string,
  errorLog: readonly string[],
  isUnavailable: () => boolean,
  { healthUrl, probe, onEvent }: HealthCheck,
): Promise<boolean> {
  const transport = statusUrl.startsWith('https:') ? 'https' : 'plain-http';
  const target = {
    transport,
    method: 'GET',
    path: '/status',
    url: statusUrl,
    statusUrl,
    healthUrl,
  };
  const timeoutMs = HEALTH_LIMIT_MS;
  onEvent('healthcheck_start', { ...target, timeoutMs, intervalMs: HEALTH_STEP_MS });
  const deadline = performance.now() + HEALTH_LIMIT_MS;
  let lastReason = '';
  for (let attempt = 1; performance.now() < deadline; attempt += 1) {
    const hopeless = isUnavailable()
      ? 'process_unavailable'
      : errorLog.some(isFatalStderrLine) && 'fatal_stderr';
    if (hopeless) {
      onEvent('healthcheck_fatal_error', { ...target, attempt, reason: hopeless });
      return false;
    }
    const result = await probe();
    if (result.ok) {
      onEvent('healthcheck_success', { ...target, attempt });
      return true;
    }
    const { reason } = result;
    if (reason !== lastReason) onEvent('healthcheck_retry', { attempt, reason });
    lastReason = reason;
    if (isWrongCertificate(reason)) {
      onEvent('healthcheck_fatal_error', { attempt, reason });
      return false;
    }
    await sleep(HEALTH_STEP_MS);
  }
  onEvent('healthcheck_timeout', { ...target, timeoutMs, reason: lastReason });
  return false;
}

function isWrongCertificate(reason: string): boolean {
  return reason === 'certificate_mismatch' || reason === 'invalid_certificate_fingerprint';
}

export function isFatalStderrLine(line: string): boolean {
  return /panicked at|RUST_BACKTRACE/.test(line) || /fatal error/i.test(line);
}

function describeReason(reason: string | null): string {
  if (!reason) return '';
  if (isWrongCertificate(reason)) return '本地服务证书指纹校验失败。';
  if (reason === 'waiting_for_certificate') return '等待本地服务证书超时。';
  return `连接本地服务超时（${reason}）。`;
}

/** Windows ends a program with this code when one of its libraries is missing. */
const LIBRARY_MISSING = 0xc0000135;

export function describeAgentExit(code: number | null, signal: string | null): string {
  if (code === null) return signal ? `退出信号 ${signal}` : '';
  const status = code >>> 0;
  const text =
    status === LIBRARY_MISSING
      ? '本地服务缺少必要组件。请使用最新完整安装包覆盖安装。'
      : '本地服务已退出。';
  return `${text} 错误码 0x${status.toString(16).toUpperCase().padStart(8, '0')}`;
}

export function appendDiagnosticsPath(message: string, path: string | null): string {
  return path ? `${message}\n诊断日志 ${path}` : message;
}
