/*
 * Uses the matrix workspace, a panel docked beside the chat, as an owner and as a plain member of
 * a space. Every test starts a fresh application and signs in itself, because the account differs.
 * The tests about plans first switch the paying account with enterTeam and then open the
 * workspace, which works for the space chosen at that time. Lost answers are arranged on the demo
 * cloud before the click whose request they are to hit.
 */
import { expect, type Page, test } from '@playwright/test';
import { DEMO_ID } from '../../standins/cloud/state.ts';
import { type Application, send, signIn, startApplication } from './application.ts';

let application: Application;
let page: Page;

test.beforeEach(async () => {
  application = await startApplication();
  page = application.page;
  await page.setViewportSize({ width: 1280, height: 800 });
});
test.afterEach(() => application.stop());

const dock = () => page.getByRole('complementary', { name: '矩阵运营面板' });
const button = (name: string) => dock().getByRole('button', { name, exact: true });
const orders = () => dock().getByRole('listitem');
/**
 * Returns the promise of the check, so a caller that does not await it checks nothing.
 */
const told = (text: string) => expect(dock().getByText(text, { exact: true })).toBeVisible();

async function openMatrix(): Promise<void> {
  await page.getByRole('button', { name: '应用', exact: true }).click();
  await page.getByRole('navigation', { name: '发现分类' }).getByText('应用').click();
  await page.getByRole('button', { name: '打开矩阵运营' }).click();
}

async function choose(list: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: list }).click();
  await page.getByRole('option', { name: option }).click();
}

/** The matrix works for the space that pays. */
async function enterTeam(): Promise<void> {
  await page.getByRole('button', { name: '资料库', exact: true }).click();
  await page.getByRole('button', { name: '企业知识库', exact: true }).click();
  await page.getByRole('tab', { name: '企业管理' }).click();
  await choose('选择模型计费账户', '示例科技');
  await page.getByRole('button', { name: '切换计费账户' }).click();
  // Waits for the start page, so that the switch is over before the caller opens the matrix.
  await expect(page.getByRole('heading', { name: '最近' })).toBeVisible();
}

test('a chat begun on the matrix home keeps the workspace beside it', async () => {
  await signIn(application, page);
  // Here the workspace would cover the text box.
  await page.setViewportSize({ width: 960, height: 640 });
  await openMatrix();
  await expect(page.getByRole('main').getByRole('textbox')).toBeFocused();
  await button('展开矩阵运营面板').click();
  await page.setViewportSize({ width: 1280, height: 800 });
  await expect(dock().getByText('@demo.desk.living')).toBeVisible();
  await choose('账号标签 demo.desk.living', '示例 · 日常');
  await told('更改已提交，若未显示请稍后刷新。');
  await button('标签').click();
  await button('示例 · 日常 · 2').click();
  await expect(button('标签：示例 · 日常')).toBeVisible();

  await button('商品中心').click();
  await choose('选择发布账号', '@demo.desk.living');
  await expect(dock().getByText('护眼台灯 L2').first()).toBeVisible();
  await button('收起运营面板').click();
  // Enter goes to whatever has the focus. The panel comes back only if closing it left the focus
  // on a control that opens it, and it must still show the products.
  await page.keyboard.press('Enter');
  await expect(dock().getByText('护眼台灯 L2').first()).toBeVisible();

  await page.getByRole('button', { name: '检查账号' }).click();
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/pair/);
  // The key is built from the demo user's id, and the call goes out as a chat message that names
  // the tool and its JSON arguments. The tool runs only after the approval below.
  const call = { app: 'matrix', account_key: `user:${DEMO_ID}`, operation: 'labels' };
  const labelsOfCreators = JSON.stringify({ ...call, parameters: { authType: 1 } });
  await send(page, `演示指令：工具 orvane-channels__app_read ${labelsOfCreators}`);
  await page.getByRole('button', { name: '允许执行' }).click();
  await expect(page.getByRole('main').getByText(/结果是.*示例 · 新品/)).toBeVisible();
  await expect(dock().getByText('@demo.desk.living')).toBeVisible();
  // The panel belongs to this chat: it survives a reload, but a new chat starts without it.
  await page.reload();
  await expect(dock().getByText('@demo.desk.living')).toBeVisible();
  await page.getByRole('button', { name: '新对话', exact: true }).click();
  await expect(dock()).toBeHidden();
});

test('an inactive space buys a plan once, whatever is lost on the way, then closes an unpaid order', async () => {
  const { cloud } = application;
  await signIn(application, page);
  await enterTeam();
  await openMatrix();
  await expect(dock().getByRole('heading', { name: '开通矩阵运营' })).toBeVisible();
  await expect(button('账号矩阵')).toBeDisabled();
  await button('套餐与账单').click();

  // A double click must not order twice; the count of orders below would show it.
  await button('300 积分').dblclick();
  const matrix = { area: 'cloud', action: 'matrix' };
  // The reload that follows fails as well, and takes the screen with it.
  const loseSummary = async () => cloud.disturbNext(matrix, { loseAnswer: true });
  // The second loss is armed while the first request is being handled, so it strikes the request
  // that comes next. The user then sees neither the result of the order nor the state of the
  // space.
  cloud.disturbNext(matrix, { loseAnswer: true, beforeAnswer: loseSummary });
  await button('确认扣除 300 积分').click();
  await expect(dock().getByRole('alert')).toContainText('连接失败');
  await expect(button('300 积分')).toBeHidden();
  await button('刷新工作区').click();
  // The confirmation is offered again after the reload, and repeating it must find the earlier
  // order instead of paying for a new one.
  await button('确认扣除 300 积分').click();
  await told('此前的订单已支付，没有再次扣款。如需续订，请重新选择套餐。');
  await expect(orders()).toHaveCount(1);
  // Shows a single charge: taking 300 points a second time would leave 4,400.
  await expect(dock().getByText('4,700')).toBeVisible();

  await button('微信支付 ¥129.00').click();
  await button('确认微信支付 ¥129.00').click();
  await expect(dock().getByRole('img', { name: '微信付款码' })).toBeVisible();
  // While an order waits for payment, the plan cannot be bought with points either.
  await expect(button('300 积分')).toBeDisabled();
  await button('关闭订单').click();
  // The button in the panel has the same name, so this one is looked up inside the message box.
  await page.locator('[data-message-box]').getByRole('button', { name: '关闭订单' }).click();
  // Both may be of the same second, and then neither comes first.
  await expect(orders().filter({ hasText: '已关闭' })).toHaveCount(1);
  await expect(dock().getByRole('img', { name: '微信付款码' })).toBeHidden();
  await expect(orders()).toHaveCount(2);
});

test('a member sees the plans of the space but cannot buy them', async () => {
  await signIn(application, page, { username: 'demo-editor', password: 'orvane-demo' });
  await enterTeam();
  await openMatrix();
  await button('套餐与账单').click();
  await told('仅空间负责人可以订购。');
  // The price is awaited first, because a count of zero buttons would also hold before the plans
  // had loaded.
  await expect(dock().getByText('300 积分')).toBeVisible();
  await expect(dock().getByRole('button', { name: /积分|支付/ })).toHaveCount(0);
});
