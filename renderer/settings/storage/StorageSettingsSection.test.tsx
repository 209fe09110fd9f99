/*
 * Checks how sizes are written and how the storage section behaves after a failed clean-up, with
 * the bridge's answers faked.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { StorageSettingsSection } from './StorageSettingsSection.tsx';
import { formatStorageBytes } from './storageTexts.ts';

test('sizes are written in powers of a thousand', () => {
  // The unit is chosen before rounding, so 999,999 stays in KB and rounds to 1000; GB is the last
  // unit, hence 2500 GB.
  const sizes = [0, 999, 1_500, 999_999, 1_234_567, 5_000_000, 2.5e12].map(formatStorageBytes);
  expect(sizes).toEqual(['0 B', '999 B', '2 KB', '1000 KB', '1.23 MB', '5 MB', '2500 GB']);
});

test('a failed clean-up keeps the sizes and waits for a new scan', async () => {
  const maintenance = { time: 0, versions: 2, compacted: 0, skipped: 1 };
  const report = { cacheBytes: 2_000, logBytes: 1_000, unavailable: 1, maintenance };
  bridge.inspectOrvaneStorage = async () => report;
  bridge.clearOrvaneStorage = vi.fn<() => Promise<never>>().mockRejectedValue(new Error('busy'));
  await renderScreen(<StorageSettingsSection />);
  const clear = page.getByRole('button', { name: '一键清理' });
  await clear.click();
  // One pattern covers both texts of the status: the failure, then the warning that `unavailable:
  // 1` causes.
  await expect.element(page.getByRole('status')).toHaveTextContent(/清理失败.*暂时无法访问/);
  await expect.element(page.getByText('3 KB')).toBeVisible();
  // `compacted` is 0 and drops out. The pattern is tied to the end only, so the local time before
  // it doesn't matter.
  await expect.element(page.getByText(/清理旧版本 2 个 · 已跳过 1 项$/)).toBeVisible();
  await expect.element(clear).toBeDisabled();
  await page.getByRole('button', { name: '重新扫描' }).click();
  await expect.element(clear).toBeEnabled();
});
