/*
 * Opens a writing app from a demo market and checks what reaches the model and how often. Each
 * test gets its own model server and application, with the cloud passing its requests on to that
 * server. The server records every question, and the tests read these records to see the
 * instructions and to count the requests. The app's entry in the market is a shared object that a
 * test may change, so its first revision is kept and put back.
 */
import { expect, type Page, test } from '@playwright/test';
import { apps } from '../../standins/cloud/market/apps.ts';
import { instructionsOf } from '../../standins/cloud/market/instructions.ts';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';

/**
 * These are the market's own objects, not copies, so a change to `writer` is what the market
 * module holds from then on.
 */
const [writer] = apps;
const { revision } = writer!;
let application: Application;
let model: ModelServer;
let page: Page;
test.beforeEach(async () => {
  // The model server has to run first, because its address goes into the cloud's settings below.
  model = await startModelServer('key');
  const upstream = {
    url: `${model.url}/v1`,
    key: 'key',
    models: { 'nemotron-demo': 'first-model' },
    dailyTokens: 1_000_000,
  };
  application = await startApplication({ cloud: { upstream } });
  page = application.page;
  await signIn(application, page);
});
test.afterEach(async () => {
  // Restored here as well as in the test, since a failure halfway would otherwise leave revision 3
  // to the next test in this process.
  writer!.revision = revision;
  await Promise.all([application.stop(), model.stop()]);
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const textBox = () =>
  page.getByRole('textbox', { name: '消息', exact: true }).filter({ visible: true });
const heading = (name: string) => page.getByRole('heading', { name, level: 1 });

/** The entries of the app's sessions in the sidebar. */
const sessions = () =>
  page.getByRole('region', { name: '会话', exact: true }).getByText('文书助手', { exact: true });

async function openWriter(): Promise<void> {
  await button('应用').click();
  await page.getByRole('navigation', { name: '发现分类' }).getByText('应用').click();
  await button('打开文书助手').click();
  await expect(heading('今天要写点什么？')).toBeVisible();
}

/** What the model is told before the conversation. */
function toldToModel(): string {
  // Reads the latest question only. If none has been asked, parsing the empty text throws, so a
  // missing request cannot pass for missing instructions.
  const { messages } = JSON.parse(model.questions.at(-1)?.body ?? '') as {
    messages: { role: string; content: string }[];
  };
  return messages.find(({ role }) => role === 'system')?.content ?? '';
}

test('an app of the market opens with its tasks, and whichever model answers gets its instructions', async () => {
  await openWriter();
  await button('沟通').click();
  await button('写邮件').click();
  // Typing goes on after whatever the chosen task has put into the box; fill() would replace it.
  await textBox().press('ControlOrMeta+End');
  await page.keyboard.type('请张店长周五前交盘点表。');
  await page.keyboard.press('Enter');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  // One message makes one request. Any further call to the model, whatever it is for, would fail
  // here.
  expect(model.questions).toHaveLength(1);
  await expect(sessions()).toHaveCount(1);
  for (const id of ['office', 'weekly-report', 'meeting-brief', 'brand-voice']) {
    expect(toldToModel()).toContain(instructionsOf(id));
  }
  expect(toldToModel()).toContain('可使用已启用的技能「办公文档」(orvane-office)。');

  // The user's own provider answers now, and the app has changed since it was opened.
  const agent = await AgentWindow.openBeside(page);
  const providerId = await agent.addProvider('Other', model.url, 'second-model');
  await agent.nimbrel.defaultsSave_unstable({ providerId, modelId: 'second-model' });
  // The window still holds the app as it was opened, so the next send meets a different revision
  // and is refused. The text and the file must survive that refusal.
  writer!.revision = 3;
  await button('新对话').click();
  await textBox().fill('写一份周报');
  const notes = { name: '记录.txt', mimeType: 'text/plain', buffer: Buffer.from('上线了新首页') };
  await page.locator('input[type=file]').first().setInputFiles(notes);
  const file = page.getByTitle('记录.txt', { exact: true }).getByTitle('移除文件');
  await expect(file).toBeVisible();
  await textBox().press('Enter');
  await expect(page.getByText('应用已变更，请重新选择')).toBeVisible();
  await expect(textBox()).toHaveValue('写一份周报');
  await expect(file).toBeVisible();
  // With the old revision back, the same draft is sent unchanged, without typing it or attaching
  // the file again.
  writer!.revision = revision;
  await textBox().press('Enter');
  await expect(page.getByText('这里是 second-model。')).toBeVisible();
  expect(toldToModel()).toContain(instructionsOf('office'));
  expect(model.questions.at(-1)?.body).toContain('上线了新首页');
  // One session is from the first chat and one from this send; a session left by the refused send
  // would make three.
  await expect(sessions()).toHaveCount(2);
  agent.close();

  await button('新对话').click();
  await button('返回普通对话').click();
  await expect(heading('Orvane，我帮你')).toBeVisible();
});

test('a message goes out once, also when the user comes back before its session is made', async () => {
  await openWriter();
  // `asked` tells the test that the application has requested the catalogue, and `catalogue` holds
  // the answer back. Together they stop the first send at a known point.
  const catalogue = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  application.cloud.disturbNext('/orvane/skills/catalog-v2.json', {
    meanwhile: () => {
      asked.resolve();
      return catalogue.promise;
    },
  });
  await textBox().fill('写一份周报');
  await textBox().press('Enter');
  // Without this wait the user could leave before the send had begun, and the case under test
  // would not arise.
  await asked.promise;
  await button('会话历史').click();
  await button('新对话').click();
  await expect(textBox()).toHaveValue('写一份周报');
  await textBox().press('Enter');
  // Released only after the second Enter, so that both sends meet while the session is still being
  // made.
  catalogue.resolve();
  await expect(textBox()).toHaveValue('');
  // A click needs exactly one match, so a second session of the app would fail here.
  await sessions().click();
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  expect(model.questions).toHaveLength(1);
});
