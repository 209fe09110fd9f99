/*
 * Drives the application through what lies outside its windows: global shortcuts, the application
 * menu, the tray and the search for updates. Wishes go to the application's process as messages,
 * and `describe` reads the state of menus, tray and shortcuts back the same way, while the effects
 * are checked in the windows. A fresh application is started before each test and kept in
 * `application`. The last test replaces it halfway, so later steps have to read the variable
 * again.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, type Page, test } from '@playwright/test';
import { type Application, compose, signIn, startApplication } from './application.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication({ env: { DESKTOP_EXTRAS: 'true' } });
});
test.afterEach(() => application.stop());

/** Does something outside the windows, as the user does. */
const onDesktop = (wish: object) => void application.process.send({ desktop: wish });

/** The box may be gone before the key is let go. */
const pressInBox = (box: Page, key: string) => box.keyboard.press(key).catch(() => undefined);

/**
 * Sends the question and waits for the message that carries `desktop`; other messages of the
 * process are passed over. The listener is attached in the same turn in which the question is
 * sent, so the answer cannot come before it.
 */
async function describe(): Promise<any> {
  onDesktop({ describe: true });
  for (;;) {
    const [message] = (await once(application.process, 'message')) as [{ desktop?: unknown }];
    if (message.desktop) return message.desktop;
  }
}

test('a shortcut opens a box from anywhere, and what is typed there becomes a chat', async () => {
  const { page } = application;
  await signIn(application, page);
  const launcher = await application.nextWindow(async () =>
    onDesktop({ press: 'CommandOrControl+Alt+Shift+G' }),
  );
  const field = launcher.getByRole('textbox', { name: '向 Orvane 提问…' });
  await expect(field).toBeFocused();
  // Enter on blanks must leave the box open: the steps below go on typing in the same one.
  await field.fill('  ');
  await field.press('Enter');
  await field.fill('');
  await compose(launcher, 'congqidongqilai', '从启动器来');
  // The wait begins before the key is pressed, because the box may close during the press and the
  // event would be missed.
  const closed = launcher.waitForEvent('close');
  await pressInBox(launcher, 'Enter');
  await closed;
  await expect(page.getByText('我是内置演示模型').first()).toBeVisible();
  await expect(page.locator('.user-message-bubble')).toHaveText('从启动器来');

  const again = await application.nextWindow(async () =>
    onDesktop({ press: 'CommandOrControl+Alt+Shift+G' }),
  );
  await expect(again.getByRole('textbox')).toBeFocused();
  const gone = again.waitForEvent('close');
  await pressInBox(again, 'Escape');
  await gone;
});

test('the box disturbs neither a sign-in nor a dialog, and its text is sent behind them', async () => {
  const { page } = application;
  const ask = async (text: string) => {
    const launcher = await application.nextWindow(async () =>
      onDesktop({ press: 'CommandOrControl+Alt+Shift+G' }),
    );
    const closed = launcher.waitForEvent('close');
    await launcher.getByRole('textbox').fill(text);
    await pressInBox(launcher, 'Enter');
    await closed;
  };
  // A text is compared with exactly one bubble. One that is in the document but hidden must not
  // count as a second.
  const shown = page.locator('.user-message-bubble').filter({ visible: true });
  await page.getByLabel('账号', { exact: true }).waitFor();
  // The text is handed over while the sign-in form still stands, and has to turn up as a message
  // once the user is in.
  await ask('登录之前');
  await signIn(application, page);
  await expect(shown).toHaveText('登录之前');

  await page.getByRole('button', { name: '定时计划' }).click();
  await page.getByRole('button', { name: '新建', exact: true }).click();
  const name = page.getByRole('dialog').getByRole('textbox', { name: '任务名称' });
  await name.fill('周报');
  // The open dialog has to outlast this key and a chat started from the box. The bubble is looked
  // for only after Escape has cleared the dialog away.
  await page.keyboard.press('Control+t');
  await ask('表单之后');
  await expect(name).toHaveValue('周报');
  await page.keyboard.press('Escape');
  await expect(shown).toHaveText('表单之后');
});

test('the menus act, and the tray follows its switch', async () => {
  const { page } = application;
  await signIn(application, page);
  // The menu gets another name here because `application` is the running program.
  const { tray, application: menu, shortcuts } = await describe();
  expect(tray.entries.map(({ label }: any) => label)).toEqual(['显示窗口', '-', '退出']);
  expect(shortcuts).toHaveLength(2);
  expect(menu.map(({ label }: any) => label)).toEqual(['文件', '编辑', '视图', '窗口', '帮助']);

  onDesktop({ choose: ['application', '文件', '设置'] });
  await expect(page).toHaveURL(/#\/settings/);
  onDesktop({ choose: ['application', '文件', '新建聊天'] });
  await expect(page).toHaveURL(/#\/$/);
  onDesktop({ choose: ['application', '视图', '切换导航'] });
  await expect(page.getByRole('button', { name: '打开导航' })).toBeVisible();
  onDesktop({ choose: ['application', '窗口', '缩放'] });
  // Compares the width of the window with that of the screen. The second window was never told to
  // grow, yet must fill the screen like the first.
  const fillsScreen = (window: Page) => window.evaluate(() => outerWidth === screen.width);
  await expect.poll(() => fillsScreen(page)).toBe(true);
  const second = await application.nextWindow(async () =>
    onDesktop({ choose: ['application', '文件', '新建聊天窗口'] }),
  );
  await expect(second.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
  await expect.poll(() => fillsScreen(second)).toBe(true);

  await page.evaluate(() => window.desktopBridge.setMenuBarIcon(false));
  // Asked once and not polled: the tray must be gone by the time the call of the bridge has
  // resolved.
  expect((await describe()).tray).toBeNull();
  await page.evaluate(() =>
    window.desktopBridge.setSetting('keyboardShortcuts', {
      quickLauncher: 'F9',
      focusWindow: '',
    } as any),
  );
  // The two shortcuts counted at the start have given way to the new one alone, without a restart.
  expect((await describe()).shortcuts).toEqual(['F9']);
});

test('a published release shows in the tray, and none is looked for without a source', async () => {
  await signIn(application, application.page);
  const updated = await application.page.evaluate(() => window.desktopBridge.checkForUpdates());
  expect(updated.error).toContain('not initialized');
  // Plays the release server. The end of the path chooses the answer: `/o/r/releases/latest` gets
  // the JSON with status 200, while a path that matches none of the three leaves the body empty
  // and so gets 404.
  const releases = createServer(({ url = '' }, response) => {
    const isFeed = url.endsWith('/releases.atom');
    const version = '<entry><link href="/o/r/releases/tag/v99.0.0"/><title>v99.0.0</title></entry>';
    const info =
      'version: 99.0.0\npath: a.AppImage\nsha512: x\nfiles: [{url: a.AppImage, sha512: x}]';
    const isInfo = url.endsWith('/latest-linux.yml');
    const isLatest = url.endsWith('/releases/latest');
    const body = isFeed
      ? `<feed xmlns="http://www.w3.org/2005/Atom">${version}</feed>`
      : isInfo
        ? info
        : isLatest
          ? '{"tag_name":"v99.0.0"}'
          : '';
    response.writeHead(body ? 200 : 404).end(body);
  });
  // Port 0 lets the system pick a free port. It is known only once the server listens, so the
  // address is read after that event.
  releases.listen(0, '127.0.0.1');
  await once(releases, 'listening');
  const { port } = releases.address() as AddressInfo;
  // `afterEach` stops just the application that the variable holds then, so the first one is
  // stopped before it is replaced.
  await application.stop();
  const source = { owner: 'o', repository: 'r', protocol: 'http', host: `127.0.0.1:${port}` };
  application = await startApplication({
    env: {
      DESKTOP_EXTRAS: 'true',
      ENABLE_DEV_UPDATES: 'true',
      NIMBREL_DISABLE_AUTO_DOWNLOAD: '1',
      ORVANE_RELEASES: JSON.stringify({ ...source, publicKey: 'x' }),
    },
  });
  // As long as there is no tray this gives undefined, and the poll below simply asks again.
  const firstEntry = async () => (await describe()).tray?.entries[0].label;
  await expect.poll(firstEntry).toBe('有可用更新…');
  releases.close();
});
