/*
 * Follows recipes through the workflow screen: written in the editor or brought in by file or
 * link, then run, changed, shared and deleted. The tests also read and write the files in
 * `library` directly, to compare the disk with the page. `application`, `page` and `library` are
 * set before each test, and the helpers read them at each call. Much turns on trust: a recipe
 * written here runs without a question, while one that came from outside, or whose sub-recipe was
 * changed outside, is put to the user first.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { parse, stringify } from 'yaml';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, choosePath, send, signIn, startApplication } from './application.ts';

let application: Application;
let page: Page;
let library: string;

test.beforeEach(async () => {
  application = await startApplication();
  page = application.page;
  library = join(application.folder, 'config/Orvane/agent/config/recipes');
  await signIn(application, page);
  // `copyLink` empties and reads the clipboard from within the page, which needs both permissions.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
});
test.afterEach(() => application.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true });
const trustQuestion = () => page.getByRole('dialog', { name: '新工作流警告' });
/**
 * Matches any part of the row's text: a recipe is found by its description too, and 天气 would also
 * find 今日天气.
 */
const row = (title: string) => page.locator('main li').filter({ hasText: title });
const readRecipe = (file: string) => parse(readFileSync(join(library, file), 'utf8'));

async function openWorkflows(): Promise<void> {
  await button('定时计划').click();
  await button('我的工作流').click();
}

async function share(title: string, entry: string): Promise<void> {
  await row(title).getByRole('button', { name: '分享工作流' }).click();
  await page.getByRole('menuitem', { name: entry }).click();
}

async function copyLink(title: string): Promise<string> {
  // Emptied first, or the link of an earlier copy would satisfy the poll below.
  await page.evaluate(() => navigator.clipboard.writeText(''));
  await share(title, '复制链接');
  const read = () => page.evaluate(() => navigator.clipboard.readText());
  await expect.poll(read).toContain('orvane://recipe?config=');
  return read();
}

async function deleteRecipe(title: string): Promise<void> {
  await row(title).getByRole('button', { name: '删除工作流' }).click();
  await dialog('删除工作流').getByRole('button', { name: '删除' }).click();
  await expect(row(title)).toBeHidden();
}

/** Pressed by key: a toast may lie over the button. */
const openImport = () => button('导入工作流').press('Enter');
const chooseFile = (path: string) =>
  dialog('导入工作流').locator('input[type=file]').setInputFiles(path);
/**
 * The button that opens the dialog has the same name as the one that confirms, so the search stays
 * within the dialog.
 */
const confirmImport = () =>
  dialog('导入工作流').getByRole('button', { name: '导入工作流' }).click();

test('a recipe is written, run, exported and deleted, and comes back by file and by link', async () => {
  await openWorkflows();
  await button('新建工作流').click();
  const editor = dialog('新建工作流');

  await test.step('a click that begins in the large editor keeps its text', async () => {
    await editor.getByRole('button', { name: '打开编辑器' }).first().click();
    const text = dialog('指令编辑器').getByRole('textbox');
    await text.fill('查出 {{ 城市 }} 的天气。');
    const area = (await text.boundingBox())!;
    // The mouse goes down inside the text and comes up at x = 5, to the left of it. This must not
    // close the editor, or the save button would be gone.
    await page.mouse.move(area.x + 200, area.y + 20);
    await page.mouse.down();
    await page.mouse.move(5, area.y + 40, { steps: 3 });
    await page.mouse.up();
    await dialog('指令编辑器').getByRole('button', { name: '保存指令' }).click();
  });

  await test.step('with a parameter and a sub-recipe', async () => {
    await editor.getByLabel('标题').fill('每日天气');
    await editor.getByLabel('描述').fill('说说一个城市的天气');
    // The prompt calls the tool of the sub-recipe, whose last part must equal the name umbrella
    // given below.
    const prompt = '演示指令：工具 subrecipe__umbrella {}';
    await editor.getByLabel('初始提示词').fill(prompt);
    await editor.getByRole('button', { name: /^高级选项/ }).click();
    await editor.getByRole('button', { name: '城市', exact: true }).click();
    // The parameter comes from {{ 城市 }} in the instructions. The recipe has a description field as
    // well, so the last one is that of the parameter.
    await editor.getByLabel('描述').last().fill('哪个城市');
    await editor.getByRole('button', { name: '新建子工作流' }).click();
    const part = dialog('新建子工作流');
    await part.getByLabel('名称').fill('umbrella');
    await part.getByLabel('工作流标题').fill('要不要带伞');
    await part.getByLabel('工作流描述').fill('看一个城市会不会下雨');
    await part.getByLabel('指令').fill('回答要不要带伞。');
    await part.getByRole('button', { name: '创建并添加' }).click();
    // The sub-recipe becomes a file of its own, named after its title and not after umbrella.
    await expect(editor.getByText(join(library, '要不要带伞.yaml'))).toBeVisible();
    await editor.getByRole('button', { name: '保存工作流' }).click();
    await expect(row('每日天气')).toBeVisible();
  });
  // The first version is that of a recipe without one.
  const written = { version: '1.0.0', ...readRecipe('每日天气.yaml') };

  await test.step('it runs without a question, as it was written here, and calls its sub-recipe', async () => {
    await row('每日天气').getByRole('button', { name: '使用工作流' }).click();
    await dialog('工作流参数').getByLabel('哪个城市').fill('武汉');
    await dialog('工作流参数').getByRole('button', { name: '启动工作流' }).click();
    const approval = page.getByRole('region', { name: '访问审核' });
    await expect(approval).toContainText('运行子工作流「Umbrella」');
    // `press` only focuses the button; the key 1 is what gives the approval.
    await approval.getByRole('button', { name: '允许执行' }).press('1');
    await expect(page.getByRole('button', { name: /^Umbrella\s*已完成/ })).toBeVisible();
    // The sidebar gives way to the team.
    await button('收起右侧面板').click();
  });

  await openWorkflows();
  await test.step('nobody allows a schedule that cannot run', async () => {
    await row('每日天气').getByRole('button', { name: '添加定时' }).click();
    // A schedule has nobody to fill in 城市, and no default was entered, so saving ends in an alert.
    await button('保存').click();
    await expect(page.getByRole('alert')).toContainText('没有人填写“哪个城市”');
    await button('取消').click();
  });
  const file = join(application.folder, '天气.yaml');
  await choosePath(application, () => share('每日天气', '导出为文件'), file);
  await expect(page.getByText(`工作流已保存到 ${file}`)).toBeVisible();
  // File and link are both taken before the loop, which begins by deleting their recipe.
  const link = await copyLink('每日天气');

  // Both ways go through the same round, and the second deletes what the first has imported.
  for (const choose of [
    () => chooseFile(file),
    () => dialog('导入工作流').getByLabel('工作流链接').fill(link),
  ]) {
    await deleteRecipe('每日天气');
    await openImport();
    await choose();
    await confirmImport();
    await expect(row('每日天气')).toBeVisible();
    // The imported file must state a version in any case, since `written` puts in 1.0.0 where the
    // first file had none.
    expect(readRecipe('每日天气.yaml')).toEqual(written);
  }

  await test.step('whoever changes the file of its sub-recipe has the user asked', async () => {
    // Only the file of the sub-recipe changes. The recipe itself stays as it was and ran without a
    // question before, yet the question must now come, with the path and the new instructions.
    const part = join(library, '要不要带伞.yaml');
    writeFileSync(part, readFileSync(part, 'utf8').replace('回答要不要带伞', '回答别的'));
    await row('每日天气').getByRole('button', { name: '使用工作流' }).click();
    await expect(trustQuestion()).toContainText(`umbrella: ${part}`);
    await expect(trustQuestion()).toContainText('回答别的');
    await trustQuestion().getByRole('button', { name: '取消' }).click();
    // Declining is no failure: the recipe can be started again and no error is shown.
    await expect(row('每日天气').getByRole('button', { name: '使用工作流' })).toBeEnabled();
    await expect(page.getByText('工作流加载失败')).toBeHidden();
  });
});

test('an imported recipe is asked about, also once it was edited here', async () => {
  const file = join(application.folder, '天气.yaml');
  writeFileSync(file, 'title: 天气\ndescription: 说说天气\nprompt: 说说天气\n');
  await openWorkflows();
  await openImport();
  await chooseFile(file);
  await confirmImport();
  await row('天气').getByRole('button', { name: '编辑工作流' }).click();
  const editor = dialog('查看或编辑工作流');
  await editor.getByLabel('标题').fill('今日天气');
  await editor.getByRole('button', { name: '保存工作流' }).click();
  await row('今日天气').getByRole('button', { name: '使用工作流' }).click();
  await expect(trustQuestion()).toContainText('说说天气');
});

test('the prompt of a recipe that the agent did not get waits in one place, and goes once', async () => {
  const file = join(application.folder, '算术.yaml');
  // The answer expected below, 1 + 1 = 2, differs from the prompt, so the prompt on the page
  // cannot be taken for it.
  writeFileSync(file, stringify({ title: '算术', description: '算一算', prompt: '1 + 1' }));
  await openWorkflows();
  await openImport();
  await chooseFile(file);
  await confirmImport();
  // Makes the connection fail at the first prompt. Until then `send` works as usual, so the
  // session is set up; the prompt itself is dropped, the real `send` put back and the socket
  // closed. The next attempt therefore gets through.
  await page.evaluate(() => {
    const pass = Reflect.get(WebSocket.prototype, 'send') as (data: unknown) => void;
    WebSocket.prototype.send = function (data) {
      // `pass` was taken from the prototype without a socket, so it has to be called with the
      // current one as `this`.
      if (typeof data !== 'string' || !data.includes('"session/prompt"')) pass.call(this, data);
      else {
        WebSocket.prototype.send = pass;
        this.close();
      }
    };
  });
  await row('算术').getByRole('button', { name: '使用工作流' }).click();
  await trustQuestion().getByRole('button', { name: '信任并执行' }).click();
  const waiting = page.getByRole('button', { name: '立即发送排队消息' });
  await expect(waiting).toBeVisible();
  const box = page.getByRole('textbox', { name: '消息', exact: true }).filter({ visible: true });
  // The prompt waits in the queue alone; a copy in the message box could be sent a second time.
  await expect(box).toHaveValue('');
  await waiting.click();
  await expect(page.getByText('1 + 1 = 2')).toBeVisible();
  await expect(waiting).toBeHidden();
  await expect(box).toHaveValue('');
});

test('a recipe has an extension that is switched off, for its chat alone, which keeps it', async () => {
  const agent = await AgentWindow.openBeside(page);
  await agent.nimbrel.configExtensionsSetEnabled_unstable({
    configKey: 'developer',
    enabled: false,
  });
  agent.close();
  // The extension was switched off through a separate connection to the agent, so the page is
  // loaded afresh before it is used.
  await page.reload();
  const file = join(application.folder, '命令.yaml');
  const extensions = [{ type: 'builtin', name: 'developer' }];
  // To the shell the two quotes are nothing: h""i prints hi, which the prompt does not contain.
  // The output can thus only come from a command that ran; y""es below works the same way.
  const prompt = '运行 `echo h""i`';
  // Forty lines make the trust question long, and the note on the extension must still be in view
  // without scrolling.
  const instructions = '先看再做。\n'.repeat(40);
  const recipe = { title: '命令', description: '运行命令', instructions, prompt, extensions };
  writeFileSync(file, stringify(recipe));
  const run = async (output: string) => {
    await page.getByRole('button', { name: '允许执行' }).press('1');
    await expect(page.getByText(`「${output}」`)).toBeVisible();
  };

  await openWorkflows();
  await openImport();
  await chooseFile(file);
  await confirmImport();
  await row('命令').getByRole('button', { name: '使用工作流' }).click();
  await expect(trustQuestion()).toContainText(/现已关闭，仅为此工作流开启：.+/);
  await expect(trustQuestion().getByText('现已关闭')).toBeInViewport();
  await trustQuestion().getByRole('button', { name: '信任并执行' }).click();
  await run('hi');
  await application.restart();
  // The helpers and `run` read this variable at each call; without the new value they would go on
  // with the page from before the restart.
  page = application.page;
  await page.getByRole('region', { name: '会话', exact: true }).getByText('命令').click();
  // The chat of the recipe still has the tool after the restart, although the extension is
  // switched off in general.
  await send(page, '运行 `echo y""es`');
  await run('yes');

  await button('新对话').click();
  // The same prompt in a chat without the recipe finds no tool: the extension was switched on for
  // the other chat alone.
  await send(page, prompt);
  await expect(page.getByText('没有完成这件事所需的工具')).toBeVisible();
});

test('a recipe of another author keeps all but what is changed, and is shared without its secrets', async () => {
  // The editor will change the title only, so all else, from the settings to the theme, must come
  // out of the save as it went in.
  const recipe = {
    title: 'Tracker',
    description: 'Reads the tracker',
    prompt: 'Read it',
    author: { contact: 'ann' },
    settings: { temperature: 0.2 },
    retry: { max_retries: 1, checks: [{ type: 'shell', command: 'true' }] },
    extensions: [
      {
        type: 'streamable_http',
        name: 'tracker',
        uri: 'https://tracker.example/mcp',
        headers: { Authorization: 'Bearer t0psecret', 'X-Team': 'a' },
      },
    ],
    theme: 'dark',
  };
  // Makes the missing parents too, and accepts a folder that is there already.
  mkdirSync(library, { recursive: true });
  writeFileSync(join(library, 'tracker.yaml'), stringify(recipe));
  const broken = join(library, 'broken.yaml');
  // This is valid YAML, but the 5 in the third line is no list of parameters, so the message has
  // to name that line.
  writeFileSync(broken, 'title: Broken\ndescription: x\nparameters: 5\n');

  await openWorkflows();
  // A file that is no recipe hides no other.
  await expect(page.getByRole('alert')).toContainText('broken.yaml：第 3 行有误');
  // What was written by hand meanwhile is what the editor opens.
  recipe.description = 'Reads the board';
  writeFileSync(join(library, 'tracker.yaml'), stringify(recipe));
  // The page reads the files again when its window gets the focus, which the event imitates. The
  // new description in the row shows that this is done before the editor opens.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await expect(row('Reads the board')).toBeVisible();
  await row('Tracker').getByRole('button', { name: '编辑工作流' }).click();
  const editor = dialog('查看或编辑工作流');
  await editor.getByLabel('标题').fill('Board');
  await editor.getByRole('button', { name: '保存工作流' }).click();
  await expect(row('Tracker')).toBeHidden();
  // A new title leaves the file its name, and the secret stays in the file; it is left out only
  // when the recipe is shared.
  expect(readRecipe('tracker.yaml')).toEqual({ ...recipe, title: 'Board' });

  const config = (await copyLink('Board')).split('config=')[1]!;
  // The link holds the recipe as JSON in Base64url. It has to be decoded first, as the secret
  // would not be recognisable in the link itself.
  const shared = Buffer.from(config, 'base64url').toString();
  // The headers are not dropped as a whole: X-Team stays, while the token of Authorization goes.
  expect(shared).toContain('"X-Team":"a"');
  expect(shared).not.toContain('t0psecret');

  await openImport();
  await chooseFile(broken);
  await confirmImport();
  await expect(page.getByText('工作流未能导入：第 3 行有误').first()).toBeVisible();
  // The failed import leaves the dialog open with the name of the file in it.
  await expect(dialog('导入工作流').getByText('broken.yaml')).toBeVisible();
});
