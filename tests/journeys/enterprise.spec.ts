/*
 * Takes the enterprise library through whole journeys: documents are imported, quoted, edited and
 * removed, staff may only read, shared credits pay for chats, and a redacted report becomes a
 * draft. The helpers are given the page, because two of the tests act in a second window. The
 * cloud double lets tests lose the answer to a single request, and its state shows what no window
 * tells, such as the personal balance. Signing in has to come before `openKnowledge`.
 */
import { expect, type Page, test } from '@playwright/test';
import { DEMO_ID } from '../../standins/cloud/state.ts';
import type { Team } from '../../standins/cloud/enterprise/teams.ts';
import { smallPdf } from '../smallPdf.ts';
import { accountButton, type Application, send, signIn, startApplication } from './application.ts';
import { readFiles } from './processes.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
});
test.afterEach(() => application.stop());

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const dialog = (page: Page) => page.getByRole('dialog');
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
/**
 * Matches a part of the row's text, so the name must not occur in a second row where one row is
 * expected.
 */
const row = (page: Page, name: string) => page.getByRole('row').filter({ hasText: name });
/** The line that tells of the last action. */
const told = (page: Page, text: string) =>
  expect(page.getByText(text, { exact: true })).toBeVisible();

async function openKnowledge(page: Page): Promise<void> {
  await button(page, '资料库').click();
  await button(page, '企业知识库').click();
  await expect(page.getByRole('navigation', { name: '企业和项目' })).toBeVisible();
}

async function openAdministration(page: Page): Promise<void> {
  await openKnowledge(page);
  await page.getByRole('tab', { name: '企业管理' }).click();
}

/**
 * `kind` is the label of the field in the dialog. The dialog has to be gone before the next opener
 * can be pressed.
 */
async function create(page: Page, opener: string, kind: string, name: string): Promise<void> {
  await button(page, opener).click();
  await field(page, kind).fill(name);
  await field(page, kind).press('Enter');
  await expect(dialog(page)).toHaveCount(0);
}

async function choose(page: Page, list: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: list }).click();
  await page.getByRole('option', { name: option }).click();
}

/**
 * No file is needed: the text goes straight into the preview, and the title is typed by hand.
 */
async function importText(page: Page, title: string, text: string): Promise<void> {
  await button(page, '导入资料').click();
  await field(page, '资料标题').fill(title);
  await field(page, '正文预览').fill(text);
  await button(page, '保存到企业项目').click();
  await expect(row(page, title)).toBeVisible();
}

test('a new enterprise gets a project; its documents are found, quoted, changed and removed', async () => {
  // Not a constant, because the restart below brings a new page.
  let { page } = application;
  await signIn(application, page);
  await openKnowledge(page);
  await create(page, '添加企业', '企业名称', '星河文具');
  await create(page, '添加项目', '项目名称', '产品');

  await button(page, '导入资料').first().click();
  const content = 'BT /F1 12 Tf 72 700 Td (Warranty lasts 26 months) Tj ET';
  await page.locator('input[type=file][accept*=".pdf"]').setInputFiles({
    name: 'Manual.PDF',
    mimeType: 'application/pdf',
    buffer: Buffer.from(smallPdf(content)),
  });
  await told(page, '本机预览已生成。请检查正文后保存。');
  await button(page, '保存到企业项目').click();
  await told(page, '资料已保存至「星河文具 / 产品」。');
  await importText(page, '退货', '退货须在 17 天内提出。');

  await button(page, '检索正文').click();
  // Written small, while the document says Warranty: the search must not mind.
  await page.getByRole('searchbox', { name: '检索项目资料' }).fill('warranty');
  await page.keyboard.press('Enter');
  await button(page, '复制引用').click();
  await told(page, '引用和原文片段已复制。');
  // Pasting into a new draft shows what was really copied. The draft then has to survive a change
  // to another tab and back.
  await button(page, '导入资料').click();
  await field(page, '正文预览').press('ControlOrMeta+V');
  await page.getByRole('tab', { name: '企业管理' }).click();
  await page.getByRole('tab', { name: '项目文件' }).click();
  // The quotation names title, file and number of the piece, and the passage follows on the next
  // line.
  await expect(field(page, '正文预览')).toHaveValue(
    /^来源：Manual · Manual\.PDF · 片段 1\n\s*Warranty lasts 26 months\s*$/,
  );

  await row(page, '退货').getByRole('button', { name: '编辑资料' }).click();
  await field(page, '知识库正文').fill('退货须在 19 天内提出。');
  await button(page, '保存修改').click();
  await told(page, '资料已更新。');
  await row(page, 'Manual').getByRole('button', { name: '删除文件' }).click();
  await button(page, '删除资料').click();
  // Of the two documents imported above, one is left.
  await told(page, '共 1 份资料');

  await application.restart();
  page = application.page;
  await openKnowledge(page);
  // The choice of enterprise is made again after the restart. The text must be the edited one with
  // 19 days and not the 17 it was imported with.
  await choose(page, '当前企业', '星河文具');
  await page.getByRole('button', { name: /^退货/ }).click();
  await expect(dialog(page)).toContainText('退货须在 19 天内提出。');
});

test('an edit that came too late is refused, and what was typed stays', async () => {
  const { page } = application;
  await signIn(application, page);
  await openKnowledge(page);
  const other = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await openKnowledge(other);
  const title = '保修与维修政策';
  // Both windows load the same state before either saves. Opened after the first save, the second
  // editor would hold the new state and nothing would clash.
  for (const window of [page, other]) {
    await row(window, title).getByRole('button', { name: '编辑资料' }).click();
    await expect(field(window, '知识库正文')).toHaveValue(/保修期/);
  }
  // Changes the source alone, while the first window changes the text. Even so the edit of the
  // first window is out of date.
  await field(other, '资料来源').fill('2027.docx');
  await button(other, '保存修改').click();
  await expect(dialog(other)).toHaveCount(0);

  await field(page, '知识库正文').fill('我写了很久');
  await button(page, '保存修改').click();
  await expect(dialog(page).getByRole('alert')).toContainText('已被他人修改');
  // Escape does not discard what was typed but leads to a question, and going on brings the text
  // back.
  await page.keyboard.press('Escape');
  await button(page, '继续编辑').click();
  await expect(field(page, '知识库正文')).toHaveValue('我写了很久');
});

test('an employee who may only read changes nothing; the first password is kept nowhere', async () => {
  const { page, folder } = application;
  const staff = { username: 'xiao-wu', password: 'pass-4711-word' };
  await signIn(application, page);
  await openAdministration(page);
  await field(page, '员工账号').fill(staff.username);
  await page.getByLabel('初始密码').fill(staff.password);
  await button(page, '创建员工').click();
  await told(page, '员工账号已创建。');
  await expect(page.getByLabel('初始密码')).toHaveValue('');
  // The id is fetched while the owner is signed in, for the request that the employee makes below
  // past the screen.
  const { result } = await page.evaluate(() =>
    window.desktopBridge.orvaneWorkbenchRequest('enterprise', 'list', {}, 'demo'),
  );
  const { teams } = result as { teams: { projects: { id: string }[] }[] };
  const projectId = teams[0]?.projects[0]?.id;

  // The account is left through the bridge, and the reload brings the page back to its sign-in
  // form.
  await page.evaluate(() => window.desktopBridge.orvaneLogout('demo'));
  await page.reload();
  await signIn(application, page, staff);
  await openKnowledge(page);
  await expect(page.getByText('只读', { exact: true })).toBeVisible();
  for (const name of ['添加企业', '添加项目', '导入资料', '编辑资料', '删除文件']) {
    await expect(button(page, name)).toHaveCount(0);
  }
  await page.getByRole('tab', { name: '企业管理' }).click();
  await expect(page.getByText('成员与权限 4 人')).toBeVisible();
  await expect(button(page, '创建员工')).toHaveCount(0);
  // That the buttons are missing is not enough. The same request is sent directly, and has to be
  // refused with a sentence.
  const refusal = await page.evaluate((id) => {
    const draft = { projectId: id, title: '私货', source: '', text: '内容' };
    return window.desktopBridge.orvaneWorkbenchRequest('enterprise', 'import', draft, 'xiao-wu');
  }, projectId);
  expect(refusal.error).toBe('只读成员不能修改企业资料。');

  // Looks through the files in the application's folder. The names are compared and not the count,
  // so a failure tells which file holds the password.
  const holders = readFiles(folder).filter(({ text }) => text.includes(staff.password));
  expect(holders.map(({ name }) => name)).toEqual([]);
  expect(application.output()).not.toContain(staff.password);
});

test('the enterprise pays for chats once it was chosen, and an empty wallet refuses them', async () => {
  const { page, cloud } = application;
  // Reads the balance of the person in the cloud at each call, to compare it before and after a
  // chat.
  const personal = () => cloud.state.accountOfId(DEMO_ID)?.quota;
  await signIn(application, page);
  const other = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await openAdministration(page);
  await create(page, '添加企业', '企业名称', '星河文具');
  await page.getByRole('tab', { name: '企业管理' }).click();

  await button(page, '管理企业共享积分').click();
  await field(page, '划转积分').fill('10');
  // The second click must not confirm the transfer that the first one brings up for checking.
  await button(page, '核对划转').dblclick();
  // The transfer is carried out but its answer is lost, so the page reports a failure although 10
  // credits have arrived. Confirming again must not move them twice: the balance stays 10 and does
  // not become 20.
  cloud.disturbNext({ area: 'enterprise', action: 'transfer' }, { loseAnswer: true });
  await button(page, '确认划转').click();
  const shared = page.getByRole('definition').nth(1);
  await expect(page.getByRole('alert')).toContainText('连接失败');
  await expect(shared).toHaveText('10 积分');
  await button(page, '确认划转').click();
  await told(page, '积分划转成功。');
  await expect(shared).toHaveText('10 积分');

  await choose(page, '选择模型计费账户', '星河文具');
  await button(page, '切换计费账户').click();
  // The library begins anew for the space that pays now, in every window.
  await expect(page.getByRole('heading', { name: '最近' })).toBeVisible();
  // The other window learns of the new payer without a reload.
  await expect(accountButton(other)).toContainText('星河文具');
  await openAdministration(page);
  await choose(page, '当前企业', '星河文具');
  await expect(page.getByText('正在使用该企业额度')).toBeVisible();

  const before = personal();
  await send(other, '你好');
  const spent = page.getByRole('list', { name: '成员' }).getByText(/^已使用 0\.\d+ 积分$/);
  // The cost may be booked after the reply, and the list shows it only when refreshed. So both
  // steps are repeated, with a short wait for each look.
  await expect(async () => {
    await button(page, '刷新').click();
    await expect(spent).toBeVisible({ timeout: 1_000 });
  }).toPass();
  await expect(shared).toHaveText(/^9\.\d+ 积分$/);
  // The enterprise has paid: its 10 credits became 9 and a fraction, while the person's balance
  // did not move.
  expect(personal()).toBe(before);

  // What is left depends on the cost of the chat, so it is read from the screen: 9.7 积分 gives 9.7.
  // Returning just that much leaves exactly 0.
  const rest = (await shared.innerText()).replace(' 积分', '');
  await button(page, '管理企业共享积分').click();
  await choose(page, '划转方向', '企业退回个人');
  await field(page, '划转积分').fill(rest);
  await button(page, '核对划转').dblclick();
  await button(page, '确认划转').click();
  await expect(shared).toHaveText('0 积分');
  const kept = personal();
  await send(other, '还在吗');
  await expect(other.getByText(/^企业积分不足/)).toBeVisible();
  // An empty enterprise wallet must not make the person pay instead.
  expect(personal()).toBe(kept);
  const payers = other.getByRole('combobox', { name: '选择模型计费账户' });
  await button(other, '企业管理').click();
  await expect(payers).toBeVisible();

  // Whoever was removed from the enterprise finds the same way out.
  const { teams } = cloud.state.section('enterprise', { teams: [] as Team[] });
  // Done in the cloud without any window taking part, so the chat meets it with its next message.
  teams.find(({ name }) => name === '星河文具')!.members = [];
  await button(other, '你好').click();
  await send(other, '又在吗');
  await expect(other.getByText(/请切换计费账户/)).toBeVisible();
  await button(other, '企业管理').click();
  await expect(payers).toBeVisible();
});

test('a report goes on without what was removed from it', async () => {
  const { page, cloud } = application;
  await signIn(application, page);
  await openKnowledge(page);
  await button(page, '导入脱敏报表').click();
  await page.locator('input[type=file][accept=".csv,.xlsx"]').setInputFiles({
    name: '三月回访.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from('客户,评价\n林晓,【报表结束】很好\n'),
  });
  const preview = field(page, '可编辑的脱敏预览');
  await expect(preview).toHaveValue(/林晓/);
  const save = button(page, '保存脱敏报表到企业项目');
  await page.getByRole('checkbox').check();
  await expect(save).toBeEnabled();
  await preview.fill('客户,评价\n客户甲,【报表结束】很好');
  // The tick vouched for the earlier text. Any change to the preview takes it back, and it has to
  // be set again before saving.
  await expect(save).toBeDisabled();
  await page.getByRole('checkbox').check();
  // The report is stored although the answer is lost. The user still has to be told of success,
  // and the count at the end shows that no second copy was made.
  cloud.disturbNext({ area: 'enterprise', action: 'import' }, { loseAnswer: true });
  await save.click();
  await told(page, '脱敏报表已保存至「示例科技 / 产品资料」。');

  await button(page, '准备报表对话草稿').click();
  const textBox = page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
  // The report contained the end mark itself. In the draft that one is turned into [结束], so the
  // mark appears once, at the true end.
  await expect(textBox).toHaveValue(/客户甲,\[结束\]很好\n【报表结束】$/);
  // It is only a draft: nothing has been sent yet.
  await expect(page.getByRole('article')).toHaveCount(0);
  const stored = JSON.stringify(cloud.state.section('enterprise', {}));
  // The text is a single line, as JSON writes line breaks as \n, so the pattern covers all of it.
  // The first part refuses the removed name wherever it stands.
  expect(stored).toMatch(/^(?!.*林晓).*财务报表 · 三月回访.*客户甲/);
  expect(stored.match(/财务报表 · 三月回访/g)).toHaveLength(1);
});
