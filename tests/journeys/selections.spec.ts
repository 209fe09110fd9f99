/*
 * Attaches experts, teams, skills and files to messages, largely by keyboard, and checks in which
 * form they reach the model. The hook starts the application and a model server and fills the
 * shared variables that the helpers read. Tests call `chooseProvider` first, so that requests land
 * in `provider.questions`, where `heardByModel` finds them. A restart replaces the page, so `page`
 * and `keys` have to be assigned again before a helper is used.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Locator, type Page, test } from '@playwright/test';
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

/**
 * A function rather than a fixed locator, so that each call uses the current `page`, also after a
 * restart.
 */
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
  // Presses at least once, then goes on until the entry has the focus. The loop has no limit of
  // its own; an entry that the arrows cannot reach ends in the timeout of the test.
  do await keys.press('ArrowDown');
  while (!(await isThere()));
  await keys.press('ArrowRight');
}

/** Finds it in the panel of an entry and takes it, without the mouse. */
async function pick(entry: string, query: string, chip: Locator): Promise<void> {
  await openPanel(entry);
  // Types without clicking a field, so opening the panel must already have put the focus in its
  // search.
  await keys.type(query);
  // The skills and the account are read while the user types.
  const found = page.locator('[data-slot=popover-content]').getByRole('listitem');
  // Enter takes the first match, so the query has to bring the wanted entry to the top. Pressed
  // while that entry is still disabled, it would take nothing.
  await expect(found.first().getByRole('button')).toBeEnabled();
  await keys.press('Enter');
  // The chip must be wholly in view, not merely present, and the focus must be back in the message
  // field so that the next step can type at once.
  await expect(chip).toBeInViewport({ ratio: 1 });
  await expect(textBox()).toBeFocused();
}

/** Experts and leads look into the public knowledge base first, when they may. */
async function refuseLookup(): Promise<void> {
  const approval = page.getByRole('region', { name: '访问审核' });
  await expect(approval).toContainText('检索岗位公共知识库');
  await approval.getByRole('button', { name: '拒绝' }).click();
}

/** The last message of the user, as the model read it, and the context that came with it. */
function heardByModel() {
  // Before the first request an empty list is read, and both results are undefined. That lets
  // `expect.poll` call this early without an exception.
  const { messages } = JSON.parse(provider.questions.at(-1)?.body ?? '{"messages":[]}') as {
    messages: { role: string; content: string }[];
  };
  const said = messages.findLast(({ role }) => role === 'user')?.content;
  // Text "a", a blank line, the marker line and then "b" give the message "a" and the context "b".
  // Without the marker, the context is undefined.
  const [message, context] = said?.split('\n\n<orvane-context-v1>\n') ?? [];
  return { message, context };
}

/** Changes the only message of the chat, of which the bubble shows what was typed. */
async function edit(from: string, to: string): Promise<void> {
  const bubble = shownChat(page).locator('.user-message-bubble');
  await expect(bubble).toHaveText(from);
  await bubble.hover();
  await page.getByRole('button', { name: /^编辑消息/ }).click();
  await page.getByRole('textbox', { name: '编辑消息内容' }).fill(to);
  await page.getByRole('button', { name: '原地编辑' }).click();
  await expect(bubble).toHaveText(to);
}

test('an expert, two skills and a file go along by keyboard alone, as texts that any model can read', async () => {
  const file = join(application.folder, 'SKILL.md');
  writeFileSync(file, '---\nname: "门店口径"\n---\n\n销售额都按含税价写。\n');
  await openPanel('技能');
  // The button works once the account is known.
  await expect(button('从本地添加')).toBeEnabled();
  await reach(page, button('从本地添加'));
  await keys.press('Enter');
  // Waiting starts before the key press that opens the chooser, since an event fired earlier would
  // be missed. The promise is awaited further down.
  const chooser = page.waitForEvent('filechooser');
  await reach(page, button('选择 SKILL.md'));
  await keys.press('Enter');
  await (await chooser).setFiles(file);
  await expect(button('门店口径 本机')).toBeVisible();
  // Closing the panel gives the focus back to the button, from where `pick` opens the menu again.
  await keys.press('Escape');
  await expect(button('添加')).toBeFocused();

  await pick('专家', '公众号编辑', button('移除专家 微信公众号运营专家'));
  await pick('技能', '周报', button('移除技能 周报'));
  await pick('技能', '门店', button('移除技能 门店口径'));

  // The cloud's model would have needed no more than the name of the skill.
  await chooseProvider(page, provider);
  const project = join(application.folder, '门店');
  mkdirSync(project);
  writeFileSync(join(project, '销售额.md'), '# 销售额\n');
  await page.evaluate((path) => window.desktopBridge.addRecentDir(path), project);
  await press(page, button('无项目'));
  await page.getByRole('menuitem', { name: '门店' }).press('Enter');
  await reach(page, textBox());
  await compose(page, 'xie di san ji du de zhou bao', '写第三季度的周报，用');
  await keys.type('@');
  await compose(page, 'xiao shou e', '销售额');
  // Enter takes an option from the list, so the list must have narrowed to the one file first.
  await expect(page.getByRole('option')).toHaveCount(1);
  await keys.press('Enter');
  // The mention ends up in the message as the full path of the file, not as its bare name.
  const message = `写第三季度的周报，用${join(project, '销售额.md')}`;
  await expect(textBox()).toHaveValue(message);
  await keys.press('Enter');
  await refuseLookup();
  await expect(shownChat(page).getByText('这里是 first-model。')).toBeVisible();
  const instructions = readFileSync(join(MARKET, 'weekly-report.md'), 'utf8').trim();
  const { message: heard = '' } = heardByModel();
  // The second line is skipped; the block of the expert opens on the third and its text begins on
  // the fourth.
  const [typed, , opening, expert] = heard.split('\n');
  expect([typed, opening, expert]).toEqual([
    message,
    '<orvane-expert-v1 id="marketing-wechat">',
    expect.stringMatching(/^【专家 · 公众号编辑】/),
  ]);
  // Skills follow in the order they were picked, with a blank line between them. Of the local file
  // just the body is expected; its front matter supplies the name.
  const skills = `【技能 · 周报】\n${instructions}\n\n【技能 · 门店口径】\n销售额都按含税价写。`;
  expect(heard.endsWith(`\n\n${skills}\n</orvane-expert-v1>`)).toBe(true);

  // `replace` changes the first match, which is the one in the typed sentence. Comparing the whole
  // rest shows that the edited message takes along the same expert, skills and file.
  await edit(message, message.replace('三', '四'));
  await expect.poll(() => heardByModel().message).toBe(heard.replace('三', '四'));
});

test('a team goes along with every message, in a narrow window and after a restart', async () => {
  await chooseProvider(page, provider);
  await page.setViewportSize({ width: 500, height: 640 });
  await pick('团队', '营销', button('移除团队 市场营销团队'));
  const prompt = /^本轮负责人为市场营销团队的创意总监。[^]*共 5 位/;
  await send(page, '新品怎么推');
  // With the approval open, the message has not gone to the model, which makes this the moment to
  // test the reload.
  await expect(page.getByRole('region', { name: '访问审核' })).toBeVisible();
  await page.reload();
  // The agent has not got it yet, so it waits to be sent again.
  await button('立即发送排队消息').click();
  await refuseLookup();
  await expect(shownChat(page).getByText('这里是 first-model。')).toBeVisible();
  // Unlike the expert, whose text is part of the message, the team travels in the context block,
  // and the message stays as it was typed.
  expect(heardByModel()).toEqual({ message: '新品怎么推', context: expect.stringMatching(prompt) });
  await edit('新品怎么推', '新品怎么卖');
  const edited = { message: '新品怎么卖', context: expect.stringMatching(prompt) };
  // The function itself is passed, so each attempt reads the latest request until the edited one
  // has come.
  await expect.poll(heardByModel).toEqual(edited);

  await application.restart();
  ({
    page,
    page: { keyboard: keys },
  } = application);
  await button('打开导航').click();
  await button('新品怎么推').click();
  // The team belongs to the chat, so it is attached again when the chat is opened after the
  // restart.
  await expect(button('移除团队 市场营销团队')).toBeVisible();
  // An expert answers alone.
  await pick('专家', '财务专员', button('移除专家 财务专员'));
  await expect(button('移除团队 市场营销团队')).toBeHidden();
});
