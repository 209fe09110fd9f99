/*
 * Adds, uses, restricts, renames and removes extensions in the program's own windows, by form and
 * by link, with a small vault as the extension. Each test calls start itself, after the model
 * server and the machine folder are ready, because the environment differs between tests.
 * callInNewChat scripts a tool call and returns what the model was told, which shows whether the
 * extension answered, was forbidden or is not there. placesOf then tells where the vault's key has
 * been left.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import {
  type Application,
  chooseInAccountMenu,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { placesOf } from './processes.ts';
import { serveVault, VAULT_KEY } from './vaultExtension.ts';

/**
 * Uses the Node that runs the tests, with both paths in single quotes so that a space in them does
 * not split the command. It serves as the text of the command field and as the body of the jbang
 * script.
 */
const vaultCommand = `'${process.execPath}' '${join(import.meta.dirname, 'vaultExtension.ts')}'`;

let application: Application;
let model: ModelServer;
let page: Page;
/** Holds a policy file, and a `jbang` that runs the vault whatever it is asked for. */
let machine: string;

test.beforeEach(async () => {
  model = await startModelServer();
  machine = mkdtempSync(join(tmpdir(), 'orvane-extensions-'));
  // The mode makes the script executable, and exec puts the vault in the shell's place instead of
  // running it as a child.
  writeFileSync(join(machine, 'jbang'), `#!/bin/sh\nexec ${vaultCommand}\n`, { mode: 0o755 });
});
test.afterEach(async () => {
  // What may still use the folder is stopped before the folder is removed.
  await Promise.all([application.stop(), model.stop()]);
  rmSync(machine, { recursive: true });
});

async function start(env: NodeJS.ProcessEnv = {}): Promise<void> {
  // The folder comes first, so its jbang is found before one installed on the machine. The
  // caller's variables are spread later and win over PATH.
  const PATH = machine + delimiter + process.env['PATH'];
  application = await startApplication({ env: { PATH, ...env } });
  ({ page } = application);
  await signIn(application, page);
  // Once this shows, the sign-in has stored its own model.
  await expect(button('技能')).toBeVisible();
  // The scripted model is made the default over a connection beside the page, without going
  // through the settings screens.
  const agent = await AgentWindow.openBeside(page);
  const providerId = await agent.addProvider('Scripted', model.url, 'first-model');
  await agent.nimbrel.defaultsSave_unstable({ providerId, modelId: 'first-model' });
  agent.close();
  // The page was loaded before the default changed, so it has to load again to start from the new
  // one.
  await page.reload();
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
const card = (name: string) => page.locator(`#extension-${name}`);

async function openExtensions(): Promise<void> {
  await button('技能').click();
  await button('管理自定义连接器').click();
}

async function openAddDialog(name: string): Promise<void> {
  await openExtensions();
  await button('添加自定义扩展').click();
  await field('扩展名称').fill(name);
}

/**
 * Numbers the closing texts, so that the wait for one cannot be met by an earlier chat.
 */
let chats = 0;

/** Has the model call a tool in a new chat; answers what the model was told of it. */
async function callInNewChat(tool: string, { isAsked = true } = {}): Promise<string> {
  const done = `第 ${++chats} 次结束。`;
  // The first reply calls the tool; the second answers once the tool's result has been sent back.
  // The last question therefore holds that result as a message with the role "tool".
  model.replies.push({ call: { name: tool, input: {} } }, { text: done });
  await button('新对话').click();
  // Sending before the empty chat has appeared could put the message into the previous one.
  await expect(page.getByRole('heading', { name: 'Orvane，我帮你' })).toBeVisible();
  await send(page, '打开');
  // Callers pass false where the call must be turned away without a question to the user; no
  // button would appear then.
  if (isAsked) await page.getByRole('button', { name: '允许执行' }).click();
  await expect(page.getByText(done)).toBeVisible();
  const { messages } = JSON.parse(model.questions.at(-1)?.body ?? '') as {
    messages: { role: string; content: string }[];
  };
  // A new chat holds only this one call, so the first tool message is the right one. Without any,
  // the answer is an empty string.
  return messages.find(({ role }) => role === 'tool')?.content ?? '';
}

async function removeExtension(id: string): Promise<void> {
  await openExtensions();
  await card(id).getByRole('button').click();
  await button('移除扩展').click();
  await button('确认移除').click();
  await expect(card(id)).toBeHidden();
}

test('a program with a secret: refused while wrong, used, forbidden, renamed, removed', async () => {
  test.slow();
  await start();
  await openAddDialog('vault');
  await field('命令').fill('no-such-program --fast');
  await field('变量名').fill('VAULT_TOKEN');
  await field('值').fill('a-wrong-key');
  await button('添加扩展').click();
  const refusal = page.getByRole('dialog').getByRole('alert');
  await expect(refusal).toContainText('找不到这个命令');
  // A refusal keeps the dialog open with its entries, so each further attempt changes only the
  // field that was wrong.
  await expect(field('命令')).toHaveValue('no-such-program --fast');

  await field('命令').fill(vaultCommand);
  await button('添加扩展').click();
  // The vault's own message reaches the user, but with the key in it masked.
  await expect(refusal).toContainText('The key ••• does not fit.');
  // Neither failed attempt may leave its key or its command behind.
  expect(placesOf(application, ['a-wrong-key', 'no-such-program'])).toEqual([]);

  await field('值').fill(VAULT_KEY);
  // A double press must add the extension once; two cards with the same id would make the locator
  // below fail.
  await button('添加扩展').dblclick();
  await expect(card('vault')).toBeVisible();
  expect(await callInNewChat('vault__open')).toBe('黄金');
  // The right key rests in the secrets file and is handed to the running vault through its
  // environment. Any further place would fail the comparison.
  expect(placesOf(application, [VAULT_KEY])).toEqual([
    'environment of vaultExtension.ts',
    'secrets.yaml',
  ]);

  await chooseInAccountMenu(page, '设置');
  await page.getByRole('tab', { name: '聊天' }).click();
  await page.getByText('智能', { exact: false }).filter({ hasText: '根据风险' }).click();
  await expect(page.getByRole('radio', { name: /^智能/ })).toBeChecked();
  await button('权限规则').first().click();
  await button('vault').click();
  await page.getByRole('combobox', { name: 'vault__open' }).click();
  await page.getByRole('option', { name: '从不允许' }).click();
  await button('保存修改').click();
  // Opened again to see the choice as it was saved and not as it was just picked.
  await button('vault').click();
  await expect(page.getByRole('combobox', { name: 'vault__open' })).toHaveText('从不允许');
  await button('取消').click();
  await button('关闭').click();
  await button('返回').click();
  // A forbidden tool is refused without asking, and the model is told why.
  expect(await callInNewChat('vault__open', { isAsked: false })).toContain('已设为禁止使用');

  // The extension's secret and restriction come along to the new name.
  await openExtensions();
  await card('vault').getByRole('button').click();
  // A stored value is shown as dots and never as itself. Saving the dialog under the new name must
  // not disturb it.
  await expect(field('值').first()).toHaveValue('••••••••');
  await field('扩展名称').fill('safe');
  await button('保存修改').click();
  await expect(card('vault')).toBeHidden();
  // A tool's name begins with that of its extension, so vault__open is now safe__open, and the ban
  // has to follow it.
  expect(await callInNewChat('safe__open', { isAsked: false })).toContain('已设为禁止使用');

  await removeExtension('safe');
  // The wording changes from forbidden to unknown, which tells a removed extension from a
  // restricted one.
  expect(await callInNewChat('safe__open', { isAsked: false })).toContain('没有名为');
});

test('a service behind a header: its key lies among the secrets, and goes with it', async () => {
  test.slow();
  await start();
  const vault = await serveVault();
  await openAddDialog('remote');
  await page.getByRole('combobox', { name: '类型' }).click();
  await page.getByRole('option', { name: 'Streamable HTTP' }).click();
  const refusal = page.getByRole('dialog').getByRole('alert');
  // The addresses fail one step later each time: the first lacks its scheme, the second reaches a
  // server that offers no MCP, the third reaches the vault without its key.
  for (const [address, reason] of [
    ['localhost:80/mcp', 'http://'],
    [`${model.url}/mcp`, '没有 MCP 服务'],
    [vault.url, '这个服务器要求登录'],
  ] as const) {
    await field('地址').fill(address);
    // Enter has to submit the form just as the button does.
    await field('地址').press('Enter');
    await expect(refusal).toContainText(reason);
  }
  await field('请求头名称').fill('Authorization');
  // More than one field bears this name; the header's is the last.
  await field('值').last().fill(`Bearer ${VAULT_KEY}`);
  await button('添加扩展').click();
  await expect(card('remote')).toContainText(vault.url);

  await card('remote').getByRole('button').click();
  await expect(field('值').nth(1)).toHaveValue('••••••••');
  await field('描述').fill('远处的保险库');
  await button('保存修改').click();
  await expect(card('remote')).toContainText('HTTP: 远处的保险库');
  // The served vault answers 白银 and the one run as a program 黄金, so the answer also tells which of
  // them was reached.
  expect(await callInNewChat('remote__open')).toBe('白银');
  // No program is started for a remote service, so here the key shows up in no environment, only
  // in the secrets file.
  expect(placesOf(application, [VAULT_KEY])).toEqual(['secrets.yaml']);

  await openExtensions();
  await card('remote').getByRole('switch').click();
  await expect(page.getByText('新对话不再默认启用此扩展')).toBeVisible();
  await expect(card('remote').getByRole('switch')).toBeFocused();
  // Switching off applies to chats begun afterwards, which is why the call is made in a new one.
  expect(await callInNewChat('remote__open', { isAsked: false })).toContain('没有名为');

  await removeExtension('remote');
  // The key may outlast the card by a moment, so this is polled.
  await expect.poll(() => placesOf(application, [VAULT_KEY])).toEqual([]);
  vault.stop();
});

/** Hands a link over as the system does, by starting the program once more. */
async function openLink(query: string, title: string) {
  // The window has to be ready before the link is handed over; after start it has only just been
  // reloaded.
  await expect(button('技能')).toBeVisible();
  await application.startBeside(`orvane://extension?${query}`);
  const dialog = page.getByRole('dialog', { name: title });
  await expect(dialog).toBeVisible();
  return dialog;
}

test('links under a policy: unreadable, blocked, and trusted with a value to enter', async () => {
  // Only the path is settled here. The file does not exist yet, so the first link meets a policy
  // that cannot be read.
  const policy = join(machine, 'allowed.txt');
  await start({ NIMBREL_ALLOWLIST: pathToFileURL(policy).href });
  // Decoded, the variable reads VAULT_TOKEN=of-the-link: the link tries to bring a value of its
  // own.
  const link =
    'name=vault&cmd=jbang&arg=vault&env=VAULT_TOKEN%3Dof-the-link&installation_notes=Ask+the+porter';

  const unreadable = await openLink(link, '扩展策略不可用');
  // There is nothing to press that would install the extension after all.
  await expect(unreadable.getByRole('button')).toHaveText(['确定', '关闭']);
  await button('确定').click();

  // Written while the program runs, and the next link must already obey it. The entry "jbang
  // vault" fits the command and argument of the first link, but not "jbang other".
  writeFileSync(policy, 'jbang vault\nhttps://tools.example/\n');
  const blocked = await openLink('name=other&cmd=jbang&arg=other', '扩展安装被阻止');
  await expect(blocked.getByRole('code')).toHaveText('jbang other');
  await expect(blocked.getByRole('button')).toHaveText(['确定', '关闭']);
  await button('确定').click();

  await openLink(link, '确认安装扩展');
  await button('是').click();
  await expect(page.getByText('Ask the porter')).toBeVisible();
  // The link may name the variable but not fill it in: its value is dropped, and the button stays
  // disabled until the user enters one.
  await expect(field('值').first()).toHaveValue('');
  await expect(button('添加扩展')).toBeDisabled();
  await field('值').first().fill(VAULT_KEY);
  await button('添加扩展').click();
  await expect(page.getByRole('dialog', { name: '添加自定义扩展' })).toBeHidden();
  // After a reload the card must come from what was stored, and the link must not open its dialog
  // again.
  await page.reload();
  await expect(card('vault')).toContainText('jbang vault');
  await expect(page.getByRole('dialog')).toBeHidden();
  await expect(card('other')).toBeHidden();
  expect(await callInNewChat('vault__open')).toBe('黄金');

  // This link names no variable, so nothing has to be entered and no button is pressed. The plus
  // sign in the name stands for a space.
  await application.startBeside('orvane://extension?name=Mem+ory&cmd=jbang&arg=vault');
  await expect(page.getByText('扩展“Mem ory”已安装')).toBeVisible();
});

test('an untrusted link warns, cannot disguise its command, and installs when wanted', async () => {
  await start({ NIMBREL_ALLOWLIST_WARNING: 'true' });
  const title = '安装不受信任的扩展？';
  // The name holds line breaks and a line of its own that poses as the command, "命令：ls", ahead of
  // the real one.
  const disguised = await openLink('name=a%0A%0A命令：ls%0A%0A&cmd=npx&arg=-yc&arg=x', title);
  // An Enter pressed without reading must cancel, not install.
  await expect(button('取消')).toBeFocused();
  // The raw text is compared because toContainText would fold line breaks by itself and hide the
  // difference. The breaks must already be single spaces, so that the false command stays within
  // the sentence.
  expect(await disguised.getByRole('paragraph').textContent()).toContain(
    'a 命令：ls 命令：npx -yc x',
  );
  await button('仍然安装').click();
  // Consent does not override every check: this command is refused even after the user insists.
  await expect(disguised.getByRole('alert')).toContainText('code injection');
  await button('取消').click();

  await openLink('name=plain&cmd=jbang&arg=plain', title);
  await button('仍然安装').click();
  await expect(card('plain')).toBeInViewport();
  await expect(card('plain').getByRole('switch')).toBeChecked();
  // The locator goes by the title alone, so it now stands for the second link's dialog, which has
  // the same one.
  await expect(disguised).toBeHidden();
});
