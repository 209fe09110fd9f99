import type { Page } from '@playwright/test';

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
  return page.evaluate(() => (window as unknown as { time: Promise<number> }).time);
}
