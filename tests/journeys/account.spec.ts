import { randomBytes } from 'node:crypto';
import { expect, type Page, test } from '@playwright/test';
import { qrPicture } from '../../standins/cloud/pictures.ts';
import { sentFeedback } from '../../standins/cloud/profile/feedback.ts';
import type { CloudOptions } from '../../standins/cloud/server.ts';
import { DEMO_EDITOR_ID, DEMO_ID, QUOTA_PER_POINT } from '../../standins/cloud/state.ts';
import {
  accountButton,
  type Application,
  chooseInAccountMenu,
  scanBindingCode,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { placesOf } from './processes.ts';

const editor = { username: 'demo-editor', password: 'orvane-demo' };

/**
 * The helpers below read this variable, so a test must call start before it uses them.
 */
let application: Application;
test.afterEach(() => application.stop());

async function start(cloud: CloudOptions = {}): Promise<Page> {
  application = await startApplication({ cloud });
  await signIn(application, application.page);
  await expect(accountButton(application.page)).toContainText('demo');
  return application.page;
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const entry = (page: Page, name: string) => page.getByRole('menuitem', { name });
const settings = (page: Page) => page.getByRole('dialog', { name: '账号设置' });
const accountOf = (id: number) => application.cloud.state.accountOfId(id)!;
/**
 * Counts in the state of the cloud, not on the page, so it shows who really paid.
 */
const billedTo = (id: number) => application.cloud.state.usageOf(accountOf(id)).length;

async function openSettings(page: Page): Promise<void> {
  await accountButton(page).click();
  await page.getByTitle('账号设置').click();
}

/**
 * Takes whole points: 2777 is looked for as 2,777.00. The menu must be gone at the end, as a click
 * on the account button while it still shows might not open it for the next step.
 */
async function expectBalance(page: Page, points: number): Promise<void> {
  await accountButton(page).click();
  await expect(entry(page, '积分余额')).toContainText(`${points.toLocaleString('zh-CN')}.00 积分`);
  await page.keyboard.press('Escape');
  await expect(page.getByRole('menu')).toBeHidden();
}

test('check-in, binding, gift, nickname and avatar count once and outlast a restart', async () => {
  let page = await start({ automaticNotice: true });
  const { cloud } = application;
  // A function, because page gets another value after the restart and a stored locator would still
  // look at the old window.
  const card = () => page.getByRole('status', { name: '新消息' });
  await expect(card()).toContainText('绑定微信');

  await chooseInAccountMenu(page, '每日签到');
  await expect(page.getByText('签到成功，积分已到账')).toBeVisible();
  // The sum that a check-in brings is not fixed here. The balance after it is read once and later
  // expected to have grown by the 100 points of the gift alone.
  const checkedIn = accountOf(DEMO_ID).quota / QUOTA_PER_POINT;
  expect(checkedIn).toBeGreaterThan(2_000);
  await expectBalance(page, checkedIn);

  await button(page, '去领取').click();
  const status = settings(page).getByRole('status').last();
  // Filled in now but saved with Enter after the avatar is chosen, so the text must outlast the
  // scans and the gift.
  await page.getByLabel('昵称').fill(' 林晓 ');
  await button(page, '扫码绑定微信').click();
  for (const [scan, text] of [
    ['expired', '二维码已失效'],
    ['conflict', '该微信或账号已绑定，请核对账号。'],
  ] as const) {
    // A scan needs a code that is already shown. Both outcomes end with an alert, and the refresh
    // brings the code for the next round; the last one is for the scan that succeeds.
    await page.getByAltText('绑定微信二维码').waitFor();
    await scanBindingCode(cloud, scan);
    await expect(settings(page).getByRole('alert')).toHaveText(text);
    await button(page, '刷新二维码').click();
  }
  await page.getByAltText('绑定微信二维码').waitFor();
  await scanBindingCode(cloud, 'confirm');
  await expect(status).toHaveText('微信已绑定，现在可以使用微信扫码登录。');

  // The answer to the first claim is lost, so the page cannot tell whether it counted. The second
  // click must bring the balance to checkedIn + 100, not + 200.
  cloud.disturbNext({ area: 'profile', action: 'welcome' }, { loseAnswer: true });
  await button(page, '领取积分').click();
  await expect(settings(page).getByRole('alert')).toHaveText('连接中断，请重新核对资料');
  await button(page, '领取积分').click();
  await expect(status).toHaveText('100 积分已到账个人余额。');

  // Starts to listen before the click, or the chooser could open unnoticed. It is awaited
  // afterwards, since nothing opens until the click.
  const chooser = page.waitForEvent('filechooser');
  await button(page, '选择头像').click();
  await (
    await chooser
  ).setFiles({ name: '我.png', mimeType: 'image/png', buffer: qrPicture('我') });
  await expect(status).toHaveText('头像已裁剪，保存后生效。');
  await page.getByLabel('昵称').press('Enter');
  await expect(status).toHaveText('个人资料已保存。');
  await expect(page.getByLabel('昵称')).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(accountButton(page)).toContainText('林晓');
  await expectBalance(page, checkedIn + 100);

  await application.restart();
  page = application.page;
  await expect(accountButton(page)).toContainText('林晓');
  // A PNG was chosen but a JPEG is shown: the cropped copy was kept, not the file itself.
  await expect(accountButton(page).locator('img')).toHaveAttribute('src', /^data:image\/jpeg/);
  await expectBalance(page, checkedIn + 100);
  await accountButton(page).click();
  await expect(entry(page, '今日已签到')).toBeDisabled();
  await expect(entry(page, '领取 100 积分')).toBeHidden();
  await page.keyboard.press('Escape');
  // Reading the message about the binding takes the count from 2 to 1, and its card must not come
  // back after the restart.
  await button(page, '消息中心，2 条未读').click();
  await expect(page.getByRole('listitem').filter({ hasText: '绑定微信' })).toContainText('已领取');
  await button(page, '查看奖励').click();
  await expect(entry(page, '今日已签到')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(button(page, '消息中心，1 条未读')).toBeVisible();
  await expect(card()).toBeHidden();
});

test('after a switch in one window the other shows and bills only the new account', async () => {
  const first = await start();
  const second = await application.nextWindow(() =>
    first.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await send(second, '你好');
  await expect.poll(() => billedTo(DEMO_ID)).toBe(1);
  await chooseInAccountMenu(first, '切换账号');

  // Two signals hold a request in mid-air: asked tells the test that it has reached the cloud,
  // held lets its answer go.
  const held = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  await accountButton(second).click();
  await expect(entry(second, '升级套餐')).toContainText('体验版');
  // Set after the plan shows in the menu, so that it meets the request of the click below. The
  // comma expression resolves asked and hands back the promise on which the answer waits.
  application.cloud.disturbNext(
    { area: 'commerce', action: 'summary' },
    { beforeAnswer: () => (asked.resolve(), held.promise) },
  );
  await entry(second, '积分加油站').click();
  // Without this wait the account could change before the request of demo is under way, and no
  // late answer would be tested.
  await asked.promise;
  // The second window must follow without getting the focus.
  await second.evaluate(() =>
    window.addEventListener('focus', (event) => event.stopImmediatePropagation(), true),
  );
  // Gives the editor a sum of its own, so that 2,777 below cannot come from the balance of demo.
  application.cloud.state.credit(accountOf(DEMO_EDITOR_ID), 777, 'journey');

  await signIn(application, first, editor);
  await expect(accountButton(second)).toContainText('demo-editor');
  // The answer for demo arrives when the window already belongs to the editor. It must neither
  // replace the balance nor leave a dialog open.
  held.resolve();
  await expectBalance(second, 2_777);
  await expect(second.getByRole('dialog')).toBeHidden();

  await send(second, '还在吗');
  await expect.poll(() => [billedTo(DEMO_ID), billedTo(DEMO_EDITOR_ID)]).toEqual([1, 1]);
});

test('a new password takes the key away, and the next sign-in is billed again', async () => {
  const page = await start();
  const { state } = application.cloud;
  // Noted before the password changes, because the search below is for the key used until then.
  const keys = state.tokensOf(accountOf(DEMO_ID), '').map((token) => state.keyOfToken(token));
  const password = '新的密码-4711';
  await openSettings(page);
  await page.getByRole('tab', { name: '修改密码' }).click();
  await page.getByLabel('新密码', { exact: true }).fill(password);
  await page.getByLabel('确认新密码').fill(password);
  // Just this field is filled again after the refusal, so both entries of the new password must
  // still be there.
  await page.getByLabel('当前密码').fill('wrong');
  await page.keyboard.press('Enter');
  await expect(settings(page).getByRole('alert')).toHaveText('当前密码不正确。');
  await page.getByLabel('当前密码').fill('orvane-demo');
  await button(page, '保存新密码').click();

  await page.getByRole('dialog', { name: '登录 Orvane' }).waitFor();
  await expect(page.getByLabel('密码', { exact: true })).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(accountButton(page)).toContainText('个人中心');
  // With no key the search would find nothing and prove nothing, hence the count.
  expect(keys).toHaveLength(1);
  expect(placesOf(application, [...keys, password])).toEqual([]);

  // While nobody is signed in this entry leads to the sign-in form, which signIn then fills.
  await chooseInAccountMenu(page, '积分加油站');
  await page.getByLabel('记住账号').check();
  await signIn(application, page, { username: 'demo', password });
  await send(page, '你好');
  await expect.poll(() => billedTo(DEMO_ID)).toBe(1);

  await openSettings(page);
  await page.getByLabel('用户名').fill('lin-xiao');
  await page.getByLabel('当前密码').fill(password);
  await button(page, '保存个人资料').click();
  // A new user name asks for a sign-in too. The remembered account must have followed it, or the
  // form would still offer demo.
  await expect(page.getByLabel('账号', { exact: true })).toHaveValue('lin-xiao');
  await signIn(application, page, { username: 'lin-xiao', password });
  await expect(accountButton(page)).toContainText('lin-xiao');
});

test('feedback with a picture and a video gets one number, whatever fails on the way', async () => {
  const page = await start();
  const { cloud } = application;
  await chooseInAccountMenu(page, '意见反馈');
  const dialog = page.getByRole('dialog', { name: '意见反馈' });
  const text = page.getByLabel('反馈内容');
  await expect(text).toBeFocused();
  await text.fill('导出时窗口变白 ');
  // Sends a paste that carries a file, without touching the clipboard of the computer. It bubbles,
  // so a listener further up in the page gets it as well.
  await text.evaluate((box) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([new Uint8Array(2_000)], '截图.png', { type: 'image/png' }));
    box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  const video = { name: '录屏.mp4', mimeType: 'video/mp4', buffer: randomBytes(1_300_000) };
  await page.getByLabel('选择截图或视频').setInputFiles(video);
  // Sizes are counted by 1024: 2,000 bytes are 1.95 KB, shown as 2, and 1,300,000 bytes are 1.24
  // MB, shown as 1.2.
  await expect(dialog.getByRole('listitem')).toHaveText(['截图.png2 KB', '录屏.mp41.2 MB']);

  const chunks = { area: 'profile', action: 'feedback-chunk' };
  const refusal = { status: 503, text: '{"message":"服务繁忙。"}' };
  // The first chunk is answered as usual, but before that a second disturbance is set, which
  // refuses the next chunk with 503. The upload thus breaks off after it has begun.
  cloud.disturbNext(chunks, {
    beforeAnswer: async () => cloud.disturbNext(chunks, { answer: refusal }),
  });
  await button(page, '提交反馈').click();
  await expect(dialog.getByRole('alert')).toHaveText('服务繁忙。');
  cloud.disturbNext({ area: 'profile', action: 'feedback-send' }, { loseAnswer: true });
  await button(page, '提交反馈').click();
  await expect(dialog.getByRole('alert')).toHaveText('连接中断，请重新核对资料');
  await button(page, '提交反馈').click();

  await expect(dialog.getByRole('status')).toHaveText('已提交反馈 · 编号 #1001');
  const attachments = [
    { type: 'image/png', size: 2_000 },
    { type: 'video/mp4', size: 1_300_000 },
  ];
  // An array must match in length too, so a second report from the repeated sending would fail
  // here. The space typed at the end of the text is gone.
  expect(sentFeedback(cloud.state)).toMatchObject([{ message: '导出时窗口变白', attachments }]);
  await page.keyboard.press('Enter');
  await expect(accountButton(page)).toBeFocused();
});
