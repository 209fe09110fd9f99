/*
 * Tests the sharing of chats with a phone from both ends: clicks on the page, and requests to the
 * cloud double that make the phone act or tell what it would see. The helpers for the double go
 * through the shared `application`, so a test has to set that first, together with `stop`, which
 * the hook after each test calls. Sharing keeps an order: open the panel, bind the computer, tick
 * the choices, confirm, and confirm once more in the question that follows.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { type Application, send, signIn, startApplication } from './application.ts';
import { shownChat, startWorkspaceChat } from './workspaceChat.ts';

let application: Application;
let stop: () => Promise<void>;
test.afterEach(() => stop());

async function start(): Promise<Page> {
  application = await startApplication();
  // Set before the sign-in, so that the application is also stopped when signing in fails.
  stop = () => application.stop();
  await signIn(application, application.page);
  return application.page;
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const panel = (page: Page) => page.getByRole('complementary', { name: '共享到手机' });
/**
 * Being able to refresh again is taken as the sign that the panel has finished its work; clicks
 * that follow a change wait for it.
 */
const ready = (page: Page) => expect(button(page, '刷新同步状态')).toBeEnabled();
const composer = (page: Page) => page.getByRole('textbox', { name: '手机会话消息' });

/** What the phone shows of the account. */
async function seen(): Promise<any> {
  // Asks the double directly, past the application, so a test learns what has really arrived there
  // and not what the page claims.
  const { origin, controlKey } = application.cloud;
  const headers = { 'X-Control-Key': controlKey };
  const reply = await fetch(`${origin}/__control/phone/state?account=demo`, { headers });
  return ((await reply.json()) as { data: unknown }).data;
}

/** Does something on the phone, on the page that plays it. */
async function onPhone(action: string, more: object = {}): Promise<void> {
  const { origin, controlKey } = application.cloud;
  const headers = { 'X-Control-Key': controlKey };
  const body = JSON.stringify({ account: 'demo', action, ...more });
  await fetch(`${origin}/__control/phone/act`, { method: 'POST', headers, body });
}

/**
 * Fits a chat with a single answer of the demo model: with two, the text would match twice and
 * Playwright's strict check would fail.
 */
async function answered(page: Page): Promise<void> {
  // The last line of the demo model.
  await expect(page.getByText('要使用真正的模型')).toBeVisible();
  await expect(button(page, '停止')).toHaveCount(0);
}

async function openPanel(page: Page): Promise<void> {
  await button(page, '会话操作').click();
  await page.getByRole('menuitem', { name: '共享到手机' }).click();
  await ready(page);
}

async function bind(page: Page): Promise<void> {
  await button(page, '绑定这台电脑').click();
  await button(page, '确认').click();
  await expect(page.getByText('已绑定设备 · 1 台')).toBeVisible();
  await ready(page);
}

test('the phone sees only what was ticked, without paths and keys', async () => {
  const page = await start();
  await send(page, '密码：hunter2\n报告在 /etc/report.md');
  await answered(page);
  await openPanel(page);
  await bind(page);

  const choices = page.getByRole('region', { name: '选择文字' });
  await choices.getByRole('checkbox', { name: /^我/ }).check();
  await panel(page)
    .getByRole('checkbox', { name: /^我确认/ })
    .check();
  await button(page, '确认共享到手机').click();
  await button(page, '取消').click();
  await expect(page.getByRole('alert')).toHaveText('已取消，本次未授权。');
  // Ticking and the first confirmation must send nothing yet; only the second question authorizes.
  expect((await seen()).shares).toEqual([]);

  await button(page, '刷新同步状态').click();
  await ready(page);
  await choices.getByRole('checkbox', { name: /^我/ }).check();
  await panel(page)
    .getByRole('checkbox', { name: /^我确认/ })
    .check();
  await button(page, '确认共享到手机').click();
  await button(page, '确认').click();
  await expect(page.getByText('只读快照 · 1 条')).toBeVisible();
  const [{ rows }] = (await seen()).shares;
  // One row, since the model's answer was not ticked. The line with the password is replaced as a
  // whole, while in the second line only `/etc/report.md` gives way and the words before it stay.
  expect(rows.map(({ content }: any) => content)).toEqual(['[凭据已隐藏]\n报告在 [路径已隐藏]']);

  await ready(page);
  await button(page, '撤销共享').click();
  await button(page, '确认').click();
  // Behind the question the region counts as gone already.
  await expect.poll(async () => (await seen()).shares).toEqual([]);
  await expect(page.getByRole('region', { name: '当前共享' })).toHaveCount(0);
});

test('a conversation from the phone goes on here, and a turn is never paid twice', async () => {
  const page = await start();
  const { cloud } = application;
  await onPhone('begin', { text: '帮我想三个店名' });
  await button(page, '刷新手机会话').click();
  await page.getByRole('button', { name: '帮我想三个店名' }).click();
  await expect(page.getByText('我是内置演示模型').first()).toBeVisible();
  await expect(page.getByText(/已消耗 [\d.]+ 积分/)).toBeVisible();
  await composer(page).fill('再短一点');
  await composer(page).press('Enter');
  // A second Enter right after the first must not send the message again: two charges in all, and
  // the text stands on the page once.
  await page.keyboard.press('Enter');
  await expect(page.getByText(/已消耗 [\d.]+ 积分/)).toHaveCount(2);
  await expect(page.getByText('再短一点')).toHaveCount(1);
  await expect(composer(page)).toBeFocused();

  // The answer to this submission gets lost, so the page cannot know whether the turn was
  // accepted. Retrying with the original request must end in three charges for three messages, not
  // four.
  cloud.disturbNext({ area: 'workbench', action: 'submit-run' }, { loseAnswer: true });
  await composer(page).fill('加一句口号');
  await composer(page).press('Enter');
  await expect(button(page, '用原请求重试')).toBeVisible();
  // The draft stays when the connection is bad, and while the account is read again.
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('orvane-billing-changed')));
  await expect(composer(page)).toHaveValue('加一句口号');
  await button(page, '重新加载手机会话').click();
  await expect(button(page, '重新加载手机会话')).toBeEnabled();
  await expect(page.getByRole('alert')).toHaveText('暂未确认是否受理，请用原请求重试。');
  await button(page, '用原请求重试').click();
  await expect(page.getByText(/已消耗 [\d.]+ 积分/)).toHaveCount(3);
  await expect(page.getByText('加一句口号')).toHaveCount(1);
});

test('older messages come in above what is read, and titles reach the phone', async () => {
  const page = await start();
  await page.getByRole('button', { name: '示例：三十天旅行计划' }).click();
  const day = page.getByText('第 21 天的安排');
  await day.scrollIntoViewIfNeeded();
  // What comes into sight gets its real height a frame later.
  await (await day.elementHandle())?.waitForElementState('stable');
  // Without a box the place is NaN, which fails every comparison, so the poll below goes on until
  // the text has a place again.
  const place = async () => (await day.boundingBox())?.y ?? NaN;
  const before = await place();
  // A real click would first scroll the button into view and so move the very text whose place is
  // measured.
  await button(page, '加载更早消息').dispatchEvent('click');
  await expect(page.getByText('第 11 天的安排')).toBeAttached();
  // Allows for rounding: from 200, a place of 202 passes and 203 does not.
  await expect.poll(async () => Math.abs((await place()) - before)).toBeLessThan(3);

  await button(page, '新对话').click();
  await send(page, '看看 /tmp/secret.txt');
  // The sidebar knows a new session before its name.
  await expect(button(page, '看看 /tmp/secret.txt')).toBeVisible();
  await button(page, '同步项目和会话标题到手机').click();
  await button(page, '同步历史').click();
  await expect(page.getByText('手机工作台历史列表已更新')).toBeVisible();
  const { items } = (await seen()).history;
  // The path in the title is cut to an ellipsis. The whole list is compared, so the example chat
  // opened before must not be in it.
  expect(items.map(({ title }: any) => title)).toEqual(['看看 …']);
});

test('a shared chat follows the phone, and its project takes approved reports', async () => {
  const chat = await startWorkspaceChat();
  // This chat brings its own application, so `start` is not used; `seen` and `onPhone` still need
  // the shared variable.
  application = chat.application;
  stop = () => chat.stop();
  const { page } = application;
  const { project, model } = chat;
  const say = async (text: string) => {
    model.replies.push({ text: `回答：${text}` });
    await send(page, text);
    await expect(shownChat(page).getByText(`回答：${text}`)).toBeVisible();
  };
  await say('旧消息');
  await openPanel(page);
  await bind(page);
  await page.getByRole('combobox', { name: '授权范围' }).click();
  await page.getByRole('option', { name: '双向同步' }).click();
  for (const name of ['自动同步后续文字', /Markdown 报告副本/, /^我确认/]) {
    await panel(page).getByRole('checkbox', { name }).check();
  }
  await chat.choosePath(() => button(page, '确认共享到手机').click(), project);
  await button(page, '确认').click();
  // The message sent before sharing is not counted, as the share takes only what follows.
  await expect(page.getByText('双向同步 · 0 条')).toBeVisible();
  await button(page, '收起共享面板').click();

  const [{ id: shareId }] = (await seen()).shares;
  await onPhone('approve', { shareId, fileName: '周报.md', text: '# 周报\n' });
  // Both windows send what is new, and both hear of it.
  const other = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await expect(other.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
  await other.evaluate((id) => (location.hash = `#/pair?resumeSessionId=${id}`), chat.sessionId);
  await expect(shownChat(other).getByText('回答：旧消息')).toBeVisible();
  await say('新消息');
  const contents = async () => (await seen()).shares[0].rows.map(({ content }: any) => content);
  // Two windows show the chat by now, yet each text may reach the share only once.
  await expect.poll(contents).toEqual(['新消息', '回答：新消息']);

  await onPhone('write', { shareId, text: '加上八月的数字' });
  const fromPhone = page.getByRole('region', { name: '手机同步消息' });
  await expect(fromPhone.getByText('加上八月的数字')).toBeVisible();
  await fromPhone.getByRole('button', { name: '引用' }).first().click();
  const textBox = page.getByRole('textbox', { name: '消息', exact: true });
  await expect(textBox.filter({ visible: true })).toHaveValue(/加上八月的数字/);

  const outcomes = async () => (await seen()).tasks.map(({ outcome }: any) => outcome);
  await expect.poll(outcomes, { timeout: 30_000 }).toEqual(['saved']);
  // The whole folder is compared: one copy of the report and nothing beside it, even with two
  // windows open.
  expect(readdirSync(project)).toEqual(['周报.md']);
  expect(readFileSync(join(project, '周报.md'), 'utf8')).toBe('# 周报\n');
  expect((await contents()).slice(0, 2)).toEqual(['新消息', '回答：新消息']);
  // Two rows from the chat and two more since the phone wrote; the next `say` adds its question
  // and answer, which makes the six awaited below.
  expect(await contents()).toHaveLength(4);

  // A newer answer is not hidden above them.
  await textBox.filter({ visible: true }).fill('');
  await say('再来一次');
  await expect(fromPhone.getByText('加上八月的数字')).toBeHidden();
  await expect(shownChat(page).getByText('回答：再来一次')).toBeInViewport();
  await fromPhone.getByRole('button', { name: /^手机消息/ }).click();
  await expect(fromPhone.getByText('加上八月的数字')).toBeVisible();
  await expect.poll(async () => (await contents()).length, { timeout: 30_000 }).toBe(6);
  await page.reload();
  // The region is awaited first, because `toBeHidden` also passes while nothing has been loaded.
  // After the reload it must be there but folded.
  await expect(fromPhone).toBeVisible({ timeout: 30_000 });
  await expect(fromPhone.getByText('加上八月的数字')).toBeHidden();
});
