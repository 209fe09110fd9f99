import type { Page } from '@playwright/test';

/** Drops files of this computer on the composer, as the user does with the mouse. */
export async function dropFiles(page: Page, files: string[]): Promise<void> {
  const input = await page.context().newCDPSession(page);
  const box = await page.getByRole('textbox', { name: '消息' }).boundingBox();
  const place = { x: (box?.x ?? 0) + 50, y: (box?.y ?? 0) + 10 };
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', { type, ...place, data });
  }
  await input.detach();
}
