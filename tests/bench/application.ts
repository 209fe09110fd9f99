/**
 * How long the application takes to open its windows, what they cost and how quickly the core
 * answers them, each beside a blank page in the same Chromium. Prints one JSON line a figure.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type Page } from '@playwright/test';
import { signIn, startApplication } from '../journeys/application.ts';
import { measure, report } from '../measures.ts';

const CALLS = 500;
/** A start leaves work behind, in an empty browser too. */
const SETTLING_MS = 30_000;
const IDLE_MS = 30_000;
const TICK_MS = 10;
const assets = join(process.env['BUILD_FOLDER'] ?? 'dist', 'renderer', 'assets');

/** The fields of a process's `stat` from its state on; none when it has ended meanwhile. */
function statusOf(pid: number): string[] {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return status.slice(status.lastIndexOf(')') + 2).split(' ');
  } catch {
    return [];
  }
}

/** A process and all its descendants. */
function familyOf(pid: number): number[] {
  const all = readdirSync('/proc').map(Number).filter(Number.isInteger);
  const parents = new Map(all.map((child) => [child, Number(statusOf(child)[1] ?? 0)]));
  const belongs = (child: number): boolean =>
    child === pid || (child > 1 && belongs(parents.get(child) ?? 0));
  return all.filter(belongs);
}

const sum = (values: number[]) => values.reduce((total, value) => total + (value || 0), 0);

/** The proportional memory of a process and all its descendants, in megabytes. */
function memoryOf(pid: number): number {
  const kilobytes = familyOf(pid).map((child) => {
    try {
      return Number(
        /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${child}/smaps_rollup`, 'utf8'))?.[1],
      );
    } catch {
      return 0;
    }
  });
  return sum(kilobytes) / 1_024;
}

/** Milliseconds of processor time that a process and its descendants take while nobody is there. */
async function measureIdle(pid: number): Promise<number> {
  const ticks = () =>
    sum(familyOf(pid).flatMap((child) => statusOf(child).slice(11, 15).map(Number)));
  await sleep(SETTLING_MS);
  const before = ticks();
  await sleep(IDLE_MS);
  return (ticks() - before) * TICK_MS;
}

/** Kilobytes of the scripts that the page asked for until it showed something. */
async function scriptsUntilShown(page: Page, selector: string): Promise<number> {
  const found = await page.waitForFunction(
    (wanted) =>
      document.querySelector(wanted) && [
        ...performance.getEntriesByType('resource').map(({ name }) => name),
        ...Array.from(document.scripts, ({ src }) => src),
        ...Array.from(document.querySelectorAll('link'), ({ href }) => href),
      ],
    selector,
  );
  const names = new Set(((await found.jsonValue()) ?? []).map((address) => basename(address)));
  const scripts = [...names].filter((name) => name.endsWith('.js'));
  return sum(scripts.map((name) => statSync(join(assets, name)).size)) / 1_000;
}

/** Looks at every frame; a locator would look only every half second. */
const waitUntilShown = (page: Page, selector: string) =>
  page.waitForFunction((wanted) => document.querySelector(wanted), selector);

interface Blank {
  start: number;
  second: number;
  memory: [one: number, two: number];
  call: number;
  idle: number;
}

/** Chromium with an empty page: what any window costs on this machine at this moment. */
async function measureBlankPage(): Promise<Blank> {
  const folder = mkdtempSync(join(tmpdir(), 'blank-page-'));
  const began = performance.now();
  const browser = await chromium.launchPersistentContext(folder, {
    executablePath: process.env['CHROMIUM'] ?? '/usr/bin/chromium',
  });
  const page = browser.pages()[0] ?? (await browser.newPage());
  await page.setContent('<p>blank</p>');
  const start = performance.now() - began;
  const call =
    (await measure(async () => {
      for (let index = 0; index < CALLS; index++) await page.evaluate(() => 1);
    })) / CALLS;
  const pid = Number(execFileSync('pgrep', ['-of', folder], { encoding: 'utf8' }));
  const one = memoryOf(pid);
  const idle = await measureIdle(pid);
  const second = await measure(async () => (await browser.newPage()).setContent('<p>blank</p>'));
  const two = memoryOf(pid);
  await browser.close();
  rmSync(folder, { recursive: true, force: true });
  return { start, second, memory: [one, two], call, idle };
}

const blank = await measureBlankPage();
const application = await startApplication();
try {
  const { page } = application;
  const scripts = await scriptsUntilShown(page, 'input[type="password"]');
  const start = performance.now() - application.startedAt;
  report('start to first window usable', start, 'ms', { reference: blank.start });
  report('script loaded until then', scripts, 'kB');

  await signIn(application, page);
  const call = await page.evaluate(async (calls) => {
    const from = performance.now();
    for (let index = 0; index < calls; index++) await window.desktopBridge.getIsFullScreen();
    return (performance.now() - from) / calls;
  }, CALLS);
  report('bridge call, there and back', call, 'ms', { reference: blank.call });

  const pid = application.process.pid ?? 0;
  const one = memoryOf(pid);
  report('memory with one window', one, 'MB', { reference: blank.memory[0] });
  report('processor time in 30 idle seconds', await measureIdle(pid), 'ms', {
    reference: blank.idle,
  });
  const second = await measure(async () => {
    const opened = await application.nextWindow(() =>
      page.evaluate(() => window.desktopBridge.createChatWindow({})),
    );
    await waitUntilShown(opened, 'textarea');
  });
  report('second window usable', second, 'ms', { reference: blank.second });
  const two = memoryOf(pid);
  report('memory with two windows', two, 'MB', { reference: blank.memory[1] });

  await application.restart();
  report(
    'script until the home is usable, signed in',
    await scriptsUntilShown(application.page, 'textarea'),
    'kB',
  );
} finally {
  await application.stop();
}
process.exit(0);
