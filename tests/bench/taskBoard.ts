/**
 * How soon a board of a thousand tasks is there, and a letter typed into one of them. The reference is
 * the same with a single task. Prints one JSON line for each figure.
 */
import type { Page } from '@playwright/test';
import { send, signIn, startApplication } from '../journeys/application.ts';
import { median, report } from '../measures.ts';
import { timeUntilShown, watchKeys } from '../pageTimes.ts';

const MANY = 1_000;
const ROUNDS = 7;

/** Each task has a draft of a page and an earlier one. */
function makeTasks(count: number): string {
  // The sentence has 24 characters, so a draft has 720. As the earlier version holds the same text
  // again, a thousand tasks carry about 1.4 million characters of it.
  const text = '早上七点半的地铁里，你需要的是一件不用熨的外套。'.repeat(30);
  const tasks = Array.from({ length: count }, (_, index) => ({
    id: `task-${index}`,
    title: `任务 ${index}`,
    brief: '写给二十五到三十五岁的上班族，文末引导到门店试穿。',
    role: ['xiaohongshu', 'wechat', 'douyin', 'design'][index % 4],
    status: ['draft', 'review', 'approved', 'published'][index % 4],
    draft: text,
    review: '',
    scheduled: '',
    versions: [{ id: `version-${index}`, at: new Date().toISOString(), text }],
  }));
  return JSON.stringify(tasks);
}

async function measureBoard(page: Page) {
  const all = page.getByRole('button', { name: '全部历史任务' });
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The const assertion keeps this a tuple of three, which can be spread into the remaining
    // parameters. "任务 0" fits the first task alone, since "任务 10" doesn't contain it.
    const sight = ['click', '[role=dialog] li', '任务 0'] as const;
    times.push(await timeUntilShown(page, () => all.click(), ...sight));
    await page.keyboard.press('Escape');
    // The list has to be gone before the next click, or its old rows would end the next timing at
    // once.
    await page.getByRole('dialog').waitFor({ state: 'hidden' });
  }
  await all.click();
  await page.getByRole('button', { name: /^任务 0/ }).click();
  // The focus is set before the keys are watched and typed, so that they all land in the draft.
  await page.getByRole('textbox', { name: '草稿' }).focus();
  await page.evaluate(watchKeys);
  await page.keyboard.type('The quick brown fox jumps over the lazy dog', { delay: 40 });
  // Leaves time for the last key's frame to be noted before the list is read.
  await page.waitForTimeout(200);
  const frames = await page.evaluate(
    () => (window as unknown as { keyFrames: number[] }).keyFrames,
  );
  await page.keyboard.press('Escape');
  // Ends with the board closed, which lets the caller replace the stored tasks and measure again
  // from the same state.
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  return { open: median(times), key: median(frames) };
}

const application = await startApplication();
try {
  const { page, cloud } = application;
  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(application, page);
  await send(page, '你好');
  // The clicks are awaited in this order to reach the task centre. The filter passes over buttons
  // of the same name that are in the document but not visible.
  for (const name of ['文件与浏览器', '查看团队分工', '任务中心']) {
    await page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
  }
  // The entry's name holds the account's storage id, which is read from the cloud's own state.
  const key = `orvane:employee-workbench:v1:${cloud.state.findAccount('demo')!.storageId}`;
  // Name and value go in as arguments because the function runs in the page. Setting the entry
  // replaces it whole, so the thousand tasks take the place of the single one, again beginning
  // with task 0.
  const store = (tasks: string) =>
    page.evaluate(([name, value]) => localStorage.setItem(name!, value!), [key, tasks]);
  await store(makeTasks(1));
  const one = await measureBoard(page);
  await store(makeTasks(MANY));
  const many = await measureBoard(page);
  report(`${MANY} tasks, open the board`, many.open, 'ms', { reference: one.open, goal: 300 });
  // Counted in frames, not milliseconds: the median over the 43 keys typed into the draft.
  report(`${MANY} tasks, type a letter`, many.key, 'frames', { reference: one.key, goal: 1 });
} finally {
  await application.stop();
}
// An error skips this line after the application has been stopped, so code 0 stands for a complete
// run.
process.exit(0);
