import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Locator, type Page, test } from '@playwright/test';
import { type Application, press, reach, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseProvider } from './ownProvider.ts';
import { shownChat } from './workspaceChat.ts';

const MARKET = join(import.meta.dirname, '../../standins/cloud/market/instructions');

let application: Application;
let provider: ModelServer;
let page: Page;
let keys: Page['keyboard'];
test.beforeEach(async () => {
  [application, provider] = await Promise.all([startApplication(), startModelServer()]);
  ({ page } = application);
  keys = page.keyboard;
  await signIn(application, page);
});
test.afterEach(() => Promise.all([application.stop(), provider.stop()]));

const button = (name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true });
const textBox = () =>
  page.getByRole('textbox', { name: '消息', exact: true }).filter({ visible: true });

/** Opens the panel of an entry by the arrow keys. */
async function openPanel(entry: string): Promise<void> {
  await press(page, button('添加'));
  const target = page
    .locator('[data-slot=popover-content]')
    .getByRole('button', { name: entry, exact: true });
  const isThere = () => target.evaluate((element) => element === document.activeElement);
  do await keys.press('ArrowDown');
  while (!(await isThere()));
  await keys.press('ArrowRight');
}

/** Finds it in the panel of an entry and takes it, without the mouse. */
async function pick(entry: string, query: string, chip: Locator): Promise<void> {
  await openPanel(entry);
  await keys.type(query);
  await keys.press('Enter');
  await expect(chip).toBeInViewport({ ratio: 1 });
  await expect(textBox()).toBeFocused();
}

/** The last message of the user, as the model read it. */
function heardByModel(): string {
  const { messages } = JSON.parse(provider.questions.at(-1)!.body) as {
    messages: { role: string; content: string }[];
  };
  return messages.findLast(({ role }) => role === 'user')!.content;
}

test('an expert and two skills go along by keyboard alone, as texts that any model can read', async () => {
  const file = join(application.folder, 'SKILL.md');
  writeFileSync(file, '---\nname: "门店口径"\n---\n\n销售额都按含税价写。\n');
  await openPanel('技能');
  await reach(page, button('从本地添加'));
  await keys.press('Enter');
  await reach(page, button('选择 SKILL.md'));
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), keys.press('Enter')]);
  await chooser.setFiles(file);
  await expect(button('门店口径 本机')).toBeVisible();
  await keys.press('Escape');
  await expect(button('添加')).toBeFocused();

  await pick('专家', '公众号编辑', button('移除专家 微信公众号运营专家'));
  await pick('技能', '周报', button('移除技能 周报'));
  await pick('技能', '门店', button('移除技能 门店口径'));

  // The cloud's model would have needed no more than the name of the skill.
  await chooseProvider(page, provider);
  await send(page, '写第三季度的周报');
  await expect(shownChat(page).getByText('这里是 first-model。')).toBeVisible();
  const instructions = readFileSync(join(MARKET, 'weekly-report.md'), 'utf8').trim();
  const heard = heardByModel();
  const [typed, , opening, expert] = heard.split('\n');
  expect([typed, opening, expert]).toEqual([
    '写第三季度的周报',
    '<orvane-expert-v1 id="marketing-wechat">',
    expect.stringMatching(/^【专家 · 公众号编辑】/),
  ]);
  const skills = `【技能 · 周报】\n${instructions}\n\n【技能 · 门店口径】\n销售额都按含税价写。`;
  expect(heard.endsWith(`\n\n${skills}\n</orvane-expert-v1>`)).toBe(true);

  const bubble = shownChat(page).locator('.user-message-bubble');
  await expect(bubble).toHaveText('写第三季度的周报');
  await bubble.hover();
  await page.getByRole('button', { name: /^编辑消息/ }).click();
  await page.getByRole('textbox', { name: '编辑消息内容' }).fill('写第四季度的周报');
  await page.getByRole('button', { name: '原地编辑' }).click();
  await expect(bubble).toHaveText('写第四季度的周报');
  await expect.poll(heardByModel).toBe(heard.replace('三', '四'));
});

test('a team goes along with every message, in a narrow window and after a restart', async () => {
  await chooseProvider(page, provider);
  await page.setViewportSize({ width: 500, height: 640 });
  await pick('团队', '营销', button('移除团队 市场营销团队'));
  await send(page, '新品怎么推');
  await expect(shownChat(page).getByText('这里是 first-model。')).toBeVisible();
  const prompt =
    /^新品怎么推\n\n<orvane-context-v1>\n本轮负责人为市场营销团队的创意总监。[^]*共 5 位/;
  expect(heardByModel()).toMatch(prompt);
  await expect(shownChat(page).locator('.user-message-bubble')).toHaveText('新品怎么推');

  await application.restart();
  ({ page } = application);
  await button('打开导航').click();
  await button('新品怎么推').click();
  await expect(button('移除团队 市场营销团队')).toBeVisible();
  await send(page, '再想想');
  await expect.poll(heardByModel).toMatch(/^再想想\n\n<orvane-context-v1>\n本轮负责人/);
});
