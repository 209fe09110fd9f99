import { expect, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, send, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';

let application: Application;
let model: ModelServer;

test.beforeEach(async () => {
  model = await startModelServer();
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(async () => {
  await application.stop();
  await model.stop();
});

const chat = () => application.page.locator('[data-session-id]:not([hidden])');
const approval = () => application.page.getByRole('region', { name: '访问审核' });

/** Opens a chat that is answered by the scripted model. */
async function openScriptedChat(): Promise<void> {
  const { page, folder } = application;
  const agent = await AgentWindow.openBeside(page);
  const providerId = await agent.addProvider('Scripted', model.url, 'first-model');
  const session = {
    name: '周报',
    working_dir: folder,
    provider_name: providerId,
    model_config: { model_name: 'first-model' },
    conversation: [],
  };
  const input = JSON.stringify(session);
  const { sessionId } = await agent.nimbrel.sessionImport_unstable({ input });
  agent.close();
  await page.evaluate((id) => (location.hash = `#/pair?resumeSessionId=${id}`), sessionId);
  await expect(chat().getByText('周报')).toBeVisible();
}

const answer = `毛利率**下降了** 4.1 个点，见下表（https://example.com/${'report'.repeat(40)}）：

| 门店 | 毛利率 |
| --- | ---: |
| 徐汇店 | 36.4% |

\`\`\`ts
const margin = 1 - cost / income;
\`\`\`

$$
m = \\frac{i - c}{i}
$$`;

test('a turn folds its steps away, and its answer is copied with its formatting', async () => {
  const { page } = application;
  await openScriptedChat();
  const call = (command: string) => ({ name: 'developer__shell', input: { command } });
  model.replies = [
    { thinking: '先看看文件夹里有什么。', call: call('echo one') },
    { text: '再查一处。', call: call('echo two') },
    { call: call('echo three') },
    { text: answer },
  ];
  await send(page, '毛利率怎么样？');
  for (const command of ['one', 'two', 'three']) {
    await expect(approval()).toContainText(`echo ${command}`);
    await approval().getByRole('button', { name: '允许执行' }).press('1');
  }

  const steps = chat().getByRole('button', { name: '已完成，查看任务步骤' });
  await expect(steps).toContainText('3 个步骤');
  await expect(chat().getByRole('cell', { name: '36.4%' })).toBeVisible();
  await expect(chat().locator('.katex-display')).toBeVisible();
  await expect(chat().locator('.ov-code .hljs-keyword')).toHaveText('const');
  const edgeOf = async (selector: string) => {
    const box = await chat().locator(selector).boundingBox();
    return box && Math.round(box.x + box.width);
  };
  expect(await edgeOf('.ov-code')).toBe(await edgeOf('.user-message-bubble'));
  await expect(chat().getByText('再查一处。')).toBeHidden();
  await steps.press('Enter');
  await expect(chat().getByText('再查一处。')).toBeVisible();

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await chat().getByText('徐汇店').hover();
  await chat().getByRole('button', { name: '复制', exact: true }).last().click();
  const copied = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read();
    const read = async (type: string) => (await item!.getType(type)).text();
    const html = new DOMParser().parseFromString(await read('text/html'), 'text/html');
    const textOf = (selector: string) => html.querySelector(selector)?.textContent;
    return {
      plain: await read('text/plain'),
      parts: ['strong', 'th', 'td:last-child', 'pre > code', 'math mfrac', 'button'].map(textOf),
    };
  });
  expect(copied).toEqual({
    plain: answer,
    parts: ['下降了', '门店', '36.4%', 'const margin = 1 - cost / income;', 'i−ci', undefined],
  });
});
