import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { dataRoot } from '../../config/dataRoot.ts';
import { extensionKey, extensionName } from '../../config/records.ts';
import type {
  ConfigStore,
  ExtensionRecord,
  JsonObject,
  ToolCallContext,
  ToolOutcome,
  ToolSource,
} from '../../contracts.ts';
import { describeServer } from '../mcp/connection.ts';
import { openMcpExtension } from '../mcp/mcpExtension.ts';
import { failure, success, text } from '../ownTools.ts';
import {
  completed,
  explainMissingBrowser,
  foundNoBrowser,
  isProfileInUse,
  textOf,
} from './outcomes.ts';
import type { Playwright } from './playwright.ts';
import {
  findElement,
  isEmbedded,
  isGone,
  isSameButNumbers,
  type Look,
  readEvents,
  readSnapshot,
  readTabs,
  targetsOf,
} from './seenElements.ts';

/** A browser writes its sign-ins down only when it gets the time to close. */
const CLOSE_LIMIT_MS = 15_000;
const OUTPUT_LIMIT_BYTES = 500_000_000;
const WITHOUT_PROFILE = '另一个任务正在使用浏览器，所以这里另开了一个窗口，其中没有已保存的登录。';

/** So long a question waits to hear which page is open, and what is on it. */
const LOOK_LIMIT_MS = 2_000;

/** Pages offer no tools of their own, and what they say is not written down after each step. */
const OWN_ARGUMENTS = [
  '--no-webmcp',
  '--snapshot-mode=none',
  '--codegen=none',
  '--file-paths=absolute',
  `--output-max-size=${OUTPUT_LIMIT_BYTES}`,
];

/** A profile serves one browser at a time: who has it in this process, by the extension's key. */
const holders = new Map<string, BrowserSession>();

interface Started {
  source: ToolSource;
  args: readonly string[];
  hasProfile: boolean;
}

/**
 * The browser of one chat or sub-agent. It has the profile with the user's sign-ins, which it takes
 * over from one whose turn has ended; beside one that is at work it runs without.
 */
export class BrowserSession {
  readonly #playwright: Playwright;
  readonly #record: ExtensionRecord;
  readonly #config: ConfigStore;
  #started: Promise<Started> | undefined;
  #closed: Promise<void> = Promise.resolve();
  /** Ends with the turn of the latest call. */
  #turn: AbortSignal | undefined;
  /** The browser tells each event once. What a question has heard is still news for the model. */
  readonly #events: string[] = [];
  /** What the user has read beside each call. */
  readonly #told = new WeakMap<JsonObject, string>();

  constructor(playwright: Playwright, record: ExtensionRecord, config: ConfigStore) {
    this.#playwright = playwright;
    this.#record = record;
    this.#config = config;
  }

  async call(name: string, input: JsonObject, context: ToolCallContext): Promise<ToolOutcome> {
    if (name.endsWith('__browser_close')) {
      await this.close();
      return success(text('浏览器已关闭。'));
    }
    this.#turn = context.signal;
    const isFirst = !this.#started;
    const starting = this.#start(context, true);
    const { source, args, hasProfile } = await starting;
    const outcome = await source.call(name, input, context);
    if (hasProfile && isProfileInUse(outcome)) {
      // By a chat of another window.
      if (this.#started === starting) await this.close();
      await this.#start(context, false);
      return withNotes(await this.call(name, input, context), WITHOUT_PROFILE);
    }
    if (foundNoBrowser(outcome)) {
      await this.close();
      return failure(explainMissingBrowser(args));
    }
    const whole = await completed(outcome, name, input, context.workingDir);
    const notes = [...(isFirst && !hasProfile ? [WITHOUT_PROFILE] : []), ...this.#events.splice(0)];
    return withNotes(whole, ...notes);
  }

  /**
   * Tells where and on what a call would act. The model says so in words of its own, which a page may
   * have given it. Fails when a mark leads nowhere any more, as the call would.
   */
  async describe(input: JsonObject): Promise<string> {
    const { page, tree, dialog } = await this.#look().catch((): Look => ({}));
    const elements = targetsOf(input).map((target) => {
      const found = tree && findElement(tree, target);
      if (found) return `${target} 是${found}`;
      if (tree && isGone(tree, target)) {
        throw new Error(
          `网页上已经没有 ${target} 这个元素，请重新读取网页。如果它的文字一直在变，请用 CSS 选择器指定它。`,
        );
      }
      return `${target} 指的是哪个元素，没有核对过`;
    });
    const embedded = targetsOf(input)
      .filter((target) => isEmbedded(target, tree))
      .map((target) => `${target} 在嵌入的网页中，它属于哪个网站，没有核对过`);
    const place = page ? `当前网页：${page}` : '当前是哪个网页，没有核对过';
    const dialogs = dialog ? [`打开的对话框：${dialog}`] : [];
    const text = [place, ...dialogs, ...elements, ...embedded].join('\n');
    const told = this.#told.get(input);
    // A countdown goes on while the user reads: that is no other question.
    if (told && isSameButNumbers(told, text)) return told;
    this.#told.set(input, text);
    return text;
  }

  /** Each tab has marks of its own, which are alike: what the model has read may be another one's. */
  async #look(): Promise<Look> {
    const started = await this.#started;
    if (!started) return {};
    const signal = AbortSignal.timeout(LOOK_LIMIT_MS);
    const context = { sessionId: '', workingDir: '', signal, notify: () => {} };
    const ask = async (tool: string, input: JsonObject) => {
      const name = `${extensionName(this.#record)}__${tool}`;
      const outcome = await started.source.call(name, input, context);
      this.#events.push(...readEvents(textOf(outcome)));
      return outcome;
    };
    // A large page takes too long to read, and an open dialog or file chooser keeps it from being read.
    const tabs = ask('browser_tabs', { action: 'list' });
    const snapshot = await ask('browser_snapshot', {});
    const seen = snapshot.failed ? {} : readSnapshot(textOf(snapshot));
    return { ...readTabs(textOf(await tabs)), ...seen };
  }

  #start(context: ToolCallContext, wantsProfile: boolean): Promise<Started> {
    if (this.#started) return this.#started;
    const starting = this.#launch(context, wantsProfile);
    this.#started = starting;
    starting.catch(() => {
      if (this.#started === starting) void this.close();
    });
    return starting;
  }

  async #launch({ workingDir, signal }: ToolCallContext, wantsProfile: boolean): Promise<Started> {
    const ownClosing = this.#closed;
    const hasProfile = wantsProfile && (await this.#takeProfile());
    await ownClosing;
    const server = await describeServer(this.#record, workingDir, this.#config);
    if (!('program' in server)) throw new Error('浏览器控制器的配置无效。');
    const folder = join(dataRoot(), 'browsers', encodeURIComponent(extensionKey(this.#record)));
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const args = [
      this.#playwright.script,
      'mcp',
      ...OWN_ARGUMENTS,
      `--output-dir=${join(folder, 'output')}`,
      hasProfile ? `--user-data-dir=${join(folder, 'profile')}` : '--isolated',
      ...server.program.args,
    ];
    const program = {
      ...server.program,
      command: this.#playwright.runtime,
      args,
      endGraceMs: CLOSE_LIMIT_MS,
    };
    return { source: await openMcpExtension({ ...server, program }, signal), args, hasProfile };
  }

  async #takeProfile(): Promise<boolean> {
    const key = extensionKey(this.#record);
    const holder = holders.get(key);
    const isOther = holder !== undefined && holder !== this;
    if (isOther && !holder.#turn?.aborted) return false;
    holders.set(key, this);
    if (isOther) await holder.close();
    return true;
  }

  /** A later call starts the browser again. */
  close(): Promise<void> {
    const started = this.#started;
    this.#started = undefined;
    if (started) this.#closed = this.#end(started).catch(() => undefined);
    return this.#closed;
  }

  async #end(started: Promise<Started>): Promise<void> {
    const key = extensionKey(this.#record);
    try {
      await (await started).source.close();
    } finally {
      if (!this.#started && holders.get(key) === this) holders.delete(key);
    }
  }
}

function withNotes(outcome: ToolOutcome, ...notes: string[]): ToolOutcome {
  return { ...outcome, content: [...outcome.content, ...notes.map(text)] };
}
