import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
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
const editor = () => chat().getByRole('textbox', { name: '编辑消息内容' });
const said = (text: string | RegExp) => chat().getByRole('paragraph').filter({ hasText: text });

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

const shell = (command: string) => ({ name: 'developer__shell', input: { command } });

/** Answers the question about a tool by the number of a choice. */
async function decide(about: string, key: string): Promise<void> {
  await expect(approval()).toContainText(about);
  await approval().getByRole('button', { name: '拒绝' }).press(key);
}

async function editMessage(text: string, edited: string): Promise<void> {
  await chat()
    .getByRole('button', { name: `编辑消息：${text}` })
    .press('Enter');
  await expect(editor()).toBeFocused();
  await editor().fill(edited);
}

/** What another program gets from the clipboard. */
function readClipboard(selectors: string[]) {
  return application.page.evaluate(async (wanted) => {
    const [item] = await navigator.clipboard.read();
    const read = async (type: string) => (await item!.getType(type)).text();
    const html = new DOMParser().parseFromString(await read('text/html'), 'text/html');
    return {
      plain: await read('text/plain'),
      parts: wanted.map((selector) => html.querySelector(selector)?.textContent),
    };
  }, selectors);
}

test('a turn is watched, decided on and read; then it is edited, forked, searched and copied', async () => {
  const { page, folder } = application;
  await openScriptedChat();

  await test.step('three steps, of which one is refused', async () => {
    const notes = { path: 'notes.md', content: '一\n二\n三\n' };
    model.replies = [
      { thinking: '先看看文件夹里有什么。', call: shell('echo one') },
      { text: '再查一处。', call: shell('echo two > refused.txt') },
      { call: { name: 'developer__write', input: notes } },
      { text: answer },
    ];
    await send(page, '毛利率怎么样？');
    await decide('echo one', '1');
    await decide('refused.txt', '3');
    await decide('notes.md', '1');
    const changes = chat().getByRole('region', { name: '本轮文件变更' });
    await expect(changes).toContainText(/已变更 1 个文件.*notes\.md.*\+3 −0/);
    const isThere = (name: string) => existsSync(join(folder, name));
    expect(['notes.md', 'refused.txt'].map(isThere)).toEqual([true, false]);
  });

  await test.step('the answer reads like a document, the steps fold out', async () => {
    await expect(chat().getByRole('cell', { name: '36.4%' })).toBeVisible();
    await expect(chat().locator('.katex-display')).toBeVisible();
    await expect(chat().locator('.ov-code .hljs-keyword')).toHaveText('const');
    const edgeOf = async (selector: string) => {
      const box = await chat().locator(selector).boundingBox();
      return box && Math.round(box.x + box.width);
    };
    // The panel beside the chat may still be opening.
    const edges = () => Promise.all(['.ov-code', '.user-message-bubble'].map(edgeOf));
    await expect.poll(async () => new Set(await edges()).size).toBe(1);

    const steps = chat().getByRole('button', { name: '查看任务步骤' });
    await expect(steps).toContainText('3 个步骤 · 有步骤已取消');
    await expect(said('再查一处。')).toBeHidden();
    await steps.press('Enter');
    await expect(said('再查一处。')).toBeVisible();
    await chat().getByRole('button', { name: '深度思考' }).press('Enter');
    await expect(said('先看看文件夹里有什么。')).toBeVisible();
    const commands = chat().getByRole('button', { name: '运行命令和代码 2 项', exact: true });
    await commands.press('Enter');
    await chat().getByRole('button', { name: '已运行 echo one' }).press('Enter');
    await expect(chat().getByText('one', { exact: true })).toBeVisible();
  });

  await test.step('a message is edited', async () => {
    await send(page, '梨的毛利率呢');
    await expect(said('这里是 first-model。')).toBeVisible();
    await editMessage('梨的毛利率呢', '不要了');
    await page.keyboard.press('Escape');
    await expect(chat().getByRole('button', { name: '编辑消息：梨的毛利率呢' })).toBeFocused();

    model.replies = [{ text: '香蕉持平。' }];
    await editMessage('梨的毛利率呢', '香蕉的毛利率呢');
    await page.getByRole('button', { name: '原地编辑消息' }).click();
    await expect(said('香蕉持平。')).toBeVisible();
    await expect(said(/梨的毛利率呢|这里是 first-model/)).toHaveCount(0);
  });

  await test.step('the session is forked', async () => {
    model.replies = [{ text: '草莓涨了。' }];
    await editMessage('香蕉的毛利率呢', '草莓的毛利率呢');
    await page.keyboard.press('Control+Enter');
    await expect(said('草莓涨了。')).toBeVisible();
    await expect(said('香蕉')).toHaveCount(0);
  });

  await test.step('a word is found, in this chat alone', async () => {
    await page.keyboard.press('Control+f');
    await expect(page.getByRole('textbox', { name: '在对话中查找…' })).toBeFocused();
    await page.keyboard.type('毛利率');
    await expect(page.getByText('1/4', { exact: true })).toBeVisible();
    await page.keyboard.press('ArrowUp');
    await expect(page.getByText('4/4', { exact: true })).toBeVisible();
    await page.keyboard.press('Escape');
    await expect(page.getByRole('search')).toBeHidden();
  });

  await test.step('the answer is copied with its formatting', async () => {
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    const turn = chat().getByRole('article').first();
    await turn.getByText('徐汇店').hover();
    await expect(turn.locator('.katex-display')).toBeAttached();
    await turn.getByRole('button', { name: '复制', exact: true }).click();
    const parts = ['strong', 'th', 'td:last-child', 'pre > code', 'math mfrac', 'button'];
    await expect
      .poll(() => readClipboard(parts).catch(() => undefined))
      .toEqual({
        plain: answer,
        parts: ['下降了', '门店', '36.4%', 'const margin = 1 - cost / income;', 'i−ci', undefined],
      });
  });

  await page.goBack();
  await expect(said('香蕉持平。')).toBeVisible();
});

test('editing or forking a message that waited keeps the answer given in its second', async () => {
  const { page, folder } = application;
  await openScriptedChat();
  const call = shell('until test -e go; do sleep 0.1; done');
  model.replies = [{ call }, { text: '命令跑完了。' }, { text: '等于 4。' }];
  await send(page, '跑一下');
  await decide('test -e go', '1');
  await expect(chat().getByText('正在运行命令')).toBeVisible();
  await send(page, '2 + 2');
  // Early in a second, so that the waiting message leaves in the same one.
  await page.waitForFunction(() => Date.now() % 1_000 < 200);
  writeFileSync(join(folder, 'go'), '');
  await expect(said('等于 4。')).toBeVisible();

  model.replies = [{ text: '等于 5。' }];
  await editMessage('2 + 2', '2 + 3');
  await page.keyboard.press('Control+Enter');
  await expect(said('等于 5。')).toBeVisible();
  await expect(said('命令跑完了。')).toBeVisible();
  await page.goBack();

  model.replies = [{ text: '等于 6。' }];
  await editMessage('2 + 2', '2 + 4');
  await page.getByRole('button', { name: '原地编辑消息' }).click();
  await expect(said('等于 6。')).toBeVisible();
  await page.reload();
  await expect(said('命令跑完了。')).toBeVisible();
  await expect(said('等于 6。')).toBeVisible();
});

test('a forked message goes once, also when another chat is opened at once', async () => {
  const { page } = application;
  await openScriptedChat();
  await send(page, '香蕉');
  await expect(said('这里是 first-model。')).toBeVisible();
  await send(page, '苹果');
  await expect(said('这里是 first-model。')).toHaveCount(2);
  const address = page.url();
  await editMessage('苹果', '草莓');
  await page.keyboard.press('Control+Enter');
  const left = await page.waitForFunction(
    (before) => {
      const { href } = location;
      if (href === before) return false;
      location.href = before;
      return href;
    },
    address,
    { polling: 1 },
  );
  const asked = () => model.questions.filter(({ body }) => body.includes('草莓')).length;
  await expect.poll(asked).toBe(1);

  // Changed since, the copy no longer holds it.
  const copy = String(await left.jsonValue()).replace('&shouldStartAgent=true', '');
  await page.evaluate((href) => (location.href = href), copy);
  await editMessage('草莓', '樱桃');
  await page.getByRole('button', { name: '原地编辑消息' }).click();
  await expect(said('草莓')).toHaveCount(0);
  await page.reload();
  await expect(said('樱桃')).toBeVisible();
  await page.goBack();
  await expect(said('苹果')).toBeVisible();
  await page.goBack();
  await expect(said('樱桃')).toBeVisible();
  await expect(page).not.toHaveURL(/shouldStartAgent/);
  // Whatever the old address had sent again would stand before this.
  await send(page, '好了');
  await expect.poll(() => model.questions.at(-1)?.body).toContain('好了');
  expect(asked()).toBe(1);
});

test('a command shows what it prints while it runs, without its secrets', async () => {
  const { page, folder } = application;
  await openScriptedChat();
  const command = 'printf "to%s=4711\\n" ken; until test -e go; do sleep 0.1; done; echo over';
  model.replies = [{ call: shell(command) }];
  await send(page, '跑一下');
  await decide('printf', '1');
  await expect(chat().getByText('正在运行命令')).toBeVisible();
  for (const name of ['查看任务步骤', '运行命令和代码', '正在运行 printf']) {
    await chat().getByRole('button', { name }).click();
  }
  const output = (caption: string) => chat().getByText(caption).locator('+ div');
  await expect(output('实时输出')).toHaveText('token=•••');

  writeFileSync(join(folder, 'go'), '');
  await expect(output('执行结果')).toHaveText('token=••• over');
  await expect(output('实时输出')).toBeHidden();
});

test('the title renames a session, shows what is kept of it and copies it', async () => {
  const { page } = application;
  await openScriptedChat();
  await send(page, '你好');
  await expect(said('这里是 first-model。')).toBeVisible();
  const title = chat().getByRole('button', { name: '会话操作' });
  const choose = async (name: string) => {
    await title.click();
    await page.getByRole('menuitem', { name }).click();
  };

  await choose('重命名会话');
  await page.getByRole('textbox', { name: '输入会话名称' }).fill('月报');
  await page.keyboard.press('Enter');
  await expect(title).toHaveText('月报');

  await choose('查看会话 JSON');
  const json = page.getByRole('dialog', { name: '会话 JSON' });
  await expect(json).toContainText('"name": "月报"');
  await page.keyboard.press('Escape');
  await expect(json).toBeHidden();

  const address = page.url();
  await choose('复制会话');
  await expect(page).not.toHaveURL(address);
  await expect(said('这里是 first-model。')).toBeVisible();
});

test('a chat that failed out of sight is marked, and its message can be tried again', async () => {
  const { page, cloud } = application;
  const refusal = { status: 400, text: JSON.stringify({ error: { message: '暂不受理' } }) };
  const left = Promise.withResolvers<void>();
  cloud.disturbNext('/v1/chat/completions', { answer: refusal, meanwhile: () => left.promise });
  await send(page, '你好');
  await expect(said('你好')).toBeVisible();
  await page.getByRole('button', { name: '新对话' }).first().click();
  left.resolve();
  const row = page.getByRole('listitem').filter({ hasText: '你好' });
  await expect(row).toContainText('会话出错');
  const list = page.getByRole('button', { name: /^分组/ });
  await list.click();
  await expect(list).toContainText('会话出错');
  await list.click();
  await row.getByRole('button', { name: '你好', exact: true }).click();
  await expect(row).not.toContainText('会话出错');

  const choose = (name: string) => chat().getByRole('button', { name, exact: true }).click();
  await expect(chat().getByText(/暂不受理/)).toBeVisible();
  await choose('切换模型');
  await expect(page.getByRole('dialog', { name: '选择模型' })).toBeVisible();
  await page.keyboard.press('Escape');
  await choose('编辑');
  await choose('原地编辑消息');
  await expect(chat().getByRole('article')).toBeVisible();
  await expect(chat().getByText(/暂不受理/)).toBeHidden();
});
