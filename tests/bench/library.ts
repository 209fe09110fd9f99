/**
 * How smoothly a library of thousands of files opens, scrolls and is searched: the longest time in
 * which the window draws nothing. The reference is the same with the demo's few files. Prints one
 * JSON line a figure.
 */
import type { Page } from '@playwright/test';
import { type Application, signIn, startApplication } from '../journeys/application.ts';
import { median, report } from '../measures.ts';
import { measureFrames, measureScrolling } from '../pageTimes.ts';

const MANY = 5_000;
const ROUNDS = 5;

async function addFiles({ cloud: { origin, controlKey } }: Application): Promise<void> {
  const reply = await fetch(`${origin}/__control/library-files`, {
    method: 'POST',
    headers: { 'X-Control-Key': controlKey },
    body: JSON.stringify({ username: 'demo', count: MANY }),
  });
  if (!reply.ok) throw new Error(await reply.text());
}

async function openLibrary(page: Page): Promise<void> {
  await page.getByRole('button', { name: '资料库', exact: true }).click();
  await page.locator('tbody tr').first().waitFor();
  await page.waitForTimeout(300);
}

async function measureAll(page: Page) {
  const rounds = { open: [] as number[], scroll: [] as number[], search: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    await page.getByRole('button', { name: '会话历史' }).click();
    await page.getByRole('heading', { name: '会话历史' }).waitFor();
    rounds.open.push(await measureFrames(page, () => openLibrary(page)));
    rounds.scroll.push(await measureScrolling(page, 'table'));
    await page.getByRole('button', { name: '搜索资料' }).click();
    const search = async () => {
      await page.keyboard.type('资料 49.md', { delay: 60 });
      await page.waitForTimeout(200);
    };
    rounds.search.push(await measureFrames(page, search));
  }
  return rounds;
}

const application = await startApplication();
try {
  const { page } = application;
  await signIn(application, page);
  await page.setViewportSize({ width: 1280, height: 800 });
  // The first time the code has to come too.
  await openLibrary(page);
  const few = await measureAll(page);
  await addFiles(application);
  const many = await measureAll(page);
  for (const key of ['open', 'scroll', 'search'] as const) {
    report(`${MANY} files, longest frame: ${key}`, median(many[key]), 'ms', {
      reference: median(few[key]),
      goal: 'at most 50 ms',
    });
  }
} finally {
  await application.stop();
}
process.exit(0);
