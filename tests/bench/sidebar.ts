/**
 * What thousands of sessions cost the user: until the sidebar can be used, while it and the history
 * scroll, until a search answers, and with each thing done to a session. The references are the same
 * with ten sessions. Prints one JSON line for each figure.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { Database, databasePath } from '../../agent-server/sessions/database.ts';
import type { Message } from '../../agent-server/sessions/messages.ts';
import { SessionStore } from '../../agent-server/sessions/sessionStore.ts';
import { type Application, signIn, startApplication } from '../journeys/application.ts';
import { inTime, median, report } from '../measures.ts';
import { measureScrolling, timeUntilShown } from '../pageTimes.ts';

const FEW = 10;
const MANY = 10_000;
const ROUNDS = 7;
const STARTS = 5;
const PROJECTS = 12;
/** How long the search waits for the next key before it asks. */
const TYPING_PAUSE_MS = 180;
const HOUR_MS = 3_600_000;

/** Adds sessions of a few messages each to those that the agent has, older ones with each. */
async function addSessions({ folder, page }: Application, from: number, to: number): Promise<void> {
  const database = new Database(databasePath(join(folder, 'config', 'Orvane', 'agent')));
  const store = new SessionStore(database);
  // Mode, provider and model are copied from a session that exists already, so one has to be
  // started in the window before this is called.
  const [known] = store.list({ types: ['user'], limit: 1 }).sessions;
  if (!known) throw new Error('There is no session to learn the model from.');
  const { mode, provider, model } = known;
  const groups: Record<string, string> = {};
  // The upper bound is excluded, so calls with 1 to 10 and 10 to 10,000 join without a gap or a
  // double. The session started by hand takes the place of index 0, which makes the totals 10 and
  // 10,000.
  for (let index = from; index < to; index += 1) {
    const workingDir = join(folder, `project-${index % PROJECTS}`);
    mkdirSync(workingDir, { recursive: true });
    // One hour older with each index: session 24 was last used a day ago. Low indexes therefore
    // are the newest of the added sessions.
    const updatedAt = Date.now() - index * HOUR_MS;
    // Messages carry seconds, while the session's times are in milliseconds. The four messages lie
    // 4, 3, 2 and 1 seconds before the session's last use.
    const created = Math.floor(updatedAt / 1_000);
    const messages = Array.from({ length: 4 }, (_, place): Message => ({
      id: `message-${index}-${place}`,
      role: place % 2 ? 'assistant' : 'user',
      created: created - 4 + place,
      parts: [{ type: 'text', text: `Why did the margin of shop ${index} fall in week ${place}?` }],
      metadata: { userVisible: true, agentVisible: true },
    }));
    const times = { createdAt: updatedAt, updatedAt };
    const { id } = store.import(
      { workingDir, type: 'user', mode, provider, model, name: `Shop ${index}`, ...times },
      messages,
    );
    groups[id] = workingDir;
  }
  database.close();
  // The window remembers the group of each session that was started in it.
  await page.evaluate((sessionGroups) => {
    localStorage.setItem('orvane-sidebar-v1', JSON.stringify({ sessionGroups }));
  }, groups);
}

/**
 * Measures until the first session stands in the sidebar, from the moment the first window shows
 * anything. Where the watching begins too late, the figure is too high, never too low.
 */
async function measureStarts(application: Application): Promise<number> {
  const starts: number[] = [];
  for (let round = 0; round < STARTS; round += 1) {
    await application.restart();
    const { page } = application;
    // Returns as soon as the navigation is committed, without waiting for the page to load, so
    // that the watching begins as early as it can.
    await page.waitForURL(/index\.html/, { waitUntil: 'commit' });
    const start = page.evaluate(async (row) => {
      while (!document.querySelector(row)) await new Promise((done) => requestAnimationFrame(done));
      // The row is in the document now but perhaps not drawn. A timeout set within a frame's
      // callback runs after that callback, which leaves room for the frame to be painted first.
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
      const [paint] = performance.getEntriesByName('first-paint');
      // Both values count from the start of the navigation: a first paint at 120 ms and a row at
      // 410 ms give 290 ms. Without a paint entry the whole time since the navigation counts.
      return performance.now() - (paint?.startTime ?? 0);
    }, ROW);
    starts.push(await inTime('the first session in the sidebar', start));
  }
  return median(starts);
}

/**
 * Handed to the page as an argument above, because a function run there can't see this module's
 * constants.
 */
const ROW = 'section[aria-label="会话"] li';
/**
 * Leaves out conversations that are in the document but hidden, so that their text can't end a
 * timing.
 */
const CONVERSATION = '[data-session-id]:not([hidden])';

async function measureSearch(page: Page, name: string): Promise<number> {
  await page.getByRole('button', { name: '搜索会话' }).click();
  await page.getByRole('dialog').getByRole('listitem').first().waitFor();
  const field = page.getByRole('textbox', { name: '搜索会话' });
  // Fills in the whole name at once, so a single pause of the search lies in the measured time and
  // is taken off below: 230 ms measured become 50 ms.
  const type = () => field.fill(name);
  const time = await timeUntilShown(page, type, 'input', '[role="dialog"] li:only-child', name);
  await page.keyboard.press('Escape');
  return time - TYPING_PAUSE_MS;
}

/** Opens, renames and uses a session that the window has not shown before. */
async function measureSession(page: Page, index: number) {
  // Exact, because "Shop 5" is also the beginning of "Shop 50". The space at the end of the text
  // below does the same for the messages.
  const row = page.locator(ROW).getByText(`Shop ${index}`, { exact: true });
  const text = `margin of shop ${index} `;
  const opened = await timeUntilShown(page, () => row.click(), 'click', CONVERSATION, text);
  // Gives work that the opening has set off time to end, so that it doesn't fall into the next
  // figure.
  await page.waitForTimeout(700);

  // From here on the row is about to lose its old name. The locator searches anew on each use and
  // would no longer find it, so the renamed row is looked up by its new text.
  await row.dblclick();
  await page.keyboard.type(`Branch ${index}`);
  const enter = () => page.keyboard.press('Enter');
  const renamed = await timeUntilShown(page, enter, 'keydown', ROW, `Branch ${index}`);
  await page.waitForTimeout(700);

  // Filling also moves the focus to the text box, so the shared enter function now sends the
  // message instead of confirming a name.
  await page.locator(CONVERSATION).getByRole('textbox', { name: '消息' }).fill('Hello');
  const answer = '我是内置演示模型';
  const answered = await timeUntilShown(page, enter, 'keydown', CONVERSATION, answer);
  return { opened, renamed, answered };
}

/**
 * The starts come first, since each replaces the window that the other measurements use. The
 * unused sessions must not have been passed before: measureSession renames them and writes to
 * them, so a second visit would not find the old name.
 */
async function measureAll(application: Application, count: number, unused: readonly number[]) {
  const start = await measureStarts(application);
  const { page } = application;
  await page.setViewportSize({ width: 1280, height: 800 });
  const searches: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Counts down from the highest number because the search has to leave a single row. With
    // 10,000 sessions "Shop 9999" fits one title, while "Shop 1" would fit many.
    searches.push(await measureSearch(page, `Shop ${count - 1 - round}`));
  }
  const sidebar = await measureScrolling(page, 'aside');
  await page.getByRole('button', { name: '会话历史' }).click();
  await page.locator('main li').first().waitFor();
  const history = await measureScrolling(page, 'main');
  const sessions = [];
  // One after another, as they all share one window and its keyboard focus.
  for (const index of unused) sessions.push(await measureSession(page, index));
  return {
    start,
    search: median(searches),
    sidebar,
    history,
    opened: median(sessions.map(({ opened }) => opened)),
    renamed: median(sessions.map(({ renamed }) => renamed)),
    answered: median(sessions.map(({ answered }) => answered)),
  };
}

const application = await startApplication();
try {
  await signIn(application, application.page);
  // Creates the session from which addSessions learns the model. It is also the first of the ten.
  const box = application.page.getByRole('textbox', { name: '消息' });
  await box.fill('Hello');
  await box.press('Enter');
  await application.page.locator(ROW).getByText('Hello').waitFor();
  await application.page.waitForTimeout(2_000);

  await addSessions(application, 1, FEW);
  const few = await measureAll(application, FEW, [1, 2, 3, 4]);
  await addSessions(application, FEW, MANY);
  // Sessions 5 to 8 are still untouched; 1 to 4 were renamed and answered in the run with few.
  const many = await measureAll(application, MANY, [5, 6, 7, 8]);

  const figures: [keyof typeof few, string, string][] = [
    ['start', 'sidebar usable after the window shows', 'at most 300 ms'],
    ['search', 'search by title answered', 'at most 100 ms'],
    ['sidebar', 'longest frame while the sidebar scrolls', 'at most 50 ms'],
    ['history', 'longest frame while the history scrolls', 'at most 50 ms'],
    ['opened', 'opening a session', 'as with ten sessions'],
    ['renamed', 'renaming a session', 'as with ten sessions'],
    ['answered', 'a message until its answer begins', 'as with ten sessions'],
  ];
  for (const [key, name, goal] of figures) {
    report(name, many[key], 'ms', { reference: few[key], goal });
  }
} finally {
  await application.stop();
}
process.exit(0);
