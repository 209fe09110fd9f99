/*
 * Builds the core into a temporary folder and runs it as a child process that tests drive through
 * Playwright. `buildCore` yields the program path that `startCore` takes; one build can serve
 * several starts, since each gets its own home folder and debugging port. The debugging connection
 * is made at the first request for a window or question and then reused. `stop` ends the process
 * and deletes its home, while the build stays until `remove` is called.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type Browser, type Page } from '@playwright/test';
import { createBuilder } from 'vite';
import { rmSync } from '../../../agent-server/config/busyFiles.ts';
import { findFreePort } from '../../agent-host/agentEnvironment.ts';
import type { FakeAgentBehaviour } from '../../agent-host/testing/fakeAgent.ts';
import { writeFakeAgent } from '../../agent-host/testing/useFakeAgent.ts';

const WINDOW_LIMIT_MS = 45_000;

/** A page without the application's UI: it only notes what the core sends. */
const page = `<!doctype html><meta charset="utf-8"><title>Test page</title>
<iframe srcdoc="<p>inside</p>"></iframe>
<script>
  window.received = [];
  for (const event of ['set-initial-message', 'start-recipe', 'add-extension', 'theme-changed'])
    desktopBridge.on(event, (_event, ...payload) => received.push([event, ...payload]));
</script>`;

/** Builds the core and its preload into a folder of their own, beside the page above. */
export async function buildCore(): Promise<{ program: string; remove: () => void }> {
  const folder = mkdtempSync(join(tmpdir(), 'core-'));
  const outDir = join(folder, 'main');
  const builder = await createBuilder({
    mode: 'standin',
    logLevel: 'error',
    environments: { main: { build: { outDir } }, preload: { build: { outDir } } },
  });
  for (const name of ['main', 'preload']) {
    const environment = builder.environments[name];
    if (!environment) throw new Error(`Nothing builds ${name}`);
    await builder.build(environment);
  }
  // The page has to lie in `renderer` beside `main`: `windows` recognises the application's
  // windows by `/renderer/index.html` in their address.
  mkdirSync(join(folder, 'renderer'));
  writeFileSync(join(folder, 'renderer', 'index.html'), page);
  return {
    program: join(outDir, 'start.js'),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}

export interface RunningCore {
  process: ChildProcess;
  output: () => string;
  /** The application's windows, as soon as there are `count`. */
  windows: (count: number) => Promise<Page[]>;
  /** The box by which the system asks the user something, as soon as there is one. */
  question: () => Promise<Page>;
  /** Starts the program once more on the same user data; resolves when that start has ended. */
  startAgain: (...args: string[]) => Promise<void>;
  stop: () => Promise<void>;
}

export async function startCore(
  program: string,
  {
    args = [],
    agent = {},
    env = {},
  }: { args?: string[]; agent?: FakeAgentBehaviour; env?: NodeJS.ProcessEnv } = {},
): Promise<RunningCore> {
  const home = mkdtempSync(join(tmpdir(), 'core-home-'));
  const port = await findFreePort();
  // Later entries win: the fixed values replace inherited ones, and a test's `env` replaces both.
  // Each start made here shares the same home and port.
  const start = (startArgs: string[]) =>
    spawn(process.execPath, [program, ...startArgs], {
      cwd: dirname(dirname(program)),
      env: {
        ...process.env,
        HOME: home,
        XDG_CONFIG_HOME: home,
        SHELL: '/bin/sh',
        NIMBREL_BINARY: writeFakeAgent(home),
        FAKE_AGENT: JSON.stringify(agent),
        DESKTOP_HEADLESS: 'true',
        ENABLE_PLAYWRIGHT: 'true',
        PLAYWRIGHT_DEBUG_PORT: String(port),
        ...env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    });

  let output = '';
  const core = start(args);
  core.stdout.on('data', (text: Buffer) => (output += text.toString()));
  core.stderr.on('data', (text: Buffer) => (output += text.toString()));
  let browser: Browser | undefined;

  const connect = async () => {
    // The port refuses connections until the core listens on it, so a failed attempt is repeated
    // every 50 ms. An exit code ends the waiting, and the error then carries what the core
    // printed.
    while (core.exitCode === null) {
      try {
        return await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      } catch {
        await sleep(50);
      }
    }
    throw new Error(`The core has ended:\n${output}`);
  };

  async function findPages(count: number, isMeant: (page: Page) => unknown): Promise<Page[]> {
    browser ??= await connect();
    // The limit counts from here, so the time spent connecting is not part of it.
    const deadline = Date.now() + WINDOW_LIMIT_MS;
    while (Date.now() < deadline) {
      const pages = browser.contexts().flatMap((context) => context.pages());
      // `filter` cannot wait for a promise, so all answers are gathered first and matched to their
      // pages by index. With answers [0, 2], only the second page is kept.
      const meant = await Promise.all(pages.map(isMeant));
      const found = pages.filter((_page, at) => meant[at]);
      // More pages than asked for are returned too: `count` is a minimum.
      if (found.length >= count) return found;
      await sleep(50);
    }
    throw new Error(`There are not ${count} windows:\n${output}`);
  }

  return {
    process: core,
    output: () => output,
    windows: async (count) => {
      const shown = await findPages(count, (page) => page.url().includes('/renderer/index.html'));
      await Promise.all(shown.map((window) => window.waitForLoadState()));
      return shown;
    },
    question: async () => {
      // A page that closes while it is being asked counts as having no buttons; otherwise its
      // error would end the whole search.
      const hasButtons = (page: Page) =>
        page
          .locator('footer button')
          .count()
          .catch(() => 0);
      const [question] = await findPages(1, hasButtons);
      return question!;
    },
    startAgain: async (...later) => {
      await once(start(later), 'exit');
    },
    stop: async () => {
      await browser?.close();
      // A process ended by a signal keeps a null `exitCode`, so both fields are checked. Waiting
      // for `exit` after it has already been emitted would never finish.
      if (core.exitCode === null && core.signalCode === null) {
        core.kill('SIGTERM');
        await once(core, 'exit');
      }
      // The home goes last, because a core that still runs could write into it.
      rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
    },
  };
}
