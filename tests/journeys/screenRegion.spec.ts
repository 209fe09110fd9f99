import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

/** What the window gets: nothing, or the size of a picture. */
const capture = () =>
  application.page.evaluate(async () => {
    const png = await window.desktopBridge.composerScreenshot();
    if (!png) return null;
    const { width, height } = await createImageBitmap(new Blob([new Uint8Array(png)]));
    return [width, height];
  });

const selectionPages = () =>
  application.page
    .context()
    .browser()!
    .contexts()
    .flatMap((context) => context.pages())
    .filter((page) => page.url().startsWith('data:text/html'));

/** Begins a capture, and answers the page over the screen once one can select in it. */
async function begin(): Promise<{ picture: Promise<number[] | null>; selection: Page }> {
  await expect.poll(selectionPages).toHaveLength(0);
  const picture = capture();
  await expect.poll(selectionPages).toHaveLength(1);
  const selection = selectionPages()[0]!;
  await expect(selection.locator('#layer')).toHaveCSS('cursor', 'crosshair');
  return { picture, selection };
}

test('a part of the screen is selected with the mouse, or nothing is', async () => {
  const dragged = await begin();
  expect(await capture()).toBeNull();
  const { mouse } = dragged.selection;
  await mouse.move(700, 500);
  await mouse.down();
  await mouse.move(500, 420);
  await mouse.up();
  expect(await dragged.picture).toEqual([200, 80]);

  const left = await begin();
  await left.selection.keyboard.press('Escape').catch(() => undefined);
  expect(await left.picture).toBeNull();

  const clicked = await begin();
  await clicked.selection.mouse.click(500, 420).catch(() => undefined);
  expect(await clicked.picture).toBeNull();
});
