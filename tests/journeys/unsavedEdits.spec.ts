import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { chooseInAccountMenu, send } from './application.ts';
import { sidePanel, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;

test.beforeEach(async () => {
  chat = await startWorkspaceChat();
  // Playwright would answer the browser's own question before the application can.
  chat.application.page.on('dialog', () => undefined);
});
test.afterEach(() => chat.stop());

const panel = () => sidePanel(chat.application.page);
const button = (name: string) => panel().getByRole('button', { name, exact: true });
const field = () => panel().getByRole('textbox', { name: '编辑正文' });
const read = (name: string) => readFileSync(join(chat.project, name), 'utf8');

async function edit(name: string, text: string): Promise<void> {
  chat.write(name, '原文');
  await chat.openFile(name);
  // The end of the run opens the file as well, and reads it anew if it is open already.
  await expect(async () => {
    await button('编辑')
      .click({ timeout: 1_000 })
      .catch(() => undefined);
    await field().fill(text, { timeout: 2_000 });
    await expect(button(`• ${name}`)).toBeVisible({ timeout: 2_000 });
  }).toPass();
}

async function answer(question: string, choice: string): Promise<void> {
  const box = chat.application.page.locator('[data-message-box]').filter({ hasText: question });
  await box.getByRole('button', { name: choice }).click();
  await expect(box).toBeHidden();
}

test('an edit outlives a change by the agent, and is saved as a copy', async () => {
  const { page } = chat.application;
  await edit('说明.md', '我的修改');
  const call = { name: 'developer__write', input: { path: '说明.md', content: '它的修改' } };
  chat.model.replies.push({ call }, { text: '已更新 [说明](说明.md)。' });
  await send(page, '改一下说明');
  await page.getByRole('button', { name: '允许编辑' }).click();
  await expect(page.getByRole('region', { name: '本轮产物' }).last()).toContainText('12 B');

  await button('保存').click();
  await expect(panel().getByRole('alert')).toHaveText('原文件已被修改，请另存副本或重新读取。');
  await chat.choosePath(() => button('另存副本').click(), join(chat.project, '副本.md'));
  await expect(panel().getByText('已另存副本，原文件未变')).toBeVisible();
  expect([read('说明.md'), read('副本.md')]).toEqual(['它的修改', '我的修改']);

  await button('关闭 说明.md').click();
  await answer('关闭未保存的文件？', '继续编辑');
  await expect(field()).toHaveValue('我的修改');
  await button('关闭 说明.md').click();
  await answer('关闭未保存的文件？', '放弃并关闭');
  await expect(panel()).toBeHidden();
});

test('an edit waits in its chat, whatever else the window does', async () => {
  test.slow();
  const { page, folder } = chat.application;
  await edit('甲.md', '改了一半');
  await chat.openChat('另一个');
  await edit('乙.md', '改好了');
  await page.keyboard.press('Control+s');
  await expect(panel().getByText('已保存')).toBeVisible();
  expect([read('甲.md'), read('乙.md')]).toEqual(['原文', '改好了']);

  for (let index = 0; index < 10; index++) await chat.openChat(`任务 ${index}`);
  await page.evaluate(() => (location.hash = '#/nowhere'));
  await expect(page).toHaveURL(/#\/$/);
  await page.evaluate(() => (location.hash = '#/configure-providers'));
  await expect(page.getByRole('heading', { level: 1 })).toBeVisible();
  mkdirSync(join(folder, 'other'));
  const choose = async () => void page.evaluate(() => window.desktopBridge.directoryChooser());
  await chat.choosePath(choose, join(folder, 'other'));
  // Another window tells so that it has deleted the session.
  await page.evaluate(
    (sessionId) => dispatchEvent(new CustomEvent('session-deleted', { detail: { sessionId } })),
    chat.sessionId,
  );
  await answer('对话已删除', '继续编辑');

  await expect(field()).toHaveValue('改了一半');
  await button('保存').click();
  await expect.poll(() => read('甲.md')).toBe('改了一半');
});

test('a changed file is asked about before its window reloads or closes, or the program restarts', async () => {
  const { application } = chat;
  const { page } = application;
  const question = '此窗口中有内容尚未保存';
  const tell = (message: 'reloadApp' | 'closeWindow' | 'restartApp') =>
    page.evaluate((name) => window.desktopBridge[name](), message);
  chat.write('a.py', 'port = 80');
  await chat.openFile('a.py');
  await panel().locator('.view-line').click();
  await page.keyboard.type('80');
  await expect(button('• a.py')).toBeVisible();

  for (const message of ['reloadApp', 'closeWindow', 'restartApp'] as const) {
    await tell(message);
    await answer(question, '继续编辑');
  }
  await chooseInAccountMenu(page, '退出登录');
  await page.getByRole('button', { name: '已保存，退出登录' }).click();
  await answer(question, '继续编辑');
  await page.getByRole('button', { name: '取消', exact: true }).click();
  await expect(panel().locator('.view-line')).toHaveText('port = 8080');

  await tell('reloadApp');
  await Promise.all([page.waitForEvent('load'), answer(question, '放弃修改')]);
  await chat.showChat(chat.sessionId);
  await edit('说明.md', '不要了');
  await tell('closeWindow');
  // The window may be gone before the click has ended.
  await answer(question, '放弃修改').catch(() => undefined);
  await expect.poll(() => application.process.exitCode).toBe(0);
  expect([read('a.py'), read('说明.md')]).toEqual(['port = 80', '原文']);
});

test('typed text is asked about wherever it was typed, as long as it differs', async () => {
  test.slow();
  const { page } = chat.application;
  const question = '此窗口中有内容尚未保存';
  const reload = () => page.evaluate(() => window.desktopBridge.reloadApp());
  const typed = page.getByRole('textbox').filter({ visible: true });
  /** Types behind what stands in a field, and takes it away again. */
  async function typeIn(name: string): Promise<void> {
    const typedIn = typed.and(page.getByLabel(name));
    const before = await typedIn.inputValue();
    await typedIn.fill(`${before}改了一半`);
    await reload();
    await answer(question, '继续编辑');
    await expect(typedIn).toHaveValue(`${before}改了一半`);
    await typedIn.fill(before);
  }

  await send(page, '你好');
  await page.getByRole('button', { name: '编辑消息：你好' }).press('Enter');
  await typeIn('编辑消息内容');
  await typed.and(page.getByLabel('编辑消息内容')).fill('你好，改了一半');
  for (let index = 0; index < 11; index++) await chat.openChat(`任务 ${index}`);
  await chat.showChat(chat.sessionId);
  await expect(typed.and(page.getByLabel('编辑消息内容'))).toHaveValue('你好，改了一半');
  await typed.and(page.getByLabel('编辑消息内容')).press('Escape');

  for (const [entry, name] of [
    ['记忆与进化', '记忆内容'],
    ['意见反馈', '反馈内容'],
  ] as const) {
    await chooseInAccountMenu(page, entry);
    await typeIn(name);
    await page.keyboard.press('Escape');
    await expect(page.getByRole('dialog')).toBeHidden();
  }
  // Closed, it is out of sight.
  await chooseInAccountMenu(page, '意见反馈');
  await typed.and(page.getByLabel('反馈内容')).fill('改了一半');
  await page.keyboard.press('Escape');
  await reload();
  await answer(`${question}（意见反馈），`, '继续编辑');
  await chooseInAccountMenu(page, '意见反馈');
  await typed.and(page.getByLabel('反馈内容')).fill('');
  await page.keyboard.press('Escape');

  await page.evaluate(() => (location.hash = '#/settings'));
  await page.getByRole('tab', { name: '提示词' }).click();
  await page.getByRole('button', { name: '编辑：system.md' }).click();
  await expect(page.getByLabel('正在编辑：system.md')).toHaveValue(/You are Orvane/);
  await typeIn('正在编辑：system.md');

  await Promise.all([page.waitForEvent('load'), reload()]);
});
