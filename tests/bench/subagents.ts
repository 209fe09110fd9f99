/**
 * Whether the window stays smooth while many sub-agents start, work and end at once, with the team
 * tab open. The reference is a single one. Prints one JSON line for each figure.
 */
import type { Page } from '@playwright/test';
import { send, signIn, startApplication } from '../journeys/application.ts';
import { measure, report } from '../measures.ts';

const MANY = 24;
const LONG_FRAME_MS = 50;

async function allowEverything(page: Page): Promise<void> {
  await page.getByRole('button', { name: '访问审核' }).click();
  await page.getByRole('menuitemcheckbox', { name: '允许完全访问' }).click();
  await page.getByRole('button', { name: '允许完全访问' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

/** Starts to note the frames; the answer ends that and gives their lengths. */
function watchFrames(page: Page) {
  return page.evaluateHandle(() => {
    const times: number[] = [];
    let frame = requestAnimationFrame(function look(now) {
      times.push(now);
      frame = requestAnimationFrame(look);
    });
    return () => {
      cancelAnimationFrame(frame);
      return times.slice(1).map((time, index) => time - times[index]!);
    };
  });
}

async function delegate(page: Page, count: number) {
  const turns = await page.locator('article').count();
  await send(page, `分成${count}个子任务：${Array(count).fill('列出文件夹').join('；')}`);
  const watch = await watchFrames(page);
  // A locator's own searching would take the page's time.
  const time = await measure(() =>
    page.waitForFunction(
      ([turn, answers]) => {
        const text = document.querySelectorAll('article')[turn]?.textContent ?? '';
        return text.includes('已处理') && text.split('一个子代理回复').length > answers;
      },
      [turns, count] as const,
      { polling: 200, timeout: 120_000 },
    ),
  );
  const frames = await watch.evaluate((end) => end());
  // A frame is a multiple of the display's step, give or take.
  const long = frames.filter((length) => Math.round(length) > LONG_FRAME_MS).length;
  return { time, longest: Math.max(...frames), long };
}

const application = await startApplication();
try {
  const { page } = application;
  await signIn(application, page);
  await page.setViewportSize({ width: 1280, height: 800 });
  await allowEverything(page);
  // The first one loads the code of the chat and of the team tab.
  await delegate(page, 1);
  const one = await delegate(page, 1);
  const many = await delegate(page, MANY);
  const name = `${MANY} sub-agents`;
  report(`${name}: until the answer`, many.time, 'ms', { reference: one.time });
  report(`${name}: longest frame`, many.longest, 'ms', {
    reference: one.longest,
    goal: `at most ${LONG_FRAME_MS} ms`,
  });
  report(`${name}: frames over ${LONG_FRAME_MS} ms`, many.long, '', {
    reference: one.long,
    goal: 0,
  });
} finally {
  await application.stop();
}
process.exit(0);
