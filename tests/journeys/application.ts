import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  type Browser,
  type BrowserContext,
  chromium,
  expect,
  type Locator,
  type Page,
} from '@playwright/test';
import { parse, stringify } from 'yaml';
import { findFreePort } from '../../main/agent-host/agentEnvironment.ts';
import { type Cloud, type CloudOptions, startCloud } from '../../standins/cloud/server.ts';

const START_LIMIT_MS = 60_000;
/** A connection that hangs, as with a page that is just going, is tried again. */
const CONNECT_LIMIT_MS = 15_000;
const RESTART_CODE = 75;
const root = join(import.meta.dirname, '..', '..');
const core = join(resolve(root, process.env['BUILD_FOLDER'] ?? 'dist'), 'main', 'start.js');

/** The real application with a profile, a home folder and a cloud of its own. */
export interface Application {
  /** Holds the profile, the home folder and the log. */
  folder: string;
  cloud: Cloud;
  /** The window that is open first. */
  page: Page;
  windows: () => Page[];
  /** Waits for one window more than there are. */
  nextWindow: (open: () => Promise<unknown>) => Promise<Page>;
  /** What the core wrote to its output. */
  output: () => string;
  process: ChildProcess;
  /** When this process was started, in the time of `performance.now()`. */
  startedAt: number;
  /** Ends the core and starts it again on the same profile. */
  restart: () => Promise<void>;
  /** Does what makes the application start itself anew, and waits for its new window. */
  relaunch: (act: () => Promise<unknown>) => Promise<void>;
  /** Finds the first window anew: a page that has crashed is lost to whoever watched it. */
  reconnect: () => Promise<void>;
  /** Starts the program once more beside the running one; answers its exit code. */
  startBeside: (...args: string[]) => Promise<number | null>;
  stop: () => Promise<void>;
}

interface Running {
  port: number;
  process: ChildProcess;
  browser: Browser;
  context: BrowserContext;
  page: Page;
}

export async function startApplication(
  options: { args?: string[]; env?: NodeJS.ProcessEnv; cloud?: CloudOptions } = {},
): Promise<Application> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-journey-'));
  const cloud = await startCloud({ playPhone: false, automaticNotice: false, ...options.cloud });
  let output = '';
  let startedAt = NaN;
  const uncaught: string[] = [];

  function spawnCore(args: string[], port: number): ChildProcess {
    const child = spawn(process.execPath, [core, ...args], {
      // A link or the desktop also starts it far from the project.
      cwd: folder,
      env: {
        PATH: process.env['PATH'],
        TZ: process.env['TZ'],
        CHROMIUM: process.env['CHROMIUM'],
        LANG: 'zh_CN.UTF-8',
        HOME: folder,
        XDG_CONFIG_HOME: join(folder, 'config'),
        ORVANE_SERVICE_ORIGIN: cloud.origin,
        ORVANE_WECHAT_ORIGIN: cloud.origin,
        ORVANE_WECOM_ORIGIN: cloud.origin,
        ORVANE_UPLOAD_ORIGINS: cloud.origin,
        NO_PROXY: '127.0.0.1',
        DESKTOP_HEADLESS: 'true',
        DESKTOP_KEY_FILE: 'true',
        NIMBREL_DISABLE_KEYRING: '1',
        ENABLE_PLAYWRIGHT: 'true',
        ORVANE_RESTART_CODE: String(RESTART_CODE),
        PLAYWRIGHT_DEBUG_PORT: String(port),
        ...options.env,
      },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (chunk) => (output += String(chunk)));
    }
    // A journey that runs out of time is broken off without its clean-up.
    const stop = () => child.kill();
    process.once('exit', stop);
    child.once('exit', () => process.off('exit', stop));
    return child;
  }

  async function start(args: string[]): Promise<Running> {
    const port = await findFreePort();
    startedAt = performance.now();
    const child = spawnCore(args, port);
    return watch(await connect(port, child, () => output));
  }

  function watch(started: Running): Running {
    started.context.on('weberror', (event) => uncaught.push(String(event.error().stack)));
    return started;
  }

  async function end({ process: child, browser }: Running): Promise<void> {
    const ended = new Promise((resolve) => child.once('exit', resolve));
    if (child.exitCode === null && child.signalCode === null) {
      child.kill('SIGTERM');
      await Promise.race([ended, sleep(10_000).then(() => child.kill('SIGKILL'))]);
    }
    await browser.close().catch(() => undefined);
  }

  let running = await start(options.args ?? []);
  return {
    folder,
    cloud,
    get page() {
      return running.page;
    },
    get process() {
      return running.process;
    },
    get startedAt() {
      return startedAt;
    },
    windows: () => running.context.pages(),
    nextWindow: async (open) => {
      const opened = running.context.waitForEvent('page');
      await open();
      return opened;
    },
    output: () => output,
    restart: async () => {
      await end(running);
      running = await start([]);
    },
    relaunch: async (act) => {
      const ended = once(running.process, 'exit');
      await act();
      // The program tells by this code that it wants to run again.
      expect(await ended).toEqual([RESTART_CODE, null]);
      running = await start(options.args ?? []);
    },
    reconnect: async () => {
      running = watch(await connect(running.port, running.process, () => output));
    },
    startBeside: async (...args) => {
      const [code] = (await once(spawnCore(args, 0), 'exit')) as [number | null];
      return code;
    },
    stop: async () => {
      await end(running);
      await cloud.stop();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
      expect(uncaught, 'errors that no window caught').toEqual([]);
    },
  };
}

/** Finds the first window of an application that is starting. */
export async function connect(
  port: number,
  child: ChildProcess,
  output: () => string,
): Promise<Running> {
  const browser = await findBrowser(port, child, output);
  const [context] = browser.contexts();
  if (!context) throw new Error(`The application has no window.\n${output()}`);
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  return { port, process: child, browser, context, page };
}

async function findBrowser(
  port: number,
  child: ChildProcess,
  output: () => string,
): Promise<Browser> {
  const deadline = Date.now() + START_LIMIT_MS;
  while (Date.now() < deadline) {
    if (child.exitCode !== null) throw new Error(`The application ended.\n${output()}`);
    try {
      // The window keeps its own settings: Playwright's would take its downloads elsewhere.
      const options = { noDefaults: true, timeout: CONNECT_LIMIT_MS };
      return await chromium.connectOverCDP(`http://127.0.0.1:${port}`, options);
    } catch {
      await sleep(100);
    }
  }
  throw new Error(`The application did not open a window.\n${output()}`);
}

/** Enables an extension in the agent's configuration; without a program it is a built-in one. */
export async function installExtension(
  { folder }: Application,
  name: string,
  program?: string,
): Promise<void> {
  const file = join(folder, 'config/Orvane/agent/config/config.yaml');
  // After the first sign-in the window adds its own extensions, this one last.
  await expect.poll(() => readFileSync(file, 'utf8')).toContain('tutorial');
  using lock = new DatabaseSync(`${file}.lock`, { timeout: 10_000 });
  lock.exec('BEGIN EXCLUSIVE');
  const config = parse(readFileSync(file, 'utf8'));
  const server = { name, command: process.execPath, args: [program], env: [] };
  const extension = program
    ? // It may play one of the application's own, whose names nobody else gets.
      {
        type: 'mcp',
        server,
        envKeys: [],
        description: name,
        timeout: 60,
        bundled: name.startsWith('orvane-'),
      }
    : { type: 'builtin', name, description: name, bundled: true };
  config.extensions[name] = { enabled: true, extension };
  writeFileSync(file, stringify(config));
}

/** Does what opens a file dialog, and answers it with a path. */
export async function choosePath(
  { nextWindow }: Application,
  open: () => Promise<unknown>,
  path: string,
): Promise<void> {
  const field = (await nextWindow(open)).getByLabel('路径');
  await field.fill(path);
  // The dialog may be gone before the key is let go.
  await field.press('Enter').catch(() => undefined);
}

const demoUser = { username: 'demo', password: 'orvane-demo' };

/** Writes a message into the chat on screen; the window also keeps the chats that are not. */
export async function send(page: Page, message: string): Promise<void> {
  const textBox = page
    .getByRole('textbox', { name: '消息', exact: true })
    .filter({ visible: true });
  await textBox.fill(message);
  await textBox.press('Enter');
}

/** Writes with an input method, whose keys must neither save nor close anything. */
export async function compose(page: Page, typed: string, meant: string): Promise<void> {
  const input = await page.context().newCDPSession(page);
  const [selectionStart, selectionEnd] = [typed.length, typed.length];
  await input.send('Input.imeSetComposition', { text: typed, selectionStart, selectionEnd });
  for (const key of ['ArrowDown', 'Enter', 'Escape']) {
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key });
  }
  await input.send('Input.insertText', { text: meant });
}

/** A menu or dialog that has just opened or closed still moves the focus, with one of the next frames. */
async function waitForFocus(page: Page): Promise<void> {
  await page.waitForTimeout(60);
  await page.evaluate(
    () =>
      new Promise((resolve) => {
        requestAnimationFrame(() => requestAnimationFrame(resolve));
        // A page that nobody sees draws no frames.
        setTimeout(resolve, 1_000);
      }),
  );
}

/** Goes there with Tab, as someone without a mouse does. */
export async function reach(page: Page, control: Locator): Promise<void> {
  await control.waitFor();
  const isThere = () => control.evaluate((element) => element === document.activeElement);
  do {
    while (!(await isThere())) await page.keyboard.press('Tab');
    await waitForFocus(page);
  } while (!(await isThere()));
  await expect(control).toBeInViewport({ ratio: 1 });
}

export async function press(page: Page, control: Locator): Promise<void> {
  await reach(page, control);
  await page.keyboard.press('Enter');
}

/** Sends the first message, allows the step it leads to and reads the answer. */
export async function listFiles(page: Page): Promise<void> {
  await send(page, '列出文件');
  const approval = page.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
  await expect(page.getByRole('paragraph').filter({ hasText: '文件夹' })).toBeVisible();
}

export const accountButton = (page: Page) => page.getByRole('button', { name: /^账号菜单/ });

/** Opens the menu at the foot of the sidebar and chooses the entry whose text begins with `name`. */
export async function chooseInAccountMenu(page: Page, name: string): Promise<void> {
  const showSidebar = page.getByRole('button', { name: '打开导航' });
  if (await showSidebar.isVisible()) await showSidebar.click();
  await accountButton(page).click();
  await page.getByRole('menuitem', { name: new RegExp(`^${name}`) }).click();
}

/** Signs in by password as a user does. */
export async function signIn(
  application: Application,
  page: Page,
  user: typeof demoUser = demoUser,
): Promise<void> {
  await sendSignInForm(application, page, user);
  await expect(page.getByRole('heading', { name: '登录 Orvane' })).toBeHidden();
}

/** The digits come from the cloud's own memory. */
export async function sendSignInForm(
  { cloud }: Application,
  page: Page,
  { username, password }: typeof demoUser,
  readDigits: (right: string) => string = (right) => right,
): Promise<void> {
  const captcha = page.waitForFunction(() => document.querySelector('img[alt="四位图形验证码"]'));
  await page.getByLabel('账号', { exact: true }).fill(username);
  await page.getByLabel('密码', { exact: true }).fill(password);
  await captcha;
  const digits = readDigits(await newestCaptcha(cloud));
  await page.getByLabel('验证码', { exact: true }).fill(digits);
  await page.getByRole('button', { name: '登录', exact: true }).click();
}

/** Plays the phone for every binding code that is shown. */
export async function scanBindingCode(
  { origin, controlKey }: Cloud,
  status: string,
): Promise<void> {
  await fetch(`${origin}/__control/wechat-binding`, {
    method: 'POST',
    headers: { 'X-Control-Key': controlKey },
    body: JSON.stringify({ status }),
  });
}

export async function newestCaptcha({ origin, controlKey }: Cloud): Promise<string> {
  const reply = await fetch(`${origin}/__control/captcha`, {
    headers: { 'X-Control-Key': controlKey },
  });
  const { data } = (await reply.json()) as { data: { answer: string } };
  return data.answer;
}
