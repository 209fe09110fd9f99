/*
 * Leads the program through its screens and has axe look for accessibility violations on them.
 * Each test gets a new application, signed in and with its theme following the system. A test
 * brings up a screen and hands it to check, which measures it in two window sizes and themes and
 * adds what it finds to faults, where the page's console errors land too. A violation does not
 * stop the walk: a test compares the list with an empty one at its end, so one run reports the
 * faults together.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults, RunOptions } from 'axe-core';
import { expect, type Page, test } from '@playwright/test';
import {
  accountButton,
  type Application,
  chooseInAccountMenu,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { openMatrix, openMatrixTab } from './matrixWorkspace.ts';

/**
 * Kept as source text because it has to run in the page, not in Node. createRequire supplies the
 * module lookup that an ES module lacks.
 */
const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

let application: Application;
let faults: string[] = [];

test.beforeEach(async () => {
  faults = [];
  application = await startApplication();
  const { page } = application;
  // Attached before signing in, so that errors logged during the sign-in count as well.
  page.on('console', (message) => {
    if (message.type() === 'error') faults.push(`console: ${message.text()}`);
  });
  await signIn(application, page);
  await chooseInAccountMenu(page, '外观');
  // The theme has to follow the system: check emulates a light and then a dark one and waits for
  // data-theme to agree, which a fixed theme would fail in one of the two rounds.
  await page.getByTestId('system-mode-button').click();
  await page.getByRole('button', { name: '返回' }).click();
});
test.afterEach(() => application.stop());

/** Runs inside the window. */
async function findFaults(): Promise<string[]> {
  // Playwright sends this function to the page as source, so it can use its own variables and the
  // window's globals, but not the module's axe or faults. The types it names are gone by then.
  const options: RunOptions = {
    resultTypes: ['violations'],
    runOnly: ['wcag2a', 'wcag2aa', 'wcag21aa'],
    // Still an experiment of axe's; cards are named by what a press does, not by all they say.
    rules: { 'label-content-name-mismatch': { enabled: false } },
  };
  // This global exists only after check has evaluated the library's source in the page.
  const { run } = Reflect.get(window, 'axe') as typeof import('axe-core');
  const results: AxeResults = await run(document, options);
  // A root element that scrolls wider than the window means that something sticks out: 980 pixels
  // of content in a window of 960 gives one more fault.
  const sideways =
    document.documentElement.scrollWidth > innerWidth ? ['wider than its window'] : [];
  // Milder impacts are dropped. Each offending element gets an entry of its own, so one rule
  // broken by three buttons gives three, with the HTML cut to 200 characters to stay readable.
  return results.violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`))
    .concat(sideways);
}

/** Reads the screen as it stands: in the smallest window in light colours, in a usual one in dark. */
async function check(page: Page, name: string): Promise<void> {
  // Given a string, evaluate runs it as a script, which defines window.axe. It is done for each
  // screen because a page load in between would have discarded the global.
  await page.evaluate(axe);
  for (const [colorScheme, width, height] of [
    ['light', 960, 640],
    ['dark', 1280, 800],
  ] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    await page.setViewportSize({ width, height });
    // The page changes its theme after the emulated scheme has changed. Without this wait axe
    // could measure the contrast of the previous round's colours.
    await expect(page.locator('html')).toHaveAttribute('data-theme', colorScheme);
    // What is still fading in has colours of its own.
    await page.waitForFunction(() =>
      document.getAnimations().every((animation) => animation.playState !== 'running'),
    );
    const found = await page.evaluate(findFaults);
    // The list is read only at the end of the test, so each fault must say where it was found: one
    // on the dark home screen begins with "home, dark: ".
    faults.push(...found.map((fault) => `${name}, ${colorScheme}: ${fault}`));
  }
}

/**
 * Playwright refuses to click a locator that matches several elements, so hidden ones are left out
 * and the first of the rest is taken. A regular expression ignores exact and matches by its own
 * anchors.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).first();

async function openDiscover(page: Page, category: string): Promise<void> {
  await button(page, '应用').click();
  const categories = page.getByRole('navigation', { name: '发现分类' });
  await categories.getByRole('button', { name: category, exact: true }).click();
}

test('the screens of the sidebar and of the settings are in order', async () => {
  // Triples the time limit, as every screen is measured twice.
  test.slow();
  const { page } = application;
  await check(page, 'home');
  for (const entry of ['技能', '应用', '定时计划', '资料库', '会话历史']) {
    await button(page, entry).click();
    await check(page, entry);
  }
  await button(page, '应用').click();
  const categories = page.getByRole('navigation', { name: '发现分类' }).getByRole('button');
  // The names are read once, before the clicks begin. The first category is passed over; the loop
  // above has already measured this screen as it opens.
  for (const category of (await categories.allInnerTexts()).slice(1)) {
    await categories.filter({ hasText: category }).click();
    await check(page, `应用 ${category}`);
  }
  await button(page, '定时计划').click();
  for (const tab of ['运行记录', '工作流市场', '我的工作流']) {
    await page.getByText(tab, { exact: true }).click();
    await check(page, `定时计划 ${tab}`);
  }
  await chooseInAccountMenu(page, '设置');
  const tabs = page.getByRole('tab');
  // Tabs are pressed by position, and their names serve only to label the faults.
  for (const [index, name] of (await tabs.allInnerTexts()).entries()) {
    await tabs.nth(index).click();
    await check(page, `设置 ${name}`);
  }
  expect(faults).toEqual([]);
});

test('the account menu and what it opens are in order', async () => {
  test.slow();
  const { page } = application;
  await accountButton(page).click();
  await check(page, 'account menu');
  await page.keyboard.press('Escape');
  const dialogs = ['demo', '套餐', '积分余额', '积分加油站', '去邀约', '迁移会话记录', '知识中心'];
  for (const entry of [...dialogs, '记忆与进化', '意见反馈']) {
    await chooseInAccountMenu(page, entry);
    // Makes sure that check measures the dialog and not the screen behind it while it is still
    // opening.
    await expect(page.getByRole('dialog')).toBeVisible();
    await check(page, entry);
    await page.keyboard.press('Escape');
    // The next entry also waits for a dialog; one that was still closing would satisfy that wait
    // too early.
    await expect(page.getByRole('dialog')).toBeHidden();
  }
  expect(faults).toEqual([]);
});

test('the screens of the team, of the phone and of the accounts are in order', async () => {
  test.slow();
  const { page } = application;
  await button(page, /^消息中心/).click();
  await check(page, 'notices');
  await page.keyboard.press('Escape');
  await button(page, '示例：咖啡市场怎么样').click();
  // The conversation must have replaced the previous screen before it is measured.
  await expect(page.getByRole('main').getByRole('textbox')).toBeVisible();
  await check(page, 'phone conversation');
  await button(page, '资料库').click();
  await button(page, '企业知识库').click();
  await check(page, 'enterprise');
  await openDiscover(page, '连接器');
  for (const connector of ['微信公众号', '企业微信', '腾讯文档', '飞书']) {
    // Without exact the name may be part of a longer one, so a card that also carries other text
    // in its name is found.
    await page.getByRole('main').getByRole('button', { name: connector }).first().click();
    await expect(page.getByRole('dialog')).toBeVisible();
    await check(page, connector);
    await page.keyboard.press('Escape');
    await expect(page.getByRole('dialog')).toBeHidden();
  }
  await button(page, '新对话').click();
  const matrix = await openMatrix(page);
  const parts = matrix.getByRole('navigation', { name: '矩阵运营' }).getByRole('button');
  // The parts are read from the navigation itself, so one added there is visited without a change
  // here.
  for (const part of await parts.allInnerTexts()) {
    await openMatrixTab(matrix, part);
    await check(page, `matrix ${part}`);
  }
  expect(faults).toEqual([]);
});

test('a chat and what stands beside it are in order', async () => {
  test.slow();
  const { page } = application;
  await send(page, '列出文件夹');
  const allow = page.getByRole('button', { name: '允许执行' });
  // The agent waits for permission here, so the question stays on the screen while both rounds
  // measure it.
  await allow.waitFor();
  await check(page, 'a question of the agent');
  await allow.click();
  await expect(button(page, '发送')).toBeVisible();
  await check(page, 'chat');
  await button(page, '添加').click();
  await check(page, 'add menu');
  await page.keyboard.press('Escape');
  await button(page, '文件与浏览器').click();
  await check(page, 'workspace');
  await button(page, '查看团队分工').click();
  await check(page, 'team');
  await button(page, '任务中心').click();
  await check(page, 'task centre');
  await button(page, '全部历史任务').click();
  await check(page, 'task board');
  expect(faults).toEqual([]);
});
