import { type ChildProcess, spawn, spawnSync, type SpawnSyncOptions } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { type AddressInfo, createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { proofOf } from '../standins/cloud/proof.ts';
import { buildWhatIsStale, usesElectron } from './build.ts';

const CLOUD_PORT = 47_320;
const CLOUD_START_LIMIT_MS = 60_000;
const PROOF_LIMIT_MS = 3_000;
/** Chromium's own list of inspectable pages looks here first. */
const DEBUGGING_PORT = 9_222;
/** The application ends with it when it wants to be started again, as after signing out. */
const RESTART_CODE = 75;

const root = join(import.meta.dirname, '..');
const args = process.argv.slice(2);
const wantsCloud =
  !args.includes('--no-cloud-standin') && process.env['ORVANE_SERVICE_ORIGIN'] === undefined;
const children = new Set<ChildProcess>();
/** What to tell of this machine once the window is open. */
const notices: string[] = [];

/** The demonstration keeps its accounts beside the settings, so that a restart needs no sign-in. */
function cloudFolder(): string {
  const configuration = process.env['XDG_CONFIG_HOME'] ?? join(homedir(), '.config');
  return join(configuration, 'orvane-demo-cloud');
}

/** Made at the first start; only this user can read it. */
function cloudSecret(folder: string): string {
  const file = join(folder, 'secret');
  const known = existsSync(file) ? readFileSync(file, 'utf8') : '';
  if (known) return known;
  const secret = randomUUID();
  writeFileSync(file, secret, { mode: 0o600 });
  return secret;
}

/** Whoever else holds the port would get every message and choose the tool calls. */
async function isOwnCloud(origin: string, secret: string): Promise<boolean> {
  const challenge = randomUUID();
  try {
    const signal = AbortSignal.timeout(PROOF_LIMIT_MS);
    const reply = await fetch(`${origin}/__control/proof?challenge=${challenge}`, { signal });
    const { data } = (await reply.json()) as { data: unknown };
    return data === proofOf(secret, origin, challenge);
  } catch {
    return false;
  }
}

async function startCloud(): Promise<string> {
  const port = process.env['STANDIN_PORT'] ?? String(CLOUD_PORT);
  const origin = `http://127.0.0.1:${port}`;
  const folder = cloudFolder();
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const secret = cloudSecret(folder);
  // A second start only wakes the first one, whose cloud serves both.
  if (await isOwnCloud(origin, secret)) return origin;
  const cloud = spawn(process.execPath, [join(root, 'standins', 'cloud', 'start.ts')], {
    env: {
      STANDIN_DATA: join(folder, 'state.json'),
      ...process.env,
      STANDIN_PORT: port,
      STANDIN_SECRET: secret,
    },
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  children.add(cloud);
  const deadline = Date.now() + CLOUD_START_LIMIT_MS;
  while (Date.now() < deadline) {
    if (cloud.exitCode !== null) process.exit(cloud.exitCode || 1);
    if (await isOwnCloud(origin, secret)) return origin;
    await sleep(50);
  }
  throw new Error('The demonstration cloud did not start.');
}

/** Whether the desktop keeps secrets for programs; tried with one that is taken back at once. */
function hasKeyring(): boolean {
  const attributes = ['application', 'orvane', 'purpose', 'probe'];
  const options: SpawnSyncOptions = {
    input: 'probe',
    timeout: 10_000,
    stdio: ['pipe', 'ignore', 'ignore'],
  };
  const { status } = spawnSync('secret-tool', ['store', '--label=Orvane', ...attributes], options);
  if (status === 0) spawnSync('secret-tool', ['clear', ...attributes], options);
  return status === 0;
}

/** Plays the services that people connect; answers the settings by which the application finds them. */
async function startDoubles(): Promise<NodeJS.ProcessEnv> {
  const program = join(root, 'standins', 'services', 'start.ts');
  const doubles = spawn(process.execPath, [program], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  children.add(doubles);
  const [settings] = (await once(doubles, 'message')) as [NodeJS.ProcessEnv];
  return settings;
}

/** What the application's processes may see of this one's environment. */
function applicationEnvironment(
  cloudOrigin: string | null,
  doubles: NodeJS.ProcessEnv,
): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !name.startsWith('STANDIN_'));
  const env: NodeJS.ProcessEnv = Object.fromEntries(own);
  if (cloudOrigin) {
    env['ORVANE_SERVICE_ORIGIN'] = cloudOrigin;
    env['ORVANE_WECHAT_ORIGIN'] = cloudOrigin;
    env['ORVANE_WECOM_ORIGIN'] = cloudOrigin;
    env['ORVANE_UPLOAD_ORIGINS'] = cloudOrigin;
    env['NO_PROXY'] = [env['NO_PROXY'], '127.0.0.1'].filter(Boolean).join(',');
  }
  return { ...env, ...doubles };
}

function run(program: string, runArgs: string[], env: NodeJS.ProcessEnv): void {
  let isOpen = usesElectron;
  const application = spawn(program, runArgs, {
    env: { ...env, ORVANE_RESTART_CODE: String(RESTART_CODE) },
    stdio: [
      'inherit',
      // Warnings and errors come by the second one.
      args.includes('--log') ? 'inherit' : 'ignore',
      'inherit',
      // Electron has no such channel on Windows.
      ...(isOpen ? [] : ['ipc' as const]),
    ],
  });
  children.add(application);
  application.on('message', () => {
    isOpen = true;
    for (const notice of notices.splice(0)) console.log(notice);
  });
  application.on('close', (code) => {
    children.delete(application);
    if (code === RESTART_CODE) return run(program, runArgs, env);
    if (!isOpen && code === 0) console.log('Orvane is running already: this start only woke it.');
    stopChildren();
    process.exitCode = code ?? 0;
  });
}

/** The usual port, or any other when another program has it. */
async function findDebuggingPort(): Promise<number> {
  for (const port of [DEBUGGING_PORT, 0]) {
    const server = createServer().listen(port, '127.0.0.1');
    const found = await once(server, 'listening').then(
      () => server.address() as AddressInfo,
      () => null,
    );
    server.close();
    if (found) return found.port;
  }
  return DEBUGGING_PORT;
}

async function startApplication(env: NodeJS.ProcessEnv): Promise<void> {
  const own = args.filter(
    (argument) => !['--no-cloud-standin', '--doubles', '--log'].includes(argument),
  );
  if (process.platform === 'linux' && !hasKeyring()) {
    notices.push(
      'This machine has no keyring: the sign-in is kept in a file that only you can read.',
    );
  }
  if (usesElectron) {
    for (const notice of notices.splice(0)) console.log(notice);
    const program = createRequire(import.meta.url)('electron') as unknown as string;
    return run(program, [root, ...own], env);
  }
  const hasDisplay = Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY']);
  if (!hasDisplay && env['ENABLE_PLAYWRIGHT'] === undefined) {
    const port = (env['PLAYWRIGHT_DEBUG_PORT'] ??= String(await findDebuggingPort()));
    env['ENABLE_PLAYWRIGHT'] = 'true';
    notices.push(
      `There is no display, so the window is drawn out of sight. To see it, forward port ${port} to a machine with Chromium (ssh -L ${port}:127.0.0.1:${port} …) and open chrome://inspect there, with 127.0.0.1:${port} among its targets. Whoever else has an account on this machine can use that port too, and with it your agent.`,
    );
  }
  run(process.execPath, [join(root, 'dist', 'main', 'start.js'), ...own], env);
}

function stopChildren(): void {
  for (const child of children) child.kill();
}

buildWhatIsStale();
let isApplicationStarted = false;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    stopChildren();
    if (!isApplicationStarted) process.exit(1);
  });
}
const cloudOrigin = wantsCloud ? await startCloud() : null;
if (!wantsCloud && !process.env['ORVANE_SERVICE_ORIGIN']) {
  console.log('No cloud service is known: name its https address in ORVANE_SERVICE_ORIGIN.');
}
const doubles = args.includes('--doubles') ? await startDoubles() : {};
await startApplication(applicationEnvironment(cloudOrigin, doubles));
isApplicationStarted = true;
