import { randomInt } from 'node:crypto';
import { statSync } from 'node:fs';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import { toolsLayout } from '../../shared/toolsFolder.ts';
import { hideSecret } from '../lib/masking.ts';
import { projectFolder } from '../lib/sourceFolder.ts';

export interface AgentServerUrls {
  httpBaseUrl: string;
  statusUrl: string;
  healthUrl: string;
  /** Holds the secret: never write it anywhere. */
  acpUrl: string;
  /**
   * The same address with REDACTED in place of the secret, for logs and diagnostics.
   */
  redactedAcpUrl: string;
}

export function agentServerUrls(
  port: number,
  secret: string,
  scheme: 'https' | 'http',
): AgentServerUrls {
  const httpBaseUrl = `${scheme}://127.0.0.1:${port}`;
  const acpUrlWith = (token: string) => {
    // Replacing only the leading "http" keeps the "s": https becomes wss and http becomes ws.
    const url = new URL(`${httpBaseUrl}/acp`.replace(/^http/, 'ws'));
    url.searchParams.set('token', token);
    return url.href;
  };
  return {
    httpBaseUrl,
    statusUrl: `${httpBaseUrl}/status`,
    healthUrl: `${httpBaseUrl}/health`,
    acpUrl: acpUrlWith(secret),
    redactedAcpUrl: acpUrlWith('REDACTED'),
  };
}

function isFile(path: string): boolean {
  // A missing path gives false instead of an error, and so does a folder. Other errors, such as a
  // denied permission, still throw.
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}

/** The agent server's program: beside the application, or built from source in development. */
export function resolveAgentBinary(isPackaged: boolean, resourcesPath?: string): string {
  const override = process.env['NIMBREL_BINARY'];
  // A path set by hand either works or fails loudly; it never falls back to the usual places,
  // where another build might start unnoticed.
  if (override) {
    if (isPackaged) throw new Error('NIMBREL_BINARY is only supported in development builds');
    const path = resolve(override);
    if (isFile(path)) return path;
    throw new Error(`Invalid NIMBREL_BINARY path: ${override} (pwd is ${process.cwd()})`);
  }
  const name = toolsLayout(process.platform).agentLauncher;
  const ownName = process.platform === 'win32' ? 'nimbrel.exe' : 'nimbrel';
  // The order counts, since the first existing file wins: a release build goes before a debug
  // build. The development places also serve a packaged application that was given no
  // resourcesPath.
  const candidates =
    isPackaged && resourcesPath
      ? [join(resourcesPath, 'bin', name), join(resourcesPath, name)]
      : [
          resolve('src/bin', name),
          resolve('../../target/release', ownName),
          resolve('../../target/debug', ownName),
          join(projectFolder, 'src', 'bin', name),
        ];
  const found = candidates.find(isFile);
  if (found) return found;
  throw new Error(
    `未找到 Orvane 本地服务，请重新安装完整版。检查路径 ${[...new Set(candidates)].join(', ')}`,
  );
}

/** These lie below the ports that systems hand out by themselves, to any listener or connection. */
const OWN_PORTS = [20_000, 32_768] as const;
const PORT_TRIES = 20;

/** Another program may take the port before the agent server does; that start then fails. */
export async function findFreePort(): Promise<number> {
  for (let tries = 0; tries < PORT_TRIES; tries += 1) {
    // randomInt leaves out the upper bound, so the ports run from 20,000 to 32,767. A port in use
    // makes listen fail, which becomes undefined here and leads to the next try.
    const port = await tryPort(randomInt(...OWN_PORTS)).catch(() => undefined);
    if (port) return port;
  }
  // Port 0 lets the system choose. This comes last because such ports are also handed to other
  // programs.
  return tryPort(0);
}

function tryPort(wanted: number): Promise<number> {
  return new Promise((found, reject) => {
    const listener = createServer();
    listener.once('error', reject);
    listener.listen(wanted, '127.0.0.1', () => {
      // The port must be read while the listener is open, as address() gives null afterwards. The
      // promise resolves only once the listener has closed, so that the agent server can bind the
      // port.
      const address = listener.address();
      const port = typeof address === 'object' && address ? address.port : 0;
      listener.close(() => found(port));
    });
  });
}

type Variables = Record<string, string | undefined>;

export function agentChildEnv(
  secret: string,
  binaryPath: string,
  extra: Variables,
  loginShellPath: string | null,
): NodeJS.ProcessEnv {
  const binaryFolder = dirname(binaryPath);
  const isWindows = process.platform === 'win32';
  const home = process.env['HOME'] || homedir();
  // Earlier folders win when a command is looked up: the bundled tools on macOS, then the login
  // shell's path, then this process's own. The program's folder only fills gaps, and empty entries
  // are dropped.
  const path = [
    process.platform === 'darwin' && join(binaryFolder, 'orvane-tools', 'bin'),
    loginShellPath,
    process.env['PATH'],
    binaryFolder,
  ];
  const own = Object.entries(process.env).filter(([name]) => {
    // Windows finds variables in any letter case, but a copy would then hold two of them.
    return !isWindows || name.toUpperCase() !== 'PATH';
  });
  // Later entries replace earlier ones: extra can override the inherited values and even the path,
  // but the secret comes last, so nothing in extra replaces it. Undefined values in extra are
  // dropped first, as they would otherwise wipe out an inherited value.
  return {
    ...Object.fromEntries(own),
    HOME: home,
    [isWindows ? 'Path' : 'PATH']: path.filter(Boolean).join(delimiter),
    ...(isWindows && {
      USERPROFILE: home,
      APPDATA: process.env['APPDATA'] || join(home, 'AppData', 'Roaming'),
      LOCALAPPDATA: process.env['LOCALAPPDATA'] || join(home, 'AppData', 'Local'),
    }),
    ...Object.fromEntries(Object.entries(extra).filter(([, value]) => value !== undefined)),
    NIMBREL_SERVER__SECRET_KEY: secret.trim(),
  };
}

/**
 * Looks at the end of the name in any letter case: OPENAI_API_KEY matches, KEYBOARD_LAYOUT does
 * not.
 */
const SECRET_VARIABLE = /(KEY|TOKEN|SECRET|PASSWORD|_BRIDGE)$/i;

export function withoutSecrets(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // Judged by name alone; a secret in a variable with an ordinary name stays in.
  const plain = Object.entries(environment).filter(([name]) => !SECRET_VARIABLE.test(name));
  return Object.fromEntries(plain);
}

/** Hides the keys and secrets of an environment in what a program that knows them has written. */
export function secretMask(environment: NodeJS.ProcessEnv): (text: string) => string {
  // Collected once, when the mask is made. '/tmp/x.sock|abcdef0123' gives two pieces that are each
  // hidden on their own. Pieces under 8 characters are left alone, because they could turn up in
  // ordinary text.
  const secrets = Object.entries(environment)
    .filter(([name]) => SECRET_VARIABLE.test(name))
    // The value of a bridge is its address and its secret.
    .flatMap(([, value]) => value?.split('|') ?? [])
    .filter((secret) => secret.length >= 8);
  return (text) => secrets.reduce((masked, secret) => hideSecret(masked, secret), text);
}
