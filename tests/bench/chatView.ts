/**
 * How smoothly a conversation is drawn: a long answer that streams into a long session, a long
 * session that opens, keys pressed meanwhile. Each figure stands beside the same text on a bare page
 * of the same Chromium build. Prints one JSON line for each figure.
 *
 *   BUILD_FOLDER=dist node tests/bench/chatView.ts
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { chromium, type Page } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { signIn, startApplication } from '../journeys/application.ts';
import { shownChat, sidePanel } from '../journeys/workspaceChat.ts';
import { inTime, median, report } from '../measures.ts';
import { measureScrolling, timeUntilShown, watchKeys } from '../pageTimes.ts';

const SECTIONS = 100;
const CHUNK_LENGTH = 20;
const CHUNKS_PER_SECOND = 200;
/** A growing text is drawn at other intervals, so that keys meet each part of one. */
const KEY_PAUSE_MS = 430;
const QUESTION = 'Say the long answer';
const LAST_LINE = 'The answer ends here.';

const repeat = (count: number, lines: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => lines(index)).join('\n');

/** Code as models write it: each language has colours of its own to load, and some blocks are long. */
const listings: [language: string, code: (index: number) => string][] = [
  [
    'ts',
    (index) => `export function margin${index}(income: number, cost: number): number {
  // Costs without income have no margin.
  if (income === 0) return 0;
  const value = (income - cost) / income;
  return Math.round(value * 1_000) / 1_000;
}`,
  ],
  ['bash', (index) => `grep -c "shop-${index}" ledger/*.csv | sort -t: -k2 -n`],
  [
    'python',
    () =>
      repeat(
        10,
        (shop) => `def margin_${shop}(rows):
    """门店 ${shop} 的毛利率"""
    return sum(r.income - r.cost for r in rows) / max(1, len(rows))
`,
      ),
  ],
  [
    'sql',
    (index) => `SELECT shop, SUM(income - cost) / SUM(income) AS margin
FROM ledger WHERE week = ${index} GROUP BY shop;`,
  ],
  ['json', () => `[\n${repeat(12, (shop) => `  { "shop": "门店 ${shop}", "open": true },`)}\n]`],
];

/** Some forty lines with everything that an answer may hold. */
function section(index: number, [language, code] = listings[index % listings.length]!): string {
  const rows = [1, 2, 3, 4, 5].map((row) => `| Shop ${index}.${row} | ${row * 7.5}% | −${row} |`);
  return `## Part ${index}

The margin of part ${index} fell by **4.1 points**, mostly in \`shop-${index}\`, see [the report][${index}].

第 ${index} 周的毛利率下降了 **4.1 个百分点**，主要原因是华东三家门店的采购成本被重复入账。剔除这部分之后，实际降幅约为 0.8 个百分点，与往年同期的促销影响相当；建议先核对发票，再决定是否调整售价。

- first the costs were booked twice
- then *nobody* looked at them
- at last somebody did

| Shop | Margin | Change |
|---|---:|---:|
${rows.join('\n')}

\`\`\`${language}
${code(index)}
\`\`\`

$$
m_{${index}} = \\frac{i - c}{i}
$$
`;
}

const answer = `${Array.from({ length: SECTIONS }, (_, index) => section(index + 1)).join('\n')}
${LAST_LINE}`;

const codeLines = Array.from({ length: 3_000 }, (_, line) => `const m${line} = margin(${line});`);
/** This is as long, but its only block stays open to the end. */
const program = `\`\`\`ts\n${codeLines.join('\n')}\n\`\`\`\n\n${LAST_LINE}`;

function conversation(length: number): { role: string; text: string }[] {
  return Array.from({ length }, (_, index) =>
    index % 2
      ? { role: 'assistant', text: section(index, listings[0]) }
      : { role: 'user', text: `Question ${index}: why did the margin fall in week ${index % 52}?` },
  );
}

/** A model that says the long answer piece by piece, as a fast provider would. */
async function startModel() {
  const event = (delta: object, finish: string | null = null) =>
    `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`;
  const model = { answer, chunkLength: CHUNK_LENGTH };
  const server = createServer((request, response) => {
    let question = '';
    request.on('data', (data) => (question += String(data)));
    request.on('end', () => {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' });
      // The agent also asks the model for a title of the session.
      if (!question.includes(QUESTION)) {
        response.end(`${event({ content: 'Title' })}${event({}, 'stop')}data: [DONE]\n\n`);
        return;
      }
      const start = performance.now();
      // Longer pieces come more rarely: the text always takes the same time.
      const rate = (CHUNKS_PER_SECOND * CHUNK_LENGTH) / model.chunkLength;
      let sent = 0;
      const timer = setInterval(() => {
        const due = Math.ceil(((performance.now() - start) * rate) / 1_000);
        for (; sent < due && sent * model.chunkLength < model.answer.length; sent += 1) {
          const at = sent * model.chunkLength;
          response.write(event({ content: model.answer.slice(at, at + model.chunkLength) }));
        }
        if (sent * model.chunkLength < model.answer.length) return;
        clearInterval(timer);
        response.end(`${event({}, 'stop')}data: [DONE]\n\n`);
      }, 5);
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('No port');
  return Object.assign(model, {
    url: `http://127.0.0.1:${address.port}`,
    stop: () => server.close(),
  });
}

interface Course {
  /** Milliseconds between the frames. */
  frames: number[];
  /** How many frames after each press of a key its letter was painted. */
  keys: number[];
}

/** Notes every frame of a page. */
function watchFrames(): void {
  const course: Pick<Course, 'frames'> = { frames: [] };
  const state = { last: 0, on: true };
  Object.assign(window, { course, courseState: state });
  const look = (now: number) => {
    if (state.last) course.frames.push(now - state.last);
    state.last = now;
    if (state.on) requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

function endWatch(): Course {
  const { course, courseState, keyFrames } = window as unknown as {
    course: Pick<Course, 'frames'>;
    courseState: { on: boolean };
    keyFrames: number[];
  };
  courseState.on = false;
  return { ...course, keys: keyFrames };
}

interface Measured extends Course {
  /** Processor time of the page's main thread in seconds. */
  mainThread: number;
  /** Megabytes of objects that the work left behind. */
  memory: number;
}

/** Presses keys in the text box while `work` goes on. */
async function measureCourse(page: Page, work: () => Promise<unknown>): Promise<Measured> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const read = async (name: string) => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find((metric) => metric.name === name)?.value ?? NaN;
  };
  const readMemory = async () => {
    await session.send('HeapProfiler.collectGarbage');
    return (await read('JSHeapUsedSize')) / 1_048_576;
  };
  const memoryBefore = await readMemory();
  await page.evaluate(watchKeys);
  await page.evaluate(watchFrames);
  const before = await read('TaskDuration');
  let isOver = false;
  let presses = 0;
  const typing = async () => {
    while (!isOver) {
      await page.waitForTimeout(KEY_PAUSE_MS);
      await page.keyboard.press('a');
      presses += 1;
    }
    await page.waitForTimeout(KEY_PAUSE_MS);
  };
  await Promise.all([typing(), work().finally(() => (isOver = true))]);
  const mainThread = (await read('TaskDuration')) - before;
  const course = await page.evaluate(endWatch);
  if (course.keys.length < presses) throw new Error('Some keys did not reach the text box.');
  const memory = (await readMemory()) - memoryBefore;
  await session.detach();
  return { ...course, mainThread, memory };
}

/** The same text without anything around it, on a page that follows its end once a frame. */
async function measureBarePage() {
  const browser = await chromium.launch({
    executablePath: process.env['CHROMIUM'] ?? '/usr/bin/chromium',
  });
  const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await page.setContent('<!doctype html><textarea autofocus></textarea><main></main>');
  await page.addStyleTag({
    content: 'main { height: 600px; overflow: auto; white-space: pre-wrap }',
  });
  const open = (messages: { text: string }[]) =>
    page.evaluate(async (texts) => {
      const main = document.querySelector('main')!;
      const start = performance.now();
      main.replaceChildren(
        ...texts.map(({ text }) => {
          const message = document.createElement('p');
          message.textContent = text;
          return message;
        }),
      );
      main.scrollTop = main.scrollHeight;
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
      return performance.now() - start;
    }, messages);
  const opening = await open(conversation(2_000));
  await open(conversation(1_000));
  await page.focus('textarea');
  const course = await measureCourse(page, () =>
    page.evaluate(
      async ([text, length, rate]) => {
        const main = document.querySelector('main')!;
        const message = document.createElement('p');
        main.append(message);
        const start = performance.now();
        let sent = 0;
        const follow = () => {
          main.scrollTop = main.scrollHeight;
          if (sent * length < text.length) requestAnimationFrame(follow);
        };
        follow();
        await new Promise<void>((done) => {
          const timer = setInterval(() => {
            const due = Math.ceil(((performance.now() - start) * rate) / 1_000);
            for (; sent < due; sent += 1)
              message.append(text.slice(sent * length, (sent + 1) * length));
            if (sent * length < text.length) return;
            clearInterval(timer);
            done();
          }, 5);
        });
      },
      [answer, CHUNK_LENGTH, CHUNKS_PER_SECOND] as const,
    ),
  );
  await browser.close();
  return { ...course, opening };
}

async function importSession(agent: AgentWindow, provider: string, length: number) {
  const record = {
    name: `${length} messages`,
    working_dir: tmpdir(),
    provider_name: provider,
    model_config: { model_name: 'bench' },
    conversation: conversation(length).map(({ role, text }, index) => ({
      role,
      created: 1_790_000_000 + index,
      content: [{ type: 'text', text }],
    })),
  };
  const imported = agent.nimbrel.sessionImport_unstable({ input: JSON.stringify(record) });
  return (await inTime('the agent server to take a session', imported)).sessionId;
}

/** Opens a session as a click in the sidebar does, and waits until its last message is painted. */
function openSession(page: Page, sessionId: string, lastText: string): Promise<number> {
  const opening = page.evaluate(
    async ([id, text]) => {
      // Searching the page takes time of its own, so it waits until there is something to find.
      const isLoaded = new Promise<void>((done) => {
        addEventListener('session-status-update', function listen(event) {
          const { sessionId: of, messageCount } = (event as CustomEvent).detail;
          if (of !== id || messageCount === 0) return;
          removeEventListener('session-status-update', listen);
          done();
        });
      });
      const start = performance.now();
      location.hash = `#/pair?resumeSessionId=${id}`;
      await isLoaded;
      const isShown = () => {
        const view = document.querySelector(`[data-session-id="${id}"]`);
        const last = [...(view?.querySelectorAll('.ov-piece') ?? [])].at(-1);
        const bottom = last?.getBoundingClientRect().bottom ?? 0;
        return last?.textContent.includes(text) && bottom > 0 && bottom < innerHeight;
      };
      while (!isShown()) await new Promise((done) => requestAnimationFrame(done));
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
      return performance.now() - start;
    },
    [sessionId, lastText] as const,
  );
  return inTime(`the message with "${lastText}"`, opening);
}

/** Sends the question that is in the text box, and waits until its answer has ended. */
async function streamAnswer(page: Page): Promise<void> {
  // Looking for the last line would itself take more of the page than the answer.
  const isOver = page.evaluate(
    () =>
      new Promise<void>((done) => {
        let hasBegun = false;
        addEventListener('session-status-update', (event) => {
          const isStreaming =
            event instanceof CustomEvent && event.detail.streamState === 'streaming';
          if (hasBegun && !isStreaming) done();
          hasBegun ||= isStreaming;
        });
      }),
  );
  await page.keyboard.press('Enter');
  await inTime('the end of the answer', isOver);
}

/** The answer behind so many earlier messages; all that searches the page happens before or after. */
async function measureAnswer(
  page: Page,
  sessionId: string,
  lastText: string,
  prepare?: () => Promise<void>,
): Promise<Measured> {
  await openSession(page, sessionId, lastText);
  await prepare?.();
  const chat = shownChat(page);
  await chat.getByRole('textbox', { name: '消息' }).fill(QUESTION);
  await page.waitForTimeout(2_000);
  const course = await measureCourse(page, () => streamAnswer(page));
  await chat.getByRole('article').getByText(LAST_LINE).waitFor();
  return course;
}

/** Shares the chat on screen with the phone; its panel stays open, as does the sending of new texts. */
async function shareWithPhone(page: Page): Promise<void> {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const panel = page.getByRole('complementary', { name: '共享到手机' });
  // Asked for the names of thousands of boxes, the page would stand still for seconds.
  const box = (text: string) => panel.locator('label', { hasText: text }).first();
  const open = async () => {
    await shownChat(page).getByRole('button', { name: '会话操作' }).click();
    return page.getByRole('menuitem', { name: '共享到手机' });
  };
  await (await open()).click();
  await button('绑定这台电脑').click();
  await button('确认').click();
  await panel.getByRole('region', { name: '选择文字' }).waitFor();
  await button('收起共享面板').click();

  const entry = await open();
  const rows = '[aria-label="选择文字"]';
  const opening = await timeUntilShown(page, () => entry.click(), 'click', rows, 'Question 0');
  report('phone panel, opening', opening, 'ms', { goal: 300 });
  const tick = () => box('Question 0').click();
  const ticking = await timeUntilShown(page, tick, 'click', rows, '已选 1 条');
  report('phone panel, ticking a message', ticking, 'ms', { goal: 100 });
  report('phone panel, longest frame while scrolling', await measureScrolling(page, rows), 'ms', {
    goal: 50,
  });

  await panel.getByRole('combobox', { name: '授权范围' }).click();
  await page.getByRole('option', { name: '双向同步' }).click();
  for (const text of ['自动同步后续文字', '我确认这条会话']) await box(text).check();
  await button('确认共享到手机').click();
  await button('确认').click();
  await panel.getByRole('region', { name: '当前共享' }).waitFor();
}

const slowShare = ({ frames }: Course): number =>
  (frames.filter((time) => time > 50).length / frames.length) * 100;

const duration = ({ frames }: Course): number =>
  frames.reduce((sum, time) => sum + time, 0) / 1_000;

const bare = await measureBarePage();
const model = await startModel();
const application = await startApplication();
try {
  const { page } = application;
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(application, page);
  const agent = await AgentWindow.openBeside(page);
  const providerId = await agent.addProvider('Bench', model.url, 'bench');

  const openings: number[] = [];
  const lastText = `Part ${1_999}`;
  for (let round = 0; round < 5; round += 1) {
    const sessionId = await importSession(agent, providerId, 2_000);
    openings.push(await openSession(page, sessionId, lastText));
    await page.waitForTimeout(1_000);
  }
  report('opening 2000 messages', median(openings), 'ms', {
    reference: bare.opening,
    goal: 'under 300 ms',
  });
  report('the first of them, with nothing loaded yet', openings[0] ?? NaN, 'ms', {
    reference: bare.opening,
  });

  // First in a quarter of the pieces, which must not take less memory than the many.
  model.chunkLength = CHUNK_LENGTH * 4;
  const lastAnswer = `Part ${999}`;
  const first = await importSession(agent, providerId, 1_000);
  const fewer = await measureAnswer(page, first, lastAnswer);
  model.chunkLength = CHUNK_LENGTH;
  const second = await importSession(agent, providerId, 1_000);
  const course = await measureAnswer(page, second, lastAnswer);
  const [longest, bareLongest] = [Math.max(...course.frames), Math.max(...bare.frames)];
  report('longest frame', longest, 'ms', { reference: bareLongest, goal: 50 });
  report('frames over 50 ms', slowShare(course), '%', { reference: slowShare(bare), goal: 0 });
  // A view that fell behind, or an answer that came slowly, would spread its work over more time.
  report('from the question to the end of the answer', duration(course), 's', {
    reference: duration(bare),
  });
  report('main thread', course.mainThread, 's', {
    reference: bare.mainThread,
    goal: 'at most 1.5 times the bare page',
  });
  report('frames until a key shows', Math.max(...course.keys), 'frames', {
    reference: Math.max(...bare.keys),
    goal: 2,
  });
  report('memory, beside a quarter of the chunks', course.memory, 'MB', {
    reference: fewer.memory,
    goal: 'the same, give or take a tenth',
  });

  const beside = await importSession(agent, providerId, 1_000);
  const withPanel = await measureAnswer(page, beside, lastAnswer, async () => {
    await shownChat(page).getByRole('button', { name: '文件与浏览器' }).click();
    const file = { name: 'report.md', mimeType: 'text/markdown', buffer: Buffer.from(answer) };
    await sidePanel(page).locator('input[type=file]').setInputFiles(file);
    await sidePanel(page).getByText(LAST_LINE).waitFor();
  });
  const asBefore = 'as without the panel';
  report('longest frame, beside a long document', Math.max(...withPanel.frames), 'ms', {
    reference: longest,
    goal: asBefore,
  });
  report('main thread, beside a long document', withPanel.mainThread, 's', {
    reference: course.mainThread,
    goal: asBefore,
  });
  report(
    'frames until a key shows, beside a long document',
    Math.max(...withPanel.keys),
    'frames',
    { reference: Math.max(...course.keys), goal: 2 },
  );

  const shared = await importSession(agent, providerId, 2_000);
  const withPhone = await measureAnswer(page, shared, lastText, () => shareWithPhone(page));
  const asUnshared = 'as with half the messages, unshared';
  report('longest frame, shared with the phone', Math.max(...withPhone.frames), 'ms', {
    reference: longest,
    goal: asUnshared,
  });
  report('main thread, shared with the phone', withPhone.mainThread, 's', {
    reference: course.mainThread,
    goal: asUnshared,
  });
  report('frames until a key shows, shared with the phone', Math.max(...withPhone.keys), 'frames', {
    reference: Math.max(...course.keys),
    goal: 2,
  });
  await page.getByRole('button', { name: '收起共享面板' }).click();

  model.answer = program;
  const third = await importSession(agent, providerId, 1_000);
  const { frames } = await measureAnswer(page, third, lastAnswer);
  report('longest frame, all 3000 lines in one code block', Math.max(...frames), 'ms', {
    reference: bareLongest,
    goal: 50,
  });
  agent.close();
} finally {
  await application.stop();
  model.stop();
}
process.exit(0);
