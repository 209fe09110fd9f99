/** Times in the workspace panel, taken in the page. */
import type { Locator } from '@playwright/test';
import { inTime, median, report } from './measures.ts';

export type Press = Awaited<ReturnType<typeof measurePress>>;

/**
 * Measures from a press on `button` to the frame after another `selector` shows in the panel of its
 * chat, and the longest frame until then.
 */
export function measurePress(button: Locator, selector: string) {
  const press = button.evaluate(async (element: HTMLElement, wanted) => {
    const chat = element.closest('[data-session-id]')!;
    const findShown = () =>
      [...chat.querySelectorAll(`aside :is(${wanted})`)].find((one) => one.checkVisibility());
    const old = findShown();
    const start = performance.now();
    let [last, longest] = [start, 0];
    const nextFrame = async () => {
      await new Promise(requestAnimationFrame);
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    };
    element.click();
    while ([old, undefined].includes(findShown())) await nextFrame();
    await nextFrame();
    const shown = last - start;
    for (let frame = 0; frame < 20; frame += 1) await nextFrame();
    return { shown, longest };
  }, selector);
  return inTime(`another ${selector} in the panel`, press);
}

/** Measures from a key to the end of the frame that shows it. */
export async function measureKey(field: Locator): Promise<number> {
  const painted = await field.evaluateHandle((element) => ({
    time: new Promise<number>((resolve) => {
      const watch = ({ timeStamp }: Event) =>
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
      element.addEventListener('keydown', watch, { once: true });
    }),
  }));
  await field.press('7');
  return inTime(
    'a key to reach its field',
    painted.evaluate(({ time }) => time),
  );
}

export function reportPresses(what: string, presses: Press[], goal?: number) {
  report(
    `${what}: first content`,
    median(presses.map(({ shown }) => shown)),
    'ms',
    goal ? { goal } : {},
  );
  report(`${what}: longest frame`, median(presses.map(({ longest }) => longest)), 'ms', {
    goal: 100,
  });
}
