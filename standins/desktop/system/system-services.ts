import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { appEvents } from '../events.ts';

/** Some programs that open a file keep the opener running until they end. */
const OPENER_LIMIT_MS = 2_000;
const CLOCK_STEP_MS = 5_000;
/** The machine slept when the wall clock is this far ahead of the other one. */
const SLEEP_SIGN_MS = 10_000;

async function openByDesktop(target: string): Promise<void> {
  const opener = spawn('xdg-open', [target], { stdio: 'ignore', detached: true });
  opener.unref();
  const ended = once(opener, 'exit').then(([code]) => code);
  const code = await Promise.race([ended, sleep(OPENER_LIMIT_MS, 0, { ref: false })]);
  if (code !== 0) throw new Error(`No program opened it (xdg-open ended with ${code})`);
}

export const shell = {
  openExternal: (url: string): Promise<void> => openByDesktop(url),

  /** Answers the reason of a failure, or an empty text. */
  async openPath(path: string): Promise<string> {
    try {
      await openByDesktop(path);
      return '';
    } catch (error) {
      return error instanceof Error ? error.message : String(error);
    }
  },

  showItemInFolder(path: string): void {
    openByDesktop(dirname(path)).catch((error: unknown) => console.error(error));
  },
};

/** Follows what the windows' pages report about the desktop's colours. */
class NativeTheme extends EventEmitter {
  shouldUseDarkColors = false;

  constructor() {
    super();
    appEvents.on('color-scheme', (isDark: boolean) => {
      if (isDark === this.shouldUseDarkColors) return;
      this.shouldUseDarkColors = isDark;
      this.emit('updated');
    });
  }
}

export const nativeTheme = new NativeTheme();

class PowerMonitor extends EventEmitter {
  constructor() {
    super();
    this.once('newListener', () => this.#watchClocks());
  }

  /** The monotonic clock stands still while the machine sleeps. */
  #watchClocks(): void {
    let difference = Date.now() - performance.now();
    const compare = () => {
      const now = Date.now() - performance.now();
      if (now - difference > SLEEP_SIGN_MS) this.emit('resume');
      difference = now;
    };
    setInterval(compare, CLOCK_STEP_MS).unref();
  }
}

export const powerMonitor = new PowerMonitor();

/** Whatever the core asks here exists on macOS or Windows only. */
export const systemPreferences = {};

const sleepBlockers = new Map<number, ChildProcess>();
let lastBlockerId = 0;

export const powerSaveBlocker = {
  /** Holds the lock of the system's session manager; without one nothing is blocked. */
  start(_type: string): number {
    const reason = ['--what=idle:sleep', '--who=Orvane', '--why=Work in progress'];
    const blocker = spawn('systemd-inhibit', [...reason, 'cat'], {
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    const id = ++lastBlockerId;
    blocker.on('error', () => {});
    sleepBlockers.set(id, blocker);
    return id;
  },

  stop(id: number): boolean {
    sleepBlockers.get(id)?.stdin?.end();
    return sleepBlockers.delete(id);
  },

  isStarted: (id: number) => sleepBlockers.has(id),
};
