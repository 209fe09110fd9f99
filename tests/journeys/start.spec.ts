import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, expect, type Page, test } from '@playwright/test';
import { findFreePort } from '../../main/agent-host/agentEnvironment.ts';
import { signIn, startApplication } from './application.ts';

const root = join(import.meta.dirname, '..', '..');
let folder = '';

test.skip(process.platform !== 'linux', 'Elsewhere the windows are not drawn by Chromium');
test.beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-start-'));
});
test.afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

test('a build names what others wrote, also for its workers, with their licences', () => {
  const read = (...path: string[]) => readFileSync(join(root, ...path), 'utf8');
  const window = read('dist/renderer/client.licences.txt');
  for (const name of ['react-dom', 'highlight.js', 'monaco-editor', 'pdfjs-dist']) {
    expect(window).toMatch(new RegExp(`^${name} \\d.*\\n\\n.*License`, 'm'));
  }
  expect(read('dist/main/main.licences.txt')).toMatch(/^electron-updater \d/m);
  expect(read('src/bin/orvane-tools/agent/agent.licences.txt')).toMatch(/^yaml \d/m);
});

test('without a display the start says how to see the window; a second one only wakes it', async () => {
  const env = {
    PATH: process.env['PATH'],
    CHROMIUM: process.env['CHROMIUM'],
    HOME: folder,
    STANDIN_PORT: String(await findFreePort()),
    PLAYWRIGHT_DEBUG_PORT: String(await findFreePort()),
  };
  function start() {
    const program = spawn(process.execPath, [join(root, 'tools', 'start.ts')], { cwd: root, env });
    let output = '';
    program.stdout.on('data', (text) => (output += String(text)));
    return { program, output: () => output, ended: once(program, 'close') };
  }

  const first = start();
  try {
    const notices = /This machine has no keyring.*chrome:\/\/inspect there, with (\S+) /s;
    await expect.poll(first.output, { timeout: 60_000 }).toMatch(notices);
    const address = notices.exec(first.output())?.[1];
    const browser = await chromium.connectOverCDP(`http://${address}`);
    const context = browser.contexts()[0]!;
    const page = context.pages()[0] ?? (await context.waitForEvent('page'));
    await expect(page.getByAltText('四位图形验证码')).toBeVisible({ timeout: 45_000 });

    const second = start();
    expect(await second.ended).toEqual([0, null]);
    expect(second.output()).toContain('Orvane is running already');

    // Closing the only window ends the program and the demonstration cloud with it.
    await page.close();
    expect(await first.ended).toEqual([0, null]);
    await expect(fetch(`http://127.0.0.1:${env.STANDIN_PORT}`)).rejects.toThrow();
  } finally {
    first.program.kill();
    await first.ended;
  }
});

test('a start without room on the disk waits for it, and leaves alone what is stored', async () => {
  const space = join(folder, 'free-bytes');
  const freeUp = (bytes: number) => writeFileSync(space, String(bytes));
  freeUp(1e9);
  const played = join(folder, 'disk.cjs');
  writeFileSync(
    played,
    `const fs = require('node:fs');
    const read = () => Number(fs.readFileSync(${JSON.stringify(space)}));
    fs.statfsSync = () => ({ bsize: 1, blocks: 1e9, bavail: read() });
    require('node:module').syncBuiltinESMExports();`,
  );
  const application = await startApplication({ env: { NODE_OPTIONS: `--require=${played}` } });
  try {
    await expect(application.page.getByAltText('四位图形验证码')).toBeVisible();
    await application.page.evaluate(() => localStorage.setItem('groups', 'mine'));
    const store = 'config/Orvane/web/windows/Default/Local Storage/leveldb/LOG';
    // Begun anew whenever the store is opened.
    const lastOpening = () => statSync(join(application.folder, store)).ino;
    const opened = lastOpening();

    freeUp(1e6);
    await application.restart();
    const question = application.page;
    await expect(question.getByText('磁盘空间不足')).toBeVisible();
    // The box may be gone before the button is let go.
    const retry = (page: Page) =>
      page
        .getByRole('button', { name: '重试' })
        .click()
        .catch(() => undefined);
    const again = await application.nextWindow(() => retry(question));
    await expect(again.getByText('磁盘空间不足')).toBeVisible();
    expect(await application.startBeside('orvane://new-session')).toBe(0);
    expect([application.windows(), lastOpening()]).toEqual([[again], opened]);

    freeUp(1e9);
    await application.relaunch(() => retry(again));
    await expect(application.page.getByAltText('四位图形验证码')).toBeVisible();
    expect(await application.page.evaluate(() => localStorage.getItem('groups'))).toBe('mine');
  } finally {
    await application.stop();
  }
});

test('what the windows have stored is there again when the platform did not save it', async () => {
  const application = await startApplication();
  const group = (page: Page, name: string) => page.getByRole('region', { name, exact: true });
  async function addGroup(page: Page, name: string): Promise<void> {
    await page.getByRole('button', { name: '新建分组' }).click();
    await page.getByLabel('分组名称').fill(name);
    await page.keyboard.press('Enter');
    await expect(group(page, name)).toBeVisible();
  }
  const store = join(application.folder, 'config/Orvane/web/windows/Default/Local Storage');
  const saved = join(folder, 'saved');
  async function quit(): Promise<void> {
    const ended = once(application.process, 'exit');
    await application.page.evaluate(() => window.desktopBridge.closeWindow());
    await ended;
  }
  try {
    await signIn(application, application.page);
    await addGroup(application.page, '财务');
    await quit();
    cpSync(store, saved, { recursive: true });
    await application.restart();
    await addGroup(application.page, '法务');
    await quit();

    // The platform seems to have saved nothing since.
    rmSync(store, { recursive: true });
    cpSync(saved, store, { recursive: true });
    await application.restart();
    for (const name of ['财务', '法务']) {
      await expect(group(application.page, name)).toBeVisible();
    }
  } finally {
    await application.stop();
  }
});
