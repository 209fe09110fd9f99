import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { type Application, compose, send, signIn, startApplication } from './application.ts';
import { shownChat } from './workspaceChat.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
const pressTwice = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).dblclick();
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
const textBox = (page: Page) => shownChat(page).getByRole('textbox', { name: '消息', exact: true });

/** Opens the list of all tasks from a new chat. */
async function openTasks(page: Page): Promise<void> {
  await send(page, '你好');
  for (const name of ['文件与浏览器', '查看团队分工', '任务中心', '全部历史任务']) {
    await press(page, name);
  }
}

test('a task goes from its creation through a return to publication, and into the chat', async () => {
  const { page } = application;
  const other = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await Promise.all([openTasks(page), openTasks(other)]);
  const seenElsewhere = other.getByRole('region', { name: '任务管理' }).getByRole('listitem');

  await press(page, '新建任务');
  await compose(page, 'shangxin', '上新');
  await field(page, '任务要求').fill('三套通勤搭配');
  await press(page, '创建任务');
  await expect(seenElsewhere).toHaveText(['上新营销总监 · 草稿']);

  await field(page, '草稿').fill('第一稿');
  await press(page, '提交复核');
  await field(page, '复核意见').focus();
  await compose(page, 'taiduan', '太短');
  await press(page, '按意见退回');
  await expect(seenElsewhere).toHaveText(['上新营销总监 · 退回修改']);

  await field(page, '草稿').fill('第二稿');
  await press(page, '提交复核');
  const versions = page.getByRole('region', { name: '草稿版本' }).getByRole('group');
  await expect(versions).toHaveText([/第二稿/, /第一稿/]);
  await versions.last().locator('summary').click();
  await press(page, '恢复此版');
  await expect(field(page, '草稿')).toHaveValue('第一稿');
  // The second click of a double click takes no step that the first one has only just offered.
  for (const step of ['提交复核', '通过复核', '标记已手工发布']) await pressTwice(page, step);
  await expect(seenElsewhere).toHaveText(['上新营销总监 · 已手工发布']);
  await expect(field(page, '草稿')).not.toBeEditable();

  await press(page, '任务统筹');
  await press(page, '导出本周草稿');
  const readDrafts = () => {
    const [file] = globSync(join(application.folder, 'Downloads/Orvane 草稿 *.md'));
    return file && readFileSync(file, 'utf8');
  };
  const drafts = '# 本周草稿\n\n## 上新\n\n营销总监 · 已手工发布 · 待排期\n\n第一稿\n';
  await expect.poll(readDrafts).toBe(drafts);

  await press(page, '查看交付');
  await pressTwice(page, '删除任务');
  await press(page, '保留任务');
  await press(page, '交给聊天助手');
  await expect(page.getByRole('dialog')).toBeHidden();
  await expect(textBox(page)).toHaveValue(
    /^> 你是员工工作台的营销总监。(.*\n)+> {3}"标题": "上新",\n/,
  );
  await expect(textBox(page)).toBeFocused();
});
