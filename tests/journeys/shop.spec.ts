import { expect, type Page, test } from '@playwright/test';
import type { CloudOptions } from '../../standins/cloud/server.ts';
import {
  accountButton,
  type Application,
  chooseInAccountMenu,
  signIn,
  startApplication,
} from './application.ts';

/**
 * The account has these orders before a test buys anything, so counts are written as this number
 * plus the orders the test should have made.
 */
const SEEDED_ORDERS = 4;

let application: Application;
test.afterEach(() => application.stop());

/**
 * Called by the tests and not by a hook, because the options of the cloud differ: one test runs
 * without WeChat payment.
 */
async function start(cloud: CloudOptions = {}): Promise<Page> {
  application = await startApplication({ cloud });
  await signIn(application, application.page);
  return application.page;
}

async function openShop(page: Page, entry: '积分余额' | '成长计划' | '积分加油站') {
  await chooseInAccountMenu(page, entry);
  const dialog = page.getByRole('dialog', { name: /剩余积分/ });
  await expect(dialog).toBeVisible();
  return {
    dialog,
    title: dialog.getByRole('heading', { level: 2 }),
    status: dialog.getByRole('status'),
    orders: dialog.getByRole('listitem'),
    code: dialog.getByRole('img', { name: '微信支付二维码' }),
    consent: dialog.getByRole('checkbox'),
    // `exact` counts only for strings; Playwright ignores it for a regular expression, which is
    // how longer labels are matched by their beginning.
    button: (name: string | RegExp) => dialog.getByRole('button', { name, exact: true }),
  };
}

/**
 * The question is looked up from the page and not inside the shop dialog, whose buttons can have
 * the same name, as 取消订单 does.
 */
const confirm = (page: Page, name: string) =>
  page.locator('[data-message-box]').getByRole('button', { name }).click();

async function payNewestOrder(): Promise<void> {
  const { origin, controlKey } = application.cloud;
  const headers = { 'X-Control-Key': controlKey };
  // The status is checked here so that a refused payment fails at once and not later as a timeout
  // in the dialog.
  expect((await fetch(`${origin}/__control/pay`, { method: 'POST', headers })).status).toBe(200);
}

test('two packs are bought once, whatever is pressed twice or lost on the way', async () => {
  const page = await start();
  let shop = await openShop(page, '积分余额');
  await shop.button(/^1,000 积分/).click();
  await shop.consent.check();
  await shop.button('增加数量').click();
  // Consent holds for the order as it was shown. Raising the quantity withdraws it, so it must be
  // given again.
  await expect(shop.consent).not.toBeChecked();
  await shop.consent.check();
  // Both clicks come before anything is drawn anew.
  await shop.button('同意并生成二维码').evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await expect(shop.code).toBeVisible();
  // Two clicks, yet one order more than at the start; its 40.00 is the price of both packs
  // together.
  await expect(shop.orders).toHaveCount(SEEDED_ORDERS + 1);
  await expect(shop.orders.first()).toContainText('¥40.00 待支付');

  await payNewestOrder();
  // Nothing is pressed after the payment, so the dialog gets 30 seconds to find out by itself.
  await expect(shop.status).toHaveText('已到账', { timeout: 30_000 });
  await expect(shop.code).toBeHidden();
  await expect(shop.title).toContainText('剩余积分 4,000');
  await page.keyboard.press('Escape');
  await accountButton(page).click();
  await expect(page.getByRole('menuitem', { name: /^积分余额/ })).toContainText('4,000.00');
  await page.keyboard.press('Escape');

  shop = await openShop(page, '成长计划');
  await shop.button(/^90 天/).click();
  await shop.consent.check();
  // The order reaches the service but the answer is lost. The second press must therefore lead to
  // the same order: the count grows to the seeded four plus two, not plus three.
  application.cloud.disturbNext({ area: 'commerce', action: 'order/create' }, { loseAnswer: true });
  await shop.button('同意并生成二维码').click();
  await expect(shop.status).toHaveText('连接中断，请刷新订单后再试');
  await shop.button('同意并生成二维码').click();
  await expect(shop.code).toBeVisible();
  await expect(shop.orders).toHaveCount(SEEDED_ORDERS + 2);

  await shop.button('关闭微信订单').click();
  await confirm(page, '确认关闭');
  await expect(shop.orders.first()).toContainText('已关闭');
  await expect(shop.code).toBeHidden();

  for (const answer of ['兑换成功。', '兑换码已使用。']) {
    // The spaces around the code must not matter. The second round enters the same code and is
    // refused, so the balance rises from 4,000 to 4,300 once only.
    await shop.dialog.getByLabel('兑换码').fill(' ORVANE-DEMO ');
    await shop.button('兑换').click();
    await expect(shop.status).toHaveText(answer);
  }
  await expect(shop.title).toContainText('剩余积分 4,300');

  // The newest order comes first: index 0 is the plan just closed, index 1 the pack that was paid
  // and can be refunded.
  await shop.orders.nth(1).getByRole('button', { name: '申请退款' }).click();
  await confirm(page, '申请退款');
  await expect(shop.orders.nth(1)).toContainText('退款审核中');
});

test('an order outlasts a restart, and paid with its code in two windows it counts once', async () => {
  // Triples the time limit, as the test restarts the application and waits for a payment in two
  // windows.
  test.slow();
  let shop = await openShop(await start(), '积分余额');
  await shop.consent.check();
  await shop.button('同意并生成二维码').click();
  await expect(shop.code).toBeVisible();

  await application.restart();
  // Read again after the restart, since the page from before it is gone.
  const { page } = application;
  await expect(accountButton(page)).toBeVisible();
  const second = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow()),
  );
  const shops = [await openShop(page, '积分余额'), await openShop(second, '积分余额')];
  for (shop of shops) {
    await shop.consent.check();
    await shop.button('同意并生成二维码').click();
    // The order made before the restart is still open, so a new one is refused. The window takes
    // up the waiting order instead and gets a code for that.
    await expect(shop.status).toHaveText('已有待付款的新人体验包订单。');
    await shop.button(/^新人体验套餐待付款/).click();
    await shop.button('微信扫码支付').dblclick();
    await shop.button('同意并生成二维码').click();
    await expect(shop.code).toBeVisible();
  }
  // One payment for the code shown in two windows: both must reach the same 2,500 points, with a
  // single order added.
  await payNewestOrder();
  for (shop of shops) {
    await expect(shop.title).toContainText('剩余积分 2,500', { timeout: 30_000 });
    await expect(shop.orders).toHaveCount(SEEDED_ORDERS + 1);
  }
});

test('without WeChat an order waits for the customer service, and can be cancelled', async () => {
  const page = await start({ wechatPay: false });
  const shop = await openShop(page, '成长计划');
  await expect(shop.dialog).toContainText('人工核款 · 客服微信 orvane-support');
  await shop.consent.check();
  // The double click must create one order, as the count below confirms.
  await shop.button('创建订单 ¥39.00').dblclick();
  await expect(shop.status).toHaveText('订单已创建，尚未付款。请复制订单信息与客服核对。');
  await expect(shop.orders).toHaveCount(SEEDED_ORDERS + 1);
  await shop.button('取消订单').click();
  // A click beside the question, as the second of a double click is; Escape ends only the question.
  await expect(page.getByRole('button', { name: '保留订单' })).toBeFocused();
  await page.mouse.click(100, 300);
  await page.keyboard.press('Escape');
  // The order is unchanged and the shop is still open, or the next button could not be pressed.
  await expect(shop.orders.first()).toContainText('待核款');
  await shop.button('取消订单').click();
  await confirm(page, '取消订单');
  await expect(shop.orders.first()).toContainText('已取消');
});
