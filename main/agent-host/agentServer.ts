import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { startProcess } from '../lib/childProcesses.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import {
  agentChildEnv,
  agentServerUrls,
  findFreePort,
  resolveAgentBinary,
  secretMask,
  type AgentServerUrls,
} from './agentEnvironment.ts';
import {
  describeAgentExit,
  describeFailedProbe,
  probePlainStatus,
  waitForAgentHealth,
  type ExitDetails,
} from './agentHealth.ts';
import { probePinnedStatus } from './certificatePins.ts';
import { createStartupDiagnostics, type StartupRecorder } from './startupDiagnostics.ts';
import { WatchedServer, type ServerLog } from './watchedServer.ts';

/** Shared by the core and every agent server it starts; it lives as long as the core. */
export const agentSecret = randomBytes(32).toString('hex');

export interface AgentServerOptions {
  /** The folder that the server's window works in; the core's own when absent. */
  dir?: string;
  /**
   * Where the process stands, by default in `dir`. Nobody can rename or delete that folder on Windows
   * as long as the server runs.
   */
  ownFolder?: string;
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
  const workingDir = options.dir || process.cwd();
  const recorder = createStartupDiagnostics(options.diagnosticsDir, workingDir);
  try {
    return await startRecorded(options, workingDir, recorder);
  } catch (error) {
    const path = recorder?.diagnosticsPath;
    const where = path ? `\n诊断日志 ${path}` : '';
    throw new Error(errorMessage(error) + where, { cause: error });
  }
}

async function startRecorded(
  options: AgentServerOptions,
  workingDir: string,
  recorder: StartupRecorder | null,
): Promise<AgentServerHandle> {
  const { tls = false, logger = consoleLog } = options;
  const { secret, binaryPath } = checkConfiguration(options, recorder);
  const port = await findFreePort();
  const urls = agentServerUrls(port, secret, tls ? 'https' : 'http');
  const args = ['serve', ...(tls ? ['--tls'] : []), '--platform', 'desktop', '--enable-scheduler'];
  args.push('--host', '127.0.0.1', '--port', String(port));
  const place = `port ${port} and dir ${workingDir}`;
  logger.info(`Starting Orvane 本地服务 from: ${binaryPath} on port ${port} in dir ${workingDir}`);
  noteUrls(recorder, urls, binaryPath);
  recorder?.record('spawn_start', { binaryPath, port, tls, workingDir, args });

  const env = agentChildEnv(secret, binaryPath, options.env ?? {}, options.loginShellPath);
  const child = startProcess(binaryPath, args, {
    cwd: options.ownFolder ?? workingDir,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const server = new WatchedServer(child, place, secretMask(env), logger, recorder);
  await becomeHealthy(server, urls, tls ? port : null, recorder);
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

function checkConfiguration(
  { serverSecret, isPackaged, resourcesPath }: AgentServerOptions,
  recorder: StartupRecorder | null,
): { secret: string; binaryPath: string } {
  const secret = serverSecret.trim();
  if (!secret) {
    const message = 'NIMBREL_SERVER__SECRET_KEY is required for Orvane 本地服务';
    recorder?.record('configuration_error', { message });
    throw new Error(message);
  }
  try {
    return { secret, binaryPath: resolveAgentBinary(isPackaged, resourcesPath) };
  } catch (error) {
    recorder?.record('binary_resolve_error', { message: errorMessage(error) });
    throw error;
  }
}

/** With TLS, `tlsPort` is where the announced certificate must be found. */
async function becomeHealthy(
  server: WatchedServer,
  { statusUrl, healthUrl }: AgentServerUrls,
  tlsPort: number | null,
  recorder: StartupRecorder | null,
): Promise<void> {
  let lastReason: string | null = null;
  const probe = async () => {
    const result = await (tlsPort === null
      ? probePlainStatus(statusUrl)
      : probePinnedStatus(tlsPort, server.fingerprint));
    lastReason = result.ok ? null : result.reason;
    return result;
  };
  const isHealthy = await waitForAgentHealth(
    statusUrl,
    server.errorLog,
    () => server.isUnavailable(),
    {
      healthUrl,
      probe,
      pause: (limitMs) => server.pause(limitMs),
      onEvent: (name, details) => recorder?.record(name, details),
    },
  );
  if (isHealthy) return;
  const { exit, spawnFailed } = server;
  recorder?.record('startup_failed', { exited: exit !== null, spawnFailed, reason: lastReason });
  await server.stop();
  const reason = exit ? describeAgentExit(exit) : describeFailedProbe(lastReason);
  const errors = server.errorLog.length > 0 ? ` Stderr: ${server.errorLog.join('\n')}` : '';
  throw new Error(`Orvane 本地服务启动失败。${reason}${errors}`);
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
