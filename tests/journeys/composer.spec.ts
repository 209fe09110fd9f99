import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { findProcesses } from './processes.ts';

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

const attach = (page: Page, name: string, text: string) =>
  page
    .locator('input[type=file]')
    .last()
    .setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });

/** All that the user said, as the model read it in the last question; of files their content. */
function heardByModel({ questions }: ModelServer): string[] {
  const { messages } = JSON.parse(questions.at(-1)?.body ?? '') as {
    messages: { role: string; content: string }[];
  };
  return messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) =>
      content.replaceAll(/<orvane-file-v1>\n.*\n(.*)<\/orvane-file-v1>/g, '$1').split(/\n+/),
    );
}

test('write on while the agent works: each message arrives once, as it was written', async () => {
  const { page } = application;
  const provider = await startModelServer();
  const agent = await AgentWindow.openBeside(page);
  await agent.addProvider('Other', provider.url, 'first-model');
  agent.close();
  const queue = page.getByRole('button', { name: '立即发送排队消息' });
  const stop = () => page.getByRole('button', { name: '暂停任务' }).click({ modifiers: ['Shift'] });
  await attach(page, '甲.txt', '<一>');
  await attach(page, '乙.csv', 'a,b');
  await write(page, '  慢慢说 <b>&amp;', '演示指令：慢');
  await expect(page.getByText('这段演示文字')).toBeVisible();
  await write(page, '插一句');
  await write(page, '演示指令：慢');
  await queue.click();
  // It joins the running turn; the other one waits until the user wants it.
  await expect(page.getByRole('button', { name: '+1' })).toBeHidden();
  await stop();
  await expect(page.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  await queue.click();
  await expect(queue).toBeHidden();

  // Another model is to go on: it holds from the next message.
  await page.getByRole('button', { name: /^模型：/ }).click();
  await page.getByRole('button', { name: '更多模型与服务…' }).click();
  await page.getByRole('combobox', { name: '服务商' }).focus();
  await page.keyboard.type('Other');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '使用此模型' }).click();
  await write(page, '最后一句');
  await stop();
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  expect(heardByModel(provider)).toEqual([
    '慢慢说 <b>&amp;',
    '演示指令：慢',
    '{"name":"甲.txt","text":"\\u003c一\\u003e"}',
    '{"name":"乙.csv","text":"a,b"}',
    '插一句',
    '演示指令：慢',
    '最后一句',
  ]);
  await provider.stop();
});

test('nothing is lost with a failure, an agent that dies or a window that is loaded again', async () => {
  const { page, folder } = application;
  const file = (name: string) => page.getByRole('button', { name, exact: true });
  const said = (text: string) => page.getByRole('paragraph').filter({ hasText: text });
  const documents = join(folder, 'Documents');
  rmSync(documents, { recursive: true, force: true });
  writeFileSync(documents, '');
  await attach(page, '甲.txt', '一');
  await write(page, '别丢了我');
  await page.keyboard.press('Enter');
  await expect(page.getByText("Couldn't start chat").first()).toBeVisible();
  await page.reload();
  await expect(textBox(page)).toHaveValue('别丢了我');
  await expect(file('甲.txt')).toBeVisible();
  rmSync(documents);
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/resumeSessionId/);
  await expect(file('甲.txt')).toBeVisible();

  await write(page, '演示指令：慢');
  await expect(page.getByText('这段演示文字')).toBeVisible();
  await write(page, '演示指令：慢 ');
  await write(page, '第三句');
  await textBox(page).fill('还没写完');
  await attach(page, '乙.txt', '二');
  for (const agent of findProcesses(application, 'nimbrel.mjs')) process.kill(agent, 'SIGKILL');
  await expect(said('演示指令：慢')).toHaveCount(2);
  await page.reload();
  await expect(textBox(page)).toHaveValue('还没写完');
  await expect(file('乙.txt')).toBeVisible();
  await expect(page.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  await page.getByRole('button', { name: '立即发送排队消息' }).click();
  await expect(said('第三句')).toHaveCount(1);
  await page.getByRole('button', { name: '新对话' }).click();
  await expect(textBox(page)).toHaveValue('');
  await expect(file('甲.txt')).toBeHidden();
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
