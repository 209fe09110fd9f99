import { type ChildProcess, execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';

const programs = ['dbus-daemon', 'gnome-keyring-daemon'];

/** Why tests of the keychain cannot run here; undefined where they can. */
export const keyringMissing = programs.every((name) => spawnSync('which', [name]).status === 0)
  ? undefined
  : `This system lacks ${programs.join(' or ')}: the keychain is not tested.`;

/** The keyring itself crashes once in some hundred times when two programs use it at once. */
export const KEYRING_RETRIES = 2;

export interface TestKeyring {
  /** Lets a program find this keyring and no other. */
  env: NodeJS.ProcessEnv;
  lock: () => Promise<void>;
  unlock: () => Promise<void>;
  /** The secrets that it holds for an installation, by the names of their entries. */
  entries: (root: string) => Promise<Record<string, string>>;
  stop: () => Promise<void>;
}

const listing = `
  import { findCredentialsAsync } from '@napi-rs/keyring';
  const found = await findCredentialsAsync(process.argv[1]);
  console.log(JSON.stringify(Object.fromEntries(found.map((one) => [one.account, one.password]))));
`;

const question = [
  '--print-reply',
  '--dest=org.freedesktop.DBus',
  '/',
  'org.freedesktop.DBus.NameHasOwner',
  'string:org.freedesktop.secrets',
];

/** A real keyring on a bus of its own, unlocked. */
export async function startKeyring(): Promise<TestKeyring> {
  const home = mkdtempSync(join(tmpdir(), 'keyring-'));
  const env: NodeJS.ProcessEnv = { PATH: process.env['PATH'], HOME: home, XDG_RUNTIME_DIR: home };
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  for await (const address of createInterface({ input: bus.stdout })) {
    env['DBUS_SESSION_BUS_ADDRESS'] = address;
    break;
  }
  let daemon: ChildProcess | undefined;

  async function end(): Promise<void> {
    if (!daemon || daemon.exitCode !== null || daemon.signalCode !== null) return;
    daemon.kill();
    await once(daemon, 'exit');
  }

  /** The one before it lets go of the keyring; without a password the new one finds it locked. */
  async function start(password?: string): Promise<void> {
    await end();
    const args = ['--foreground', '--components=secrets', ...(password ? ['--unlock'] : [])];
    daemon = spawn('gnome-keyring-daemon', args, { env, stdio: ['pipe', 'ignore', 'ignore'] });
    daemon.stdin?.end(password);
    while (!(await isServed())) await sleep(20);
  }

  async function isServed(): Promise<boolean> {
    const { stdout } = await promisify(execFile)('dbus-send', question, { env });
    return stdout.includes('true');
  }

  await start('test');
  return {
    env,
    lock: () => start(),
    unlock: () => start('test'),
    async entries(root) {
      const args = ['--input-type=module', '-e', listing, `Orvane ${root}`];
      const { stdout } = await promisify(execFile)(process.execPath, args, { env });
      return JSON.parse(stdout) as Record<string, string>;
    },
    async stop() {
      await end();
      bus.kill();
      await once(bus, 'exit');
      rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    },
  };
}
