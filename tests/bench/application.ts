/**
 * How long the application takes to open its windows, what they cost and how quickly the core
 * answers them, each beside a blank page in the same Chromium. Prints one JSON line a figure.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from '@playwright/test';
import { signIn, startApplication } from '../journeys/application.ts';
import { measure, report } from '../measures.ts';

const CALLS = 500;

/** The proportional memory of a process and all its descendants, in megabytes. */
function memoryOf(pid: number): number {
  const parents = new Map<number, number>();
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue;
    try {
      const status = readFileSync(`/proc/${name}/stat`, 'utf8');
      parents.set(Number(name), Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[1]));
    } catch {
      // It ended while the list was read.
    }
  }
  const belongs = (child: number): boolean =>
    child === pid || (child > 1 && belongs(parents.get(child) ?? 0));
  const kilobytes = [...parents.keys()].filter(belongs).map((child) => {
    try {
      return Number(
        /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${child}/smaps_rollup`, 'utf8'))?.[1],
      );
    } catch {
      return 0;
    }
  });
  return kilobytes.reduce((sum, value) => sum + (value || 0), 0) / 1_024;
}

/** Looks at every frame; a locator would look only every half second. */
const waitUntilShown = (page: Page, selector: string) =>
  page.waitForFunction((wanted) => document.querySelector(wanted), selector);

interface Blank {
  start: number;
  second: number;
  memory: [one: number, two: number];
  call: number;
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
  const second = await measure(async () => (await browser.newPage()).setContent('<p>blank</p>'));
  const two = memoryOf(pid);
  await browser.close();
  rmSync(folder, { recursive: true, force: true });
  return { start, second, memory: [one, two], call };
}

const blank = await measureBlankPage();
const began = performance.now();
const application = await startApplication();
try {
  const { page } = application;
  await waitUntilShown(page, 'input[type="password"]');
  const start = performance.now() - began;
  report('start to first window usable', start, 'ms', { reference: blank.start });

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
  const second = await measure(async () => {
    const opened = await application.nextWindow(() =>
      page.evaluate(() => window.desktopBridge.createChatWindow({})),
    );
    await waitUntilShown(opened, 'textarea');
  });
  report('second window usable', second, 'ms', { reference: blank.second });
  const two = memoryOf(pid);
  report('memory with two windows', two, 'MB', { reference: blank.memory[1] });
} finally {
  await application.stop();
}
process.exit(0);
