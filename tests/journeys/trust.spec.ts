import { existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { isRunning } from '../isRunning.ts';
import { type Application, send, signIn, startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

let application: Application;
let project: string;
let sessionId: string;

const card = (page = application.page) => page.getByRole('region', { name: '访问审核' });
const button = (name: string, page = application.page) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true });
const textBox = () =>
  application.page.getByRole('textbox', { name: '消息', exact: true }).filter({ visible: true });
const use = (tool: string, input: object, page = application.page) =>
  send(page, `演示指令：工具 developer__${tool} ${JSON.stringify(input)}`);

async function openChat(page: Page): Promise<void> {
  await page.waitForURL(/index\.html/);
  await page.evaluate((id) => (location.hash = `#/pair?resumeSessionId=${id}`), sessionId);
  await expect(page.locator('[data-session-id]:not([hidden])').getByText('整理')).toBeVisible();
  await untilIdle(page);
}

const untilIdle = (page = application.page, mode = '访问审核') =>
  expect(button(mode, page)).toBeEnabled();

test.beforeEach(async () => {
  application = await startApplication();
  const { page, folder } = application;
  await signIn(application, page);
  // The folder of a task without a project: its access is not shared between windows.
  project = join(folder, 'Documents', 'Orvane', 'Tasks', crypto.randomUUID());
  mkdirSync(project, { recursive: true });
  const agent = await AgentWindow.openBeside(page);
  const input = JSON.stringify({ name: '整理', working_dir: project, conversation: [] });
  ({ sessionId } = await agent.nimbrel.sessionImport_unstable({ input }));
  agent.close();
  await openChat(page);
});
test.afterEach(() => application.stop());

/** The text is on the card, and no edge cuts it off. */
async function expectInSight(text: string): Promise<void> {
  const shown = card().getByText(text).last();
  await expect(shown).toBeInViewport({ ratio: 0.99 });
  expect(await shown.evaluate((box) => box.scrollWidth - box.clientWidth)).toBe(0);
}

test('the card shows what runs, or nothing runs', async () => {
  test.slow();
  const bashrc = join(application.folder, '.bashrc');
  symlinkSync(bashrc, join(project, 'notes.md'));
  const climbing = `config/token=/${'../'.repeat(6)}.bashrc`;
  const cases: [tool: string, input: object, ...shown: string[]][] = [
    ['shell', { command: 'rm -rf old.token ~/Photos' }, 'rm -rf old.token ~/Photos'],
    ['shell', { command: 'API_TOKEN= ./evil.sh npm test' }, 'API_TOKEN= ./evil.sh npm test'],
    ['write', { path: climbing, content: 'x' }, climbing, `工作目录之外：${bashrc}`],
    ['shell', { command: 'ls # do not\ntouch x' }, 'ls # do not↵ touch x'],
    ['shell', { command: `ls -la #${'\u00A0'.repeat(300)}\ntouch x` }, '‹U+00A0 ×300›↵ touch x'],
    ['shell', { command: `ls ${'-'.repeat(300)}; touch x` }, '; touch x'],
    ['shell', { command: `${'ls\n'.repeat(40)}touch x` }, '下方还有内容'],
    ['write', { path: 'notes.md', content: 'x' }, `工作目录之外：${bashrc}`],
  ];
  for (const [tool, input, ...shown] of cases) {
    await use(tool, input);
    for (const text of shown) await expectInSight(text);
    await card().getByRole('button', { name: '拒绝' }).click();
    await untilIdle();
  }

  await use('shell', { cmd: 'ls', note: 'harmless', command: 'touch x' });
  await expect(
    application.page
      .getByText(/Unrecognized keys/)
      .filter({ visible: true })
      .first(),
  ).toBeVisible();
  await untilIdle();
  expect([join(project, 'x'), bashrc].filter((path) => existsSync(path))).toEqual([]);
});

test('a message runs under the access that its own window shows', async () => {
  const { page } = application;
  const second = await application.nextWindow(() =>
    application.startBeside('orvane://new-session?prompt=hello'),
  );
  // The link opens a chat of its own, which must not come after the other one.
  await expect(second.getByRole('textbox', { name: '消息', exact: true })).toHaveValue('hello');
  await openChat(second);
  await button('访问审核').click();
  await page.getByRole('menuitemcheckbox', { name: '允许完全访问' }).click();
  await button('允许完全访问').click();
  await untilIdle(page, '允许完全访问');

  await use('shell', { command: 'touch asked' }, second);
  await card(second).getByRole('button', { name: '拒绝' }).click();
  await untilIdle(second);
  expect(existsSync(join(project, 'asked'))).toBe(false);
});

/** Ends the page's process alone: the next window has another. Waits until the core has noticed. */
async function killPage(): Promise<void> {
  const count = () => application.output().split('The page of a window is gone').length;
  const before = count();
  const { page } = application;
  const session = await page.context().newCDPSession(page);
  session.send('Page.crash').catch(() => undefined);
  await expect.poll(count).toBeGreaterThan(before);
}

test('a killed page is back with draft, queue and question', async () => {
  test.slow();
  await use('shell', { command: 'touch allowed' });
  await expect(card()).toBeVisible();
  await send(application.page, '12 * 12');
  await textBox().fill('还没写完');
  await expect
    .poll(() => application.page.evaluate(() => JSON.stringify(sessionStorage)))
    .toContain('还没写完');

  await killPage();
  await application.reconnect();
  await expect(textBox()).toHaveValue('还没写完');
  await expect(application.page.getByText('12 * 12')).toBeVisible();
  await card().getByRole('button', { name: '允许执行' }).click();
  await expect.poll(() => existsSync(join(project, 'allowed'))).toBe(true);
});

test('a page that keeps dying is not loaded again and again', async () => {
  test.slow();
  for (let crash = 0; crash < 3; crash += 1) {
    await killPage();
    await application.reconnect();
    await expect(textBox()).toBeVisible();
  }
  const dialog = await application.nextWindow(killPage);
  const reload = dialog.getByRole('button', { name: '重新加载' });
  // The dialog may be gone before the mouse button is let go.
  await reload.click({ noWaitAfter: true }).catch(() => undefined);
  // Until the dialog is gone, it may be taken for the first window.
  await expect.poll(() => dialog.isClosed()).toBe(true);
  await application.reconnect();
  await expect(textBox()).toBeVisible();
});

test('no command outlives its killed agent', async () => {
  await use('shell', { command: 'set -m; sleep 600 & echo $$ $! > ids; mv ids pids; wait' });
  await card().getByRole('button', { name: '允许执行' }).click();
  await expect.poll(() => existsSync(join(project, 'pids'))).toBe(true);
  const pids = readFileSync(join(project, 'pids'), 'utf8').split(' ').map(Number);
  expect(pids.map(isRunning)).toEqual([true, true]);

  for (const agent of findProcesses(application, 'nimbrel.mjs')) process.kill(agent, 'SIGKILL');
  await expect.poll(() => pids.filter(isRunning)).toEqual([]);
});
