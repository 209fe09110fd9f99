import { expect, type Page } from '@playwright/test';

/** The pages that lie over the screen while a part of it can be selected. */
export const selectionPages = (page: Page): Page[] =>
  page
    .context()
    .browser()!
    .contexts()
    .flatMap((context) => context.pages())
    .filter((open) => open.url().startsWith('data:text/html'));

/** Does what lets the user select a part of the screen, and answers the page to do that in. */
export async function openSelection(page: Page, open: () => unknown): Promise<Page> {
  await expect.poll(() => selectionPages(page)).toHaveLength(0);
  open();
  await expect.poll(() => selectionPages(page)).toHaveLength(1);
  const selection = selectionPages(page)[0]!;
  await expect(selection.locator('#layer')).toHaveCSS('cursor', 'crosshair');
  return selection;
}

/** Selects 200 × 80 points with the mouse. */
export async function selectRegion({ mouse }: Page): Promise<void> {
  await mouse.move(700, 500);
  await mouse.down();
  await mouse.move(500, 420);
  // The page may be gone before the button is let go.
  await mouse.up().catch(() => undefined);
}
