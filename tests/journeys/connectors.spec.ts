import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, type Locator, test } from '@playwright/test';
import type { Double } from '../../standins/services/contract.ts';
import { createOfficeTool } from '../../standins/services/officeTools/officeTool.ts';
import { type RunningDouble, settingsOf, startDouble } from '../../standins/services/services.ts';
import { createTencentDocs } from '../../standins/services/tencentDocs.ts';
import { createWeChat } from '../../standins/services/weChat.ts';
import { createWeCom } from '../../standins/services/weCom.ts';
import { type Application, press, signIn, startApplication } from './application.ts';
import { agree, installBrowser, signInAs } from './officeServices.ts';

let folder: string;
let application: Application;
let services: readonly RunningDouble<Double>[];

async function start(...doubles: readonly RunningDouble<Double>[]): Promise<void> {
  services = doubles;
  const env = { ...settingsOf(doubles), PATH: installBrowser(folder) };
  application = await startApplication({ env });
  const { page } = application;
  await signIn(application, page);
  await press(page, page.getByRole('button', { name: '应用', exact: true }));
  const tabs = page.getByRole('navigation', { name: '发现分类' });
  await press(page, tabs.getByRole('button', { name: '连接器' }));
}

test.beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-connectors-'));
});
test.afterEach(async () => {
  await application.stop();
  await Promise.all(services.map(({ stop }) => stop()));
  rmSync(folder, { recursive: true, force: true });
});

const tile = (title: string) =>
  application.page.getByRole('button', { name: `打开${title}`, exact: true });

async function open(title: string): Promise<Locator> {
  await press(application.page, tile(title));
  const dialog = application.page.getByRole('dialog', { name: title });
  await expect(dialog).toBeVisible();
  return dialog;
}

async function close(title: string): Promise<void> {
  await application.page.keyboard.press('Escape');
  await expect(application.page.getByRole('dialog')).toBeHidden();
  await expect(tile(title)).toBeFocused();
}

const pressIn = (part: Locator, name: string) =>
  press(application.page, part.getByRole('button', { name, exact: true }));

async function fillIn(dialog: Locator, fields: Record<string, string>): Promise<void> {
  for (const [label, value] of Object.entries(fields)) {
    await dialog.getByLabel(label, { exact: true }).fill(value);
  }
}

const stateOf = (dialog: Locator, state: string) =>
  expect(dialog.getByRole('heading').first()).toContainText(state);

test('documents: a pasted token and a login in the browser connect; a pause and a removal end it', async () => {
  await start(
    await startDouble(createTencentDocs()),
    await startDouble(await createOfficeTool('feishu', folder)),
  );
  const docs = await open('腾讯文档');
  await stateOf(docs, '未连接');
  await pressIn(docs, '手动填写 Token');
  await fillIn(docs, { '腾讯文档个人 Token': 'a-token-of-nobody' });
  await pressIn(docs, '验证并连接');
  await expect(docs.getByRole('alert')).toBeVisible();
  await fillIn(docs, { '腾讯文档个人 Token': 'orvane-demo-tencent-docs' });
  await application.page.keyboard.press('Enter');
  await stateOf(docs, '已连接');
  await expect(docs.getByRole('alert')).toBeHidden();
  await pressIn(docs, '暂停连接');
  await stateOf(docs, '已暂停');
  await close('腾讯文档');
  await expect(tile('腾讯文档')).toHaveAccessibleDescription('已暂停');

  const feishu = await open('飞书');
  await pressIn(feishu, '打开官方授权');
  await stateOf(feishu, '连接中');
  await agree(folder, 1);
  await agree(folder, 2);
  await stateOf(feishu, '已连接');
  await close('飞书');
  await expect(tile('飞书')).toHaveAccessibleDescription('已连接');

  await open('腾讯文档');
  await pressIn(docs, '恢复连接');
  await stateOf(docs, '已连接');
  await docs.getByRole('button', { name: '移除授权' }).dblclick();
  await pressIn(docs, '确认移除');
  await expect(docs.getByRole('button', { name: '打开腾讯文档授权页' })).toBeVisible();
  await close('腾讯文档');
});

test('official accounts: by scan and by credentials, until the service refuses them', async () => {
  const weChat = await startDouble(createWeChat());
  await start(weChat);
  const { page } = application;
  const { appId, secret } = weChat.double;

  // The official page opens by itself.
  const unused = await application.nextWindow(() => press(page, tile('微信公众号')));
  const dialog = page.getByRole('dialog', { name: '微信公众号' });
  await expect(dialog.getByText('请在官方扫码窗口中确认授权')).toBeVisible();
  await unused.close();
  await expect(dialog.getByText('已取消本次扫码。')).toBeVisible();
  const scan = await application.nextWindow(() => pressIn(dialog, '扫码授权'));
  await expect(dialog.getByText('请在官方扫码窗口中确认授权')).toBeVisible();
  await scan.getByRole('link', { name: '完成授权' }).click();
  await expect(dialog.getByText('扫码授权已连接。')).toBeVisible();
  await scan.close();
  await stateOf(dialog, '已连接');

  await page.setViewportSize({ width: 960, height: 640 });
  await pressIn(dialog, '本机接入教程');
  const errmsg = 'invalid ip 203.0.113.7, not in whitelist';
  weChat.disturbNext('/cgi-bin/stable_token', { answer: { body: { errcode: 40164, errmsg } } });
  await fillIn(dialog, { AppID: appId, AppSecret: secret });
  await pressIn(dialog, '验证并连接');
  await expect(dialog.getByRole('alert')).toContainText('203.0.113.7');
  await expect(dialog.getByRole('alert')).toBeInViewport({ ratio: 1 });
  await expect(dialog.getByLabel('AppSecret')).toHaveValue('');
  await fillIn(dialog, { AppSecret: secret });
  await pressIn(dialog, '验证并连接');
  await expect(dialog.getByRole('button', { name: '移除本机授权' })).toBeVisible();
  await close('微信公众号');

  const errcode = 40125;
  weChat.disturbNext('/cgi-bin/stable_token', { answer: { body: { errcode, errmsg: 'invalid' } } });
  await page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 900_000;
  });
  await open('微信公众号');
  await pressIn(dialog, '本机接入教程');
  await expect(dialog.getByLabel('AppSecret')).toBeVisible();
});

test('WeCom: its app and its archive connect; a removed account gives the form back; others see nothing', async () => {
  const weCom = await startDouble(createWeCom());
  await start(weCom);
  const { page } = application;
  const { corpId, agentId, secret } = weCom.double;

  const archive = await open('企业微信会话存档');
  await pressIn(archive, '配置存档连接');
  await fillIn(archive, {
    '企业 ID': corpId,
    公钥版本: '3',
    '会话存档 Secret': 'demo-archive-secret',
    '对应的 RSA 私钥（PEM）': '-----BEGIN PRIVATE KEY-----\nMIIE\n-----END PRIVATE KEY-----',
  });
  await pressIn(archive, '验证并保存存档连接');
  await pressIn(archive, '同步下一批');
  await expect(archive.getByText('本次存档 25 条。')).toBeVisible();
  const messages = archive.getByRole('list', { name: '存档消息' }).getByRole('listitem');
  await expect(messages).toHaveCount(20);
  await pressIn(archive, '查询更早的记录');
  await expect(messages).toHaveCount(25);
  await fillIn(archive, { 检索存档消息: '恒温壶' });
  await page.keyboard.press('Enter');
  await expect(messages).toHaveCount(1);

  await close('企业微信会话存档');
  await expect(tile('企业微信会话存档')).toHaveAccessibleDescription('已连接');

  const documents = await open('企业微信文档');
  await pressIn(documents, '连接账号');
  await fillIn(documents, { '企业 ID': corpId, AgentId: agentId, '应用 Secret': secret });
  await page.keyboard.press('Escape');
  await press(page, page.getByRole('button', { name: '继续编辑' }));
  await pressIn(documents, '验证并连接企业微信');
  await expect(documents.getByText('本机已连接自建应用「示例科技助手」。')).toBeVisible();
  await pressIn(documents, '进入文档');
  await expect(documents.getByRole('button', { name: '浏览微盘文件' })).toBeVisible();
  await pressIn(documents, '管理账号');
  await pressIn(documents, '移除示例科技助手的连接');
  await press(page, page.getByRole('button', { name: '移除连接' }));
  await expect(documents.getByLabel('应用 Secret')).toBeVisible();
  await expect(documents.getByRole('list', { name: '已授权账号' })).toBeHidden();
  await close('企业微信文档');

  await signInAs(application, 'demo-editor');
  // The user comes back from the window in which that happened.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await expect(tile('企业微信会话存档')).toHaveAccessibleDescription('打开会话存档');
  await open('企业微信会话存档');
  await expect(archive.getByText('待配置')).toBeVisible();
});
