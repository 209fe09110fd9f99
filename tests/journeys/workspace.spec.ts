import { rmSync } from 'node:fs';
import { expect, test } from '@playwright/test';
import { sidePanel, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;

test.beforeEach(async () => {
  chat = await startWorkspaceChat();
});
test.afterEach(() => chat.stop());

const panel = () => sidePanel(chat.application.page);
const press = (name: string) => panel().getByRole('button', { name, exact: true }).click();

test('a file that an answer names opens beside the chat and follows the disk', async () => {
  const path = chat.write('docs/说明.md', '# 第 38 周\n\n毛利率**下降**。');
  await chat.openFile('docs/说明.md');
  await expect(panel().getByRole('heading', { name: '第 38 周' })).toBeVisible();

  chat.write('docs/说明.md', '# 第 39 周');
  await press('重新读取');
  await expect(panel().getByRole('heading', { name: '第 39 周' })).toBeVisible();

  rmSync(path);
  await press('重新读取');
  await expect(panel().getByRole('alert')).toHaveText('该文件已被移动或删除。');
  await press('关闭 说明.md');
  await expect(panel()).toBeHidden();
});
