/*
 * Checks what a window receives from a screen capture: the size of the selected part, or null when
 * nothing is selected. `begin` starts a capture and hands out the page for selecting, the test
 * acts there, and the pending picture then settles.
 */
import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';
import { openSelection, selectRegion } from './selectRegion.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

/** What the window gets: nothing, or the size of a picture. */
const capture = () =>
  application.page.evaluate(async () => {
    // The picture is measured inside the page, and just its width and height cross over to the
    // test.
    const png = await window.desktopBridge.composerScreenshot();
    if (!png) return null;
    const { width, height } = await createImageBitmap(new Blob([new Uint8Array(png)]));
    return [width, height];
  });

/** Begins a capture, and answers the page over the screen once one can select in it. */
async function begin(): Promise<{ picture: Promise<number[] | null>; selection: Page }> {
  // The callback replaces this null once `openSelection` runs it. The promise is returned inside
  // an object because awaiting it here would block: it settles after the selection is made.
  let picture: Promise<number[] | null> = Promise.resolve(null);
  const selection = await openSelection(application.page, () => (picture = capture()));
  return { picture, selection };
}

test('a part of the screen is selected with the mouse, or nothing is', async () => {
  const dragged = await begin();
  // A second capture while one is open yields null and leaves the first usable.
  expect(await capture()).toBeNull();
  await selectRegion(dragged.selection);
  // The drag runs from (700, 500) to (500, 420), up and to the left, which makes 200 by 80.
  expect(await dragged.picture).toEqual([200, 80]);

  const left = await begin();
  await left.selection.keyboard.press('Escape').catch(() => undefined);
  expect(await left.picture).toBeNull();

  const clicked = await begin();
  // A click without a drag selects no area, so it counts as giving up.
  await clicked.selection.mouse.click(500, 420).catch(() => undefined);
  expect(await clicked.picture).toBeNull();
});
