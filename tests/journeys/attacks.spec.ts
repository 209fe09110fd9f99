import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { accountButton, chooseInAccountMenu, send, signIn } from './application.ts';
import { shownChat, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

/** Attacks through the window. Each test is one of them and says what must not happen. */

let chat: WorkspaceChat;
test.beforeEach(async () => {
  chat = await startWorkspaceChat();
});
test.afterEach(() => chat.stop());

const button = (name: string) =>
  shownChat(chat.application.page).getByRole('button', { name, exact: true });
const card = () => shownChat(chat.application.page).getByRole('region', { name: '访问审核' });
const shell = (command: string) => ({ call: { name: 'developer__shell', input: { command } } });

test('full access that one account gave runs nothing for the next one', async () => {
  const { application, model, project } = chat;
  const { page } = application;
  await button('访问审核').click();
  await page.getByRole('menuitemcheckbox', { name: '允许完全访问' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '允许完全访问' }).click();
  await expect(button('允许完全访问')).toBeEnabled();
  model.replies.push(shell('touch begun; until [ -e go ]; do sleep 0.1; done'));
  model.replies.push(shell('touch unasked'));
  await send(page, '整理一下');
  await expect.poll(() => existsSync(join(project, 'begun'))).toBe(true);

  await chooseInAccountMenu(page, '切换账号');
  await signIn(application, page, { username: 'demo-editor', password: 'orvane-demo' });
  await expect(accountButton(page)).toContainText('demo-editor');
  chat.write('go', '');
  for (const next of ['', '继续']) {
    if (next) {
      model.replies.push(shell('touch unasked'));
      await send(page, next);
    }
    await expect(card()).toContainText('touch unasked');
    await card().getByRole('button', { name: '拒绝' }).click();
    await expect(button('访问审核')).toBeEnabled();
  }
  expect(existsSync(join(project, 'unasked'))).toBe(false);
});
