import { expect, type Page, test } from '@playwright/test';
import { type Application, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseProvider } from './ownProvider.ts';
import { shownChat, sidePanel } from './workspaceChat.ts';

let application: Application;
let model: ModelServer;
let page: Page;
test.beforeEach(async () => {
  [application, model] = await Promise.all([startApplication(), startModelServer()]);
  ({ page } = application);
  await signIn(application, page);
  await chooseProvider(page, model);
});
test.afterEach(() => Promise.all([application.stop(), model.stop()]));

const button = (name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true });
const team = () => sidePanel(page).getByRole('region', { name: '团队协作' });
const answer = (name: string) =>
  page.getByRole('region', { name: '访问审核' }).getByRole('button', { name }).click();

async function openTeams(): Promise<void> {
  await button('添加').click();
  await page.getByRole('dialog').getByRole('button', { name: '团队', exact: true }).click();
}

/** Sends it without a look into the knowledge base first. */
async function ask(text: string): Promise<void> {
  await send(page, text);
  await answer('拒绝');
}

/** What the model was told with the last message of the user. */
function context(): string {
  const { messages } = JSON.parse(model.questions.at(-1)?.body ?? '{"messages":[]}') as {
    messages: { role: string; content: string }[];
  };
  const said = messages.findLast(({ role }) => role === 'user')?.content ?? '';
  return said.split('<orvane-context-v1>')[1] ?? '';
}

test('a lead hands work to the hired members, who appear with name and face', async () => {
  await openTeams();
  await button(/^市场营销团队/).click();
  const instructions = '【小红书运营】为台灯写一个标题。';
  model.replies.push(
    { call: { name: 'summon__delegate', input: { instructions } } },
    { text: '熄灯以后，还能看清课本' },
    { text: '标题已经写好。' },
  );
  await ask('新品怎么推');
  await answer('允许执行');
  const turn = shownChat(page).getByRole('article').filter({ hasText: '标题已经写好。' });
  await expect(turn).toContainText('创意总监');
  await expect(turn.locator('[data-portrait="0"]')).toBeVisible();
  await expect(shownChat(page).locator('.user-message-bubble')).toHaveText('新品怎么推');
  expect(context()).toContain('本次可合作的执行者共 5 位。');
  const job = team().getByRole('listitem').filter({ hasText: '待审阅' });
  await expect(job).toContainText('小红书运营');
  await expect(job.locator('[data-portrait="1"]')).toBeVisible();
  expect(model.questions.filter(({ body }) => body.includes(instructions))).toHaveLength(2);

  await button('管理成员').click();
  await button('解聘抖音运营').click();
  await button('解聘视频编导').click();
  await button('与创意总监开始对话').click();
  await expect(team()).toContainText('3 位可用成员');
  const bubble = shownChat(page).locator('.user-message-bubble');
  await bubble.hover();
  await button(/^编辑消息/).click();
  await page.getByRole('textbox', { name: '编辑消息内容' }).fill('新品怎么卖');
  await button(/^原地编辑/).click();
  await expect(bubble).toHaveText('新品怎么卖');
  await expect.poll(context).toMatch(/共 3 位。\n【小红书运营】.*\n【公众号编辑】.*\n【视觉设计】/);

  await button('添加').click();
  await button('模式').click();
  await page.getByRole('switch', { name: '仅问答 Ask' }).click();
  await page.keyboard.press('Escape');
  await send(page, '接着说');
  await expect.poll(context).toContain('\n不派发子任务。\n');
});

/** Another device has the enterprise pay, or nobody but the account; the window notices at its focus. */
async function switchSpace(enterprise: string | null): Promise<void> {
  await page.evaluate(async (name) => {
    const ask = async (operation: string, parameters: object) => {
      const area = 'enterprise';
      const answered = await window.desktopBridge.orvaneWorkbenchRequest(
        area,
        operation,
        parameters,
        'demo',
      );
      return answered.result as { teams: { id: string; name: string }[] };
    };
    const { teams } = await ask('list', {});
    await ask('billing', { teamId: teams.find((team) => team.name === name)?.id ?? null });
    window.dispatchEvent(new Event('focus'));
  }, enterprise);
}

test('a member knows its project, whose documents are quoted; each space has its own teams', async () => {
  await openTeams();
  await button('管理团队').click();
  await page.getByRole('combobox', { name: '创意总监的企业项目' }).click();
  await page.getByRole('option', { name: '示例科技 / 产品资料' }).click();
  // The list is still on its way out.
  await expect(page.getByRole('option')).toHaveCount(0);
  await page.getByRole('combobox', { name: '小红书运营的企业项目' }).click();
  await page.getByRole('option', { name: '示例科技 / 产品资料' }).click();
  await button('解聘视频编导').click();
  await button('与创意总监开始对话').click();
  const instructions = '【小红书运营】写清产品保修。';
  model.replies.push({ call: { name: 'summon__delegate', input: { instructions } } });
  await ask('你好');
  await answer('允许执行');
  await expect(page.getByRole('region', { name: '访问审核' })).toContainText('/ 产品资料');
  await answer('允许执行');
  await expect(shownChat(page).getByText('这里是 first-model。')).toBeVisible();
  const task = model.questions.find(({ body }) => body.includes('Subagent ID'))?.body;
  expect(task).toContain('企业项目是“示例科技 / 产品资料”');
  expect(task).toContain('保修与维修政策');

  await button('企业资料').click();
  await page.getByRole('textbox', { name: '检索企业项目' }).fill('保修');
  await page.keyboard.press('Enter');
  await button('引用到输入框').click();
  const textBox = page.getByRole('textbox', { name: '消息', exact: true });
  await expect(textBox.filter({ visible: true })).toHaveValue(
    /^> 企业知识库参考片段.*保修与维修政策/s,
  );

  await switchSpace('示例科技');
  await expect(team()).not.toContainText('市场营销团队');
  await openTeams();
  await expect(button(/^市场营销团队/)).toContainText('6 人');
  await button(/^财务团队/).click();
  await expect(team()).toContainText('2 位可用成员');
  await switchSpace(null);
  await expect(team()).toContainText('4 位可用成员');
  await button('企业资料').click();
  await expect(team()).toContainText('创意总监 · 示例科技 / 产品资料');
});
