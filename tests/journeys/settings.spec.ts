/*
 * Drives the settings pages of the running desktop application and checks each choice where it
 * takes effect: in the configuration file, in a second window, in notes left by fake system
 * programs, in the folder of another agent server, or on the disk. Before a test, a new temporary
 * folder is put at the front of PATH, then the application starts and signs in; afterwards the
 * application stops before the folder is removed. The helpers read the two variables these hooks
 * refill, so they work only inside a running test. A second window comes from starting the program
 * again beside the first with a link.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { findFreePort } from '../../main/agent-host/agentEnvironment.ts';
import { toolsLayout } from '../../shared/toolsFolder.ts';
import {
  type Application,
  chooseInAccountMenu,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { findProcesses, placesOf, readFiles } from './processes.ts';

let application: Application;
/** Comes first on the application's PATH, and holds whatever else lies outside its profile. */
let outside = '';

// The folder has to exist before the start because its path becomes part of the environment.
// Programs can still be put into it later: a lookup on PATH reads the folder when something is
// launched.
test.beforeEach(async () => {
  outside = mkdtempSync(join(tmpdir(), 'orvane-outside-'));
  application = await startApplication({ env: { PATH: `${outside}:${process.env['PATH']}` } });
  await signIn(application, application.page);
});
test.afterEach(async () => {
  // The application stops first, since its processes may still run a script from the folder or
  // write a note into it.
  await application.stop();
  rmSync(outside, { recursive: true, force: true });
});

/**
 * A function because `application.folder` is known only after the hook has run. The steps 'agent',
 * 'config', 'config.yaml' give `<folder>/config/Orvane/agent/config/config.yaml`.
 */
const userData = (...steps: string[]) => join(application.folder, 'config', 'Orvane', ...steps);
/**
 * Without `exact`, Playwright takes the name as a substring in any case, and a click that finds
 * two elements fails.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });

/**
 * Returns after the click on the tab without waiting for its content, so the next step must be one
 * that waits by itself, as locators do.
 */
async function openTab(page: Page, name: string): Promise<void> {
  await chooseInAccountMenu(page, '设置');
  await tab(page, name).click();
}

/** Plays a program of the system; the answer is the file that `script` may write as `$note`. */
function installProgram(name: string, script: string): string {
  // The note is not created here. Until the script writes it, its absence tells a test that the
  // program has not run.
  const note = join(outside, `${name}.note`);
  // The file carries the bare name of the real program and is executable, so the search along PATH
  // finds it before the system's own.
  writeFileSync(join(outside, name), `#!/bin/sh\nnote='${note}'\n${script}\n`, { mode: 0o755 });
  return note;
}

test('the editor changes the default model, and refuses a word where a number belongs', async () => {
  const { page } = application;
  const configFile = userData('agent', 'config', 'config.yaml');
  // The window's last extension: what it still writes would take the new line away.
  for (const text of ['NIMBREL_MODEL', 'tutorial']) {
    await expect.poll(() => readFileSync(configFile, 'utf8')).toContain(text);
  }
  // Flag 'a' appends, which keeps what the start has written. The 7 is a known stored value that
  // the refused word must not replace.
  writeFileSync(configFile, 'NIMBREL_MAX_TURNS: 7\n', { flag: 'a' });
  await openTab(page, '应用');
  await button(page, '编辑配置').click();
  const editor = page.getByRole('dialog', { name: '配置编辑器' });
  const turns = editor.getByRole('textbox', { name: 'Nimbrel Max Turns' });
  await turns.fill('many');
  await turns.press('Enter');
  await expect(editor.getByRole('alert')).toContainText('需要一个数字');
  await button(page, '完成').click();
  // Closing gives the focus back to the button that opened the dialog. The bare Enter on the next
  // line depends on that, as it goes to whatever has the focus.
  await expect(button(page, '编辑配置')).toBeFocused();
  await page.keyboard.press('Enter');
  // Closing with 完成 keeps the refused text as a draft, so the user finds it again.
  await expect(turns).toHaveValue('many');
  await turns.press('Escape');
  await expect(editor).toBeHidden();

  await button(page, '编辑配置').press('Enter');
  // The 7 from the file is back: 'many' was never stored, and Escape dropped the draft that 完成 had
  // kept.
  await expect(turns).toHaveValue('7');
  await editor.getByRole('textbox', { name: 'Model', exact: true }).fill('another-model');
  await button(page, '保存 Model').click();
  await expect(page.getByText('已保存「Model」')).toBeVisible();
  // The button that had the focus is disabled now; Escape must still close the dialog alone.
  await page.keyboard.press('Escape');
  await expect(editor).toBeHidden();
  await tab(page, '模型').click();
  await expect(page.getByRole('heading', { name: 'another-model' })).toBeVisible();

  await button(page, '重置服务商和模型').click();
  const question = page.getByRole('dialog', { name: '重置服务商和模型' });
  await expect(question).toContainText('将回到欢迎页重新设置');
  // Cancelling must leave the model as it was; the heading is checked again before the reset is
  // confirmed.
  await question.getByRole('button', { name: '取消' }).click();
  await expect(question).toBeHidden();
  await expect(page.getByRole('heading', { name: 'another-model' })).toBeVisible();
  await button(page, '重置服务商和模型').press('Enter');
  const confirm = question.getByRole('button', { name: '重置服务商和模型' });
  // The wait for `load` is set up before the click, because the reset loads the page anew and a
  // later wait could miss the event.
  await Promise.all([page.waitForEvent('load'), confirm.click()]);
  // Nothing answers new chats until its user has set a model up again.
  await expect(page.getByRole('heading', { name: '登录 Orvane' })).toBeVisible();
  expect(readFileSync(configFile, 'utf8')).not.toContain('another-model');
  await signIn(application, page);
  await expect(page.getByRole('textbox', { name: '消息' })).toBeVisible();
  // The reset took the model away, so the right product, 144, shows that signing in has set a
  // working one up again.
  await send(page, '12 * 12');
  await expect(page.getByRole('paragraph').filter({ hasText: '144' })).toBeVisible();
});

test('a link chooses the tab, and an unknown one leaves it', async () => {
  const { page } = application;
  // The order matters. 'nothing' comes first and must leave the tab that is open at the start;
  // 'other' follows 'tools' and must stay on 聊天, which shows that an unknown section keeps the
  // current tab and does not jump back to the first.
  for (const [section, name] of [
    ['nothing', '模型'],
    ['update', '应用'],
    ['tools', '聊天'],
    ['other', '聊天'],
    ['agent', '智能体'],
  ] as const) {
    // Setting the hash moves within the loaded page, as following a link would; `void` keeps the
    // assigned string from being sent back to the test.
    await page.evaluate((hash) => void (location.hash = hash), `/settings?section=${section}`);
    await expect(page.getByRole('heading', { level: 1 })).toHaveText(name);
  }
});

test('the cost of a model is shown until it is switched off', async () => {
  const { page } = application;
  await openTab(page, '应用');
  await button(page, '编辑配置').click();
  await page.getByRole('textbox', { name: 'Provider' }).fill('openai');
  await page.keyboard.press('Enter');
  await expect(page.getByText('已保存「Provider」')).toBeVisible();
  await button(page, '完成').click();
  await button(page, '返回').click();
  await expect(page.getByText('$0.00')).toBeVisible();
  await openTab(page, '应用');
  await page.getByRole('switch', { name: '费用显示' }).click();
  await button(page, '返回').click();
  // The text box is awaited first. A check for something hidden passes at once on a screen that is
  // not drawn yet, and would prove nothing.
  await expect(page.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
  await expect(page.getByText('$0.00')).toBeHidden();
});

test('the system is kept awake during a task, and opens its notification settings', async () => {
  const { page } = application;
  // The note marks the time the program runs: `touch` creates it, `cat` blocks until its input is
  // closed, and only then does `rm` take it away.
  const awake = installProgram('systemd-inhibit', 'touch "$note"; cat; rm "$note"');
  const opened = installProgram('gnome-control-center', 'echo "$@" > "$note"');
  const done = join(outside, 'done');
  // The task loops until the file `done` appears, so the test and not a timer decides when it
  // ends.
  const command = `until [ -e ${done} ]; do sleep 0.1; done`;
  await send(page, `演示指令：工具 developer__shell ${JSON.stringify({ command })}`);
  await page.getByRole('button', { name: '允许执行' }).click();
  await openTab(page, '应用');
  // The task is under way here but the switch is still off, so nothing may hold the system awake
  // yet.
  expect(existsSync(awake)).toBe(false);
  // Switched on in the middle of a task, it must take hold for that task and not just for the next
  // one.
  await page.getByRole('switch', { name: '防止休眠' }).click();
  await expect.poll(() => existsSync(awake)).toBe(true);
  // Creating the file ends the loop and with it the task; the hold must then be released although
  // the switch stays on.
  writeFileSync(done, '');
  await expect.poll(() => existsSync(awake)).toBe(false);

  await button(page, '打开设置').click();
  // The poll sees false until the note exists, and may see an empty text between its creation and
  // the writing. Only the finished argument ends it; the line break comes from `echo`.
  await expect
    .poll(() => existsSync(opened) && readFileSync(opened, 'utf8'))
    .toBe('notifications\n');
});

test('the theme reaches the other window, and a language comes back on the same tab', async () => {
  const { page } = application;
  await openTab(page, '应用');
  const second = await application.nextWindow(() =>
    application.startBeside('orvane://new-session?prompt=hello'),
  );
  await expect(second.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
  await button(page, '浅色').click();
  await expect(second.locator('html')).toHaveClass(/light/);

  // Found through its region, because the button's own text is the current language and changes.
  // The region's name is Chinese, so this locator serves only until the switch to English.
  const language = page.getByRole('region', { name: '语言' }).getByRole('button');
  const chooseEnglish = async (answer: string) => {
    await language.click();
    await page.getByRole('menuitemradio', { name: 'English' }).click();
    const question = page.getByRole('dialog', { name: '放弃未保存的修改？' });
    await question.getByRole('button', { name: answer }).click();
  };
  // Reports unsaved edits so that a change of language has to ask first; `chooseEnglish` waits for
  // that question.
  await page.evaluate(() => window.desktopBridge.reportUnsavedEdits(true));
  const before = await language.innerText();
  await chooseEnglish('继续编辑');
  // Declining must leave the language alone. The text is compared with the one read before, so the
  // test does not depend on how the language is labelled.
  await expect(language).toHaveText(before);
  await chooseEnglish('放弃修改');
  // 'App' is the English heading of the tab 应用: the page is back where it was, in the new
  // language.
  await expect(page.getByRole('heading', { name: 'App', exact: true })).toBeVisible();
  await expect(page.getByRole('switch', { name: 'Prevent Sleep' })).toBeVisible();
  // Two further pages show that their longer descriptions are translated too, without another
  // start.
  await page.evaluate(() => (location.hash = '#/configure-providers'));
  await expect(page.getByText('GPT models through the OpenAI API.')).toBeVisible();
  await page.evaluate(() => (location.hash = '#/settings?section=prompts'));
  await expect(page.getByText('The system prompt that begins each request.')).toBeVisible();
});

test('a window that is open already follows what is chosen in another', async () => {
  const { page } = application;
  await openTab(page, '模型');
  const second = await application.nextWindow(() =>
    application.startBeside('orvane://new-session?prompt=hello'),
  );
  // The prompt of the link in the text box shows that the second window has followed it; leaving
  // for a new chat earlier could be undone by the link.
  await expect(second.getByRole('textbox', { name: '消息', exact: true })).toHaveValue('hello');
  await button(second, '新对话').click();
  await button(page, '切换模型').click();
  await page.getByRole('combobox', { name: /^选择模型/ }).click();
  await page.getByRole('option', { name: 'orvane-demo-max' }).click();
  await button(page, '使用此模型').click();
  // The second window is not touched between the choice in the first and this check, so it has to
  // be told of the change.
  await expect(button(second, '模型：orvane-demo-max')).toBeVisible();
  await tab(page, '聊天').click();
  await page.getByRole('radio', { name: /^智能/ }).click();
  await expect(button(second, '智能审核')).toBeVisible();

  await openTab(second, '聊天');
  await page.getByRole('radio', { name: /^详细/ }).check();
  await expect(second.getByRole('radio', { name: /^详细/ })).toBeChecked();
  // Both windows must show the same tab before the switch is used, as the fields are then edited
  // in turn from either side.
  for (const window of [page, second]) await tab(window, '智能体').click();
  await page.getByRole('switch', { name: '使用外部后端' }).click();
  // Each field stores the whole record, which must not be an old one.
  await second.getByLabel('后端地址').fill('http://127.0.0.1:1');
  // Leaving the field stores it. The second window writes port 1, the first must show it before
  // writing port 2, and the second must then show that.
  await second.keyboard.press('Tab');
  await expect(page.getByLabel('后端地址')).toHaveValue('http://127.0.0.1:1');
  await page.getByLabel('后端地址').fill('http://127.0.0.1:2');
  await page.keyboard.press('Tab');
  await expect(second.getByLabel('后端地址')).toHaveValue('http://127.0.0.1:2');
});

test('a new window talks to the agent server whose address was entered', async () => {
  const { page } = application;
  const secret = 'word-of-the-other-server';
  const port = await findFreePort();
  const program = resolve('src/bin', toolsLayout(process.platform).agent);
  // `env` replaces the whole environment, so the server inherits nothing from the test run. Its
  // home and data lie in `outside`, which is removed after the test.
  const server = spawn(process.execPath, [program, 'serve', '--tls', '--port', String(port)], {
    env: {
      HOME: outside,
      NIMBREL_PATH_ROOT: join(outside, 'agent'),
      NIMBREL_SERVER__SECRET_KEY: secret,
      NIMBREL_PROVIDER: 'demo',
    },
  });
  try {
    // The first output serves twice: it tells that the server is up, and the part after its first
    // '=' is typed into the last field below.
    const [announcement] = await once(server.stdout, 'data');
    await openTab(page, '智能体');
    await page.getByRole('switch', { name: '使用外部后端' }).click();
    await page.getByLabel('后端地址').focus();
    await page.keyboard.type(`https://127.0.0.1:${port}/`);
    // Each Tab stores the field just left and moves to the next, so this list must keep the order
    // of the form.
    for (const text of [outside, secret, String(announcement).split('=')[1]!.trim()]) {
      await page.keyboard.press('Tab');
      await page.keyboard.type(text);
    }
    await page.keyboard.press('Escape');
    await expect(page.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
    // The last field was left with Escape and not with Tab. A run of at least 32 characters in the
    // stored setting shows that its text was saved all the same.
    await expect
      .poll(() => page.evaluate(() => window.desktopBridge.getSetting('externalNimbreld')))
      .toMatchObject({ certFingerprint: expect.stringMatching(/.{32}/) });

    const second = await application.nextWindow(() =>
      application.startBeside('orvane://new-session?prompt=hello'),
    );
    // The home screen may be seen before the link has been followed.
    await expect(second.getByRole('textbox', { name: '消息', exact: true })).toHaveValue('hello');
    await send(second, '12 * 12');
    await expect(second.getByRole('paragraph').filter({ hasText: '144' })).toBeVisible();
    // Still a single process of this name for the application: the second window has not brought
    // one of its own.
    expect(findProcesses(application, 'nimbrel.mjs')).toHaveLength(1);
    // The message in the other server's own folder proves where the chat went; the answer alone
    // could have come from either server.
    const written = readFiles(join(outside, 'agent')).map(({ text }) => text);
    expect(written.join('')).toContain('12 * 12');
    // The server's secret must not be found in any place the search covers.
    expect(placesOf(application, [secret])).toEqual([]);
  } finally {
    // The exit is awaited because the folder the server writes to is removed right after the test.
    server.kill();
    await once(server, 'exit');
  }
});

test('storage is measured and freed on real files', async () => {
  const { page } = application;
  const logs = userData('agent', 'state', 'logs');
  const twoDaysAgo = new Date(Date.now() - 2 * 86_400_000);
  mkdirSync(logs, { recursive: true });
  for (const number of [8, 9])
    writeFileSync(join(logs, `llm_request.${number}.jsonl`), Buffer.alloc(3_500_000));
  // Only number 9 is made old. Both files have the same size, so the amounts below tell whether
  // one or both were counted.
  utimesSync(join(logs, 'llm_request.9.jsonl'), twoDaysAgo, twoDaysAgo);

  const site = createServer((_request, response) => {
    // The first header lets the page read an answer from another origin, the second lets the
    // browser keep it in its cache.
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Cache-Control', 'max-age=600').end(Buffer.alloc(2_000_000));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await once(site, 'listening');
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  // The body is read to its end so that the whole answer can be cached. The size is returned
  // because a blob cannot be passed back to the test.
  await page.evaluate(async (url) => (await (await fetch(url)).blob()).size, address);
  site.close();

  await chooseInAccountMenu(page, '存储');
  const row = (name: string) => page.locator('[data-slot=setting-row]').filter({ hasText: name });
  // One file of 3,500,000 bytes and not 7 MB: the log of today is not offered for cleaning.
  await expect(row('诊断日志')).toContainText('3.5 MB');
  await expect(row('网页缓存')).toContainText('2 MB');
  await button(page, '一键清理').click();
  // 3.5 MB of old log and 2 MB of cache make 5.5 MB.
  await expect(page.getByText('本次已释放 5.5 MB')).toBeVisible();
  await expect(row('诊断日志')).toContainText('0 B');
  // The filter leaves out other logs the application may have written; of the two made here, the
  // recent one must survive.
  expect(readdirSync(logs).filter((name) => /[89]\.jsonl$/.test(name))).toEqual([
    'llm_request.8.jsonl',
  ]);
});
