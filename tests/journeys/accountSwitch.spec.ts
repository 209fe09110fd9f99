/*
 * Changes the account on a computer with several open windows and checks what the next user gets
 * to see. The test first leaves unfinished things of the first user behind: a running answer, a
 * queued message, a draft and a half-filled task. Then it switches to the editor, searches the
 * windows for her name, and switches back to find the things again. Last it looks for her secrets
 * in whatever the application has left behind.
 */
import { expect, type Page, test } from '@playwright/test';
import { type RunningDouble, settingsOf, startDouble } from '../../standins/services/services.ts';
import { createWeCom } from '../../standins/services/weCom.ts';
import { DEMO_EDITOR_ID } from '../../standins/cloud/state.ts';
import {
  accountButton,
  type Application,
  chooseInAccountMenu,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { askPublishing } from './officeServices.ts';
import { placesOf } from './processes.ts';
import { shownChat } from './workspaceChat.ts';

/** What only she knows, owns or writes has her name in it; chats belong to the computer. */
const first = { username: '林小满', password: 'p+ss/"小满"-0815' };
/**
 * Needs no createAccount, unlike the user above: the cloud knows this one from the start.
 */
const next = { username: 'demo-editor', password: 'orvane-demo' };

let application: Application;
let weCom: RunningDouble<ReturnType<typeof createWeCom>>;
// The double must run first, as the application gets its settings through the environment when it
// starts.
test.beforeEach(async () => {
  weCom = await startDouble(createWeCom());
  application = await startApplication({ env: settingsOf([weCom]) });
});
test.afterEach(async () => {
  await application.stop();
  await weCom.stop();
});

/**
 * Skips buttons of the same name that are in the page but hidden; with two matches the click would
 * fail.
 */
const press = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();

/** Notes every token that the cloud gives out. */
function followTokens(): string[] {
  // Must run before the first sign-in, or its tokens are missed. The returned array goes on
  // growing with each later login.
  const { state } = application.cloud;
  const tokens: string[] = [];
  // Bound, because the method is called below without its object.
  const login = state.login.bind(state);
  state.login = (...user) => {
    const credentials = login(...user);
    tokens.push(...Object.values(credentials));
    return credentials;
  };
  return tokens;
}

async function openWindow(): Promise<Page> {
  const { page, nextWindow } = application;
  const opened = await nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await expect(accountButton(opened)).toContainText(first.username);
  return opened;
}

async function changeAccount(user: typeof next, windows: readonly Page[]): Promise<void> {
  await chooseInAccountMenu(application.page, '切换账号');
  await signIn(application, application.page, user);
  // The sign-in happens in one window. The others follow by themselves, so the test waits for the
  // new name in those listed.
  for (const window of windows) await expect(accountButton(window)).toContainText(user.username);
}

/** Leaves a half-filled task behind, under the question whether it may go. */
async function openNewTask(page: Page): Promise<void> {
  for (const name of ['任务中心', '全部历史任务', '新建任务']) await press(page, name);
}

test('the next user finds nothing of the former one, who finds it all again', async () => {
  const { page, cloud } = application;
  const { state } = cloud;
  const tokens = followTokens();
  const account = state.createAccount(first.username, first.password);
  await signIn(application, page, first);
  const { corpId, agentId, secret } = weCom.double;
  await askPublishing(page, 'wecomConnect', { corpId, agentId, secret }, first.username);

  const asking = await openWindow();
  const answer = Promise.withResolvers<void>();
  // Keeps the first answer open until after the change of account. The chat is still busy, so the
  // next message has to queue.
  cloud.disturbNext('/v1/chat/completions', { meanwhile: () => answer.promise });
  await send(asking, '列出文件');
  await expect(shownChat(asking).getByText('列出文件').last()).toBeVisible();
  await send(asking, '小满还想知道');
  const queued = shownChat(asking).getByText('小满还想知道');
  await expect(queued).toBeVisible();
  const draft = shownChat(asking).getByRole('textbox', { name: '消息', exact: true });
  await draft.fill('小满还没写完');
  await press(asking, '会话操作');
  await asking.getByRole('menuitem', { name: '共享到手机' }).click();
  const sharing = asking.getByRole('complementary', { name: '共享到手机' });
  await expect(sharing).toContainText(first.username);
  // The chat of this window goes on behind the settings.
  await chooseInAccountMenu(asking, '设置');

  const planning = await openWindow();
  await send(planning, '你好');
  for (const name of ['文件与浏览器', '查看团队分工']) await press(planning, name);
  await openNewTask(planning);
  const brief = planning.getByRole('textbox', { name: '任务要求', exact: true });
  await brief.fill('小满的新品');
  // Leaving a form with text in it brings up the question, which must also vanish for the next
  // user.
  await planning.keyboard.press('Escape');
  const question = planning.getByRole('dialog', { name: '放弃未保存的修改？' });
  await expect(question).toBeVisible();

  await changeAccount(next, [planning]);
  // The answer now comes in under the editor and asks to run a tool. Even when that is allowed,
  // the chat stops with a notice, and the editor has nothing to pay.
  answer.resolve();
  await press(asking, '返回');
  await expect(sharing).toBeHidden();
  await expect(draft).toHaveValue('');
  const approval = asking.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
  await expect(shownChat(asking).getByText('账号已切换')).toBeVisible();
  await expect(question).toBeHidden();
  // Her own things carry her name, so one search covers draft, queue, share panel and task.
  for (const window of application.windows()) {
    await expect(window.locator('body')).not.toContainText('小满');
  }
  expect(state.usageOf(state.accountOfId(DEMO_EDITOR_ID)!)).toEqual([]);

  await changeAccount(first, [planning, asking]);
  await expect(queued).toBeVisible();
  await expect(draft).toHaveValue('小满还没写完');
  await openNewTask(planning);
  await expect(brief).toHaveValue('小满的新品');

  const keys = state.tokensOf(account, '').map((token) => state.keyOfToken(token));
  const secrets = [first.password, secret, ...tokens, ...keys];
  // One password, one secret and seven tokens and keys. The count keeps a list that was not filled
  // from passing the search below.
  expect(secrets).toHaveLength(9);
  // One of them has to be kept for her return, and this is the one place for it.
  expect(placesOf(application, secrets)).toEqual(['secrets.yaml']);
});
