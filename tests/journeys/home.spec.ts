import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, send, signIn, startApplication } from './application.ts';

let application: Application;
let page: Page;
let project: string;
test.beforeEach(async () => {
  application = await startApplication();
  page = application.page;
  project = join(application.folder, '门店周报');
  mkdirSync(project);
  await signIn(application, page);
});
test.afterEach(() => application.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
const textBox = () => page.getByRole('textbox', { name: '消息', exact: true });
const run = (command: string) =>
  send(page, `演示指令：工具 developer__shell ${JSON.stringify({ command })}`);

function git(...args: string[]): string {
  const author = ['-c', 'user.name=A', '-c', 'user.email=a@example.org'];
  return execFileSync('git', [...author, ...args], { cwd: project, encoding: 'utf8' }).trim();
}

/** Leaves the add menu open. */
async function typeFolder(path: string): Promise<void> {
  await button('添加').click();
  await button('添加文件').click();
  await page.getByRole('dialog').getByRole('button', { name: '无项目' }).click();
  await page.getByRole('textbox', { name: '输入路径' }).fill(path);
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toHaveCount(1);
}

async function toggleAccess(current: string, entry: string): Promise<void> {
  await button(current).click();
  await page.getByRole('menuitemcheckbox', { name: entry }).click();
}

test('a task begins by a starter, in a typed folder and on a chosen branch', async () => {
  for (const typed of ['', '改过了']) {
    await textBox().fill(typed);
    await button('创建文档').click();
    await expect(textBox()).toHaveValue('帮我起草一份办公文档：');
  }

  git('init', '-q', '-b', 'older');
  git('commit', '--no-gpg-sign', '-qm', 'Begin', '--allow-empty');
  git('checkout', '-qb', 'main');
  writeFileSync(join(project, 'a.txt'), 'committed');
  git('add', '.');
  git('commit', '--no-gpg-sign', '-qm', 'Add a file');
  git('branch', 'same');
  writeFileSync(join(project, 'a.txt'), 'not committed');
  await typeFolder(`${project}/`);
  await button('main').click();
  await button('older').click();
  // What git itself says of the refusal names the file.
  await expect(page.getByText(/a\.txt/).first()).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await button('添加').click();
  await button('添加文件').click();
  await button('main').click();
  await page.getByRole('textbox', { name: '搜索分支' }).fill('SA');
  await button('same').click();
  await expect.poll(() => git('branch', '--show-current')).toBe('same');

  await run('touch here.txt');
  await page.getByRole('button', { name: '允许执行' }).click();
  await expect.poll(() => existsSync(join(project, 'here.txt'))).toBe(true);

  // The folder is one project, however it was typed.
  await button('新对话').click();
  await button('无项目').click();
  await expect(page.getByRole('menuitem', { name: '门店周报' })).toHaveCount(1);
  const stored = await page.evaluate(() => localStorage.getItem('orvane-sidebar-v1'));
  expect(stored).toContain(JSON.stringify(project));
});

test('full access is asked for once, and stays off when that cannot be saved', async () => {
  await typeFolder(project);
  await page.keyboard.press('Escape');
  await toggleAccess('访问审核', '允许完全访问');
  await expect(page.getByText('此账号在本机该项目下的所有会话都将沿用这项设置。')).toBeVisible();
  await button('允许完全访问').click();
  await expect(button('允许完全访问')).toHaveAttribute('title', '本项目的会话沿用此权限');
  await expect(button('允许完全访问')).toBeFocused();
  await run('touch unasked.txt');
  await expect.poll(() => existsSync(join(project, 'unasked.txt'))).toBe(true);

  const saved = globSync(join(application.folder, 'config/**/orvane-access-*.txt'));
  expect(saved).toHaveLength(1);
  rmSync(saved[0]!);
  mkdirSync(saved[0]!);
  await toggleAccess('允许完全访问', '允许完全访问');
  await expect(page.getByText('新会话默认权限未保存').first()).toBeVisible();
  await run('touch asked.txt');
  await expect(page.getByRole('button', { name: '允许执行' })).toBeVisible();
  expect(existsSync(join(project, 'asked.txt'))).toBe(false);
});

test('where a tool must be asked about, chats begin in review in spite of their default', async () => {
  const agent = await AgentWindow.openBeside(page);
  await agent.nimbrel.toolsPermissionsSet_unstable({
    toolPermissions: [{ toolName: 'developer__shell', permission: 'ask_before' }],
  });
  agent.close();
  for (const folder of ['', project]) {
    if (folder) {
      await button('新对话').click();
      await typeFolder(folder);
      await page.keyboard.press('Escape');
    }
    await toggleAccess('访问审核', '允许完全访问');
    await button('允许完全访问').click();
    await expect(button('允许完全访问')).toBeEnabled();
    await run(`touch ${folder ? 'project' : 'alone'}.txt`);
    await expect(page.getByText('未启用完全访问').first()).toBeVisible();
    await expect(page.getByRole('button', { name: '允许执行' })).toBeVisible();
    await expect(page.getByText('未能应用项目权限')).toHaveCount(0);
  }

  // Whoever has set a tool so knows it from then on.
  await expect(page.getByText('未启用完全访问')).toHaveCount(0);
  await button('新对话').click();
  await run('touch again.txt');
  await expect(page.getByRole('button', { name: '允许执行' })).toBeVisible();
  await expect(page.getByText('未启用完全访问')).toHaveCount(0);
});
