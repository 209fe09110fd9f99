import { closeSync, openSync, readFileSync } from 'node:fs';
import { devNull } from 'node:os';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import type { Agent } from './agent.ts';
import { takeCoreBridges } from './config/coreBridges.ts';
import { dataRoot } from './config/dataRoot.ts';
import { createCertificate } from './server/certificate.ts';
import { logCrashes } from './server/crashLog.ts';
import { createHttpServer } from './server/httpServer.ts';
import { followProxyVariables } from './server/proxy.ts';
import { followSystemNetwork } from './server/systemNetwork.ts';

const SECRET = 'NIMBREL_SERVER__SECRET_KEY';
/**
 * Set by the launcher, which keeps this secret and the bridges out of the environment that /proc
 * shows to tools. They stand on a line each.
 */
const SECRETS_ON_STDIN = 'NIMBREL_SECRETS_ON_STDIN';
/** Where the desktop application relays requests to the proxy of the system. */
const PROXY_RELAY = 'ORVANE_PROXY_RELAY';
const PARENT_CHECK_MS = 5_000;
/** The application kills what still runs after five seconds. */
const STOP_LIMIT_MS = 2_500;

function fail(message: string): never {
  process.stderr.write(`${message}\n`);
  process.exit(1);
}

function readPort(text: string): number {
  const port = Number(text);
  if (!Number.isInteger(port) || port < 0 || port > 65_535) fail(`Invalid port: ${text}`);
  return port;
}

function readInput(): string[] {
  const lines = readFileSync(0, 'utf8').split('\n');
  // Some shells pass it in a file, which /proc would go on showing. The next one takes its number.
  closeSync(0);
  openSync(devNull, 'r');
  return lines;
}

/** Answers the server's own secret. Nothing that this program starts may inherit one. */
function takeSecrets(): string {
  const lines = process.env[SECRETS_ON_STDIN] ? readInput() : undefined;
  const [secret = process.env[SECRET], ...bridges] = lines ?? [];
  delete process.env[SECRETS_ON_STDIN];
  delete process.env[SECRET];
  takeCoreBridges(bridges);
  return secret?.trim() ?? '';
}

/** The desktop application may die without a word; its agent must not outlive it. */
function endWithParent(stop: () => void): void {
  const parent = process.ppid;
  const isAlive = () => {
    if (process.platform !== 'win32') return process.ppid === parent;
    try {
      return process.kill(parent, 0);
    } catch {
      return false;
    }
  };
  setInterval(() => isAlive() || stop(), PARENT_CHECK_MS).unref();
}

function serve(args: string[]): void {
  // Options of newer applications are passed over.
  const { values } = parseArgs({
    args,
    strict: false,
    options: {
      tls: { type: 'boolean' },
      'enable-scheduler': { type: 'boolean' },
      platform: { type: 'string' },
      host: { type: 'string', default: '127.0.0.1' },
      port: { type: 'string', default: '3000' },
    },
  });
  const secret = takeSecrets();
  if (!secret) fail(`${SECRET} must be set.`);
  const root = dataRoot();

  logCrashes(root, secret);
  followProxyVariables();
  followSystemNetwork(Promise.resolve(process.env[PROXY_RELAY]));
  delete process.env[PROXY_RELAY];
  const certificate = values.tls ? createCertificate() : undefined;
  const maySchedule = values['enable-scheduler'] === true;
  const loading = import('./agent.ts').then(({ openAgent }) => openAgent(root, { maySchedule }));
  let agent: Agent | undefined;
  const server = createHttpServer({
    secret,
    ...(certificate && { certificate }),
    isReady: () => agent !== undefined,
    onConnection: (socket) => agent?.connect(socket),
  });
  server.on('error', (error) => fail(`Cannot listen: ${error.message}`));
  server.listen(readPort(String(values.port)), String(values.host), () => {
    if (certificate) process.stdout.write(`NIMBRELD_CERT_FINGERPRINT=${certificate.fingerprint}\n`);
  });
  loading.then(
    (opened) => (agent = opened),
    (error: Error) => fail(`Cannot open the agent's data: ${error.message}`),
  );

  let stopping = false;
  const stop = () => {
    if (stopping) return;
    stopping = true;
    setTimeout(() => process.exit(0), STOP_LIMIT_MS);
    server.close();
    void loading.then((opened) => opened.close()).finally(() => process.exit(0));
  };
  process.on('SIGTERM', stop);
  process.on('SIGINT', stop);
  if (values.platform === 'desktop') endWithParent(stop);
}

const [command, ...args] = process.argv.slice(2);
if (process.env['TEST_BINDING_CP']) {
  // An engine's library starts this program again to try its binary: a single executable must then
  // run the file that Node itself would have run.
  void import(pathToFileURL(String(process.argv.at(-1))).href);
} else if (command === 'serve') serve(args);
else if (command === 'engine' && process.connected) {
  void import('./engines/engineProgram.ts').then(({ runEngine }) => runEngine());
} else fail('Usage: nimbrel serve [--tls] [--host <address>] [--port <number>]');
