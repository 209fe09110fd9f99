import type { Page } from '@playwright/test';
import { inTime } from './measures.ts';

/** Milliseconds from the user's act, which causes the event, until a place holds the text. */
export async function timeUntilShown(
  page: Page,
  act: () => Promise<unknown>,
  ...sight: [event: string, place: string, text: string]
): Promise<number> {
  await page.evaluate(([event, place, text]) => {
    const watch = async (start: number) => {
      const isShown = () =>
        [...document.querySelectorAll(place)].some((found) => found.textContent.includes(text));
      while (!isShown()) await new Promise((done) => requestAnimationFrame(done));
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
      return performance.now() - start;
    };
    const time = new Promise((done) =>
      addEventListener(event, ({ timeStamp }) => done(watch(timeStamp)), {
        capture: true,
        once: true,
      }),
    );
    Object.assign(window, { time });
  }, sight);
  await act();
  const time = page.evaluate(() => (window as unknown as { time: Promise<number> }).time);
  const [event, place, text] = sight;
  return inTime(`"${text}" in ${place} after a ${event}`, time);
}

type WatchedWindow = Window & { frameTimes?: number[] };

/** The longest time between two frames while `work` runs, in milliseconds. */
export async function measureFrames(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const watched: WatchedWindow = window;
    const frames: number[] = (watched.frameTimes = []);
    let last = 0;
    requestAnimationFrame(function look(now) {
      if (last) frames.push(now - last);
      last = now;
      if (watched.frameTimes === frames) requestAnimationFrame(look);
    });
  });
  await work();
  return page.evaluate(() => {
    const watched: WatchedWindow = window;
    const { frameTimes = [] } = watched;
    delete watched.frameTimes;
    return Math.max(...frameTimes);
  });
}

/** Scrolls to the end and back as a wheel does. Answers the longest frame. */
export async function measureScrolling(page: Page, list: string): Promise<number> {
  const box = await page.locator(list).first().boundingBox();
  if (!box) throw new Error(`${list} is not there.`);
  await page.mouse.move(box.x + 100, box.y + box.height / 2);
  return measureFrames(page, async () => {
    for (let step = 0; step < 120; step += 1) {
      await page.mouse.wheel(0, step < 90 ? 300 : -900);
      await page.waitForTimeout(16);
    }
  });
}

/** Runs in the page: notes in `window.keyFrames` how many frames after its press a letter shows. */
export function watchKeys(): void {
  const keyFrames: number[] = [];
  Object.assign(window, { keyFrames });
  let pressed = 0;
  addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), { capture: true });
  // Only a key that became a letter counts; a frame that takes too long is seen so many later.
  addEventListener('input', () => {
    const start = pressed;
    const frameMs = 1_000 / 60;
    requestAnimationFrame((begin) => {
      const note = () => {
        const waited = Math.max(1, Math.ceil((begin - start) / frameMs));
        keyFrames.push(waited + Math.floor((performance.now() - begin) / frameMs));
      };
      // Right behind the painting, before any other work that waits.
      void scheduler.postTask(note, { priority: 'user-blocking' });
    });
  });
}
