import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';

const sessions = (page: Page) => page.getByRole('region', { name: '会话', exact: true });
const row = (page: Page, name: string) => sessions(page).getByRole('button', { name, exact: true });

async function chooseInMenu(page: Page, name: string, entry: string): Promise<void> {
  await sessions(page)
    .getByRole('button', { name: `${name} 更多操作` })
    .click();
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

/** The groups with their sessions, from top to bottom. */
function listed(page: Page): Promise<string[]> {
  return sessions(page)
    .getByRole('region')
    .evaluateAll((groups) =>
      groups.map((group) => {
        const names = [...group.querySelectorAll('li > button:first-of-type')];
        return [group.ariaLabel, ...names.map((name) => name.textContent)].join(' · ');
      }),
    );
}

async function startSession(page: Page, message: string): Promise<void> {
  await page.getByRole('button', { name: '新对话' }).click();
  const composer = page
    .getByRole('textbox', { name: '消息', exact: true })
    .filter({ visible: true });
  await composer.fill(message);
  await composer.press('Enter');
  await expect(row(page, message)).toBeVisible();
}

const openWindow = (application: Application) =>
  application.nextWindow(() =>
    application.page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );

test('sessions are arranged the same in every window and after a restart', async () => {
  const application = await startApplication();
  try {
    const { page } = application;
    await signIn(application, page);
    for (const message of ['周报', '预算', '合同', '旧账']) await startSession(page, message);
    const other = await openWindow(application);
    await expect(row(other, '周报')).toBeVisible();

    await page.getByRole('button', { name: '新建分组' }).click();
    await page.getByLabel('分组名称').fill('财务');
    await page.keyboard.press('Enter');
    await expect(other.getByRole('region', { name: '财务' })).toBeVisible();
    await chooseInMenu(other, '预算', '移至 财务');
    await chooseInMenu(page, '周报', '置顶');
    await chooseInMenu(page, '旧账', '归档');
    await row(page, '合同').dblclick();
    await page.keyboard.type('合同 2026');
    await page.keyboard.press('Enter');

    const expected = ['无项目会话 · 周报 · 合同 2026', '财务 · 预算'];
    await expect.poll(() => listed(page)).toEqual(expected);
    await expect.poll(() => listed(other)).toEqual(expected);
    await application.restart();
    await expect.poll(() => listed(application.page)).toEqual(expected);
    await sessions(application.page).getByRole('button', { name: '归档 (1)' }).click();
    await expect(row(application.page, '旧账')).toBeVisible();
  } finally {
    await application.stop();
  }
});
