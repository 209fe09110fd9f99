/*
 * Takes scheduled tasks from import through their cron times to the chats their runs leave behind.
 * Each test starts its own application, signs in and imports a task with a time that practically
 * never comes, then changes the time or starts the task by hand. Several cases open a second
 * window on the same application, where the effect of an action in the first has to show. As a
 * window may hold an older list for a while, such checks mostly go through `seeAfterRefresh`.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { DEMO_EDITOR_ID } from '../../standins/cloud/state.ts';
import { type Application, chooseInAccountMenu, signIn, startApplication } from './application.ts';
import { findProcesses } from './processes.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Matches by a piece of text anywhere in the list item, so task names within a test must not
 * contain one another. It finds tasks and run records alike, and can stand for several items.
 */
const tile = (page: Page, name: string) =>
  page.getByRole('main').getByRole('listitem').filter({ hasText: name });
/**
 * Seconds come first, so this is midnight on 29 February. An imported task rests until its time is
 * changed or someone starts it.
 */
const NEVER = '0 0 0 29 2 *';

/** Comes once, a few seconds from now. */
function soon(): string {
  // Fifteen seconds leave room to fill in and save the form. Letting `Date` add them carries over
  // minutes and hours: 10:59:50 becomes 11:00:05, which gives `5 0 11 * * *`. The time is local,
  // and the expression would match again a day later, long after the test.
  const time = new Date(Date.now() + 15_000);
  return `${time.getSeconds()} ${time.getMinutes()} ${time.getHours()} * * *`;
}

/**
 * Takes a function so that the time is worked out when the field is filled. A string made by the
 * caller would lose part of its few seconds to the clicks before.
 */
async function choosePeriod(page: Page, cron: () => string): Promise<void> {
  await page.getByRole('combobox', { name: '每' }).click();
  await page.getByRole('option', { name: '自定义 Cron' }).click();
  await page.getByRole('textbox', { name: 'Cron 表达式' }).fill(cron());
}

async function importTask(page: Page, name: string, prompt: string): Promise<void> {
  const file = join(application.folder, `${name}.yaml`);
  // The prompt goes into the YAML as it is. One with colons, braces or a hash sign has to arrive
  // already quoted.
  writeFileSync(
    file,
    `version: 1.0.0\ntitle: ${name}\ndescription: A task\nprompt: ${prompt}\nextensions: [{ type: builtin, name: developer }]\n`,
  );
  await button(page, '新建方式').click();
  await page.getByRole('menuitem', { name: '高级导入' }).click();
  const chooser = await application.nextWindow(() => button(page, '选择 YAML 文件…').click());
  await chooser.getByLabel('路径').fill(file);
  // The window may be gone before the key is answered.
  await chooser.keyboard.down('Enter').catch(() => undefined);
  // The title appears once the file has been read, so the period is not chosen before the import
  // has taken hold.
  await expect(page.getByText(`标题：${name}`)).toBeVisible();
  await choosePeriod(page, () => NEVER);
  await button(page, '创建').click();
  await button(page, '信任并执行').click();
  await expect(tile(page, name)).toBeVisible();
}

async function changeTime(page: Page, name: string, cron: () => string): Promise<void> {
  await tile(page, name).getByRole('button', { name: '修改时间' }).click();
  await choosePeriod(page, cron);
  await button(page, '保存').click();
  await expect(page.getByRole('dialog')).toBeHidden();
}

/** The list is read again every 15 seconds; who does not want to wait presses the button. */
async function seeAfterRefresh(page: Page, check: () => Promise<unknown>): Promise<void> {
  // `toPass` repeats the whole block, refresh and check together. The checks therefore bring a
  // short timeout of their own; with a long one, a single attempt would keep staring at a stale
  // list instead of refreshing again.
  await expect(async () => {
    // Pressed by key: a notice may stand over the button.
    await button(page, '刷新').press('Enter');
    await check();
  }).toPass();
}

/** Wide enough that no notice stands over the first task. */
async function openTasks(page: Page): Promise<void> {
  await page.setViewportSize({ width: 1280, height: 800 });
  await button(page, '定时计划').click();
}

async function openSecondWindow(): Promise<Page> {
  const other = await application.nextWindow(() =>
    application.page.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  await openTasks(other);
  return other;
}

test('a task runs once at its time in whichever window is left, and its runs open', async () => {
  const { page } = application;
  await openTasks(page);
  await importTask(page, 'daily', 'Hello');
  const other = await openSecondWindow();
  // Both windows are open when the time comes, yet one run is expected, not one per window.
  await changeTime(page, 'daily', soon);

  await button(other, '运行记录').click();
  const runs = tile(other, 'daily');
  await seeAfterRefresh(other, () => expect(runs).toHaveCount(1, { timeout: 1_000 }));
  for (const window of [page, other]) {
    const sessions = window.getByRole('region', { name: '无项目会话' });
    await expect(sessions.getByRole('button', { name: 'daily', exact: true })).toBeVisible();
  }
  // With the window that imported the task gone, the second run has to come about through the one
  // that is left. `runs` is a locator and is looked up afresh, so it can be used again for the
  // count of two.
  await page.close();
  await button(other, '定时任务').click();
  await changeTime(other, 'daily', soon);
  await button(other, '运行记录').click();
  await seeAfterRefresh(other, () => expect(runs).toHaveCount(2, { timeout: 1_000 }));
  await runs.first().getByRole('button').click();
  await expect(other.getByRole('paragraph').filter({ hasText: '我是内置演示模型' })).toBeVisible();
});

test('what a task has made opens from the chat of its run', async () => {
  const { page } = application;
  const file = { path: 'week.md', content: '# Seven days' };
  await openTasks(page);
  // Single quotes make YAML take the JSON as plain text, in spite of its braces, colons and hash
  // sign. This holds as long as the JSON contains no single quote itself.
  await importTask(page, 'weekly', `'演示指令：工具 developer__write ${JSON.stringify(file)}'`);
  await tile(page, 'weekly').getByRole('button', { name: '立即运行' }).click();
  await page
    .getByRole('region', { name: '无项目会话' })
    .getByRole('button', { name: 'weekly', exact: true })
    .click();
  await page.getByRole('button', { name: '打开 week.md' }).click();
  await expect(page.getByRole('heading', { name: 'Seven days' })).toBeVisible();
});

test('a running task is locked and can be stopped in every window, and outlives its agent', async () => {
  const { page } = application;
  await openTasks(page);
  // Ten minutes outlast the test, so the run ends when something stops it, not by itself.
  await importTask(page, 'long', '运行 `sleep 600`');
  const other = await openSecondWindow();
  const toggle = tile(other, 'long').getByRole('switch');
  const stop = tile(other, 'long').getByRole('button', { name: '停止运行' });

  await toggle.click();
  await seeAfterRefresh(page, () =>
    expect(tile(page, 'long')).toContainText('已暂停', { timeout: 1_000 }),
  );
  // The task is paused at this point; that holds back its schedule, but not a start by hand.
  await tile(page, 'long').getByRole('button', { name: '立即运行' }).click();
  await expect(tile(page, 'long')).toContainText('正在执行');
  // Waiting for the stop button first makes sure this window knows of the run before its switch is
  // expected to be locked.
  await seeAfterRefresh(other, () => expect(stop).toBeEnabled({ timeout: 1_000 }));
  await expect(toggle).toBeDisabled();
  await stop.click();
  await expect(page.getByText('任务已取消')).toBeVisible();
  await expect(tile(page, 'long').getByRole('button', { name: '立即运行' })).toBeEnabled();
  // Switched on again because the last step needs the schedule to fire.
  await toggle.click();
  await expect(toggle).toBeChecked();

  // The run also stops on the task's own page, where it was begun.
  await tile(page, 'long').getByRole('button', { name: 'long', exact: true }).click();
  await button(page, '立即运行').click();
  await button(page, '停止运行').click();
  await expect(button(page, '修改时间')).toBeVisible();
  await button(page, '返回').click();

  await tile(page, 'long').getByRole('button', { name: '立即运行' }).click();
  await seeAfterRefresh(other, () => expect(stop).toBeEnabled({ timeout: 1_000 }));
  // SIGKILL leaves the agent no chance to report or tidy up, so the end of the run must be noticed
  // from outside. The new time set below then shows that a scheduled run starts again after that
  // loss.
  for (const agent of findProcesses(application, 'nimbrel.mjs')) process.kill(agent, 'SIGKILL');
  await expect(page.getByText('未能执行任务')).toBeVisible();
  await seeAfterRefresh(other, () => expect(stop).toBeHidden({ timeout: 1_000 }));
  await changeTime(other, 'long', soon);
  await seeAfterRefresh(other, () => expect(stop).toBeEnabled({ timeout: 1_000 }));
});

test('a task spends only the points of whoever made or changed it last', async () => {
  const { page, cloud } = application;
  // Counts the usage entries of the second account; the account has to exist in the cloud's state.
  const spent = () => cloud.state.usageOf(cloud.state.accountOfId(DEMO_EDITOR_ID)!).length;
  const report = tile(page, 'report');
  await openTasks(page);
  await importTask(page, 'report', 'Hello');
  // Due every three seconds, so that the effect of a change of account shows soon.
  await changeTime(page, 'report', () => '*/3 * * * * *');
  await expect(report).toContainText('本账号付费');

  await chooseInAccountMenu(page, '切换账号');
  await signIn(application, page, { username: 'demo-editor', password: 'orvane-demo' });
  await openTasks(page);
  await expect(report).toContainText('其他账号付费');
  await expect(report).toContainText('付费账号未登录，未完成');
  // Checked after an unfinished run has been shown: a run was due by then, and the zero is not
  // merely the state before the first one.
  expect(spent()).toBe(0);

  // Whoever saves the time of a task takes it over.
  await report.getByRole('button', { name: '修改时间' }).click();
  await button(page, '保存').click();
  await expect(report).toContainText('本账号付费');
  await expect(report).not.toContainText('未完成');
  await expect.poll(spent).toBeGreaterThan(0);
});
