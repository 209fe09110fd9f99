import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

const textBox = (page: Page) => page.getByRole('textbox', { name: '消息' });

async function write(page: Page, ...lines: string[]): Promise<void> {
  for (const [index, line] of lines.entries()) {
    if (index > 0) await page.keyboard.press('Shift+Enter');
    await textBox(page).pressSequentially(line);
  }
  await page.keyboard.press('Enter');
}

/** What the agent got from the user in this session: from its own export, as the user copies it. */
async function sentMessages(page: Page): Promise<string[]> {
  await page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => {
      document.body.dataset['copied'] = text;
    };
  });
  await page
    .getByRole('button', { name: /更多操作/ })
    .first()
    .click();
  await page.getByRole('menuitem', { name: '分享任务' }).click();
  await expect(page.locator('body')).toHaveAttribute('data-copied', /./);
  const text = await page.evaluate(() => document.body.dataset['copied'] ?? '');
  const sections = text.matchAll(/^## 我\n\n([^]*?)\n+(?=## |$(?![^]))/gm);
  // What stands without an answer in between is one section.
  return [...sections].flatMap(([, section = '']) => section.split('\n\n'));
}

test('write on while the agent works: each message arrives once, as it was written', async () => {
  const { page } = application;
  const queue = page.getByRole('button', { name: '立即发送排队消息' });
  await write(page, '  慢慢说 <b>&amp;', '演示指令：慢');
  await expect(page.getByText('这段演示文字')).toBeVisible();
  await write(page, '插一句');
  await write(page, '演示指令：慢');
  await queue.click();
  // It joins the running turn; the other one waits until the user wants it.
  await expect(page.getByRole('button', { name: '+1' })).toBeHidden();
  await page.getByRole('button', { name: '暂停任务' }).click({ modifiers: ['Shift'] });
  await expect(page.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  await queue.click();
  await expect(queue).toBeHidden();
  await page.getByRole('button', { name: '暂停任务' }).click({ modifiers: ['Shift'] });
  await expect(page.getByRole('button', { name: '发送' })).toBeVisible();
  await write(page, '最后一句');
  await expect(page.getByRole('button', { name: '暂停任务' })).toBeHidden();
  expect(await sentMessages(page)).toEqual([
    '慢慢说 <b>&amp;\n演示指令：慢',
    '插一句',
    '演示指令：慢',
    '最后一句',
  ]);
});

test('nothing is lost when a chat cannot be created or the window is loaded again', async () => {
  const { page, folder } = application;
  const documents = join(folder, 'Documents');
  rmSync(documents, { recursive: true, force: true });
  writeFileSync(documents, '');
  await write(page, '别丢了我');
  await page.keyboard.press('Enter');
  await expect(page.getByText("Couldn't start chat").first()).toBeVisible();
  await expect(textBox(page)).toHaveValue('别丢了我');

  await page.reload();
  await expect(textBox(page)).toHaveValue('别丢了我');
  rmSync(documents);
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/resumeSessionId/);
  await expect(page.getByText('别丢了我')).toBeVisible();
});

test('keys of an input method belong to it', async () => {
  const { page } = application;
  const input = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  await textBox(page).focus();
  await compose('ni hao');
  for (const key of ['Enter', 'Escape']) {
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key });
  }
  await compose('你好');
  await input.send('Input.insertText', { text: '你好' });
  await expect(textBox(page)).toHaveValue('你好');
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/resumeSessionId/);
});
