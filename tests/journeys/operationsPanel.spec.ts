/*
 * Tests how chosen publishing accounts reach the agent and how WeCom documents get into the
 * enterprise's library, with doubles in place of the services and the model. The hook before each
 * test fills the shared variables, and the helpers read them when called, so they act on the
 * running test's page. Accounts are mostly connected through the bridge and then used by clicking.
 * The outcome is read on two sides: what the page shows, and what the doubles were asked or told
 * to do.
 */
import { expect, type Page, test } from '@playwright/test';
import { type RunningDouble, settingsOf, startDouble } from '../../standins/services/services.ts';
import { createWeChat, type WeChatDouble } from '../../standins/services/weChat.ts';
import { createWeCom, createWeComFiles } from '../../standins/services/weCom.ts';
import {
  accountButton,
  type Application,
  newestCaptcha,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { askPublishing } from './officeServices.ts';
import { chooseProvider } from './ownProvider.ts';
import { shownChat, sidePanel } from './workspaceChat.ts';

let weChat: RunningDouble<WeChatDouble>;
let weCom: RunningDouble<ReturnType<typeof createWeCom>>;
let files: RunningDouble<ReturnType<typeof createWeComFiles>>;
let model: ModelServer;
let application: Application;
let page: Page;

// The doubles come up before the application because their settings become its environment. WeCom
// is connected after the sign-in, since the request is made for the user `demo`.
test.beforeEach(async () => {
  weChat = await startDouble(createWeChat());
  weCom = await startDouble(createWeCom());
  files = await startDouble(createWeComFiles());
  model = await startModelServer();
  const env = settingsOf([weChat, weCom, files]);
  application = await startApplication({ env });
  ({ page } = application);
  await signIn(application, page);
  const { corpId, agentId, secret } = weCom.double;
  await askPublishing(page, 'wecomConnect', { corpId, agentId, secret });
});
// The application ends before the doubles it talks to, so it does not lose a service while it is
// still running.
test.afterEach(async () => {
  await application.stop();
  await Promise.all([weChat, weCom, files, model].map(({ stop }) => stop()));
});

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const account = (name: string) => sidePanel(page).getByRole('button', { name });
const reference = () => sidePanel(page).getByText(/^参考 · /);

/**
 * Takes both ways of connecting: with id and secret, then by a scan that opens a window of its
 * own. The heading awaited at the end means the authorization is through before a caller reloads
 * the page.
 */
async function connectOfficialAccounts(): Promise<void> {
  const { appId, secret } = weChat.double;
  await askPublishing(page, 'connect', { appId, secret });
  const scan = await application.nextWindow(() =>
    askPublishing(page, 'scanBegin', { platform: 'wechat' }),
  );
  await scan.getByRole('link', { name: '完成授权' }).click();
  await expect(scan.getByRole('heading', { name: '授权完成' })).toBeVisible();
}

/** What the user said last, as the model read it. */
function heardByModel(): string {
  const { messages } = JSON.parse(model.questions.at(-1)!.body) as {
    messages: { role: string; content: unknown }[];
  };
  // The content may be a string or a list of blocks. As JSON text both can be searched in the same
  // way, though quotes and line breaks in it are escaped.
  return JSON.stringify(messages.findLast(({ role }) => role === 'user')?.content);
}

/** Sends a message and waits until the model has answered it. */
async function say(text: string): Promise<void> {
  // Counted before sending, so that a question arriving at once is not missed. One message may
  // lead to several questions, hence "greater than"; the hidden stop button then tells that the
  // turn is over.
  const count = model.questions.length;
  await send(page, text);
  await expect.poll(() => model.questions.length).toBeGreaterThan(count);
  await expect(page.getByRole('button', { name: '停止', exact: true })).toBeHidden();
}

async function installPanel(): Promise<void> {
  await button('应用').click();
  await page.getByRole('navigation', { name: '发现分类' }).getByText('应用').click();
  await button('安装面板').click();
  const preview = page.getByRole('dialog', { name: '账号与运营预览' });
  await expect(preview.getByText('示例科技服务号')).toBeVisible();
  await preview.getByRole('button', { name: '在对话中打开' }).click();
}

test('a chat is about the account that was chosen for it, and the agent works with that one', async () => {
  await connectOfficialAccounts();
  await page.reload();
  await chooseProvider(page, model);
  await say('你好');
  await installPanel();
  for (const name of ['示例科技服务号', '示例科技助手', 'demo.desk.living', '飞书']) {
    await expect(account(name)).toBeVisible();
  }

  const { appId } = weChat.double;
  // The button shows a masked id, its first two and last four characters around three bullets:
  // `wx12345678` would read `wx•••5678`. The approval below names the whole id.
  await account(`${appId.slice(0, 2)}•••${appId.slice(-4)}`).click();
  await button('设为本会话参考').click();
  const key = `wechat:manual:${appId}`;
  const parameters = { title: '冬天的第一杯茶', body: '水要烧开。' };
  const input = { app: 'wechat', account_key: key, operation: 'wechat_publish', parameters };
  // The reply is queued before the message goes out. `send` is used here because the turn halts at
  // the approval, while `say` would wait for its end.
  model.replies.push({ call: { name: 'orvane-channels__app_write', input } });
  await send(page, '发一篇讲茶的文章');
  const approval = page.getByRole('region', { name: '访问审核' });
  await expect(approval).toContainText(key);
  expect(heardByModel()).toContain(`【当前会话参考账号】`);
  expect(heardByModel()).toContain(key);
  // A string given to `toHaveText` must match the whole text, so the reference that the model
  // reads must not show in the user's bubble.
  await expect(shownChat(page).locator('.user-message-bubble').last()).toHaveText(
    '发一篇讲茶的文章',
  );
  await approval.getByRole('button', { name: '允许执行' }).click();
  await expect.poll(() => weChat.double.account.published.length).toBe(1);

  await button('添加').click();
  await button('模式').click();
  await page.getByRole('switch', { name: '仅问答 Ask' }).click();
  await page.keyboard.press('Escape');
  await say('茶要泡多久？');
  expect(heardByModel()).not.toContain('参考账号');
});

test('one lost answer takes no account from a chat; another user finds nothing of it', async () => {
  await connectOfficialAccounts();
  await page.reload();
  await chooseProvider(page, model);
  await say('你好');
  await installPanel();
  await account('demo.clips.one').click();
  await button('设为本会话参考').click();

  await button(/^运营档案/).click();
  const brand = page.getByRole('textbox', { name: '品牌' });
  // Not saved yet: the draft must outlive a switch to another view and a return to the list of
  // accounts.
  await brand.fill('灯与桌');
  await button('查看代码变更和项目文件').click();
  await button('账号与运营').click();
  await button('全部账号').click();
  await button('继续编辑').click();
  await expect(brand).toHaveValue('灯与桌');
  await button('保存档案').click();
  await button('全部账号').click();
  await expect(account('demo.clips.one')).toBeFocused();

  const { cloud } = application;
  // Just the next reading of the accounts fails. The list and the chat's reference must outlast
  // it, and the second refresh must succeed.
  cloud.disturbNext({ area: 'cloud', action: 'matrix' }, { answer: { status: 500, text: '' } });
  await button('刷新账号').click();
  await expect(sidePanel(page).getByRole('alert')).toHaveText('矩阵运营暂时无法读取，请刷新。');
  await expect(account('demo.clips.one')).toBeVisible();
  await say('今天发什么？');
  expect(heardByModel()).toContain('demo.clips.one');
  await button('刷新账号').click();
  await expect(account('demo.clips.one')).toBeVisible();
  await expect(reference()).toHaveText('参考 · TikTok 流量 · demo.clips.one');

  const other = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await expect(accountButton(other)).toContainText('demo');
  const { id } = await other.evaluate(() => window.desktopBridge.orvaneCaptcha());
  await other.evaluate(
    (read) => window.desktopBridge.orvaneSignIn('demo-editor', 'orvane-demo', read),
    { id, answer: await newestCaptcha(cloud) },
  );
  // The sign-in took place in the other window, yet this one must drop the former user's account
  // too, and the same chat must go on without a reference.
  await expect(page.getByText('demo.clips.one')).toHaveCount(0);
  await expect(sidePanel(page)).toContainText('暂不可用，请在「应用 → 应用」查看账号面板');
  await say('明天呢？');
  expect(heardByModel()).not.toContain('参考账号');
});

test('documents of a WeCom that is connected on the way become documents of the enterprise', async () => {
  // Undoes the connection made before each test, so that the view offers to connect.
  await askPublishing(page, 'wecomDisconnect', {});
  await button('资料库').click();
  await button('企业知识库').click();
  await button('企业微信文档').click();
  await button('连接企业微信').click();
  const { corpId, agentId, secret } = weCom.double;
  await button('连接账号').click();
  await page.getByLabel('企业 ID').fill(corpId);
  await page.getByLabel('AgentId').fill(String(agentId));
  await page.getByLabel('应用 Secret').fill(secret);
  await button('验证并连接企业微信').click();
  await expect(page.getByText(/^本机已连接自建应用/)).toBeVisible();
  await button('关闭连接器').click();

  const reader = page.getByRole('region', { name: '企业微信文档' });
  const text = reader.getByLabel('资料正文');
  await reader.getByLabel('操作成员 UserID').fill('lin');
  await reader.getByLabel('微盘空间 ID').fill('demo-space');
  await page.keyboard.press('Enter');
  await reader.getByRole('button', { name: '打开文件夹 门店周报' }).click();
  await reader.getByRole('button', { name: '下一页' }).click();
  await reader.getByRole('button', { name: '预览文件 第 62 周门店周报.txt' }).click();
  await expect(text).toHaveValue(/到店 1607 人/);
  await reader.getByRole('button', { name: '智能表格' }).click();
  await reader.getByLabel('文档 ID').fill('demo-sheet');
  await reader.getByLabel('智能表格子表 ID').fill('orders');
  await reader.getByLabel('记录偏移量').fill('50');
  await page.keyboard.press('Enter');
  await expect(text).toHaveValue(/SO-2651/);

  await reader.getByRole('button', { name: '在线文档' }).click();
  await reader.getByLabel('文档 ID').fill('demo-doc');
  await page.keyboard.press('Enter');
  // A dot does not match a line break, so the second paragraph has to start on the line right
  // after the first.
  await expect(text).toHaveValue(/^收到售后申请后，.*\n需要退换的/);
  await button('保存到企业知识库').click();
  await expect(reader.getByText('资料已保存到企业项目。')).toBeVisible();
  await button('返回项目文件').click();
  await button('检索正文').click();
  // These words come from inside the document, so a hit shows that its saved text can be searched.
  await page.getByRole('searchbox', { name: '检索项目资料' }).fill('店长审批');
  await page.keyboard.press('Enter');
  await expect(page.getByText(/超过 500 元的退款由店长审批/)).toBeVisible();
});
