import { join } from 'node:path';
import { expect, type Locator, type Page, test } from '@playwright/test';
import {
  type Application,
  installExtension,
  reach,
  send,
  signIn,
  startApplication,
} from './application.ts';

let application: Application;
let page: Page;

test.beforeEach(async () => {
  application = await startApplication();
  page = application.page;
  await signIn(application, page);
});
test.afterEach(() => application.stop());

/** Paragraphs on screen: the window also keeps the chats that are not. */
const said = (text: string) => page.getByRole('paragraph').filter({ hasText: text, visible: true });
const approval = () => page.getByRole('region', { name: '访问审核' });

/** Makes the demo model call a tool. */
const callTool = (name: string, args: object = {}) =>
  send(page, `演示指令：工具 ${name} ${JSON.stringify(args)}`);

/** Beside the files, a question in a low window shows what it is about and leaves room for messages. */
async function expectRoom(question: Locator): Promise<void> {
  const files = page.getByRole('complementary', { name: '交付文件与浏览器' });
  if (!(await files.isVisible())) await page.getByRole('button', { name: '文件与浏览器' }).click();
  for (const [width, height] of [
    [640, 400],
    [560, 450],
  ] as const) {
    await page.setViewportSize({ width, height });
    await expect(files).toBeVisible();
    await expect(question).toBeInViewport({ ratio: 1 });
    await expect(page.getByRole('button', { name: '暂停任务' })).toBeInViewport({ ratio: 1 });
  }
  await page.setViewportSize({ width: 1280, height: 800 });
}

test('a tool runs only with consent, and the files it changed are told', async () => {
  await callTool('developer__shell', { command: 'echo token=4711 > refused.txt' });
  await expect(approval()).toContainText('运行命令需要确认');
  await expect(approval()).toContainText('当前命令：echo token=4711 > refused.txt');
  await approval().getByRole('button', { name: '允许执行' }).focus();
  await page.keyboard.press('Control+3');
  await expect(approval()).toBeVisible();
  await page.keyboard.press('3');
  await expect(said('用户未允许这次操作')).toBeVisible();
  const cancelled = page.getByRole('button', { name: /^有步骤已取消/ });
  await expect(cancelled).toHaveCount(1);

  await callTool('developer__write', { path: 'notes.md', content: '一\n二\n三\n' });
  await approval().getByRole('button', { name: '允许编辑' }).click();
  const changes = page.getByRole('region', { name: '本轮文件变更' });
  await expect(changes).toContainText('已变更 1 个文件');
  await expect(changes).toContainText('+3 −0');

  // Allowed for the session: the same call is not asked about again, another one is.
  for (const ask of [true, false]) {
    await callTool('developer__shell', { command: 'cat notes.md; ls' });
    if (ask) {
      await expectRoom(approval().getByRole('button', { name: /^当前命令/ }));
      await approval().getByRole('button', { name: '允许执行' }).focus();
      await page.keyboard.press('2');
    }
    await expect(said('开头是：「一」')).toHaveCount(ask ? 1 : 2);
  }
  await callTool('developer__shell', { command: 'test -e refused.txt || echo nothing' });
  await approval().getByRole('button', { name: '允许执行' }).focus();
  await page.keyboard.press('1');
  await expect(said('「nothing」')).toBeVisible();

  // What the user stops has not failed, also after a reload.
  await callTool('developer__shell', { command: 'sleep 600' });
  await approval().getByRole('button', { name: '允许执行' }).press('1');
  await page.getByRole('button', { name: '暂停任务' }).click({ modifiers: ['Shift'] });
  await expect(cancelled).toHaveCount(2);
  await page.reload();
  await expect(cancelled).toHaveCount(2);
});

/** Opens the list that has the focus, and goes down to an entry. */
async function chooseByKeys(entry: string): Promise<void> {
  await page.keyboard.press('Enter');
  const focused = page.getByRole('option').and(page.locator(':focus'));
  while ((await focused.textContent()) !== entry) await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('listbox')).toBeHidden();
}

test('an extension asks by a form that is filled in by keyboard alone', async () => {
  await installExtension(application, 'asking', join(import.meta.dirname, 'askingExtension.ts'));
  await page.reload();
  await callTool('asking__order');
  await approval().getByRole('button', { name: '允许执行' }).press('1');

  const form = page.getByRole('region', { name: '订单还差几项' });
  const receiver = form.getByLabel('receiver');
  await expect(receiver).toBeVisible();
  await expect(form).toContainText('提问方：asking');
  await expectRoom(receiver);
  await reach(page, receiver);
  await page.keyboard.type('林');
  await reach(page, form.getByLabel('count'));
  await page.keyboard.press('Control+a');
  await page.keyboard.type('12');
  await expect(form.getByText('不能大于 9')).toBeVisible();
  await page.keyboard.press('Enter');
  await expect(form.getByText('至少 2 个字符')).toBeVisible();

  // The first field with a fault has the focus.
  await expect(receiver).toBeFocused();
  await page.keyboard.press('End');
  await page.keyboard.type('晓');
  await reach(page, form.getByLabel('count'));
  await page.keyboard.press('Control+a');
  await page.keyboard.type('3');
  await reach(page, form.getByLabel('size'));
  await chooseByKeys('中');
  await expect(form.getByLabel('size')).toContainText('中');
  await reach(page, form.getByLabel('需要礼品包装'));
  await page.keyboard.press('Space');
  await reach(page, form.getByRole('button', { name: '提交' }));
  await page.keyboard.press('Enter');
  // The remark was left open: an empty one would break its rule.
  const order = { receiver: '林晓', count: 3, size: '中', gift: true };
  await expect(said(JSON.stringify({ action: 'accept', content: order }))).toBeVisible();
});

const recipe = {
  title: '{{ shop }}的周报',
  description: '汇总一家门店的一周',
  instructions: '只看 {{ shop }} 的第 {{ week }} 周。',
  prompt: '演示指令：工具 developer__shell {"command":"echo {{ shop }} {{ week }} {{ form }}"}',
  parameters: [
    { key: 'shop', input_type: 'string', requirement: 'required', description: '门店' },
    { key: 'week', input_type: 'number', requirement: 'required', description: '第几周' },
    {
      key: 'form',
      input_type: 'select',
      requirement: 'optional',
      description: '格式',
      options: ['表格', '文字'],
    },
  ],
};

test('a recipe link asks for trust and for its parameters, by keyboard alone', async () => {
  const config = Buffer.from(JSON.stringify(recipe)).toString('base64url');
  const openLink = () =>
    application.startBeside(
      `orvane://recipe?config=${config}&shop=${encodeURIComponent('徐汇店')}`,
    );
  const question = page.getByRole('dialog', { name: '新工作流警告' });
  const form = page.getByRole('dialog', { name: '工作流参数' });

  await openLink();
  await expect(question).toContainText('只看 {{ shop }} 的第 {{ week }} 周。');
  await page.keyboard.press('Escape');
  await expect(question.getByRole('button', { name: '取消' })).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(question).toBeHidden();

  await openLink();
  await reach(page, question.getByRole('button', { name: '信任并执行' }));
  await page.keyboard.press('Enter');
  await expect(form.getByLabel('门店')).toBeFocused();
  await expect(form.getByLabel('门店')).toHaveValue('徐汇店');
  await page.keyboard.press('Enter');
  await expect(form.getByText('第几周 is required')).toBeVisible();
  await expect(form.getByLabel('第几周')).toBeFocused();
  await page.keyboard.type('12');
  await reach(page, form.getByLabel('格式'));
  await chooseByKeys('文字');
  await expect(form.getByLabel('格式')).toContainText('文字');
  await reach(page, form.getByRole('button', { name: '启动工作流' }));
  await page.keyboard.press('Enter');

  await expect(page.getByRole('button', { name: '徐汇店的周报' }).first()).toBeVisible();
  await approval().getByRole('button', { name: '允许执行' }).press('1');
  await expect(said('「徐汇店 12 文字」')).toBeVisible();

  // Trusted once, it is asked about no more.
  await openLink();
  await expect(form).toBeVisible();
  await expect(question).toBeHidden();
});
