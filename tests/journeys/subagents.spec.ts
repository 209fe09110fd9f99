import { expect, type Locator, type Page, test } from '@playwright/test';
import { type Application, send, signIn, startApplication } from './application.ts';
import { shownChat, sidePanel } from './workspaceChat.ts';

let application: Application;
let page: Page;

test.beforeEach(async () => {
  application = await startApplication();
  ({ page } = application);
  await signIn(application, page);
});
test.afterEach(() => application.stop());

const approval = () => page.getByRole('region', { name: '访问审核' });
const team = () => sidePanel(page).getByRole('region', { name: '团队协作' });
const pane = () => sidePanel(page).getByRole('region', { name: '子代理工作会话' });
const textBox = () =>
  page.getByRole('textbox', { name: '消息', exact: true }).filter({ visible: true });
const press = (place: Locator | Page, name: string | RegExp) =>
  place.getByRole('button', { name, exact: true }).click();

async function allow(question: string, answer = '允许执行'): Promise<void> {
  await expect(approval()).toContainText(question);
  await approval().getByRole('button', { name: answer }).click();
}

test('two sub-agents work side by side and ask; a stop ends both, and a reload keeps that', async () => {
  const wait = (name: string) => `运行 \`node -e "setTimeout(() => {}, 600000) // ${name}"\``;
  await send(page, `分成两个子任务：【核查】${wait('one')}；【校对】${wait('two')}`);
  await allow('【核查】');
  // The question for 「校对」 is there before that starts, which might ask sooner.
  await expect(approval()).toContainText(/共 2 项.*【校对】/s);
  await allow('【校对】');
  await expect(team().getByRole('listitem')).toHaveText([/核查.*工作中/, /校对.*工作中/]);
  await allow('来自子代理「核查」');

  // The open question comes again, and both still work.
  await page.reload();
  await expect(approval()).toContainText('来自子代理「校对」');
  await press(shownChat(page), /核查、校对\s*2 个工作中/);
  await press(shownChat(page), /^核查\s*工作中/);
  await expect(pane()).toContainText(/正在运行.*one/);
  await expect(pane().getByRole('status')).toHaveText('工作中');

  await page.getByRole('button', { name: '暂停任务' }).click({ modifiers: ['Shift'] });
  await expect(approval()).toBeHidden();
  await expect(pane().getByRole('alert')).toHaveText('已停止，没有完成。');
  await expect(pane()).toContainText('未成功');

  await page.reload();
  await expect(shownChat(page).getByRole('button', { name: /2 个失败/ })).toBeVisible();
  await expect(shownChat(page)).not.toContainText('Subagent');
  await press(page, '文件与浏览器');
  await expect(team().getByRole('listitem')).toHaveText([/核查.*已失败/, /校对.*已失败/]);
  await press(team(), /^校对/);
  await press(team(), '拟定重试');
  await textBox().press('Enter');
  await allow('【校对】');
  await expect(approval()).toContainText(/来自子代理「校对」.*two/);
});

test('tasks from the dialog are delivered, paid for, reviewed and changed', async () => {
  await press(page, '添加');
  await press(page, '分配子代理');
  await page
    .getByRole('textbox', { name: '子代理任务' })
    .fill('新建 a.md，内容是：你好\n  \n12 * 34');
  await expect(page.getByRole('dialog')).toContainText('2 项任务 · 发送后执行');
  await press(page, '添加到输入框');
  await expect(textBox()).toBeFocused();
  await page.keyboard.press('Enter');
  await allow('【任务 1】');
  await allow('【任务 2】');
  await allow('来自子代理「任务 1」', '允许编辑');
  await expect(shownChat(page).getByRole('article')).toContainText(/12 \* 34 = 408.*子代理另计/);
  await expect(team()).toContainText('参与 2 人 · 完成 2 · 待审阅 2');

  await press(team(), /^任务 1/);
  await press(team(), '查看工作记录和成果');
  await expect(pane()).toContainText(/子会话累计（含续作） · 已消耗 [\d.]+ 积分/);
  await expect(pane().getByRole('button', { name: /^打开 a.md/ })).toBeVisible();
  await press(pane(), '标为已审阅');

  await press(sidePanel(page), '查看团队分工');
  await press(team(), /^任务 2/);
  await press(team(), '要求修改');
  await page.keyboard.type('12 * 35');
  await press(team(), '填入对话框');
  await expect(textBox()).toBeFocused();
  await page.keyboard.press('Enter');
  await allow('【任务 2】12 * 35');
  await expect(shownChat(page).getByRole('article').last()).toContainText('420');

  await page.reload();
  await press(shownChat(page), /^任务 2\s*已完成/);
  await expect(pane()).toContainText(/第 1 版.*408.*第 2 版.*420.*对照最近两版成果/);
  await press(sidePanel(page), '查看团队分工');
  await press(team(), /^第 1 轮/);
  await expect(team().getByRole('listitem')).toHaveText([/待审阅/, /已审阅/, /拟返工/]);
});

test('the agent asks by a form without asking for leave first', async () => {
  await send(page, '用表单问我');
  await page.getByRole('textbox', { name: /称呼/ }).fill('小林');
  await page.getByRole('combobox', { name: /想先试什么/ }).click();
  await page.getByRole('option', { name: '表格' }).click();
  await press(page, '提交');
  await expect(shownChat(page).getByRole('article')).toContainText('称呼：小林；想先试什么：表格');
});
