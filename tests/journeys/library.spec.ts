import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import {
  type Application,
  chooseInAccountMenu,
  choosePath,
  send,
  signIn,
  startApplication,
} from './application.ts';

const MEGABYTE = 1024 * 1024;

let application: Application;
let page: Page;
test.beforeEach(async () => {
  application = await startApplication();
  ({ page } = application);
  await signIn(application, page);
});
test.afterEach(() => application.stop());

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const row = (name: string) => page.getByRole('row').filter({ hasText: name });
const openRow = (name: string) => row(name).getByRole('button', { name, exact: true }).click();
const directory = () => page.getByRole('complementary', { name: '资料库目录' });

async function openLibrary(section: string): Promise<void> {
  await button('资料库').click();
  await directory().getByRole('button', { name: section, exact: true }).click();
}

/** Files go the browser's own way: Playwright would send the bytes through the page. */
async function upload(files: Record<string, string | Buffer>): Promise<void> {
  const paths = Object.entries(files).map(([name, content]) => {
    const path = join(application.folder, name);
    writeFileSync(path, content);
    return path;
  });
  const browser = await page.context().newCDPSession(page);
  const expression = `document.querySelector('[aria-label=选择上传文件]')`;
  const { result } = await browser.send('Runtime.evaluate', { expression });
  await browser.send('DOM.setFileInputFiles', { files: paths, objectId: result.objectId! });
}

async function act(name: string, action: string): Promise<void> {
  await row(name).hover();
  await button(`${action} ${name}`).click();
}

async function download(name: string): Promise<Buffer> {
  await act(name, '下载');
  let bytes = Buffer.alloc(0);
  await expect(() => {
    bytes = readFileSync(join(application.folder, 'Downloads', name));
    expect(bytes.length).toBeGreaterThan(0);
  }).toPass();
  return bytes;
}

test('files are uploaded, put into a folder, found, read, fetched and deleted', async () => {
  await openLibrary('全部云资料');
  const meter = directory().getByRole('meter', { name: '个人云空间' });
  const used = () => directory().getByText(/^已使用/);
  await expect(row('周会记录.txt')).toBeVisible();
  const text = '华东门店周报：毛利率 36.4%';
  await upload({
    '周报.txt': text,
    '录像.zip': Buffer.alloc(10 * MEGABYTE + 1),
    '会议 10:30.txt': text,
    '素材.zip': Buffer.alloc(MEGABYTE),
  });
  await expect(page.getByRole('alert')).toHaveText(
    '录像.zip · 单文件上限 10 MB，会议 10:30.txt · 请填写有效的文件名。',
  );
  await expect(used()).toHaveText(/已使用 1\.\d+ MB \/ 1 GB/);
  await expect(meter).toHaveAttribute('value', /^0\.1/);

  await button('新建文件夹').click();
  await page.getByLabel('文件夹名称').fill('周报');
  await page.keyboard.press('Enter');
  await act('周报.txt', '移动到文件夹');
  await page.getByRole('combobox', { name: '目标文件夹' }).click();
  await page.getByRole('option', { name: '我的资料 / 周报' }).click();
  await button('移动到这里').click();
  // Behind the dialog, which stays until the file has moved, the row counts as hidden already.
  await expect(page.getByRole('dialog')).toBeHidden();
  await expect(row('周报.txt')).toBeHidden();

  await application.restart();
  ({ page } = application);
  await openLibrary('全部云资料');
  await button('搜索资料').click();
  await page.keyboard.type('周报.TXT');
  await expect(row('周报.txt')).toContainText('我的资料 / 周报');
  await openRow('周报.txt');
  await expect(page.getByRole('dialog', { name: '周报.txt' })).toContainText(text);
  await page.keyboard.press('Escape');
  expect((await download('周报.txt')).toString()).toBe(text);
  await page.getByRole('textbox', { name: '搜索文件名称' }).press('Escape');
  await expect(button('搜索资料')).toBeFocused();

  await act('素材.zip', '删除云端文件');
  await button('确认删除').click();
  await expect(row('素材.zip')).toBeHidden();
  await expect(used()).toHaveText(/已使用 1\d\d\.\d+ KB \/ 1 GB/);
});

test('new Office files hold the text that was typed', async () => {
  await openLibrary('全部云资料');
  const documents = [
    ['Word 文档', '说明.docx', '甲 & 乙\n<第二段>', ['甲 & 乙', '<第二段>']],
    ['Excel 表格', '价格.xlsx', '品名\t编号\n台灯\t0128', ['品名', '编号', '0128']],
    ['PPT 幻灯片', '介绍.pptx', '晴桌\n给客户\n---\n谢谢', ['晴桌', '给客户', '1 / 2']],
  ] as const;
  for (const [kind, name, text, parts] of documents) {
    await button('新建').click();
    await page.getByRole('menuitem', { name: kind }).click();
    await page.getByLabel('文件名').fill(name);
    await page.getByLabel('初始内容').fill(text);
    await button('创建并编辑').click();
    await expect(page.getByRole('region', { name: '在线文档' })).toContainText('云端文档');
    await expect(page.locator('desktop-view')).toBeVisible();
    await button('返回资料库').click();
    await act(name, '预览或加入企业知识库');
    for (const part of parts) await expect(page.getByRole('dialog', { name })).toContainText(part);
    await page.keyboard.press('Escape');
  }
});

test('a document that begins with an idea gets a folder of its own, and one chat for each idea', async () => {
  const begin = async () => {
    await button('资料库').click();
    await page.getByRole('main').getByRole('button', { name: '新建', exact: true }).click();
    await page.getByRole('menuitem', { name: '通过灵感创建' }).click();
    await expect(page).toHaveURL(/resumeSessionId/);
  };
  const text = page
    .locator('[data-session-id]:not([hidden])')
    .getByRole('textbox', { name: '消息' });
  await begin();
  await expect(text).toHaveValue(/我的想法是：$/);
  const first = page.url();
  await text.press('ControlOrMeta+End');
  await page.keyboard.type('一份菜单');
  // Two texts within a second count as one that arrived twice.
  await page.waitForTimeout(1_000);
  await begin();
  expect(page.url()).toBe(first);
  await expect(text).toHaveValue(/我的想法是：一份菜单$/);

  const agent = await AgentWindow.openBeside(page);
  const sessionId = new URLSearchParams(first.split('?')[1]).get('resumeSessionId')!;
  const { session } = await agent.nimbrel.sessionInfo_unstable({ sessionId });
  expect(session.cwd).toContain(join(application.folder, 'Documents'));
  agent.close();
});

test('what an agent wrote and what a folder holds is found, starred and opened after a restart', async () => {
  const command = 'echo 本周毛利率 36.4% > 纪要.md';
  await send(page, `演示指令：工具 developer__shell ${JSON.stringify({ command })}`);
  await button(/允许执行/).click();
  await expect(page.getByText(/^已处理/)).toBeVisible();
  const chat = page.url();

  await openLibrary('本地产物');
  await act('纪要.md', '上传至我的资料');
  await expect(page.getByRole('heading', { name: '我的资料' })).toBeVisible();
  await expect(row('纪要.md')).toBeVisible();
  await openLibrary('本地产物');
  await row('纪要.md')
    .getByRole('link', { name: /^打开来源对话/ })
    .click();
  await expect(page).toHaveURL(chat);

  const folder = join(application.folder, '门店');
  mkdirSync(folder);
  writeFileSync(join(folder, '排班.txt'), '周一：示例甲');
  await openLibrary('本地产物');
  await choosePath(application, () => button('选择文件夹').click(), folder);
  await act('排班.txt', '收藏');
  const second = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow()),
  );
  const first = page;
  page = second;
  await openLibrary('全部云资料');
  await act('周会记录.txt', '收藏');
  page = first;
  await openLibrary('最近');
  await button('我的收藏').click();
  await expect(row('周会记录.txt')).toBeVisible();

  await application.restart();
  ({ page } = application);
  await openLibrary('最近');
  await button('我的收藏').click();
  await expect(row('周会记录.txt')).toBeVisible();
  await openRow('排班.txt');
  await expect(page.getByRole('dialog', { name: '排班.txt' })).toContainText('周一：示例甲');
});

test('an editor fills the space of a team, and a reader changes nothing there', async () => {
  const changeAccount = async (username: string) => {
    await chooseInAccountMenu(page, '退出登录');
    await application.relaunch(() => button('已保存，退出登录').click());
    ({ page } = application);
    await signIn(application, page, { username, password: 'orvane-demo' });
  };
  const openTeam = async (choice: string) => {
    await openLibrary('团队资料');
    await button(choice).click();
    await expect(page.getByRole('heading', { name: '团队资料 · 示例科技' })).toBeVisible();
  };
  await openLibrary('全部云资料');
  await act('周会记录.txt', '收藏');

  await changeAccount('demo-editor');
  await openTeam('示例科技 · 可编辑');
  await upload({ '退货流程.txt': '七天内凭订单号退货。' });
  await openRow('退货流程.txt');
  await button('加入企业知识库').click();
  await page.getByRole('combobox', { name: '目标知识库' }).click();
  await page.getByRole('option', { name: '示例科技 / 客服话术' }).click();
  await button('确认导入').click();
  await expect(page.getByRole('dialog', { name: '退货流程' })).toContainText(
    '七天内凭订单号退货。',
  );
  await page.keyboard.press('Escape');
  await directory().getByRole('button', { name: '最近', exact: true }).click();
  await expect(page.getByRole('row')).toHaveCount(0);
  await button('与我共享').click();
  await expect(row('退货流程')).toContainText('示例科技 / 客服话术');

  await changeAccount('demo-reader');
  await openTeam('示例科技 · 可查看');
  await expect(page.getByText('只读', { exact: true })).toBeVisible();
  await row('退货流程.txt').hover();
  await expect(row('退货流程.txt').getByRole('button')).toHaveCount(3);
  await openRow('退货流程.txt');
  await expect(page.getByRole('dialog')).toContainText('七天内凭订单号退货。');
  await expect(button('加入企业知识库')).toBeHidden();
});
