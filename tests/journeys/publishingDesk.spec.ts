/*
 * Takes approved drafts from the task board to the publishing desk, and from there into an archive
 * on disk or to a WeChat official account. A double plays WeChat; the application gets its address
 * in an origin map at the start, so the double must run first, and it is stopped last. The draft
 * is put into the page's storage before the desk opens. Counts of the requests that the double has
 * recorded show that nothing goes out without a confirmation or a second time.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import JSZip from 'jszip';
import { type AccountProfile, ownerIdOf } from '../../shared/account.ts';
import type { DesktopBridge } from '../../shared/bridge.ts';
import { demoPicture } from '../../standins/cloud/pictures.ts';
import { originMapOf, type RunningDouble, startDouble } from '../../standins/services/services.ts';
import { createWeChat, type WeChatDouble } from '../../standins/services/weChat.ts';
import { type Application, send, signIn, startApplication } from './application.ts';
import { askPublishing } from './officeServices.ts';

declare const desktopBridge: DesktopBridge;

let weChat: RunningDouble<WeChatDouble>;
let application: Application;
let page: Page;
test.beforeEach(async () => {
  weChat = await startDouble(createWeChat());
  application = await startApplication({ env: { ORVANE_ORIGIN_MAP: originMapOf([weChat]) } });
  ({ page } = application);
  await signIn(application, page);
});
test.afterEach(async () => {
  await application.stop();
  await weChat.stop();
});

/**
 * `click` demands a single match, so hidden buttons of the same name are left out.
 */
const press = (name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
const review = () => page.getByRole('checkbox', { name: '已核对标题、正文和素材' });
const says = (text: string) =>
  expect(page.getByRole('dialog', { name: '任务中心' })).toContainText(text);

/** What the task board keeps of a task that has passed its review. */
async function keepPassedTask(role: string): Promise<void> {
  // The storage key ends with the id of the owner, so the signed-in profile has to be read before
  // the task can be stored.
  const profile = (await page.evaluate(() => desktopBridge.orvaneGetProfile())) as AccountProfile;
  const fields = { id: 'a', title: '冬天的第一杯茶', draft: '水要烧开。\n茶要趁热。', role };
  const task = { ...fields, status: 'approved', brief: '', review: '', scheduled: '' };
  await page.evaluate(([key, list]) => localStorage.setItem(key, list), [
    `orvane:employee-workbench:v1:${ownerIdOf(profile)}`,
    JSON.stringify([task]),
  ] as const);
}

async function importTask(): Promise<void> {
  await page.getByRole('combobox', { name: '导入员工工作台已通过稿件' }).click();
  await page.getByRole('option', { name: '冬天的第一杯茶' }).click();
}

async function openDesk(): Promise<void> {
  await send(page, '你好');
  // Each press uncovers the button for the next, so the order matters.
  for (const name of ['文件与浏览器', '查看团队分工', '任务中心', '发布中心']) await press(name);
}

test('an approved task becomes an archive; its approval ends with the attached files', async () => {
  await keepPassedTask('xiaohongshu');
  await openDesk();
  await importTask();
  // The colon does not survive in the archive: 封面:一.png is found there as 1-封面_一.png, with its
  // bytes unchanged.
  const picture = { name: '封面:一.png', mimeType: 'image/png', buffer: demoPicture(40, 30, 1) };
  await page.getByLabel('添加封面、配图').setInputFiles(picture);
  await review().check();
  await press('导出素材包');
  await says('已生成素材包');

  const findArchive = () =>
    globSync(join(application.folder, 'Downloads/小红书-素材包.zip')).find(
      (path) => readFileSync(path).length > 0,
    );
  await expect.poll(findArchive).toBeTruthy();
  const zip = await JSZip.loadAsync(readFileSync(findArchive()!));
  const read = (name: string) => zip.file(name)!.async('nodebuffer');
  expect(String(await read('标题.txt'))).toBe('冬天的第一杯茶');
  expect(String(await read('正文.txt'))).toBe('水要烧开。\n茶要趁热。');
  expect(await read('素材/1-封面_一.png')).toEqual(picture.buffer);

  await press('抖音');
  await field('标题').fill('茶');
  await press('收起任务中心');
  await press('发布中心');
  // The desk opens with the archived draft again, not with the 茶 typed under 抖音. The tick is gone
  // along with the attached files it vouched for.
  await expect(field('标题')).toHaveValue('冬天的第一杯茶');
  await expect(review()).not.toBeChecked();
});

test('a draft goes to its own official account after a confirmation, and is published once', async () => {
  await keepPassedTask('wechat');
  await openDesk();
  await press('微信公众号');
  const { appId, secret } = weChat.double;
  await field('AppID').fill(appId);
  await page.getByLabel('AppSecret').fill(secret);
  await press('验证并连接');
  await says('已验证公众号草稿箱权限并保存授权。');

  // Compares the whole path, so that draft/add does not take in draft/count.
  const countOf = (path: string) =>
    weChat.requests.filter((request) => request.path === `/cgi-bin/${path}`).length;
  const uploadCover = () =>
    page
      .getByLabel('上传公众号封面', { exact: true })
      .and(page.locator('input'))
      .setInputFiles({
        name: 'cover.png',
        mimeType: 'image/png',
        buffer: demoPicture(90, 38, 2),
      });
  await importTask();
  await review().check();
  await uploadCover();
  await says('封面已存入公众号素材库。');
  await press('发送到公众号草稿箱');
  await press('取消');
  await says('已取消发送。');
  await expect(page.getByRole('button', { name: '发送到公众号草稿箱' })).toBeFocused();
  // Cancelling has sent nothing; the same button must then work a second time.
  expect(countOf('draft/add')).toBe(0);
  await press('发送到公众号草稿箱');
  await press('发送草稿');
  await says('已存入公众号草稿箱。草稿编号');

  await field('接收预览的微信号').fill('lin_2026');
  await page.keyboard.press('Enter');
  await press('发送预览');
  await says('已提交手机预览。');
  await press('仅发表文章');
  await press('确认发表');
  await says('微信已接收发表任务。');
  // The second press meets the task that is already there and opens no confirmation, so two
  // presses make one request.
  await press('仅发表文章');
  await says('已有任务。');
  expect(countOf('freepublish/submit')).toBe(1);
  await press('查询任务状态');
  await says('微信发表状态：已发表');

  // The answer of WeChat is lost, so nobody knows whether the article went out.
  weChat.disturbNext('/cgi-bin/freepublish/submit', { connection: 'unanswered' });
  await press('读取公众号列表');
  await page.getByRole('list', { name: '草稿箱' }).getByRole('button').first().click();
  // A draft picked from the list has not been checked at this desk, so publishing stays locked
  // until the box is ticked.
  await expect(page.getByRole('button', { name: '仅发表文章' })).toBeDisabled();
  await page.getByRole('checkbox', { name: '已在公众号后台核对这篇草稿' }).check();
  await press('仅发表文章');
  await press('确认发表');
  await says('待核实');
  await press('仅发表文章');
  await says('微信发表结果待核实，请在公众号后台查看发表记录。');
  // One request for the first article and one for the lost answer. The last press added none,
  // since an unknown outcome blocks another try.
  expect(countOf('freepublish/submit')).toBe(2);

  // The first draft has an open outcome, so the mass sending takes the second.
  await page.getByRole('list', { name: '草稿箱' }).getByRole('button').nth(1).click();
  await page.getByRole('checkbox', { name: '已在公众号后台核对这篇草稿' }).check();
  await press('群发给全部关注者');
  await press('确认群发');
  await says('微信已接收群发任务。');
  await press('查询任务状态');
  await says('微信群发状态：群发成功');
  expect(countOf('message/mass/sendall')).toBe(1);

  // Another window connects another account.
  weChat.disturbNext('/cgi-bin/stable_token', { answer: { body: { access_token: 'other' } } });
  weChat.disturbNext('/cgi-bin/draft/count', { answer: { body: { total_count: 0 } } });
  // The secret is the same; the AppID alone makes it another account.
  const other = { appId: 'wxfedcba9876543210', secret };
  expect(await askPublishing(page, 'connect', other)).toHaveProperty('result');
  await uploadCover();
  await says('公众号账号已变化，请刷新。');
  // Still the one cover of the former account: the refused upload never reached WeChat.
  expect(countOf('material/add_material')).toBe(1);
  // The desk has turned to it: the cover was the former account's.
  await expect(field('永久封面素材 ID')).toHaveValue('');
});
