/*
 * Interrupts the agent in two ways, by replacing its processes in the middle of an answer and by a
 * jump of the clock as after sleep. Each test starts an application of its own, sends demo
 * commands that keep the chat busy, disturbs it and checks that the old content is still there and
 * the chat goes on. The first test also searches for keys that the application may have left
 * somewhere.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { signIn, startApplication } from './application.ts';
import { placesOf, replaceAgents } from './processes.ts';

const composer = (page: Page) => page.getByRole('textbox', { name: '消息', exact: true });
const said = (page: Page, text: string) => page.getByRole('paragraph').filter({ hasText: text });

/** Without a connection the text stays where it is. */
async function send(page: Page, text: string): Promise<void> {
  // Filled once, while Enter is pressed again until the field is empty. The short timeout of 100
  // ms lets many tries fit into the 30 seconds.
  await composer(page).fill(text);
  await expect(async () => {
    await composer(page).press('Enter');
    await expect(composer(page)).toHaveValue('', { timeout: 100 });
  }).toPass({ timeout: 30_000 });
}

test('two windows whose agents die in the middle of an answer are back at once', async () => {
  const key = 'sk-of-another-provider';
  const application = await startApplication({ env: { OPENAI_API_KEY: key } });
  try {
    const { page } = application;
    await signIn(application, page);
    const second = await application.nextWindow(() =>
      application.startBeside('orvane://new-session?prompt=hello'),
    );
    const windows = [page, second];
    for (const window of windows) await send(window, '演示指令：慢');
    const sentence = '这段演示文字慢慢地写出来，用来试停止和插话。';
    // Three sentences show that both answers are under way, so the agents are replaced in the
    // middle and not before the first word.
    for (const window of windows) await expect(said(window, sentence.repeat(3))).toBeVisible();

    await replaceAgents(application);
    for (const window of windows) {
      await send(window, '12 * 12');
      await expect(said(window, '144')).toBeVisible();
      // The broken answer must stay in the chat beside the new one.
      await expect(said(window, sentence)).toBeVisible();
    }

    const secret = await page.evaluate(() => window.desktopBridge.getSecretKey());
    expect(placesOf(application, [secret ?? ''])).toEqual([]);
    // The core was started with it, and the agent may use that provider.
    expect(placesOf(application, [key])).toEqual([
      'environment of nimbrel.mjs',
      'environment of start.js',
    ]);
  } finally {
    await application.stop();
  }
});

test('a computer that wakes up goes on with its task and keeps a half-filled form', async () => {
  // The core knows by the jump of this clock that the computer has slept.
  const sleep = `process.on('SIGUSR2', () => {
    const { now } = Date;
    Date.now = () => now() + 3_600_000;
  });`;
  // Encoded because NODE_OPTIONS is split at spaces, which the script contains.
  const preload = `data:text/javascript,${encodeURIComponent(sleep)}`;
  const application = await startApplication({ env: { NODE_OPTIONS: `--import ${preload}` } });
  const { page, folder } = application;
  // The promise is wrapped in an object because evaluateHandle waits for a promise that it gets
  // back. A bare one would block here until the event, before the signal for it is sent.
  const wake = async () => {
    // The page listens before the clock jumps.
    const woken = await page.evaluateHandle(() => ({
      told: new Promise<void>((resolve) =>
        window.desktopBridge.on('system-resume', () => resolve()),
      ),
    }));
    // Each signal takes the clock as it stands and adds an hour, so after the second wake it is
    // two hours ahead.
    application.process.kill('SIGUSR2');
    await woken.evaluate(({ told }) => told);
  };
  try {
    await signIn(application, page);
    await send(page, '用表单问我');
    const form = page.getByRole('region', { name: '这是一张演示表单，请填写。' });
    const field = form.getByRole('textbox').first();
    await field.fill('写了一半');
    await wake();
    await expect(field).toHaveValue('写了一半');
    await form.getByRole('button', { name: '提交' }).click();
    await expect(said(page, '写了一半')).toBeVisible();

    // The command loops until this file exists, so the test decides when it ends and can put the
    // wake in the middle.
    const end = join(folder, 'end');
    await send(page, `运行 \`until test -e ${end}; do sleep 0.1; done; echo over\``);
    await page.getByRole('button', { name: '允许执行' }).click();
    await expect(page.getByText('正在运行命令')).toBeVisible();
    await wake();
    writeFileSync(end, '');
    await expect(said(page, '结果是：「over」')).toBeVisible();
    await expect(page.getByText('未收到完整回答')).toBeHidden();
  } finally {
    await application.stop();
  }
});
