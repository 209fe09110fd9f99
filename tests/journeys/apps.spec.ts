import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, type Page, test } from '@playwright/test';
import { databasePath } from '../../agent-server/sessions/database.ts';
import {
  type Application,
  installExtension,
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

const button = (name: string) => page.getByRole('button', { name, exact: true });
/** Behind the app there may be another frame, with what it has printed. */
const appIn = (window: Page) =>
  window.frameLocator('.ov-app iframe').frameLocator('iframe').first();
/** Runs a script as the app's own page would. */
const inApp = (script: string, window = page) =>
  appIn(window)
    .locator('body')
    // oxlint-disable-next-line no-eval -- the journey plays the app
    .evaluate((_body, code): unknown => globalThis.eval(code), script);
const ask = (method: string, params: object) =>
  inApp(`ask('${method}', ${JSON.stringify(params)})`);
const answer = (name: string, window = page) =>
  window.getByRole('region', { name: '访问审核' }).getByRole('button', { name }).first().click();

async function runTool(name: string, input: object = {}): Promise<void> {
  // The demo model overlooks what stands between two tags.
  const json = JSON.stringify(input).replaceAll('</', String.raw`<\/`);
  await send(page, `演示指令：工具 ${name} ${json}`);
  await answer('允许执行');
}

async function showCounter(): Promise<void> {
  await installExtension(application, 'counter', join(import.meta.dirname, 'counterExtension.ts'));
  await page.reload();
  await runTool('counter__show');
  await expect(appIn(page).locator('#result')).toHaveText('show ran');
}

test('an app keeps its state in every mode, calls tools with consent and writes into the chat', async () => {
  await showCounter();
  const box = page.getByRole('region', { name: '计数器' });
  const counter = appIn(page).getByRole('button');
  const mode = appIn(page).locator('#mode');
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  await counter.click();

  await button('全屏').click();
  await expect(mode).toHaveText('fullscreen');
  await expect(button('退出全屏')).toBeFocused();
  await expect.poll(() => box.boundingBox()).toEqual({ x: 0, y: 0, ...size });
  await counter.click();
  const called = ask('tools/call', { name: 'for_page' });
  await box.getByRole('button', { name: '允许执行' }).click();
  expect(await called).toMatchObject({ content: [{ text: 'for_page ran' }] });

  await button('画中画').click();
  await expect(mode).toHaveText('pip');
  const home = { x: size.width - 416, y: size.height - 440, width: 400, height: 300 };
  await expect.poll(() => box.boundingBox()).toEqual(home);
  await page.mouse.move(home.x + 100, home.y - 16);
  await page.mouse.down();
  await page.mouse.move(home.x + 50, home.y - 36);
  await page.mouse.up();
  await button('调整画中画窗口大小').press('Shift+ArrowRight');
  const moved = { x: home.x - 50, y: home.y - 20, width: 432, height: 300 };
  await expect.poll(() => box.boundingBox()).toEqual(moved);
  await button('正在画中画中显示').press('Enter');
  await ask('ui/request-display-mode', { mode: 'pip' });
  await expect.poll(() => box.boundingBox()).toEqual(moved);

  // Escape counts also while the keyboard is in the app.
  await ask('ui/request-display-mode', { mode: 'fullscreen' });
  await expect(mode).toHaveText('fullscreen');
  await counter.press('Enter');
  await counter.press('Escape');
  await expect(mode).toHaveText('inline');
  await expect.poll(() => box.boundingBox()).toMatchObject({ height: 242 });

  const stop = () => page.getByRole('button', { name: /^停止/ }).click();
  for (const refuse of [() => answer('拒绝'), stop]) {
    // After a refusal the app may ask only somebody who turns to it.
    await mode.click();
    const refused = ask('tools/call', { name: 'for_page' });
    await expect(page.getByRole('region', { name: '访问审核' })).toBeVisible();
    // The turn that showed it is over all the same.
    await expect(page.getByRole('article').getByText(/^已处理/)).toBeVisible();
    await refuse();
    expect(await refused).toBe('用户未允许这次操作。');
  }
  await expect(page.getByRole('article').locator('[data-role=assistant]')).toHaveCount(1);

  // While a turn waits the chat takes no message, and the app is told so.
  const message = { role: 'user', content: [{ type: 'text', text: '6 * 7' }] };
  await send(page, '列出文件');
  await expect(page.getByRole('region', { name: '访问审核' })).toBeVisible();
  expect(await ask('ui/message', message)).toBe('The chat cannot take a message now');
  await answer('拒绝');
  await expect.poll(() => ask('ui/message', message)).toEqual({});
  await expect(page.getByText('6 * 7 = 42')).toBeVisible();
  await expect(counter).toHaveText('3');
  await expect(appIn(page).locator('#result')).toHaveText('show ran');
});

test('a hostile app reaches neither the bridge, the secret, the network nor other tools', async () => {
  await showCounter();
  const secret = (await page.evaluate(() => window.desktopBridge.getSecretKey())) ?? '';
  const attempts = [
    'desktopBridge.platform',
    'top.desktopBridge.platform',
    'parent.location.href',
    'top.document.title',
    'localStorage.length',
    `top.location = '${application.cloud.origin}'`,
    `open('${application.cloud.origin}').closed`,
    `fetch('${application.cloud.origin}', { mode: 'no-cors' })`,
  ];
  for (const attempt of attempts) {
    const script = `(async () => (${attempt}))().then(() => 'reached', () => 'refused')`;
    expect(await inApp(script), attempt).toBe('refused');
  }
  const readable = await inApp(`JSON.stringify([
    location, [...location.ancestorOrigins], document.baseURI, document.referrer, name, heard,
    performance.getEntries(),
  ])`);
  expect(readable).toContain('tool-result');
  expect(`${String(readable)}${application.output()}`).not.toContain(secret);

  for (const name of ['for_model', 'developer__shell']) {
    expect(await ask('tools/call', { name })).toBe(`没有名为 counter__${name} 的工具。`);
  }
  await send(page, '演示指令：工具 counter__for_page');
  await expect(page.getByText('没有名为 counter__for_page 的工具')).toBeVisible();
  const clear = { role: 'user', content: [{ type: 'text', text: '/clear' }] };
  expect(await ask('ui/message', clear)).toBe('An app cannot send a command');
  expect(await ask('ui/open-link', { url: 'file:///etc/passwd' })).toMatchObject({
    status: 'error',
  });
});

test('the demo model draws a chart once the extension is on, and a refused call shows none', async () => {
  const request = '画柱状图：一月 120，<b>二月</b> 1,500，三月 -90';
  await send(page, request);
  await expect(page.getByText('画图表需要「数据可视化」扩展')).toBeVisible();

  await installExtension(application, 'autovisualiser');
  await page.evaluate(() => (location.hash = '/'));
  await page.reload();
  await send(page, request);
  await answer('拒绝');
  await expect(page.getByText('用户未允许这次操作')).toBeVisible();
  await send(page, request);
  await answer('允许执行');
  const chart = appIn(page).getByRole('img');
  await expect(chart).toHaveAccessibleName('一月 数值 120; <b>二月</b> 数值 1,500; 三月 数值 −90');
  await page.reload();
  await expect(chart.locator('rect:not(.column)')).toHaveCount(3);
  await expect(page.locator('.ov-app')).toHaveCount(1);
});

function countSessions(): unknown {
  const path = databasePath(join(application.folder, 'config/Orvane/agent'));
  using database = new DatabaseSync(path, { readOnly: true, timeout: 5_000 });
  return database.prepare('SELECT count(*) AS count FROM sessions').get()?.['count'];
}

test('a stored app opens in its own window, follows a change and takes its session along', async () => {
  const html = (title: string) =>
    `<!doctype html><body>${title} <script>document.body.append(innerWidth)</script>`;
  const window = await application.nextWindow(() =>
    runTool('apps__create_app', { name: 'tea-timer', description: '泡茶', html: html('三分钟') }),
  );
  await expect(appIn(window).locator('body')).toContainText('三分钟 800');
  await expect(window).toHaveTitle('Tea Timer');
  await expect.poll(countSessions).toBe(2);
  expect(application.output()).not.toContain('not authorized');

  // A frame that goes while a check reads it ends the check.
  const reloaded = window.waitForEvent('domcontentloaded');
  await runTool('apps__update_app', { name: 'tea-timer', html: html('五分钟'), width: 900 });
  await reloaded;
  await expect(appIn(window).locator('body')).toContainText('五分钟 900');

  // The app's page is there before its session, so it asks until it gets an answer.
  const listed = inApp(
    `new Promise((resolve) => {
      const call = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'read_app' } };
      const ask = () => parent.postMessage(call, '*');
      onmessage = ({ data }) => (data.result ? resolve(data.result) : setTimeout(ask, 100));
      ask();
    })`,
    window,
  );
  await answer('允许执行', window);
  expect(await listed).toMatchObject({ content: [{ text: 'tea-timer: 泡茶' }] });

  await page.evaluate(() => globalThis.window.desktopBridge.closeApp('tea-timer'));
  await expect.poll(countSessions).toBe(1);
});

test('an app keeps what was entered until it is deleted, and leaves no chat in the list', async () => {
  const name = 'notes';
  const html = `<!doctype html><body>第一版<form><button>保存</button></form>
    <script>document.body.append(localStorage.note ?? '')</script>`;
  const create = () => runTool('apps__create_app', { name, description: '记事', html });
  const launch = () =>
    page.evaluate((app) => globalThis.window.desktopBridge.launchApp(app), {
      name,
      uri: `ui://apps/${name}`,
      mcpServers: ['apps'],
    });
  const read = (window: Page) => inApp('JSON.stringify(localStorage)', window);
  // A script in a page that is still coming would go with the one before it.
  const shows = (window: Page, text: string) =>
    expect(appIn(window).locator('body')).toContainText(text);

  const first = await application.nextWindow(create);
  await shows(first, '第一版');
  await inApp(`localStorage.note = '买牛奶</script>'`, first);
  // Sends the form, by which the page loads itself again.
  await appIn(first).getByRole('button').click();
  await shows(first, '买牛奶');
  await launch();
  expect(application.windows()).toHaveLength(2);
  const reloaded = first.waitForEvent('domcontentloaded');
  await runTool('apps__update_app', { name, html: html.replace('一', '二') });
  await reloaded;
  await shows(first, '第二版');
  expect(await read(first)).toBe('{"note":"买牛奶</script>"}');

  // Closed at once, as by the keyboard.
  await inApp(`localStorage.note = '买茶'`, first);
  const closed = first.waitForEvent('close');
  await page.evaluate(() => globalThis.window.desktopBridge.closeApp('notes'));
  await closed;
  const second = await application.nextWindow(launch);
  await shows(second, '第二版');
  expect(await read(second)).toBe('{"note":"买茶"}');
  await expect(page.getByText('未命名会话')).toHaveCount(0);

  const deleted = second.waitForEvent('close');
  await runTool('apps__delete_app', { name });
  await deleted;
  const third = await application.nextWindow(create);
  await shows(third, '第一版');
  expect(await read(third)).toBe('{}');
});

test('what an app prints is printed once, also when it asks to be loaded again', async () => {
  const html = `<!doctype html><body><button>打印</button><script>
    onclick = () => {
      const params = { html: '<meta http-equiv="refresh" content="0">' };
      parent.postMessage({ jsonrpc: '2.0', method: 'orvane/print', params }, '*');
    };
  </script>`;
  const window = await application.nextWindow(() =>
    runTool('apps__create_app', { name: 'invoice', description: '发票', html }),
  );
  const print = appIn(window).getByRole('button');
  await print.waitFor();
  let loaded = 0;
  window.on('framenavigated', () => (loaded += 1));
  await print.click();
  await expect.poll(() => loaded).toBeGreaterThan(0);
  await window.waitForTimeout(1_000);
  expect(loaded).toBeLessThan(3);

  // A photo from the user's files is on paper too, though the page has given up its address.
  await inApp(
    `const photo = document.body.appendChild(new Image());
    const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="30"/>';
    photo.src = URL.createObjectURL(new Blob([drawing], { type: 'image/svg+xml' }));
    URL.revokeObjectURL(photo.src);
    print();`,
    window,
  );
  const paper = window.frameLocator('.ov-app iframe').locator('iframe').last();
  const widthOfPhoto = (frame: HTMLIFrameElement) => frame.contentDocument?.images[0]?.naturalWidth;
  await expect.poll(() => paper.evaluate(widthOfPhoto)).toBe(30);
});
