/*
 * Takes a local model through its whole life in the running application: search, refused download,
 * cancelled and resumed download, chat, engine crash, unloading and deletion. A double of the
 * model hub serves the files, and its address reaches the application through HF_ENDPOINT. The
 * single test is one chain in which each stage builds on the state left by the one before, so
 * stages cannot be reordered freely. The helpers read `page` when they are called, so they work
 * only once the test has assigned it.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Locator, type Page, test } from '@playwright/test';
import { createDemoHub } from '../../standins/services/modelHub/demoModels.ts';
import { startDouble } from '../../standins/services/services.ts';
import {
  type Application,
  chooseInAccountMenu,
  press,
  send,
  signIn,
  startApplication,
} from './application.ts';
import { findProcesses } from './processes.ts';

// The engine answers while many other tests keep the processor busy.
test.setTimeout(300_000);

let application: Application;
let page: Page;
const ends: (() => Promise<void>)[] = [];

test.afterEach(async () => {
  await application.stop();
  // Emptying the list while reading it keeps a stop function from being called again by a later
  // run of this hook.
  await Promise.all(ends.splice(0).map((end) => end()));
});

const button = (name: string | RegExp): Locator => page.getByRole('button', { name }).visible();
/**
 * The same words may stand in several visible paragraphs, and a strict locator would then fail, so
 * the newest one is taken.
 */
const paragraph = (text: string): Locator =>
  page.getByRole('paragraph').filter({ hasText: text, visible: true }).last();

async function openModels(): Promise<void> {
  await chooseInAccountMenu(page, '设置');
  await page.getByRole('tab', { name: '本地推理' }).click();
}

test('a model is found, downloaded over a broken connection, answers, and leaves again', async () => {
  const { double: hub, address, stop } = await startDouble(await createDemoHub());
  ends.push(stop);
  application = await startApplication({ env: { HF_ENDPOINT: address } });
  page = application.page;
  await signIn(application, page);
  await openModels();
  await expect(page.getByText('没有可用的模型')).toBeVisible();

  await page.getByRole('textbox', { name: '搜索本地模型…' }).fill('chat');
  await press(page, button(/tiny-chat-GGUF/));
  await button('下载 Q8_0').click();
  await expect(page.getByRole('alert').filter({ hasText: '磁盘空间不足' })).toBeVisible();
  await button('移除').click();

  // The first try is cancelled long before its end, the second one loses its connection on the way.
  hub.delivery = { pieceBytes: 1_000, pauseMs: 120 };
  await button('下载 Q4_K_M').click();
  await expect(page.getByRole('progressbar')).toBeVisible();
  await button(/^取消下载/).click();
  await expect(page.getByText('下载已取消')).toBeVisible();
  // Forgets the fetches of the cancelled try, so that the check of the start positions below sees
  // those of the retry alone.
  hub.fetched.length = 0;
  // At 30,000 bytes a piece, the connection breaks after about three pieces, which leaves
  // something to resume from.
  hub.delivery = { pieceBytes: 30_000, pauseMs: 60, breakAfterBytes: 90_000 };
  await button('重试').click();
  const chosen = page.getByRole('radio', { name: /tiny-chat-GGUF:Q4_K_M/ });
  await expect(chosen).toBeChecked({ timeout: 30_000 });
  // The retry starts at byte 0, which gives false, and the fetch after the break starts further
  // on, which gives true. A download that began anew after the break would give [false, false].
  expect(hub.fetched.map(({ start }) => start > 0)).toEqual([false, true]);

  // The smallest of all models only loses time to more threads.
  await button(/^模型设置/).click();
  await page.getByRole('spinbutton', { name: '线程数' }).fill('1');
  await page.keyboard.press('Escape');
  await page.goBack();
  await hub.stop?.();

  await send(page, '你好');
  await expect(paragraph('你好，我是在这台电脑上运行的小模型。')).toBeVisible({ timeout: 60_000 });
  const documents = join(application.folder, 'Documents');
  const folders = readdirSync(documents, { encoding: 'utf8', recursive: true });
  // A task folder ends in a UUID: 8 hex digits, a hyphen and 27 more digits or hyphens, 36
  // characters in all. Without a match the empty name makes the diary land in Documents itself.
  const task = folders.find((name) => /[\da-f]{8}-[\da-f-]{27}$/.test(name)) ?? '';
  writeFileSync(join(documents, task, 'diary.txt'), 'Rain.');
  await send(page, '看看文件夹');
  await button('允许执行').click({ timeout: 60_000 });
  await expect(paragraph('文件夹里有一篇日记。')).toBeVisible({ timeout: 60_000 });
  await send(page, '数星星');
  // Seeing part of the answer proves that the engine has begun to reply before it is killed.
  await expect(paragraph('又一颗，又一颗，')).toBeVisible({ timeout: 60_000 });

  // A crash is told, and the next message is answered.
  const [engine] = findProcesses(application, 'nimbrel.mjs').toReversed();
  // SIGKILL cannot be caught, so the engine has no chance to say goodbye. If no process was found,
  // `engine` is undefined and this call throws.
  process.kill(engine!, 'SIGKILL');
  await expect(page.getByText('本机引擎意外退出了').visible()).toBeVisible();
  await send(page, '晚安');
  await expect(paragraph('好梦。')).toBeVisible({ timeout: 60_000 });

  await openModels();
  await button(/^从内存中卸载/).click();
  await expect(page.getByText('已加载到内存')).toBeHidden();
  await button(/^删除/).click();
  await button('确定').click();
  // A locator searches again at each use, so the one that was checked after the download now
  // proves that the model is gone.
  await expect(chosen).toBeHidden();
});
