/*
 * Drives the message box of the running application through Playwright: a skill and a file are
 * picked from its lists, a tool is switched off and on, and slash commands are run. Before each
 * test a new application and a scripted model server start, and that model is made the default
 * through a second window. Tests queue the model's answers in `model.replies` and read what
 * reached it from `model.questions`, so they can check the request as well as the page.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import {
  type Application,
  compose,
  press,
  reach,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';

let application: Application;
let model: ModelServer;
let page: Page;
test.beforeEach(async () => {
  [application, model] = await Promise.all([startApplication(), startModelServer()]);
  ({ page } = application);
  await signIn(application, page);
  const agent = await AgentWindow.openBeside(page);
  const providerId = await agent.addProvider('Scripted', model.url, 'first-model');
  await agent.nimbrel.defaultsSave_unstable({ providerId, modelId: 'first-model' });
  agent.close();
  // The reload comes after the default is saved, so the page under test starts with first-model
  // instead of what it loaded at sign-in.
  await page.reload();
});
test.afterEach(() => Promise.all([application.stop(), model.stop()]));

const button = (name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true });
const textBox = () =>
  page.getByRole('textbox', { name: '消息', exact: true }).filter({ visible: true });
const option = (name: string | RegExp) => page.getByRole('option', { name });

/** What the model was asked last. */
function lastQuestion(): { messages: object[]; tools?: { function: { name: string } }[] } {
  // Before the first question this is an empty object, so `messages` is then undefined in spite of
  // the type.
  return JSON.parse(model.questions.at(-1)?.body ?? '{}');
}

test('a skill and a file go into one message by keyboard and input method', async () => {
  // Spaces, a doubled space and quotes are in the name on purpose: the path has to survive the
  // list, the text box and the JSON of the request.
  const name = '季度 报告 "终稿"  v2.md';
  const project = join(application.folder, '门店 周报');
  mkdirSync(join(project, '资料'), { recursive: true });
  writeFileSync(join(project, '资料', name), '营业额四百二十万');
  writeFileSync(join(project, '录像.mp4'), '');
  await page.evaluate((path) => window.desktopBridge.addRecentDir(path), project);
  await press(page, button('无项目'));
  await page.getByRole('menuitem', { name: '门店 周报' }).press('Enter');

  await reach(page, textBox());
  await page.keyboard.type('/');
  await expect(option(/^压缩对话上下文/)).toBeAttached();
  await compose(page, 'wen zi run se', '文字润色');
  // Enter takes the selected option, so the list must have narrowed to the one skill first.
  await expect(page.getByRole('option')).toHaveCount(1);
  // The text of the skill comes while the user writes on.
  const skill = Promise.withResolvers<void>();
  const skills = '/orvane/skills/catalog-v2.json';
  // The answer to the next catalogue request is tied to `skill.promise`, which stays open until
  // the input method is in the middle of a word.
  application.cloud.disturbNext(skills, { meanwhile: () => skill.promise });
  await page.keyboard.press('Enter');
  await compose(page, 'qing', '请');
  const input = await page.context().newCDPSession(page);
  const composed = { text: 'kan', selectionStart: 3, selectionEnd: 3 };
  // This leaves a composition open, with `kan` in the box but not committed. The skill then
  // arrives, and `insertText` commits 看 in its place. The value 请看 shows that the arrival neither
  // dropped nor doubled what was being composed.
  await input.send('Input.imeSetComposition', composed);
  skill.resolve();
  await page.waitForTimeout(300);
  await input.send('Input.insertText', { text: '看' });
  await expect(textBox()).toHaveValue('请看');
  await page.keyboard.type('@');
  await expect(option(/^资料/).first()).toBeVisible();
  // Checked after 资料 is visible, because a count of zero would also hold for a list that has not
  // been filled yet.
  await expect(option(/^录像/)).toHaveCount(0);
  // What the message takes along stays in reach under the list.
  await button('移除技能 文字润色').click({ trial: true });
  await compose(page, 'bao gao', '报告');
  await expect(page.getByRole('option')).toHaveCount(1);
  await page.keyboard.press('Enter');
  const path = join(project, '资料', name);
  await expect(textBox()).toHaveValue(`请看${path}`);
  await compose(page, 'de shu zi', '的数字');

  // Queued before Enter sends the message. The first request gets this call; the one that carries
  // the file's text finds the queue empty and gets the server's default answer, 这里是 first-model。
  model.replies.push({ call: { name: 'developer__read_file', input: { path } } });
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '允许读取' }).press('Enter');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  const heard = JSON.stringify(lastQuestion().messages);
  // The messages were turned into JSON, so the quotes in the path are escaped there. The expected
  // text is escaped the same way, and `slice` drops its outer quotes because other text may
  // surround it.
  expect(heard).toContain(JSON.stringify(`请看${path}的数字`).slice(1, -1));
  expect(heard).toContain('营业额四百二十万');
  expect(heard).toContain('文字润色');
});

test('a tool that is switched off is gone from the next request, and comes back', async () => {
  const hasShell = () =>
    lastQuestion().tools?.some((tool) => tool.function.name === 'developer__shell');
  async function toggleShell(): Promise<void> {
    await button('添加').click();
    await page.getByRole('dialog').getByRole('button', { name: '技能', exact: true }).click();
    await button('工具开关').click();
    const row = page.getByRole('switch', { name: '文件与命令' });
    // The state is read before the click, so the same function serves for switching off and on and
    // waits for the opposite of what it found.
    const wasOn = (await row.getAttribute('aria-checked')) === 'true';
    await row.click();
    await expect(row).toBeChecked({ checked: !wasOn });
    await page.keyboard.press('Escape');
  }
  await toggleShell();
  const seen: (boolean | undefined)[] = [];
  // The tool is off for the first question, on for the second and off for the third. Waiting for
  // `seen.length + 1` answers makes sure that `hasShell` reads the request of this round and not
  // of the one before.
  for (const question of ['一', '二', '三']) {
    await send(page, question);
    await expect.poll(() => model.questions.length).toBeGreaterThan(seen.length);
    await expect(page.getByText('这里是 first-model。')).toHaveCount(seen.length + 1);
    seen.push(hasShell());
    await toggleShell();
  }
  expect(seen).toEqual([false, true, false]);
});

test('a command that "/" lists does what it says', async () => {
  await send(page, '你好');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  for (const [command, label, effect] of [
    ['status', '查看会话状态', '会话编号'],
    ['skills', '查看技能来源', '要添加技能'],
    ['doctor', '诊断配置', 'first-model'],
  ] as const) {
    await textBox().pressSequentially(`/${command}`);
    await expect(option(new RegExp(`^${label}`))).toHaveAttribute('aria-selected', 'true');
    // The first Enter only puts the command into the box, which the next line checks; the second
    // one runs it.
    await page.keyboard.press('Enter');
    await expect(textBox()).toHaveValue(`/${command}`);
    await page.keyboard.press('Enter');
    await expect(page.getByText(effect).last()).toBeVisible();
  }
  await textBox().pressSequentially('/clear');
  await expect(option(/^清空对话历史/)).toBeVisible();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await expect(page.getByText('这里是 first-model。')).toBeHidden();
});
