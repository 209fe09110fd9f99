import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { findFreePort } from '../main/agent-host/agentEnvironment.ts';
import type { AcpConnectionInfo } from '../shared/bridge.ts';

// The agent server makes its own certificate; the application pins it, tests accept it.
process.env['NODE_TLS_REJECT_UNAUTHORIZED'] = '0';

const SECRET = 'secret of this test run';
const program = join(import.meta.dirname, '..', 'agent-server', 'start.ts');

export interface TestAgentServer {
  /** The server's data root. */
  readonly root: string;
  readonly connectionInfo: AcpConnectionInfo;
  /** Answers as the core does: during a restart, only when the new process is there. */
  whenRunning(): Promise<AcpConnectionInfo>;
  /** An empty folder for the sessions to work in. */
  readonly workingDir: string;
  /** A message that makes the demo model start a tool which runs until `end` or `stop`. */
  heldTool(): { request: string; end: () => void };
  /** Ends the process at once, as a crash would. */
  kill(): Promise<void>;
  /** Starts the process again on the same data and, as the core does, on another port. */
  restart(): Promise<void>;
  /** Ends the process and deletes its data. */
  stop(): Promise<void>;
}

/** The real agent server on a free port, with data of its own or with that of another one. */
export async function startAgentServer(other?: TestAgentServer): Promise<TestAgentServer> {
  const folder = other?.root ?? mkdtempSync(join(tmpdir(), 'agent-server-'));
  const workingDir = mkdtempSync(join(tmpdir(), 'agent-work-'));
  let { server, port } = await launch(folder);
  let restarted = Promise.resolve();
  const connectionInfo = () => ({
    acpUrl: `wss://127.0.0.1:${port}/acp?token=${encodeURIComponent(SECRET)}`,
    isManagedBackend: true,
  });
  const kill = async () => {
    if (server.exitCode !== null || server.signalCode !== null) return;
    server.kill('SIGKILL');
    await once(server, 'exit');
  };
  return {
    root: folder,
    get connectionInfo() {
      return connectionInfo();
    },
    whenRunning: () => restarted.then(connectionInfo),
    workingDir,
    heldTool: () => {
      const name = crypto.randomUUID();
      return {
        request: `运行 \`while [ -d "$PWD" ] && [ ! -e ${name} ]; do sleep 0.05; done\``,
        end: () => writeFileSync(join(workingDir, name), ''),
      };
    },
    kill,
    restart: () =>
      (restarted = kill().then(async () => {
        ({ server, port } = await launch(folder));
      })),
    stop: async () => {
      await kill();
      for (const path of [workingDir, ...(other ? [] : [folder])]) {
        rmSync(path, { recursive: true, force: true });
      }
    },
  };
}

async function launch(folder: string) {
  // Another server may take the port first, and would then answer in the place of this one.
  const launched = (await tryLaunch(folder)) ?? (await tryLaunch(folder));
  if (!launched) throw new Error('The agent server ended at once');
  return launched;
}

/** Answers nothing when the server ended without listening. */
async function tryLaunch(folder: string) {
  const port = await findFreePort();
  const args = ['--platform', 'desktop', '--enable-scheduler', '--host', '127.0.0.1'];
  const server = spawn(
    process.execPath,
    [
      '--disable-warning=ExperimentalWarning',
      program,
      'serve',
      '--tls',
      ...args,
      '--port',
      `${port}`,
    ],
    {
      env: {
        // The server gets no provider key and no file of whoever runs the tests.
        PATH: process.env['PATH'],
        HOME: folder,
        NIMBREL_SERVER__SECRET_KEY: SECRET,
        NIMBREL_PATH_ROOT: folder,
        NIMBREL_DISABLE_KEYRING: '1',
      },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  let isListening = false;
  for await (const line of createInterface(server.stdout)) {
    isListening = line.startsWith('NIMBRELD_CERT_FINGERPRINT=');
    if (isListening) break;
  }
  if (!isListening) return undefined;
  server.stdout.resume();
  while (!(await isHealthy(port))) {
    if (server.exitCode !== null) throw new Error('The agent server ended at once');
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return { server, port };
}

async function isHealthy(port: number): Promise<boolean> {
  try {
    return (await fetch(`https://127.0.0.1:${port}/status`)).ok;
  } catch {
    return false;
  }
}
