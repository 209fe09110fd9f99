import { expect, type Page, test } from '@playwright/test';
import { type Application, press, reach, signIn, startApplication } from './application.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function choose(page: Page, select: string, option: string): Promise<void> {
  await press(page, page.getByRole('combobox', { name: select, exact: true }));
  const found = page.getByRole('option', { name: option, exact: true });
  await found.waitFor();
  while ((await found.getAttribute('data-highlighted')) === null) {
    await page.keyboard.press('ArrowDown');
  }
  await page.keyboard.press('Enter');
  await expect(found).toBeHidden();
}

test('a template is found and kept, and a task made from one runs, all by keyboard', async () => {
  // The task may have to wait for the next minute.
  test.slow();
  const { page } = application;
  const tiles = page.getByRole('main').getByRole('listitem');
  await press(page, button(page, '定时计划'));
  await press(page, button(page, '工作流市场'));
  await expect(tiles).toHaveCount(16);
  await reach(page, page.getByRole('textbox', { name: '搜索市场工作流' }));
  await page.keyboard.type('裁切');
  await expect(tiles).toHaveCount(1);
  await press(page, button(page, '添加到我的'));
  await expect(button(page, '已添加')).toBeFocused();
  await page.reload();
  await expect(tiles.filter({ hasText: '已添加' })).toContainText('品牌海报设计');

  await press(page, button(page, '定时任务'));
  await press(page, button(page, '从模板新建'));
  await choose(page, '选择模板', '周报与下周计划');
  await press(page, button(page, '确定'));
  await expect(tiles).toContainText(['周报与下周计划']);

  await press(page, button(page, '修改时间'));
  await choose(page, '每', '自定义 Cron');
  const expression = page.getByRole('textbox', { name: 'Cron 表达式' });
  await reach(page, expression);
  await page.keyboard.press('ControlOrMeta+A');
  // The task runs every minute: where the form is slower than these seconds, the next one will do.
  const second = new Date(Date.now() + 4_000).getSeconds();
  await page.keyboard.type(`${second} * * * * *`);
  await press(page, button(page, '保存'));
  await expect(expression).toBeHidden();

  await press(page, button(page, '运行记录'));
  await reach(page, button(page, '刷新'));
  await expect(async () => {
    await page.keyboard.press('Enter');
    await expect(tiles).toContainText(['周报与下周计划'], { timeout: 1_000 });
  }).toPass();
  // The task may have run again by now.
  await press(page, tiles.getByRole('button').first());
  await expect(page.getByRole('paragraph').filter({ hasText: '我是内置演示模型' })).toBeVisible();
  const sessions = page.getByRole('region', { name: '无项目会话' });
  const run = sessions.getByRole('button', { name: '周报与下周计划', exact: true });
  await expect(run.first()).toBeVisible();
});
