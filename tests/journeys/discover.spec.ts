/*
 * Walks through the discover area: a skill and an expert are chosen for a chat, a skill is added
 * from a file, and a local app is imported, started, exported and deleted. The application and a
 * model server run beside each other for each test. What reached the model is read from
 * `provider.questions`, and what was saved from the folder of the application.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Locator, test } from '@playwright/test';
import { type Application, press, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseProvider } from './ownProvider.ts';

let application: Application;
let provider: ModelServer;
let page: Application['page'];
test.beforeEach(async () => {
  [application, provider] = await Promise.all([startApplication(), startModelServer()]);
  ({ page } = application);
  await signIn(application, page);
});
test.afterEach(() => Promise.all([application.stop(), provider.stop()]));

/**
 * The match is exact because names contain one another: 应用 is also part of 导入应用 and 删除应用.
 */
const button = (name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true });
const pressButton = (name: string) => press(page, button(name));
/**
 * Looks inside the navigation, since 应用 is the name of a tab as well as of the button that leads
 * to this area.
 */
const openTab = (name: string) =>
  press(
    page,
    page.getByRole('navigation', { name: '发现分类' }).getByRole('button', { name, exact: true }),
  );

/** Presses the button by key, and hands a file to the chooser that it opens. */
async function importFile(name: string, path: string): Promise<void> {
  // The wait is set up together with the press; begun afterwards, it could miss the chooser.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), pressButton(name)]);
  await chooser.setFiles(path);
}

/** What was saved under this name. */
async function downloaded(name: string): Promise<string> {
  const path = join(application.folder, 'Downloads', name);
  // A file may exist before its content does. Its empty text counts as false, so the poll goes on
  // until something has been written.
  await expect.poll(() => existsSync(path) && readFileSync(path, 'utf8')).toBeTruthy();
  return path;
}

/**
 * The second button is sought in the dialog, because it may bear the same name as the first, as
 * with 删除应用.
 */
async function deleteAfterQuestion(control: string, confirm: string, gone: Locator): Promise<void> {
  await pressButton(control);
  await press(page, page.getByRole('dialog').getByRole('button', { name: confirm }));
  await expect(gone).toBeHidden();
}

test('a skill of the market and an expert return to the chat they were chosen for', async () => {
  await chooseProvider(page, provider);
  await send(page, '你好');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  // Kept to show below that choosing a skill leads back to this very chat and not to a new one.
  const chat = page.url();

  await pressButton('应用');
  // The catalogue fails once. Leaving the tab and coming back has to load it again.
  application.cloud.disturbNext('/orvane/skills/catalog-v2.json', {
    answer: { status: 503, text: '' },
  });
  await openTab('技能');
  await expect(page.getByRole('alert')).toHaveText('技能市场暂不可用，请稍后重试');
  await openTab('应用');
  await expect(button('打开文书助手')).toBeVisible();
  await openTab('技能');
  await pressButton('使用周报');
  await expect(button('移除技能 周报')).toBeVisible();
  expect(page.url()).toBe(chat);

  await pressButton('应用');
  await pressButton('选择视觉设计');
  await expect(button('移除专家 视觉设计')).toBeVisible();
  await send(page, '整理本周的记录');
  // The expert would like to look into the public knowledge base.
  await press(page, page.getByRole('button', { name: '拒绝' }));
  // The last question to the model must carry both the skill and the expert, though they were
  // chosen one after the other.
  await expect.poll(() => provider.questions.at(-1)?.body).toContain('【技能 · 周报】');
  expect(provider.questions.at(-1)?.body).toContain('【专家 · 视觉设计】');
});

test('a skill in the home folder stands on the skills screen; a copy in the account can be removed', async () => {
  const folder = join(application.folder, '.config/agents/skills/门店口径');
  mkdirSync(folder, { recursive: true });
  // The screen takes its heading from `name` and its text from `description`. The file is written
  // while the application runs, so no restart may be needed to find it.
  const head = '---\nname: 门店口径\ndescription: 写门店报表时使用\n---\n';
  writeFileSync(join(folder, 'SKILL.md'), `${head}销售额都按含税价写。\n`);
  await pressButton('技能');
  await expect(page.getByRole('heading', { name: '门店口径' })).toBeVisible();
  await expect(page.getByText('写门店报表时使用')).toBeVisible();

  await pressButton('从本地添加');
  await importFile('选择 SKILL.md', join(folder, 'SKILL.md'));
  const copy = page.getByRole('region', { name: '本机提示技能' }).getByText('门店口径');
  await expect(copy).toBeVisible();
  // The second click of a double click must not count as the confirmation: the copy has to stay
  // until 确认移除 is pressed.
  await button('移除').dblclick();
  await expect(copy).toBeVisible();
  await pressButton('确认移除');
  await expect(copy).toBeHidden();
});

test('a local app is imported, started, exported and deleted, and comes back', async () => {
  const file = join(application.folder, 'tea-timer.html');
  writeFileSync(file, '<!doctype html><title>tea-timer</title><p>水开了</p>');
  await pressButton('应用');
  await openTab('应用');
  await importFile('导入应用', file);
  const window = await application.nextWindow(() => pressButton('启动'));
  await expect(
    window.frameLocator('.ov-app iframe').frameLocator('iframe').getByText('水开了'),
  ).toBeVisible();
  await pressButton('导出Tea Timer');
  const path = await downloaded('tea-timer.html');
  await deleteAfterQuestion('删除应用', '删除应用', button('启动'));
  // Deleting the app also closes the window in which it was running.
  await expect.poll(() => window.isClosed()).toBe(true);
  // Takes the exported file and not the first one, so the export has to be fit for import.
  await importFile('导入应用', path);
  await expect(button('启动')).toBeVisible();
});
