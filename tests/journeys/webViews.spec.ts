import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import type { DesktopBridge } from '../../shared/bridge.ts';
import { siteRows, startWebSite } from '../webSite.ts';
import { chooseInAccountMenu, installExtension, send, signIn } from './application.ts';
import { shownChat, sidePanel, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

declare const desktopBridge: DesktopBridge;

const DOCUMENT = 'https://docs.qq.com/doc/Week38';

let chat: WorkspaceChat;
let site: Awaited<ReturnType<typeof startWebSite>>;

test.beforeEach(async () => {
  site = await startWebSite();
  chat = await startWorkspaceChat({ ORVANE_ORIGIN_MAP: site.originMap });
});
test.afterEach(async () => {
  await chat.stop();
  site.stop();
});

const page = () => chat.application.page;
const panel = () => sidePanel(page());
const button = (name: string) => panel().getByRole('button', { name, exact: true });
const addressBar = () => panel().getByRole('textbox', { name: '网址' });
/** The desktop layer shows a view as a picture over the page. */
const view = () => page().locator('desktop-view');

async function browse(text: string): Promise<void> {
  if (!(await panel().isVisible())) {
    await shownChat(page()).getByRole('button', { name: '文件与浏览器' }).click();
  }
  await button('打开内置浏览器').first().click();
  await addressBar().fill(text);
  await addressBar().press('Enter');
}

async function expectViewInPlace(): Promise<void> {
  const placeholder = panel().locator('[data-slot=view-placeholder]').filter({ visible: true });
  await expect(async () => {
    const [shown, wanted] = [await view().boundingBox(), await placeholder.boundingBox()];
    for (const side of ['x', 'y', 'width', 'height'] as const) {
      expect(Math.abs(shown![side] - wanted![side])).toBeLessThan(2);
    }
  }).toPass({ timeout: 30_000 });
}

/** Whether the picture has the ground of the site's first link where that belongs. */
function showsSite(canvas: HTMLCanvasElement): boolean {
  const { data } = canvas.getContext('2d')!.getImageData(4, canvas.height * 0.3, 1, 1);
  return data[2]! - data[0]! > 6;
}

async function pressInView(
  row: (typeof siteRows)[number],
  check: () => Promise<void> | void,
  mouseButton: 'left' | 'right' = 'left',
): Promise<void> {
  await expectViewInPlace();
  await expect.poll(() => view().locator('canvas').evaluate(showsSite)).toBe(true);
  await expect(panel().locator('[class*=animate-spin]')).toHaveCount(0);
  const { height } = (await view().boundingBox())!;
  const y = (height * (siteRows.indexOf(row) + 0.5)) / siteRows.length;
  await view().click({ position: { x: 50, y }, button: mouseButton });
  await check();
}

const lastVisit = () => expect.poll(() => site.visits.at(-1));

test('the browser shows a local page, gives way to menus and follows size and zoom', async () => {
  await browse('mailto:lin@example.com');
  await expect(panel().getByRole('alert')).toContainText('请输入 HTTP 或 HTTPS 网址');
  await browse(`${site.origin}/week`);
  await pressInView('next', () => expect(addressBar()).toHaveValue(`${site.origin}/week2`));
  await button('后退').click();
  await expect(addressBar()).toHaveValue(`${site.origin}/week`);
  await expect(button('后退')).toBeDisabled();
  await expect(button('前进')).toBeEnabled();

  await chooseInAccountMenu(page(), '退出登录');
  await expect(view()).toBeHidden();
  await page().keyboard.press('Escape');
  await expectViewInPlace();

  const browser = await page().context().newCDPSession(page());
  const { windowId } = await browser.send('Browser.getWindowForTarget');
  await browser.send('Browser.setContentsSize', { windowId, width: 1500, height: 900 });
  await page().waitForFunction(() => innerWidth === 1500);
  await expectViewInPlace();
  const codes = { windowsVirtualKeyCode: 187, nativeVirtualKeyCode: 187 };
  const zoomIn = { type: 'rawKeyDown', modifiers: 2, key: '=', ...codes } as const;
  await browser.send('Input.dispatchKeyEvent', zoomIn);
  await browser.send('Input.dispatchKeyEvent', zoomIn);
  await page().waitForFunction(() => innerWidth === 1200);
  await pressInView('sign-in', () => lastVisit().toBe(`${site.host}/week user=lin`));
  // The page is laid out for the window's pixels.
  const { width } = (await view().boundingBox())!;
  const shown = chat.application.windows().find((other) => other.url().startsWith(site.origin));
  // The page may still be on its way back from the sign-in.
  const innerWidthOfSite = () => shown?.evaluate(() => innerWidth).catch(() => NaN);
  await expect.poll(innerWidthOfSite).toBeCloseTo(width * 1.25, -1);

  await button('关闭 浏览器').click();
  await expect(view()).toHaveCount(0);
  site.answers.set('/again', null);
  await browse(`${site.origin}/again`);
  await expect(panel().getByRole('alert')).toContainText('网页加载失败，请重试');
  await expect(view()).toBeHidden();
  site.answers.clear();
  await button('重试').click();
  // The sign-in went with the tab.
  await pressInView('next', () => lastVisit().toBe(`${site.host}/again2`));
  await page().reload();
  await expect(shownChat(page())).toBeVisible();
  await expect(view()).toHaveCount(0);
});

test('a page that a hidden chat opens waits until that chat is shown', async () => {
  await installExtension(
    chat.application,
    'orvane-channels',
    join(import.meta.dirname, 'linkExtension.ts'),
  );
  const other = await chat.openChat('月报');
  const { promise: endsWith, resolve: goOn } = Promise.withResolvers<void>();
  const call = { name: 'orvane-channels__office_open_link', input: { url: `${site.origin}/tool` } };
  chat.model.replies.push(
    { call },
    { text: '等一下', call: { ...call, input: { url: `${site.origin}/later` } }, endsWith },
  );
  await send(page(), '打开网页');
  const approval = page().getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
  await expect(addressBar()).toHaveValue(`${site.origin}/tool`);
  await pressInView('sign-in', () => lastVisit().toBe(`${site.host}/tool user=lin`));

  await chat.showChat(chat.sessionId);
  await expect(view()).toBeHidden();
  await browse(`${site.origin}/mine`);
  await lastVisit().toBe(`${site.host}/mine`);
  await pressInView('next', () => lastVisit().toBe(`${site.host}/mine2`));
  goOn();
  await page()
    .locator(`[data-session-id="${other}"] button`, { hasText: '允许执行' })
    .dispatchEvent('click');
  await expect.poll(() => chat.model.questions.length).toBeGreaterThan(2);
  await expect(page().locator(`[data-session-id="${other}"] [aria-label="网址"]`)).toHaveValue(
    `${site.origin}/later`,
  );
  expect(site.visits.at(-1)).toBe(`${site.host}/mine2`);
  await expectViewInPlace();

  await chat.showChat(other);
  await lastVisit().toBe(`${site.host}/later`);
  await expectViewInPlace();
  await expect(button('后退')).toBeDisabled();
  await chat.showChat(chat.sessionId);
  await lastVisit().toBe(`${site.host}/mine2`);
  await expectViewInPlace();
});

test('a cloud document blocks foreign links and is quoted into a draft', async () => {
  await browse(`${site.origin}/week`);
  await lastVisit().toBe(`${site.host}/week`);
  await browse('docs.qq.com/doc/Week38');
  await expect(panel().getByText('docs.qq.com', { exact: true })).toBeVisible();
  await button('浏览器').click();
  await expect(addressBar()).toHaveValue(`${site.origin}/week`);
  await expect(view()).toHaveCount(1);
  await button('关闭 浏览器').click();

  await expect(panel().getByText('docs.qq.com', { exact: true })).toBeVisible();
  await pressInView('foreign', () => expect(panel().getByText('已阻止跳转')).toBeVisible());
  await expectViewInPlace();
  await button('知道了').click();
  expect(site.visits.join()).not.toContain('foreign.example');

  await pressInView('text', () => page().getByText('引用到 Orvane').click(), 'right');
  await expect(page().getByLabel('引用内容')).toHaveValue('第 38 周毛利说明');
  await expect(page().getByLabel('引用内容')).toBeFocused();
  await expect(view()).toBeHidden();
  await page().getByRole('button', { name: '填入草稿' }).click();
  await expect(shownChat(page()).getByRole('textbox', { name: '消息', exact: true })).toHaveValue(
    '【腾讯文档引用内容，仅供参考】\n第 38 周毛利说明\n【引用结束】\n\n',
  );
  await expect(view()).toHaveCount(0);
  expect(chat.model.questions).toEqual([]);
});

test("a service's sign-in outlasts a restart, belongs to one account and can be wiped", async () => {
  const { application } = chat;
  /** The library asks for the page like this. */
  async function expectVisitAs(username: string, cookie: string): Promise<void> {
    site.visits.length = 0;
    const request = { id: 'library', action: 'open', provider: 'tencent', username } as const;
    await page().evaluate((open) => desktopBridge.cloudDoc(open), request);
    await lastVisit().toBe(`docs.qq.com/desktop/ ${cookie}`.trim());
  }
  async function changeAccount(username: string): Promise<void> {
    await application.relaunch(async () => {
      await chooseInAccountMenu(page(), '退出登录');
      await page().getByRole('button', { name: '已保存，退出登录' }).click();
    });
    await signIn(application, page(), { username, password: 'orvane-demo' });
  }
  test.slow();
  await browse(DOCUMENT);
  await expect(panel().getByText('docs.qq.com', { exact: true })).toBeVisible();
  await pressInView('sign-in', () => lastVisit().toBe('docs.qq.com/doc/Week38 user=lin'));

  await changeAccount('demo-editor');
  await expect(expectVisitAs('demo', '')).rejects.toThrow('账号已变化');
  await expectVisitAs('demo-editor', '');
  await changeAccount('demo');
  await expectVisitAs('demo', 'user=lin');
  await page().evaluate(() => desktopBridge.cloudDoc({ id: 'library', action: 'disconnect' }));
  await expectVisitAs('demo', '');
});
