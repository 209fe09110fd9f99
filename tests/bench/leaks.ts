/**
 * What the window, the core and the agent server still hold after things were opened and closed 200
 * times, each kind by itself, so that a leak has a name. Everything was open a few times before the
 * first look, and garbage is collected before each. Prints one JSON line for each figure.
 *
 *   BUILD_FOLDER=dist node tests/bench/leaks.ts screens library     (only this kind, only this one)
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CDPSession, Page } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { send } from '../journeys/application.ts';
import { shownChat, startWorkspaceChat } from '../journeys/workspaceChat.ts';
import { inTime, report } from '../measures.ts';
import { officeFile } from '../officeFiles.ts';
import { smallPdf } from '../smallPdf.ts';

const ROUNDS = 200;
/** These are more than the chats that a window keeps alive, and each screen comes twice. */
const WARM_UP = 24;
const MESSAGES = 40;
/** Once nothing was drawn for this long, what was opened is there. */
const QUIET_MS = 80;
const LONGEST_WAIT_MS = 20_000;
const CHAT = '[data-session-id]:not([hidden])';

type Ask = (method: string) => Promise<Record<string, unknown>>;

/** Each Node process writes here, under the name of its program, where its inspector listens. */
const addresses = mkdtempSync(join(tmpdir(), 'orvane-inspectors-'));
const writeAddress = `
  import { writeFileSync } from 'node:fs';
  import { url } from 'node:inspector';
  import { basename, join } from 'node:path';
  const name = basename(process.argv[1] ?? '');
  try { writeFileSync(join(${JSON.stringify(addresses)}, name), url(), { flag: 'wx' }); } catch {}
`;
const inspected = `--inspect=127.0.0.1:0 --import=data:text/javascript,${encodeURIComponent(writeAddress)}`;

/** Speaks to the inspector of a Node process. */
async function inspect(program: string): Promise<Ask> {
  const socket = new WebSocket(readFileSync(join(addresses, program), 'utf8'));
  const opened = new Promise((resolve) => socket.addEventListener('open', resolve, { once: true }));
  await inTime(`the inspector of ${program}`, opened);
  let lastId = 0;
  return (method) => {
    const answered = new Promise<Record<string, unknown>>((resolve) => {
      const id = (lastId += 1);
      socket.addEventListener('message', function listen({ data }) {
        const answer = JSON.parse(String(data));
        if (answer.id !== id) return;
        socket.removeEventListener('message', listen);
        resolve(answer.result);
      });
      socket.send(JSON.stringify({ id, method }));
    });
    return inTime(`${program} to answer ${method}`, answered);
  };
}

/** Megabytes of objects that something still refers to. */
async function measureHeap(ask: Ask): Promise<number> {
  // What waits for a finalizer goes with the second collection.
  for (let time = 0; time < 2; time += 1) await ask('HeapProfiler.collectGarbage');
  const { usedSize, backingStorageSize = 0 } = await ask('Runtime.getHeapUsage');
  return (Number(usedSize) + Number(backingStorageSize)) / 1_048_576;
}

async function countInWindow(devTools: CDPSession, name: string): Promise<number> {
  const { metrics } = await devTools.send('Performance.getMetrics');
  return metrics.find((metric) => metric.name === name)?.value ?? NaN;
}

/** Something to press, by its selector and the beginning of its name, or the address of a screen. */
type Target = readonly [selector: string, name?: string] | `#/${string}`;

/**
 * Goes there as soon as that is possible, and waits until `sight` shows and nothing more is drawn. All
 * inside the window, since each question to it would take as long as the screens themselves.
 */
function go(page: Page, target: Target, sight = 'body'): Promise<void> {
  return page.evaluate(
    async ({ to, wanted, quiet, longest }) => {
      const deadline = performance.now() + longest;
      const nextFrame = async () => {
        if (performance.now() > deadline)
          throw new Error(`${String(to)} did not lead to ${wanted}.`);
        await new Promise(requestAnimationFrame);
      };
      const find = (selector: string, name = '') =>
        [...document.querySelectorAll<HTMLElement>(selector)].find((element) => {
          const label = element.ariaLabel ?? element.textContent;
          return element.checkVisibility() && label.trim().startsWith(name);
        });
      let lastChange = performance.now();
      const watcher = new MutationObserver(() => (lastChange = performance.now()));
      watcher.observe(document, { subtree: true, childList: true, characterData: true });
      if (typeof to === 'string') location.hash = to;
      else {
        while (!find(...to)) await nextFrame();
        find(...to)?.click();
      }
      await nextFrame();
      while (!find(wanted) || performance.now() - lastChange < quiet) await nextFrame();
      watcher.disconnect();
    },
    { to: target, wanted: sight, quiet: QUIET_MS, longest: LONGEST_WAIT_MS },
  );
}

const chat = await startWorkspaceChat({ NODE_OPTIONS: inspected });
try {
  const { page } = chat.application;
  const [core, agent] = [await inspect('start.js'), await inspect('nimbrel.mjs')];
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Performance.enable');
  const places: [unit: string, name: string, measure: () => Promise<number>][] = [
    [
      'MB',
      'window',
      () => measureHeap((method) => devTools.send(method as 'Runtime.getHeapUsage')),
    ],
    ['nodes', 'window', () => countInWindow(devTools, 'Nodes')],
    ['listeners', 'window', () => countInWindow(devTools, 'JSEventListeners')],
    ['MB', 'core', () => measureHeap(core)],
    ['MB', 'agent server', () => measureHeap(agent)],
  ];

  /** Each time opens another chat, as in weeks of use. */
  const sessions: string[] = [];
  async function prepareChats(): Promise<void> {
    const importer = await AgentWindow.openBeside(page);
    const conversation = Array.from({ length: MESSAGES }, (_, index) => ({
      role: index % 2 ? 'assistant' : 'user',
      created: 1_790_000_000 + index,
      content: [
        {
          type: 'text',
          text: `第 ${index} 周的毛利率**下降**了。\n\n| 门店 | 毛利率 |\n| --- | ---: |\n| 徐汇店 | 36.4% |\n\n\`\`\`ts\nconst margin = 1 - cost / ${index};\n\`\`\`\n\n${'请先看下面两点。'.repeat(60)}`,
        },
      ],
    }));
    const record = { name: '周报', working_dir: chat.project, conversation };
    const input = JSON.stringify({
      ...record,
      provider_name: chat.providerId,
      model_config: { model_name: 'first-model' },
    });
    while (sessions.length < ROUNDS + WARM_UP) {
      const imported = importer.nimbrel.sessionImport_unstable({ input });
      sessions.push((await inTime('the agent server to take a chat', imported)).sessionId);
    }
    importer.close();
  }

  const files: [kind: string, name: string, content: string | Uint8Array][] = [
    ['Word', 'a.docx', await officeFile('docx')],
    ['sheet', 'b.xlsx', await officeFile('xlsx')],
    ['PDF', 'c.pdf', smallPdf('BT /F1 40 Tf 72 400 Td (Margin) Tj ET', { pages: 5 })],
    [
      'code',
      'd.ts',
      'export const margin = (income: number, cost: number) => 1 - cost / income;\n'.repeat(200),
    ],
  ];
  async function prepareFiles(): Promise<void> {
    await chat.showChat(chat.sessionId);
    if (await page.locator(`${CHAT} [data-chat-file]`).count()) return;
    for (const [, name, content] of files) chat.write(name, content);
    const text = files.map(([, name]) => `[打开 ${name}](${name})`).join('、');
    chat.model.replies.push({ text });
    await send(page, '文件在哪里？');
    await shownChat(page)
      .getByText(/^已处理/)
      .waitFor();
    // What an answer delivers opens by itself.
    await go(page, ['body'], `${CHAT} aside li button`);
    for (const name of ['a.docx', 'b.xlsx', 'c.pdf'])
      await go(page, [`${CHAT} aside button`, `关闭 ${name}`]);
  }
  async function openFile(name: string): Promise<void> {
    const inPanel = `${CHAT} aside `;
    await go(
      page,
      [`${CHAT} [data-chat-file="${name}"]`],
      `${inPanel} :is(h2, canvas, .view-line)`,
    );
    await go(page, [`${inPanel} button`, `关闭 ${name}`]);
  }

  async function openDialog(entry: string): Promise<void> {
    await go(page, ['footer button', '账号菜单'], '[role=menu]');
    await go(page, ['[role=menuitem]', entry], '[role=dialog]');
    await page.keyboard.press('Escape');
    await go(page, ['body'], 'body:not(:has([role=dialog]))');
  }

  const screens = ['skills', 'apps', 'schedules', 'recipes', 'library', 'sessions'];
  const settings = ['models', 'chat', 'sharing', 'prompts', 'keyboard', 'auth', 'app', 'storage'];
  const dialogs =
    'demo 套餐 积分余额 积分加油站 去邀约 迁移会话记录 知识中心 记忆与进化 意见反馈 切换账号 退出登录'.split(
      ' ',
    );
  const goHome = () => go(page, '#/');
  const visit = async (address: string) => {
    await go(page, `#/${address}`);
    await goHome();
  };
  interface Kind {
    name: string;
    prepare: () => Promise<void>;
    items: readonly string[];
    open: (item: string) => Promise<void>;
  }
  const kinds: Kind[] = [
    {
      name: 'chats',
      prepare: prepareChats,
      items: sessions,
      open: async (id) => {
        await go(page, `#/pair?resumeSessionId=${id}`, `${CHAT} .ov-piece`);
        // The beginning is drawn last; a chat left before that would weigh less than others.
        await shownChat(page).getByText('第 0 周').first().waitFor({ state: 'attached' });
      },
    },
    ...files.map(([name, file]) => ({
      name,
      prepare: prepareFiles,
      items: [file],
      open: openFile,
    })),
    { name: 'screens', prepare: goHome, items: screens, open: visit },
    {
      name: 'settings',
      prepare: goHome,
      items: settings,
      open: (section) => visit(`settings?section=${section}`),
    },
    { name: 'dialogs', prepare: goHome, items: dialogs, open: openDialog },
  ];

  const [wantedKind, wantedItem] = process.argv.slice(2);
  for (const { name, prepare, items: all, open } of kinds) {
    if (wantedKind && wantedKind !== name) continue;
    await prepare();
    const items = wantedItem ? [wantedItem] : all;
    const openFrom = async (first: number, count: number) => {
      for (let index = first; index < first + count; index += 1) {
        await open(items[index % items.length]!);
      }
    };
    await openFrom(0, WARM_UP);
    const before: number[] = [];
    for (const [, , measure] of places) before.push(await measure());
    await openFrom(WARM_UP, ROUNDS);
    for (const [index, [unit, place, measure]] of places.entries()) {
      const reference = before[index]!;
      const goal = 'at most 1.1 × as many';
      report(`${name}, ${place}`, await measure(), unit, { reference, goal });
    }
  }
} finally {
  await chat.stop();
  rmSync(addresses, { recursive: true, force: true });
}
process.exit(0);
