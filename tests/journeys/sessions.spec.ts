/*
 * Follows chats through the sidebar, the history, several windows, reloads and restarts, to see
 * that arrangement, unfinished answers and deletion show alike wherever a chat is listed. Many
 * helpers take the page as an argument, because a test acts in one window and reads in another.
 * After `application.restart()` the page must be taken from `application` again, since the old one
 * belongs to the application that has quit. Tests that need scripted answers start a model server
 * themselves and also stop it.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, compose, press, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseProvider } from './ownProvider.ts';
import { shownChat } from './workspaceChat.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

/**
 * `exact` matters: the group for chats without a project has a longer name that contains this one,
 * and would match too.
 */
const sessions = (page: Page) => page.getByRole('region', { name: '会话', exact: true });
/**
 * Exact again, because the menu button of the same row is named after the chat with more words
 * behind it.
 */
const row = (page: Page, name: string) => sessions(page).getByRole('button', { name, exact: true });
const home = (page: Page) => page.getByRole('heading', { name: 'Orvane，我帮你' });
/**
 * Matches a part of a paragraph, so the beginning of an answer still being written will do.
 * Paragraphs that are not visible do not count.
 */
const said = (page: Page, text: string) =>
  page.getByRole('paragraph').filter({ hasText: text, visible: true });

async function chooseInMenu(page: Page, name: string, entry: string): Promise<void> {
  await sessions(page)
    .getByRole('button', { name: `${name} 更多操作` })
    .click();
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
  // An open menu could catch the next click, so this waits until it has gone.
  await expect(page.getByRole('menu')).toBeHidden();
}

/** The groups with their sessions, from top to bottom. */
function listed(page: Page): Promise<string[]> {
  // Reads the list once, in a single step inside the page, and does not wait for anything. Poll
  // it, or first await a row that shows the list has loaded.
  return sessions(page)
    .getByRole('region')
    .evaluateAll((groups) =>
      groups.map((group) => {
        // A row has further buttons for its menu, so just the first one in an item gives the name.
        // A group comes out as "财务 · 预算", and an empty one as its label alone.
        const names = [...group.querySelectorAll('li > button:first-of-type')];
        return [group.ariaLabel, ...names.map((name) => name.textContent)].join(' · ');
      }),
    );
}

async function startSession(page: Page, message: string): Promise<void> {
  await page.getByRole('button', { name: '新对话' }).click();
  // Without this wait the message could still go into the chat that was open before.
  await expect(home(page)).toBeVisible();
  await send(page, message);
  // The chat is listed under its first message, so the messages within a test should differ for
  // `row` to find one chat.
  await expect(row(page, message)).toHaveAttribute('aria-current', 'page');
  // An answer that ends later changes the order of the rows; until then none can be renamed.
  await expect(said(page, '要使用真正的模型')).toBeVisible();
}

/**
 * The request is made by `application.page`, so that page has to be open still; any other window
 * may have been closed.
 */
const openWindow = () =>
  application.nextWindow(() =>
    application.page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );

test('sessions are arranged the same in every window and after a restart', async () => {
  const { page } = application;
  // Started one after another, each with its answer awaited, so that the order of the rows is
  // settled before anything is moved.
  for (const message of ['周报', '预算', '合同', '旧账']) await startSession(page, message);
  const other = await openWindow();
  await expect(row(other, '周报')).toBeVisible();

  await page.getByRole('button', { name: '新建分组' }).click();
  await expect(page.getByLabel('分组名称')).toBeFocused();
  await compose(page, 'cai wu', '财务');
  await page.keyboard.press('Enter');
  // The group is made in one window and used in the other, so it has to have arrived there first.
  await expect(other.getByRole('region', { name: '财务' })).toBeVisible();
  await chooseInMenu(other, '预算', '移至 财务');
  await chooseInMenu(page, '周报', '置顶');
  await chooseInMenu(page, '旧账', '归档');
  await expect(row(page, '旧账')).toBeHidden();
  await row(page, '合同').dblclick();
  // The chat that the first click opens takes the focus, and the field takes it back.
  await expect(shownChat(page).locator('.user-message-bubble')).toHaveText('合同');
  await expect(sessions(page).getByRole('textbox')).toBeFocused();
  await compose(page, 'he tong', '合同 2026');
  await page.keyboard.press('Enter');

  // The pinned chat leads although it is the oldest of the four. The moved one stands in its
  // group, and the archived one is missing.
  const expected = ['无项目会话 · 周报 · 合同 2026', '财务 · 预算'];
  await expect.poll(() => listed(page)).toEqual(expected);
  await expect.poll(() => listed(other)).toEqual(expected);
  await application.restart();
  // `listed` is read just once below, so a row must be there first; otherwise the list might still
  // be empty.
  await expect(row(application.page, '周报')).toBeVisible();
  expect(await listed(application.page)).toEqual(expected);
  await sessions(application.page).getByRole('button', { name: '归档 (1)' }).click();
  await expect(row(application.page, '旧账')).toBeVisible();
});

test('the sidebar tells which chat waits for its user, until it has the answer', async () => {
  const { page } = application;
  await page.getByRole('button', { name: '新对话' }).click();
  // The command needs the user's consent, so the answer stands still at a known point for as long
  // as the test wants.
  await send(page, '演示指令：工具 developer__shell {"command":"echo fertig"}');
  const approval = page.getByRole('region', { name: '访问审核' });
  await expect(approval).toBeVisible();
  const askingIn = (window: Page) =>
    sessions(window).getByRole('listitem').filter({ hasText: '演示指令' });
  const asking = askingIn(page);
  await expect(asking.getByTitle('等待你确认')).toBeVisible();
  // Another window can neither answer nor tell when it will end.
  const other = await openWindow();
  await askingIn(other).getByRole('button').first().click();
  await expect(shownChat(other).getByRole('article')).toContainText('尚未完成 · 1 个步骤');

  // Leaves the waiting chat for a new one. The mark must stay with the old row and must not appear
  // on the new one as well.
  await startSession(page, '周报');
  await expect(asking.getByTitle('等待你确认')).toBeVisible();
  await expect(sessions(page).getByTitle('等待你确认')).toHaveCount(1);

  // The question is still there for a page that is loaded anew.
  await page.reload();
  await expect(asking.getByTitle('等待你确认')).toBeVisible();
  await asking.getByRole('button').first().click();
  // Opening the chat is not an answer, so the mark stays until the approval is given.
  await expect(asking.getByTitle('等待你确认')).toBeVisible();
  await approval.getByRole('button', { name: '允许执行' }).click();
  await expect(said(page, '「fertig」')).toBeVisible();
  await expect(said(other, '「fertig」')).toBeVisible();
  // Once the answer is complete, none of the three marks may remain on the row, also not the one
  // for news, since the chat is open here.
  await expect(asking.getByTitle(/等待你确认|正在生成|有新动态/)).toHaveCount(0);
});

/** Sends a question whose answer gets no further than `begin`. */
async function askWithoutEnd(page: Page, model: ModelServer, question: string, begin: string) {
  // The promise never settles, so the model sends `begin` and then leaves the answer open. It is
  // queued before the question goes out, so that it is there when the request comes.
  model.replies.push({ text: begin, endsWith: new Promise(() => {}) });
  await page.getByRole('button', { name: '新对话' }).click();
  await send(page, question);
  // Makes sure part of the answer has arrived before the caller quits or closes something.
  await expect(said(page, begin)).toBeVisible();
}

const CUT_OFF = /中断了。发送“继续”可以接着做/;

test('an answer that quitting has cut off says so once, and its chat is marked until then', async () => {
  const model = await startModelServer();
  await chooseProvider(application.page, model);
  await askWithoutEnd(application.page, model, '写总结', '上半年我们');
  await application.restart();

  const { page } = application;
  const marks = sessions(page).getByTitle('会话出错');
  // Exactly one chat is marked after the restart, before anyone has opened it. Opening it shows
  // the notice and takes the mark away.
  await expect(marks).toHaveCount(1);
  await row(page, '写总结').click();
  await expect(said(page, '上半年我们')).toBeVisible();
  await expect(shownChat(page).getByText(CUT_OFF)).toBeVisible();
  await expect(page.getByText('意外退出')).toHaveCount(0);
  await expect(marks).toHaveCount(0);

  await application.restart();
  await row(application.page, '写总结').click();
  // A second restart must not add another notice to the same answer.
  await expect(shownChat(application.page).getByText(CUT_OFF)).toHaveCount(1);
  await send(application.page, '继续');
  await expect(said(application.page, '这里是 first-model。')).toBeVisible();
  const { messages } = JSON.parse(model.questions.at(-1)!.body) as { messages: { role: string }[] };
  // The partial answer is kept as the assistant's turn between the two questions. The notice does
  // not show up as a message of its own.
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user', 'assistant', 'user']);
  // The hook stops the application alone, so this server is stopped here.
  await model.stop();
});

test('a chat that another window works on is unfinished, and whole when that window has closed', async () => {
  const { page } = application;
  const model = await startModelServer();
  await chooseProvider(page, model);
  await send(page, '周报');
  await expect(said(page, '这里是 first-model。')).toBeVisible();
  const other = await openWindow();
  const draft = shownChat(page).getByRole('textbox', { name: '消息', exact: true });
  // An unsent draft and a half-finished edit are left in the first window. What the other window
  // does to the same chat must not wipe them, which the last two checks confirm.
  await draft.fill('还没写完');
  await said(page, '周报').hover();
  await shownChat(page).getByRole('button', { name: '编辑消息：周报' }).click();
  const edit = shownChat(page).getByRole('textbox', { name: '编辑消息内容' });
  await edit.fill('月报');

  await row(other, '周报').click();
  model.replies.push({ text: '第一部分', endsWith: new Promise(() => {}) });
  await send(other, '写总结');
  await expect(said(other, '第一部分')).toBeVisible();
  await expect(said(page, '写总结')).toBeVisible();
  // The first window learns of the question and that an answer is under way, but not what it says
  // so far. The text is compared as a whole, so a piece of the answer would fail here.
  await expect(shownChat(page).getByRole('article').last()).toHaveText('Orvane尚未完成');
  // The agent goes on, and stores what it has for the page that comes back.
  await other.reload();
  await expect(said(other, '第一部分')).toBeVisible();
  // A window opened later does show the stored part of the answer, while the first one still lacks
  // it.
  const third = await openWindow();
  await row(third, '周报').click();
  const turn = shownChat(third).getByRole('article').filter({ hasText: '第一部分' });
  await expect(turn).toContainText('尚未完成');
  await expect(said(page, '第一部分')).toBeHidden();

  // With the window that was working on the chat gone, the answer counts as cut off. Both
  // remaining windows then get its text, with a single notice and no sign of work going on.
  await other.close();
  for (const window of [page, third]) {
    await expect(said(window, '第一部分')).toBeVisible();
    await expect(shownChat(window).getByText(CUT_OFF)).toHaveCount(1);
    await expect(shownChat(window).getByText('尚未完成')).toBeHidden();
  }
  await expect(draft).toHaveValue('还没写完');
  await expect(edit).toHaveValue('月报');
  await model.stop();
});

test('archiving a large group puts all of it away and leaves older chats in the sidebar', async () => {
  const { page, folder } = application;
  // Imports the chats directly through an agent connection, which spares 76 conversations in the
  // interface.
  const agent = await AgentWindow.openBeside(page);
  // The two older chats are dated a year before the 74 newer ones. They have to stay listed when
  // the large group is put away, and none of that group may be left over.
  for (const [project, name, count, year] of [
    ['旧项目', '旧事', 2, 2025],
    ['大项目', '新事', 74, 2026],
  ] as const) {
    const working_dir = join(folder, project);
    mkdirSync(working_dir);
    const updated_at = `${year}-01-01T00:00:00Z`;
    const input = JSON.stringify({ name, working_dir, updated_at, conversation: [] });
    // The same input is imported again and again, and each import is meant to make a chat of its
    // own; the counts below rely on that.
    for (let made = 0; made < count; made += 1)
      await agent.nimbrel.sessionImport_unstable({ input });
  }
  // The chats were made outside this page, so it is loaded anew to read them.
  await page.reload();
  await chooseInMenu(page, '大项目', '归档该分组会话');
  await expect(page.getByText('已归档“大项目”中的会话')).toBeVisible();
  await expect(row(page, '旧事')).toHaveCount(2);
  agent.close();
  await application.restart();
  // Finding the older chats first shows that the list has loaded; a count of zero for the others
  // would otherwise also pass on an empty sidebar.
  await expect(row(application.page, '旧事')).toHaveCount(2);
  await expect(row(application.page, '新事')).toHaveCount(0);
});

test('a deleted session leaves every window, and comes back from its exported file', async () => {
  const { page } = application;
  const approval = page.getByRole('region', { name: '访问审核' });
  await startSession(page, '纪要');
  await expect(said(page, '我是内置演示模型')).toBeVisible();
  // Kept so that the chat can be visited by its address after it has been deleted.
  const address = page.url();

  const other = await openWindow();
  await other.getByRole('button', { name: '会话历史' }).click();
  const card = other.getByRole('main').getByRole('listitem').filter({ hasText: '纪要' });
  await card.hover();
  await card.getByRole('button', { name: '导出会话' }).click();
  await other.getByRole('menuitem', { name: 'JSON' }).click();
  const file = join(application.folder, 'Downloads', '纪要.json');
  // The file is written some time after the click, so its existence is polled. It is needed again
  // for the import at the end.
  await expect.poll(() => existsSync(file)).toBe(true);
  await expect.poll(() => application.output()).toContain('The dialog "保存文件"');

  // Leaves an approval open, so the chat is deleted from the other window while it still waits for
  // an answer. That question must vanish along with it.
  await send(page, '演示指令：工具 developer__shell {"command":"touch late.txt"}');
  await expect(approval).toBeVisible();
  await card.getByRole('button', { name: '删除会话' }).click();
  await other.getByRole('dialog').getByRole('button', { name: '删除会话' }).click();
  await expect(home(page)).toBeVisible();
  await expect(row(page, '纪要')).toBeHidden();
  await expect(row(other, '纪要')).toBeHidden();
  // Nothing of the chat is left in the window, not even for someone who has its address.
  await page.goto(address);
  await expect(page.getByText('会话已不存在')).toBeVisible();
  await expect(approval).toBeHidden();
  await expect(said(page, '我是内置演示模型')).toBeHidden();

  const dialog = await application.nextWindow(() =>
    other.getByRole('button', { name: '导入会话' }).click(),
  );
  await dialog.getByLabel('路径').fill(file);
  // The window may be gone before the key is answered.
  await dialog.keyboard.down('Enter').catch(() => undefined);
  // Imported in the other window, the chat has to turn up in the sidebar of this one.
  await expect(row(page, '纪要')).toBeVisible();
  await page.getByRole('button', { name: '搜索会话' }).click();
  await expect(page.getByRole('dialog').getByRole('listitem')).toHaveCount(1);
  await expect(page.getByRole('textbox', { name: '搜索会话' })).toBeFocused();
  await compose(page, 'ji', '纪');
  // Composed input must not cost the search field its focus, or the Enter below would go
  // elsewhere.
  await expect(page.getByRole('textbox', { name: '搜索会话' })).toBeFocused();
  await expect(page.getByRole('dialog').getByRole('listitem')).toHaveText(/^纪要/);
  await page.keyboard.press('Enter');
  // The old answer is readable again, so the file brought back the conversation and not just its
  // name.
  await expect(said(page, '我是内置演示模型')).toBeVisible();
  await expect(page.getByRole('textbox', { name: '消息', exact: true })).toBeFocused();
});

async function pressInMenu(page: Page, name: string, entry: string): Promise<void> {
  await press(page, sessions(page).getByRole('button', { name: `${name} 更多操作` }));
  const focused = page.getByRole('menu').locator('[role="menuitem"]:focus');
  // Reads the focused entry and moves down until it is the wanted one. The text must match in
  // full, so `entry` has to be the whole label.
  for (let text = await focused.innerText(); text !== entry; text = await focused.innerText()) {
    await page.keyboard.press('ArrowDown');
    // Waits until the focus has really moved. Read too early, the old entry would cause a second
    // key press and the wanted one could be passed over.
    await expect(focused).not.toHaveText(text);
  }
  // In a small window the menu may need to scroll; the entry must be wholly visible before it is
  // chosen.
  await expect(focused).toBeInViewport({ ratio: 1 });
  await page.keyboard.press('Enter');
  await expect(page.getByRole('menu')).toHaveCount(0);
}

test('in the smallest window the keyboard does it all, and never loses its place', async () => {
  const { page } = application;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.setViewportSize({ width: 960, height: 640 });
  // The newest chat stands on top, so the rows run 草稿, 旧账, 合同, 预算, 周报. The expected places of the
  // focus below follow from this order.
  for (const message of ['周报', '预算', '合同', '旧账', '草稿']) await startSession(page, message);
  await expect(said(page, '我是内置演示模型')).toBeVisible();

  await pressInMenu(page, '旧账', '归档');
  // When a row goes, the focus passes to the one below it: from 旧账 to 合同, and after the deletion
  // from 合同 to 预算.
  await expect(row(page, '合同')).toBeFocused();
  await pressInMenu(page, '合同', '永久删除');
  // The focus starts on cancelling, so a further Enter by habit does not delete the chat.
  await expect(button('取消')).toBeFocused();
  await press(page, button('永久删除'));
  await expect(row(page, '预算')).toBeFocused();
  await pressInMenu(page, '预算', '重命名');
  await expect(page.getByLabel('任务名称')).toBeFocused();
  await compose(page, 'jue suan', '决算');
  await page.keyboard.press('Enter');
  await expect(button('决算 更多操作')).toBeFocused();

  await pressInMenu(page, '周报', '批量操作');
  await expect(page.getByRole('checkbox', { name: '选择 周报' })).toBeFocused();
  // Goes up from 周报 to the row above, now called 决算, and selects it too, so that two chats are
  // archived together.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Space');
  await press(page, page.getByRole('toolbar').getByRole('button', { name: '归档' }));
  await expect(button('分组')).toBeFocused();
  // Three are archived by now: 旧账 from the beginning, and 周报 and 决算 from the batch.
  await press(page, button('归档 (3)'));
  await press(page, button('恢复 旧账'));
  await expect.poll(() => listed(page)).toEqual(['无项目会话 · 草稿 · 旧账']);

  await press(page, button('会话历史'));
  const cards = page.getByRole('main').getByRole('listitem');
  // Five chats were made and one was deleted. The history still lists the two that remain
  // archived, which gives four.
  await expect(cards).toHaveCount(4);
  await page.keyboard.press('Control+f');
  await expect(page.getByRole('search').getByRole('textbox')).toBeFocused();
  await compose(page, 'jue suan', '决算');
  await expect(cards).toHaveCount(1);
  await press(page, cards.getByRole('button', { name: '决算' }));
  await expect(page.getByRole('textbox', { name: '消息', exact: true })).toBeFocused();
});
