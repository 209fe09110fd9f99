/**
 * On Windows a launcher starts the newest version that lies beside it. Its script fetches and checks
 * new ones; this program only has it run, reads what it found and says when a restart is worthwhile.
 */
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdateCheckResult } from '../../shared/maintenance.ts';
import { isMissing } from '../lib/checks.ts';
import { runProcess } from '../lib/childProcesses.ts';
import { SingleFlight } from '../lib/singleFlight.ts';

const FIRST_RUN_MS = 15_000;
const RUN_EVERY_MS = 600_000;
const QUIET_MS = 120_000;
/** A whole version may have to come over a slow line. */
const LONGEST_RUN_MS = 3_600_000;

export interface LauncherLayout {
  launcherDirectory: string;
  /** The folder of the running version in it. */
  versionDirectory: string;
  resources: string;
  /** The version of the running program. */
  version: string;
}

const byNumber = new Intl.Collator('en', { numeric: true });
const isNewer = (version: string, than: string) => byNumber.compare(version, than) > 0;

async function readNote(path: string): Promise<string> {
  try {
    return (await readFile(path, 'utf8')).trim();
  } catch (error) {
    if (isMissing(error)) return '';
    throw error;
  }
}

/** The version that the next start will bring, if it is really there. */
async function findStaged({ launcherDirectory, version }: LauncherLayout): Promise<string> {
  const note = await readNote(join(launcherDirectory, 'pending')).catch(() => '');
  const staged = /^v(\d+\.\d+\.\d+)$/.exec(note)?.[1] ?? '';
  const isThere = existsSync(join(launcherDirectory, note, 'Orvane.exe'));
  return staged && isNewer(staged, version) && isThere ? staged : '';
}

async function runScript(layout: LauncherLayout, ...more: string[]): Promise<void> {
  const { launcherDirectory, versionDirectory, resources, version } = layout;
  const runtime = join(resources, 'bin', 'orvane-node', 'node.exe');
  const args = [join(resources, 'update.cjs'), versionDirectory, version, ...more];
  await runProcess(runtime, args, { cwd: launcherDirectory, timeoutMs: LONGEST_RUN_MS });
}

export async function checkLauncherUpdate(layout: LauncherLayout): Promise<UpdateCheckResult> {
  const { launcherDirectory, version } = layout;
  // What is staged already needs no second download.
  await runScript(layout, ...((await findStaged(layout)) ? ['--cleanup-only'] : []));
  const staged = await findStaged(layout);
  if (staged) return { state: 'ready', version: staged };
  const log = (await readFile(join(launcherDirectory, 'update.log'), 'utf8')).trim();
  if (!log.endsWith(' unchanged')) throw new Error('Update did not finish');
  const rejected = (await readNote(join(launcherDirectory, 'rejected'))).slice(1);
  const isRolledBack = rejected !== '' && isNewer(rejected, version);
  return { state: isRolledBack ? 'rollback' : 'current', version };
}

/** Runs soon, then now and then, and when the user comes back after a while. */
export function createUpdateTrigger(run: () => void): { focus: () => void; stop: () => void } {
  let lastRun = Date.now();
  const start = () => {
    lastRun = Date.now();
    run();
  };
  const startIfQuiet = () => {
    if (Date.now() - lastRun >= QUIET_MS) start();
  };
  const first = setTimeout(start, FIRST_RUN_MS);
  const later = setInterval(startIfQuiet, RUN_EVERY_MS);
  return {
    focus: startIfQuiet,
    stop: () => {
      clearTimeout(first);
      clearInterval(later);
    },
  };
}

/** The checks of one run of the program; outside a launcher's folder there are none. */
export class LauncherUpdates {
  readonly #layout: LauncherLayout | undefined;
  readonly #version: string;
  readonly #announce: (version: string | null) => void;
  readonly #check = new SingleFlight<'check', UpdateCheckResult>();
  /** What the windows were told last. */
  readyVersion: string | null = null;

  constructor(
    layout: LauncherLayout | undefined,
    version: string,
    announce: (version: string | null) => void,
  ) {
    this.#layout = layout;
    this.#version = version;
    this.#announce = announce;
  }

  async run(): Promise<UpdateCheckResult> {
    const layout = this.#layout;
    if (!layout) return { state: 'unavailable', version: this.#version };
    return await this.#check.run('check', async () => {
      const result = await checkLauncherUpdate(layout);
      const ready = result.state === 'ready' ? result.version : null;
      if (ready !== this.readyVersion) this.#announce((this.readyVersion = ready));
      return result;
    });
  }

  /** Tells the launcher that this version works; one that never says so is not started again. */
  async acknowledgeStart(): Promise<void> {
    if (!this.#layout) return;
    const { launcherDirectory, version } = this.#layout;
    await writeFile(join(launcherDirectory, `ready-${process.pid}`), version);
  }
}
