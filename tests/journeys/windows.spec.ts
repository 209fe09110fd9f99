import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';

test.describe.configure({ mode: 'default' });

let application: Application;
test.beforeAll(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterAll(() => application.stop());

const composer = (page: Page) => page.getByRole('textbox', { name: '消息' });
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** The name of the element with the keyboard's focus, and whether one can see where it is. */
function focused(page: Page): Promise<{ name: string; visible: boolean } | null> {
  return page.evaluate(() => {
    const element = document.activeElement;
    if (!(element instanceof HTMLElement) || element === document.body) return null;
    const looks = () => {
      for (const animation of document.getAnimations()) animation.finish();
      const frames = [element, element.parentElement, element.parentElement?.parentElement];
      return frames
        .map((frame) => {
          const { outline, boxShadow, borderColor } = getComputedStyle(frame ?? element);
          return outline + boxShadow + borderColor;
        })
        .join();
    };
    const withFocus = looks();
    element.blur();
    const visible = looks() !== withFocus;
    element.focus();
    return { name: element.ariaLabel ?? element.innerText, visible };
  });
}

test('the keyboard reaches everything in the frame, and shows where it is', async () => {
  const { page } = application;
  await expect(composer(page)).toBeFocused();
  const road = [];
  do {
    await page.keyboard.press('Tab');
    const stop = await focused(page);
    if (stop) road.push(stop);
  } while (road.at(-1)?.name !== '消息' && road.length < 100);
  expect(road.filter(({ visible }) => !visible)).toEqual([]);
  expect(road.map(({ name }) => name)).toEqual(
    expect.arrayContaining([
      '收起导航',
      '搜索会话',
      '筛选',
      '新对话',
      expect.stringMatching(/^账号菜单/),
      '消息',
    ]),
  );
});

test('menus, dialogs and questions open, answer and close by keyboard', async () => {
  const { page } = application;
  const opened = [
    { opener: '筛选', first: page.getByRole('menuitemradio').first() },
    { opener: '搜索会话', first: page.getByRole('dialog').getByRole('textbox') },
    { opener: '账号菜单 demo', first: page.getByRole('menuitem').first() },
  ];
  for (const { opener, first } of opened) {
    await button(page, opener).focus();
    await page.keyboard.press('Enter');
    await expect(first).toBeFocused();
    await page.keyboard.press('Escape');
    await expect(button(page, opener)).toBeFocused();
  }

  // A question of the core, as before an unknown link is opened.
  const answer = page.evaluate(() =>
    window.desktopBridge.showMessageBox({ message: '继续吗？', buttons: ['继续', '取消'] }),
  );
  await expect(page.getByRole('dialog')).toContainText('继续吗？');
  await expect(button(page, '取消')).toBeFocused();
  await page.keyboard.press('Tab');
  expect(await focused(page)).toMatchObject({ visible: true });
  await page.keyboard.press('Escape');
  expect(await answer).toMatchObject({ response: 1 });
  await expect(button(page, '账号菜单 demo')).toBeFocused();
});

test('a link opens a window with its text; a change of theme reaches both', async () => {
  const { page } = application;
  const second = await application.nextWindow(() =>
    application.startBeside('orvane://new-session?prompt=hello'),
  );
  await expect(composer(second)).toHaveValue('hello');

  const theme = (window: Page) => expect(window.locator('html'));
  await page.evaluate(() =>
    window.desktopBridge.broadcastThemeChange({
      mode: 'light',
      useSystemTheme: true,
      theme: 'light',
    }),
  );
  for (const colorScheme of ['dark', 'light'] as const) {
    await second.emulateMedia({ colorScheme });
    await theme(second).toHaveAttribute('data-theme', colorScheme);
  }
  await second.close();
});

test('a window never shows another theme before its own', async () => {
  const { page } = application;
  await page.emulateMedia({ colorScheme: 'light' });
  await page.evaluate(async () => {
    await window.desktopBridge.setSetting('useSystemTheme', false);
    await window.desktopBridge.setSetting('theme', 'dark');
  });
  await page.addInitScript(() => {
    const shown = new Set<string | undefined>();
    Object.assign(window, { shown });
    new MutationObserver(() => {
      const isDrawn = document.getElementById('root')?.hasChildNodes();
      if (isDrawn) shown.add(document.documentElement.dataset['theme']);
    }).observe(document, { subtree: true, childList: true, attributes: true });
  });
  await page.reload();
  await expect(composer(page)).toBeVisible();
  expect(await page.evaluate(() => [...Reflect.get(window, 'shown')])).toEqual(['dark']);
});

test('the language changes with a reload; the sidebar is after a restart as it was', async () => {
  let { page } = application;
  await page.evaluate(() => window.desktopBridge.setSetting('language', 'en'));
  await page.reload();
  await expect(button(page, 'New Chat')).toBeVisible();

  const sidebar = () => page.getByRole('complementary').first();
  const width = async () => (await sidebar().boundingBox())?.width;
  const before = (await width()) ?? 0;
  await page.mouse.move(before - 2, 300);
  await page.mouse.down();
  await page.mouse.move(before + 48, 300);
  await page.mouse.up();
  await expect.poll(width).toBe(before + 50);
  await application.restart();
  page = application.page;
  await expect.poll(width).toBe(before + 50);
  await button(page, 'Collapse navigation').click();
  await application.restart();
  page = application.page;
  await expect(button(page, 'Open navigation')).toBeVisible();
  expect(await width()).toBe(0);
});
