import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { type Application, choosePath, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseProvider } from './ownProvider.ts';
import { shownChat, sidePanel } from './workspaceChat.ts';

let application: Application;
let model: ModelServer;
test.beforeEach(async () => {
  [application, model] = await Promise.all([startApplication(), startModelServer()]);
  await signIn(application, application.page);
  await chooseProvider(application.page, model);
});
test.afterEach(() => Promise.all([application.stop(), model.stop()]));

const button = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true });
const approval = (page: Page) => page.getByRole('region', { name: '访问审核' });
const sidebar = (page: Page) => page.getByRole('region', { name: '会话', exact: true });
const row = (page: Page, chat: string) =>
  sidebar(page).getByRole('listitem').filter({ hasText: chat });

/** Has the agent write a document into the chat's project, and reads it beside the chat. */
async function makeDocument(request: string, title: string): Promise<void> {
  const { page } = application;
  const input = { path: `${title}.docx`, markdown: `# ${title}` };
  model.replies.push({ call: { name: 'orvane-office__create_document', input } });
  await send(page, request);
  await approval(page).getByRole('button', { name: '允许执行' }).click();
  const delivered = shownChat(page).getByRole('region', { name: '本轮产物' }).last();
  await delivered.getByRole('button', { name: `打开 ${title}.docx` }).click();
  await expect(sidePanel(page).getByRole('heading', { name: title })).toBeVisible();
  // In a small window the sidebar gives way to the document.
  await button(page, '文件与浏览器').click();
}

test('on the second day both projects open their documents, and the sidebar alone tells which of four chats waits', async () => {
  test.slow();
  for (const project of ['门店', '总部']) {
    const { page } = application;
    const folder = join(application.folder, project);
    mkdirSync(folder);
    await button(page, '新对话').click();
    await button(page, '无项目').click();
    const choose = page.getByRole('menuitem', { name: '选择本地文件夹' });
    await choosePath(application, () => choose.click(), folder);
    await makeDocument(`${project}周报`, `${project}第一天`);
  }

  await application.restart();
  const { page } = application;
  const open = (chat: string) => row(page, chat).getByRole('button').first().click();
  for (const project of ['门店', '总部']) {
    await open(`${project}周报`);
    await makeDocument('再写一份', `${project}第二天`);
  }

  const [ends, end] = [Promise.withResolvers<void>(), () => ends.resolve()];
  const work = { text: '正在整理。', endsWith: ends.promise };
  const question = { call: { name: 'developer__shell', input: { command: 'echo 好' } } };
  for (const [chat, reply] of Object.entries({ 门店周报: work, 总部周报: question })) {
    model.replies.push(reply);
    await open(chat);
    await send(page, '接着做');
    // Whichever chat asks the model first gets the next reply.
    await expect.poll(() => model.replies).toHaveLength(0);
  }
  for (const chat of ['门店合同', '总部合同']) {
    model.replies.push(work);
    await button(page, '新对话').click();
    await send(page, chat);
    await expect(row(page, chat).getByTitle('正在生成')).toBeVisible();
  }
  await expect(sidebar(page).getByTitle('正在生成')).toHaveCount(3);
  await expect(sidebar(page).getByTitle('等待你确认')).toHaveCount(1);
  await expect(row(page, '总部周报').getByTitle('等待你确认')).toBeVisible();
  const group = sidebar(page).getByRole('region', { name: '总部' }).getByRole('button').first();
  await group.click();
  await expect(group.getByTitle('等待你确认')).toBeVisible();
  await group.click();
  await open('总部周报');
  await approval(page).getByRole('button', { name: '允许执行' }).click();
  await expect(sidebar(page).getByTitle('等待你确认')).toHaveCount(0);
  end();
  await expect(sidebar(page).getByTitle('正在生成')).toHaveCount(0);
});
