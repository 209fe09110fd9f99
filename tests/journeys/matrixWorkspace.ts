import type { Locator, Page } from '@playwright/test';

/** Opens the matrix workspace as a user does. */
export async function openMatrix(page: Page): Promise<Locator> {
  await page.getByRole('button', { name: '应用', exact: true }).click();
  await page.getByRole('navigation', { name: '发现分类' }).getByText('应用').click();
  await page.getByRole('button', { name: '打开矩阵运营' }).click();
  const dock = page.getByRole('complementary', { name: '矩阵运营面板' });
  await dock.getByRole('heading', { name: '账号矩阵' }).waitFor();
  return dock;
}

export const openMatrixTab = (dock: Locator, name: string): Promise<void> =>
  dock.getByRole('navigation', { name: '矩阵运营' }).getByRole('button', { name }).click();

/** Chooses a video of this size. It is made in the window: the driver would take a minute to bring it. */
export async function chooseVideo(dock: Locator, megabytes: number): Promise<void> {
  const input = dock.getByLabel('图片或视频 · 最大 500 MiB');
  await input.evaluate(
    (field: HTMLInputElement, size) => {
      const chosen = new DataTransfer();
      chosen.items.add(new File([new Uint8Array(size)], '示例.mp4', { type: 'video/mp4' }));
      field.files = chosen.files;
      field.dispatchEvent(new Event('change', { bubbles: true }));
    },
    megabytes * 1024 * 1024,
  );
}
