import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CDPSession } from '@playwright/test';
import { prepareProfile, quietSwitches } from './quiet-profile.ts';

/** Only the types of the protocol are taken from here; nothing of it exists at run time. */
declare const typed: CDPSession;
type EventName = CDPSession['off'] extends {
  (name: infer Name, listener: never): unknown;
  (name: infer _Close, listener: never): unknown;
  (name: infer _Any, listener: never): unknown;
}
  ? Extract<Name, string>
  : never;
export type ProtocolEvent<Name extends EventName> = Parameters<
  Parameters<typeof typed.off<Name>>[1]
>[0];

/** How long a start is repeated while the profile is still held by a browser that is ending. */
const START_LIMIT_MS = 10_000;
const CLOSE_LIMIT_MS = 5_000;

const program = process.env['CHROMIUM'] ?? 'chromium';

const headlessSwitches = [
  '--headless=new',
  '--screen-info={1920x1080}',
  // Clicks and keys would be lost on a page that has loaded but is not drawn yet.
  '--allow-pre-commit-input',
];

/** Without a display, and for tests that must not show anything, windows are drawn in memory only. */
export const hasNoDisplay =
  Boolean(process.env['DESKTOP_HEADLESS']) ||
  !(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);

/** The browser itself, or one page of it, at the other end of the debugging pipe. */
export class ProtocolSession {
  readonly #events = new EventEmitter();
  readonly #write: (method: string, params: unknown) => Promise<any>;

  constructor(write: (method: string, params: unknown) => Promise<any>) {
    this.#write = write;
    this.#events.setMaxListeners(0);
  }

  readonly send: CDPSession['send'] = (method, params) => this.#write(method, params ?? {});

  /** Sends commands whose failure means only that the page is gone meanwhile. */
  readonly tell: (...command: Parameters<CDPSession['send']>) => void = (method, params) => {
    this.#write(method, params ?? {}).catch(() => {});
  };

  on<Name extends EventName>(
    name: Name,
    listener: (event: ProtocolEvent<Name>) => void,
  ): () => void {
    this.#events.on(name, listener);
    return () => this.#events.off(name, listener);
  }

  emit(name: string, event: unknown): void {
    this.#events.emit(name, event);
  }
}

/** Messages are JSON texts, each ended by a zero byte. */
class DebuggingPipe {
  readonly browser = new ProtocolSession((method, params) => this.#command(method, params));
  readonly #output: Writable;
  readonly #sessions = new Map<string, ProtocolSession>();
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>();
  #unfinished: Buffer[] = [];
  #lastId = 0;
  #closed = false;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    output.on('error', () => this.close());
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    input.on('error', () => this.close());
  }

  attach(sessionId: string): ProtocolSession {
    const session = new ProtocolSession((method, params) =>
      this.#command(method, params, sessionId),
    );
    this.#sessions.set(sessionId, session);
    return session;
  }

  close(): void {
    this.#closed = true;
    for (const { reject } of this.#pending.values()) reject(new Error('The browser has ended'));
    this.#pending.clear();
  }

  #command(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    if (this.#closed) return Promise.reject(new Error('The browser has ended'));
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<unknown>();
    this.#pending.set(id, answer);
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return answer.promise;
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const message = Buffer.concat([...this.#unfinished, chunk.subarray(start, end)]);
      this.#unfinished = [];
      start = end + 1;
      this.#receive(JSON.parse(message.toString()));
    }
    if (start < chunk.length) this.#unfinished.push(chunk.subarray(start));
  }

  #receive(message: any): void {
    if (message.id === undefined) {
      const session = message.sessionId ? this.#sessions.get(message.sessionId) : this.browser;
      session?.emit(message.method, message.params);
      if (message.method === 'Target.detachedFromTarget') {
        this.#sessions.delete(message.params.sessionId);
      }
      return;
    }
    const answer = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.error) answer?.reject(new Error(message.error.message));
    else answer?.resolve(message.result);
  }
}

export interface Page {
  chromium: Chromium;
  targetId: string;
  session: ProtocolSession;
}

export interface ChromiumOptions {
  dataFolder: string;
  isHeadless: boolean;
  switches: readonly string[];
}

export class Chromium {
  readonly browser: ProtocolSession;
  readonly #pipe: DebuggingPipe;
  readonly #process: ChildProcess;
  readonly #options: ChromiumOptions;
  readonly #exit: Promise<unknown>;
  readonly #ownPages = new Set<string>();
  #opening: Promise<unknown> = Promise.resolve();
  #pageAhead: Promise<string> | undefined;

  constructor(process: ChildProcess, pipe: DebuggingPipe, options: ChromiumOptions) {
    this.#process = process;
    this.#pipe = pipe;
    this.#options = options;
    this.browser = pipe.browser;
    this.#exit = process.exitCode === null ? once(process, 'exit') : Promise.resolve();
  }

  /** Resolves when the program has ended, by whatever cause. */
  get ended(): Promise<unknown> {
    return this.#exit;
  }

  /** Whether a page of its own, not a frame inside one, has this id. */
  async isPage(frameId: string): Promise<boolean> {
    const { targetInfos } = await this.browser.send('Target.getTargets');
    return targetInfos.some(({ type, targetId }) => type === 'page' && targetId === frameId);
  }

  /** Opens an empty page in a window of its own; `contextId` names a partition kept in memory. */
  async openPage(contextId?: string): Promise<Page> {
    const ahead = contextId ? undefined : this.#pageAhead;
    if (ahead) this.#pageAhead = undefined;
    const targetId = await (ahead ?? this.#openTarget(contextId));
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return { chromium: this, targetId, session: this.#pipe.attach(sessionId) };
  }

  /** Opens the page that is asked for next. */
  openPageAhead(): void {
    this.#pageAhead = this.#openTarget();
    this.#pageAhead.catch(() => {});
  }

  #openTarget(contextId?: string): Promise<string> {
    const { isHeadless } = this.#options;
    const opening = isHeadless ? this.#createTarget(contextId) : this.#openAppWindow();
    const noted = opening.then((id) => this.#ownPages.add(id));
    this.#opening = Promise.allSettled([this.#opening, noted]);
    return opening;
  }

  async close(): Promise<void> {
    this.browser.tell('Browser.close');
    const ended = await Promise.race([this.#exit, sleep(CLOSE_LIMIT_MS, 'late', { ref: false })]);
    if (ended !== 'late') return;
    this.#process.kill('SIGKILL');
    await this.#exit;
  }

  /** Pages open new ones by links and scripts; the application opens its windows itself. */
  async closeForeignPages(): Promise<void> {
    this.browser.on('Target.targetCreated', async ({ targetInfo: { type, url, targetId } }) => {
      if (type !== 'page' || url.startsWith('devtools:')) return;
      await this.#opening;
      if (!this.#ownPages.has(targetId)) this.browser.tell('Target.closeTarget', { targetId });
    });
    await this.browser.send('Target.setDiscoverTargets', { discover: true });
  }

  async #createTarget(contextId?: string): Promise<string> {
    const { targetId } = await this.browser.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      ...(contextId && { browserContextId: contextId }),
    });
    return targetId;
  }

  /**
   * Only the command line opens a window without tab strip and address bar: a second start hands the
   * address over to the running program and ends. The address tells which new window is ours.
   */
  #openAppWindow(): Promise<string> {
    const mark = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const look = ({ targetInfo }: ProtocolEvent<'Target.targetCreated'>) => {
      if (targetInfo.type === 'page' && targetInfo.url.endsWith(mark)) resolve(targetInfo.targetId);
    };
    const stop = [
      this.browser.on('Target.targetCreated', look),
      this.browser.on('Target.targetInfoChanged', look),
    ];
    const opener = spawn(
      program,
      [
        '--test-type',
        `--user-data-dir=${this.#options.dataFolder}`,
        // A white page would flash on a dark desktop.
        `--app=data:text/html,<meta name="color-scheme" content="light dark">#${mark}`,
        ...rootSwitches(),
      ],
      { stdio: 'ignore' },
    );
    opener.on('error', reject);
    opener.on('exit', (code) => code && reject(new Error(`No window opened (Chromium: ${code})`)));
    void this.#exit.then(() => reject(new Error('The browser has ended')));
    return promise.finally(() => stop.forEach((end) => end()));
  }
}

/**
 * The user's environment without its keys, which are nothing to a browser. A language that is named
 * but not installed would leave it without any character set, and it would then find no file with a
 * Chinese name.
 */
function browserEnvironment(): NodeJS.ProcessEnv {
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
  const language = LANGUAGE || LC_ALL || LC_MESSAGES || LANG;
  const plain = Object.entries(process.env).filter(
    ([name]) => !/(KEY|TOKEN|SECRET|PASSWORD)$/i.test(name),
  );
  return { ...Object.fromEntries(plain), LANGUAGE: language, LC_ALL: 'C.UTF-8' };
}

function rootSwitches(): string[] {
  return process.getuid?.() === 0 ? ['--no-sandbox'] : [];
}

async function tryStart(options: ChromiumOptions): Promise<Chromium> {
  const child = spawn(
    program,
    [
      '--remote-debugging-pipe',
      '--no-startup-window',
      `--user-data-dir=${options.dataFolder}`,
      // Electron keeps the cache here; Chromium would choose the user's cache folder.
      `--disk-cache-dir=${options.dataFolder}`,
      '--no-first-run',
      '--password-store=basic',
      '--allow-file-access-from-files',
      '--disable-backgrounding-occluded-windows',
      // Electron does not load a failed page again by itself.
      '--disable-auto-reload',
      ...quietSwitches,
      ...(options.isHeadless ? headlessSwitches : []),
      ...rootSwitches(),
      ...options.switches,
    ],
    // A key that interrupts the core in its terminal must not end the browser before it.
    {
      env: browserEnvironment(),
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: true,
    },
  );
  const [, , errors, output, input] = child.stdio;
  if (!(output instanceof Writable) || !(input instanceof Readable)) {
    throw new Error('The debugging pipe could not be opened');
  }
  let lastWords = '';
  errors?.on('data', (text: Buffer) => (lastWords = (lastWords + text.toString()).slice(-2_000)));
  const pipe = new DebuggingPipe(output, input);
  const failed = once(child, 'exit').then(() => {
    pipe.close();
    throw new Error(`Chromium ended while it was starting.\n${lastWords}`);
  });
  // The pipe breaks before the program has said why it ends.
  await Promise.race([pipe.browser.send('Browser.getVersion').catch(() => failed), failed]);
  failed.catch(() => {});
  return new Chromium(child, pipe, options);
}

export async function startChromium(options: ChromiumOptions): Promise<Chromium> {
  prepareProfile(options.dataFolder);
  const limit = Date.now() + START_LIMIT_MS;
  for (;;) {
    try {
      return await tryStart(options);
    } catch (error) {
      // A missing program does not appear by waiting.
      if (Date.now() > limit || (error instanceof Error && 'code' in error)) throw error;
      await sleep(300);
    }
  }
}
