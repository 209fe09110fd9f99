import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { newestCaptcha, signIn, startApplication } from './application.ts';

test('sign in by password, and stay signed in after a restart', async () => {
  const application = await startApplication();
  try {
    const { page } = application;
    await page.getByLabel('账号', { exact: true }).fill('demo');
    await page.getByLabel('密码', { exact: true }).fill('orvane-demo');
    await page.getByAltText('四位图形验证码').waitFor();
    const digits = await newestCaptcha(application.cloud);
    await page
      .getByLabel('验证码', { exact: true })
      .fill(String(9999 - Number(digits)).padStart(4, '0'));
    await page.getByRole('button', { name: '登录', exact: true }).click();
    await expect(page.getByRole('alert')).toHaveText('验证码不正确。');
    await expect(page.getByLabel('密码', { exact: true })).toHaveValue('orvane-demo');

    await signIn(application, page);
    await application.restart();
    await expect(application.page.getByRole('heading', { name: '登录 Orvane' })).toBeHidden();
    await expect(application.page.getByRole('main')).toBeVisible();
    expect(filesWith(application.folder, /sk-\d+-[\w-]{40}/)).toEqual(['secrets.yaml']);
  } finally {
    await application.stop();
  }
});

/** The names of the files that hold such a text, but for the browser's own. */
function filesWith(folder: string, pattern: RegExp): string[] {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true });
  return files
    .filter((entry) => entry.isFile() && !entry.parentPath.includes('/web/'))
    .filter((entry) => pattern.test(readFileSync(join(entry.parentPath, entry.name), 'latin1')))
    .map((entry) => entry.name);
}
