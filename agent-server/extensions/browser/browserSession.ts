import { mkdir } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { dataRoot } from '../../config/dataRoot.ts';
import { extensionKey, extensionName } from '../../config/records.ts';
import type {
  ConfigStore,
  Description,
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
  compare,
  KEEPS_CHANGING,
  requireMarks,
  type Sight,
  sightOf,
  tell,
  UNKNOWN_SITE,
} from './question.ts';
import {
  isMark,
  type Look,
  readEvents,
  readSnapshot,
  readTabs,
  targetsOf,
  tiedTo,
  withoutTie,
} from './seenElements.ts';

/** A browser writes its sign-ins down only when it gets the time to close. */
const CLOSE_LIMIT_MS = 15_000;
const OUTPUT_LIMIT_BYTES = 500_000_000;
const WITHOUT_PROFILE = '另一个任务正在使用浏览器，所以这里另开了一个窗口，其中没有已保存的登录。';

/** A page that answers nothing meanwhile may lead to any site, so nothing goes on without its name. */
const SITE_LIMIT_MS = 60_000;
/** How long a question waits to hear what the call acts on. */
const LOOK_LIMIT_MS = 2_000;
/** Once the user was asked, a busy page gets longer: the call would wait for it too. */
const SECOND_LOOK_LIMIT_MS = 10_000;

/** Prices and the like change at least this often. */
const CHANGE_MS = 1_000;

/** Pages offer no tools of their own, and what they say is not written down after each step. */
const OWN_ARGUMENTS = [
  '--no-webmcp',
  '--snapshot-mode=none',
  '--codegen=none',
  '--file-paths=absolute',
  `--output-max-size=${OUTPUT_LIMIT_BYTES}`,
  `--init-page=${fileURLToPath(new URL(`keepToSite${extname(import.meta.url)}`, import.meta.url))}`,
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
  /** What the model has read just before, and nothing once it has acted. */
  #seenByModel: Look = {};
  /** The snapshot for a question. Of a large page it goes on when nobody waits for it any more. */
  #snapshot: Promise<string> | undefined;
  /** The site on which the user has allowed a call, found by the arguments of that call. */
  readonly #allowedOn = new WeakMap<JsonObject, string>();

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
    const site = this.#allowedOn.get(input);
    const told = await source.call(name, site ? tiedTo(site, input) : input, context);
    const plain = withoutTie(textOf(told));
    const outcome = told.failed && plain !== textOf(told) ? failure(plain) : told;
    if (hasProfile && isProfileInUse(outcome)) {
      // A chat of another window uses the profile.
      if (this.#started === starting) await this.close();
      await this.#start(context, false);
      return withNotes(await this.call(name, input, context), WITHOUT_PROFILE);
    }
    if (foundNoBrowser(outcome)) {
      await this.close();
      return failure(explainMissingBrowser(args));
    }
    const isRead = name.endsWith('__browser_snapshot') && !outcome.failed;
    this.#seenByModel = isRead ? readSnapshot(textOf(outcome)) : {};
    const whole = await completed(outcome, name, input, context.workingDir);
    const notes = [...(isFirst && !hasProfile ? [WITHOUT_PROFILE] : []), ...this.#events.splice(0)];
    return withNotes(whole, ...notes);
  }

  /**
   * Tells where and on what a call would act. The model says so in words of its own, which a page may
   * have given it. Fails when a mark leads nowhere any more, as the call would, and on a page that the
   * browser does not name.
   */
  async describe(input: JsonObject): Promise<Description> {
    const look = await this.#look(targetsOf(input).some(isMark), LOOK_LIMIT_MS);
    requireMarks(look, input);
    const sight = sightOf(look, input);
    const { page = sight.page, elements } = sightOf(this.#seenByModel, input);
    const isChanging = compare({ ...sight, page, elements }, sight) === 'changed';
    const question = this.#question(input, sight, isChanging);
    return isChanging ? renewSoon(question) : question;
  }

  /** `hasChanged`: since the model has read the page, or since the user was first asked. */
  #question(input: JsonObject, asked: Sight, hasChanged: boolean): Description {
    const question: Description = {
      text: tell(asked),
      renew: async () => {
        // A snapshot that began before the answer tells nothing of now.
        this.#snapshot = undefined;
        const hasNames = asked.elements.some(({ found }) => found !== undefined);
        const look = await this.#look(hasNames, SECOND_LOOK_LIMIT_MS);
        requireMarks(look, input);
        const now = sightOf(look, input);
        const change = compare(asked, now);
        if (change === 'same') {
          if (now.page) this.#allowedOn.set(input, now.page);
          return question;
        }
        // Another site is always asked about.
        const isSamePage = now.page === asked.page;
        if (change === 'changed' && hasChanged && isSamePage) throw new Error(KEEPS_CHANGING);
        const next = this.#question(input, now, hasChanged || change === 'changed');
        return change === 'changed' && !hasChanged ? renewSoon(next) : next;
      },
    };
    return question;
  }

  async #ask(tool: string, input: JsonObject): Promise<string> {
    const { signal } = new AbortController();
    const context = { sessionId: '', workingDir: '', signal, notify: () => {} };
    const name = `${extensionName(this.#record)}__${tool}`;
    const outcome = await (await this.#started)?.source.call(name, input, context);
    if (!outcome) return '';
    this.#events.push(...readEvents(textOf(outcome)));
    return outcome.failed ? '' : textOf(outcome);
  }

  /**
   * Each tab has marks of its own, which are alike: what the model has read may be another one's. The
   * tabs come first: a large page takes long to read, and answers nothing meanwhile.
   */
  async #look(withTree: boolean, limitMs: number): Promise<Look> {
    const started = await this.#started?.catch(() => undefined);
    if (!started) return {};
    const listTabs = () => this.#ask('browser_tabs', { action: 'list' });
    // A popup that closes meanwhile breaks the list off.
    const list = listTabs().then((text) => text || listTabs());
    const tooLate = sleep(SITE_LIMIT_MS, '', { ref: false });
    const tabs = readTabs(await Promise.race([list, tooLate]));
    if (tabs.page && !withTree) return tabs;
    // The calls of an answer ask all at once. An open dialog or file chooser hides the page.
    const ended = () => (this.#snapshot = undefined);
    this.#snapshot ??= this.#ask('browser_snapshot', {}).finally(ended);
    const late = tabs.page ? sleep(limitMs, '', { ref: false }) : tooLate;
    const look = { ...tabs, ...readSnapshot(await Promise.race([this.#snapshot, late])) };
    if (!look.page) throw new Error(UNKNOWN_SITE);
    return look;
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

/** Nobody is asked about a text that never stands still. */
async function renewSoon(question: Description): Promise<Description> {
  await sleep(CHANGE_MS);
  return question.renew();
}

function withNotes(outcome: ToolOutcome, ...notes: string[]): ToolOutcome {
  return { ...outcome, content: [...outcome.content, ...notes.map(text)] };
}
