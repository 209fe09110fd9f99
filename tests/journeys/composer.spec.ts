/*
 * Drives the message box from typing to what the model finally hears, across queued messages,
 * pauses, reloads, crashes and input methods. Each test gets its own application and model server.
 * Tests put replies into the server's queue, hold some of them open with a promise to keep a turn
 * running, and compare the last question with what was written. Agents are frozen or killed, and
 * browser functions slowed, to hit moments that would otherwise pass too quickly.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { type Application, signIn, startApplication } from './application.ts';
import { type ModelServer, startModelServer } from './modelServer.ts';
import { chooseModel, chooseProvider } from './ownProvider.ts';
import { findProcesses, killEverything, replaceAgents } from './processes.ts';

let application: Application;
let provider: ModelServer;
test.beforeEach(async () => {
  [application, provider] = await Promise.all([startApplication(), startModelServer()]);
  await signIn(application, application.page);
});
test.afterEach(() => Promise.all([application.stop(), provider.stop()]));

/** An answer that goes on until it is stopped, however slow the machine is. */
const endless = (text: string) => ({ text, endsWith: new Promise(() => undefined) });

/**
 * The name matches in part, so while a sent message is being edited the box 编辑消息内容 would match as
 * well. Use this only when no such box is open.
 */
const textBox = (page: Page) => page.getByRole('textbox', { name: '消息' });

/**
 * Types behind whatever the box already holds and then sends it. Enter alone would send too early,
 * so lines are parted with Shift+Enter: 'a', 'b' goes out as one message of two lines.
 */
async function write(page: Page, ...lines: string[]): Promise<void> {
  for (const [index, line] of lines.entries()) {
    if (index > 0) await page.keyboard.press('Shift+Enter');
    await textBox(page).pressSequentially(line);
  }
  await page.keyboard.press('Enter');
}

/**
 * Returns without waiting for the page to read the file, which the first test needs in order to
 * write while a file is still unread.
 */
const chooseFile = (page: Page, name: string, text: string) =>
  page
    .locator('input[type=file]')
    .last()
    .setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });

/** Waits until the file is read: nothing is sent before. */
async function attach(page: Page, name: string, text: string): Promise<void> {
  await chooseFile(page, name, text);
  // The button for removing the file is the sign that reading has ended.
  await expect(page.getByTitle(name, { exact: true }).getByTitle('移除文件')).toBeVisible();
}

/** What the user said, as the model read it in the last question; of files only the content. */
function heardByModel(): string[] {
  // Needs at least one question: without any, the empty string is not JSON and parsing throws.
  const { messages } = JSON.parse(provider.questions.at(-1)?.body ?? '') as {
    messages: { role: string; content: string }[];
  };
  // From a file block the tags and the line after the opening tag are dropped, which leaves its
  // JSON line. Splitting at line breaks then gives one entry per line, so a message of two lines
  // with one file yields three entries.
  return messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ content }) =>
      content.replaceAll(/<orvane-file-v1>\n.*\n(.*)<\/orvane-file-v1>/g, '$1').split(/\n+/),
    );
}

test('write on while the agent works: each message arrives once, as it was written', async () => {
  const { page } = application;
  await chooseProvider(page, provider);
  const firstAnswer = Promise.withResolvers<void>();
  // Three replies serve the first three questions. The fourth falls back on the answer that names
  // its model, which is how the change of model shows at the end.
  provider.replies.push(
    { text: '正在看文件', endsWith: firstAnswer.promise },
    endless('听到插话了'),
    endless('接着做第二件'),
  );
  const sendNow = page.getByRole('button', { name: '立即发送排队消息' });
  // With Shift the click ends the turn. A plain click, as in the test of the paused turn, leaves
  // it to be continued.
  const stop = () => page.getByRole('button', { name: '暂停任务' }).click({ modifiers: ['Shift'] });
  await attach(page, '甲.txt', '<一>');
  // Holds back each later read of a file in the page until the returned handle is resolved. The
  // read then goes through `Response`, since `arrayBuffer` of the blob itself is now this function
  // and would call itself without end. 甲.txt was read before and is not affected.
  const reading = await page.evaluateHandle(() => {
    const held = Promise.withResolvers<void>();
    Blob.prototype.arrayBuffer = async function read() {
      await held.promise;
      return new Response(this).arrayBuffer();
    };
    return held;
  });
  await chooseFile(page, '乙.csv', 'a,b');
  // Sent while 乙.csv is still being read, so the message has to wait for it. The model must get
  // the line without its leading blanks, but with `<b>&amp;` letter for letter.
  await write(page, '  慢慢说 <b>&amp;', '第二行');
  await reading.evaluate(({ resolve }) => resolve());
  await expect(page.getByText('正在看文件')).toBeVisible();
  await write(page, '插一句');
  await write(page, '第二件事');
  await sendNow.click();
  // This message joins the running turn; the other one waits until the user wants it.
  await expect(page.getByRole('button', { name: '+1' })).toBeHidden();
  // The running turn can take its next step only when this answer ends. That step brings 插一句 to
  // the model, while 第二件事 stays in the queue.
  firstAnswer.resolve();
  await expect(page.getByText('听到插话了')).toBeVisible();
  expect(heardByModel().at(-1)).toBe('插一句');
  await stop();
  await expect(textBox(page)).toBeFocused();
  await expect(page.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  await sendNow.click();
  await expect(page.getByText('接着做第二件')).toBeVisible();

  // Another model is to go on: it holds from the next message.
  await page.getByRole('button', { name: 'first-model' }).click();
  await page.getByRole('menuitem', { name: '更换模型…' }).click();
  await chooseModel(page, '选择模型', 'second-model', 'second-model');
  await write(page, '最后一句');
  await expect(sendNow).toBeVisible();
  await stop();
  await expect(page.getByText('这里是 second-model。')).toBeVisible();
  expect(heardByModel()).toEqual([
    '慢慢说 <b>&amp;',
    '第二行',
    '{"name":"甲.txt","text":"\\u003c一\\u003e"}',
    '{"name":"乙.csv","text":"a,b"}',
    '插一句',
    '第二件事',
    '最后一句',
  ]);
  // Four questions for the whole journey also show that no message was asked twice.
  const models = provider.questions.map(({ model }) => model);
  expect(models).toEqual(['first-model', 'first-model', 'first-model', 'second-model']);
});

test('nothing is lost with a failure, an agent that dies or a window that is loaded again', async () => {
  const { page, folder } = application;
  const file = (name: string) => page.getByRole('button', { name, exact: true });
  await chooseProvider(page, provider);
  const documents = join(folder, 'Documents');
  rmSync(documents, { recursive: true, force: true });
  // A plain file now stands where the folder was, and the chat cannot be started until it is
  // removed further down.
  writeFileSync(documents, '');
  await attach(page, '甲.txt', '一');
  await write(page, '别丢了我');
  // `write` has pressed Enter already. Pressing it again while the start fails may neither lose
  // the text nor double it.
  await page.keyboard.press('Enter');
  await expect(page.getByText('无法开始对话').first()).toBeVisible();
  // Runs before the page's own scripts at the next load. The observer is called right after the
  // change that brings in the text box, so the flag tells whether the box had the focus from the
  // start; a later check could not tell, and the first keys would be lost unnoticed.
  await page.addInitScript(() => {
    const watcher = new MutationObserver(() => {
      const box = document.querySelector('textarea');
      if (!box) return;
      watcher.disconnect();
      Object.assign(window, { takesFirstKeys: document.activeElement === box });
    });
    watcher.observe(document, { childList: true, subtree: true });
  });
  await page.reload();
  await expect(textBox(page)).toHaveValue('别丢了我');
  expect(await page.evaluate(() => Reflect.get(window, 'takesFirstKeys'))).toBe(true);
  await expect(file('甲.txt')).toBeVisible();
  rmSync(documents);
  // Pressed without a click into the box, so it also relies on the focus that was just checked.
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(/resumeSessionId/);
  await expect(file('甲.txt')).toBeVisible();

  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  const secondAnswer = Promise.withResolvers<void>();
  // The first answer never ends by itself; only the death of its agent gets past it. The second is
  // held open so that the reload falls into a running turn.
  provider.replies.push(endless('正在答第一句'), {
    text: '正在答第二句',
    endsWith: secondAnswer.promise,
  });
  await write(page, '第一句');
  await expect(page.getByText('正在答第一句')).toBeVisible();
  await write(page, '第二句');
  await write(page, '第三句');
  await textBox(page).fill('还没写完');
  await attach(page, '乙.txt', '二');
  // After the kill the queue must go on with 第二句 by itself, while 第三句 still waits.
  for (const agent of findProcesses(application, 'nimbrel.mjs')) process.kill(agent, 'SIGKILL');
  await expect(page.getByText('正在答第二句')).toBeVisible();
  await page.reload();
  await expect(textBox(page)).toHaveValue('还没写完');
  await expect(file('乙.txt')).toBeVisible();
  await expect(page.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  secondAnswer.resolve();
  await page.getByRole('button', { name: '立即发送排队消息' }).click();
  // The last three entries are enough, since 别丢了我 and its file stand before them in the same chat.
  // The order shows that the sentence cut off by the kill is still there, once.
  await expect.poll(() => heardByModel().slice(-3)).toEqual(['第一句', '第二句', '第三句']);
  // The unfinished text and its file belong to the chat they were written in, so a new one starts
  // empty.
  await page.getByRole('button', { name: '新对话' }).click();
  await expect(textBox(page)).toHaveValue('');
  await expect(file('甲.txt')).toBeHidden();
});

test('the first message of a task and the text of a fork outlive a reload right after they were sent', async () => {
  const { page } = application;
  await chooseProvider(page, provider);
  // What a page keeps takes a moment, and until then the message is nowhere else.
  await page.addInitScript(() => {
    // Delays each request for a lock by 300 ms, and with it what the page stores under one. `bind`
    // is needed because the browser's function is called here apart from its object.
    const { locks } = navigator;
    const request = locks.request.bind(locks) as (...args: unknown[]) => Promise<unknown>;
    const requestLate = async (...args: unknown[]) => {
      await new Promise((resolve) => setTimeout(resolve, 300));
      return request(...args);
    };
    locks.request = requestLate as typeof locks.request;
  });
  // An init script takes effect from the next load on.
  await page.reload();

  // Sends something whose prompt never leaves the page, waits until the new chat is open, and
  // reloads. The patch is made with `evaluate`, not as an init script, so the reload removes it
  // and the next prompt gets through.
  async function reloadBeforeArrival(send: () => Promise<void>): Promise<void> {
    const address = page.url();
    await page.evaluate(() => {
      const pass = Reflect.get(WebSocket.prototype, 'send') as (data: unknown) => void;
      WebSocket.prototype.send = function (data) {
        // Everything but the prompt passes, otherwise the chat could not even be created.
        const isPrompt = typeof data === 'string' && data.includes('"session/prompt"');
        if (!isPrompt) pass.call(this, data);
      };
    });
    await send();
    // Waits until neither the address nor the history entry carries the start of the chat any
    // more. Reloading earlier would prove little, as the message could come back from there.
    await page.waitForFunction((before) => {
      const isOpened = location.href !== before && !location.hash.includes('shouldStartAgent');
      return isOpened && !history.state?.usr?.initialMessage;
    }, address);
    await page.reload();
  }
  // Chats that are not shown stay in the document as hidden elements, so the search is limited to
  // the visible one.
  const chat = page.locator('[data-session-id]:not([hidden])');
  const sendNow = page.getByRole('button', { name: '立即发送排队消息' });
  await reloadBeforeArrival(() => write(page, '第一句'));
  await sendNow.click();
  await expect(chat.getByText('这里是 first-model。')).toBeVisible();
  expect(heardByModel()).toEqual(['第一句']);

  await chat.getByRole('paragraph').filter({ hasText: '第一句' }).hover();
  await chat.getByRole('button', { name: '编辑消息：第一句' }).click();
  await chat.getByRole('textbox', { name: '编辑消息内容' }).fill('另一句');
  await reloadBeforeArrival(() => page.keyboard.press('Control+Enter'));
  await sendNow.click();
  await expect(chat.getByText('这里是 first-model。')).toBeVisible();
  // The fork holds the new wording instead of the old one, not after it.
  expect(heardByModel()).toEqual(['另一句']);
  await expect(sendNow).toBeHidden();
});

test('what was not sent outlives the program, in one window, and waits for the user', async () => {
  const { page } = application;
  await chooseProvider(page, provider);
  provider.replies.push(endless('正在答第一句'));
  await write(page, '第一句');
  await expect(page.getByText('正在答第一句')).toBeVisible();
  const sendNow = (window: Page) => window.getByRole('button', { name: '立即发送排队消息' });
  // The running turn would take it with its next step.
  await write(page, '插一句');
  // The message leaves the queue for the running turn, but the endless answer allows no next step.
  // It is thus neither queued nor heard when the page is reloaded.
  await sendNow(page).click();
  await expect(sendNow(page)).toBeHidden();
  // The page before may take its time to go, and only then is there what it has kept.
  await page.addInitScript(() => {
    const { locks } = navigator;
    const request = locks.request.bind(locks) as (...args: unknown[]) => Promise<unknown>;
    const requestLate = async (...args: unknown[]) => {
      await new Promise((resolve) => setTimeout(resolve, 1_000));
      return request(...args);
    };
    locks.request = requestLate as typeof locks.request;
  });
  await page.reload();
  await expect(page.getByText('正在答第一句')).toBeVisible();
  await expect(page.getByText('插一句')).toBeVisible();
  await write(page, '第二句');
  await textBox(page).fill('还没写完');
  await attach(page, '乙.txt', '二');
  await page.getByRole('button', { name: '新对话' }).click();
  // A second unsent text, this one on the home. After the restart each must be back in its own
  // place.
  await textBox(page).fill('另一个任务');
  await page.getByRole('button', { name: '收起导航' }).click();
  // The browser writes down what a page stores only a second later, and a busy one later still.
  await page.waitForTimeout(5_000);
  await killEverything(application);
  await application.restart();

  const again = application.page;
  await again.getByRole('button', { name: '打开导航' }).click();
  await expect(textBox(again)).toHaveValue('另一个任务');
  // Counted before any chat is opened again. The same number further down proves that neither
  // window sent something by itself.
  const asked = provider.questions.length;
  // The navigation repeats the first sentence as the name of the chat, hence the last match for
  // the message itself.
  const chat = async (window: Page) => {
    await window.getByRole('button', { name: '第一句' }).first().click();
    await expect(window.getByText('第一句').last()).toBeVisible();
  };
  await chat(again);
  await expect(textBox(again)).toHaveValue('还没写完');
  await expect(again.getByRole('button', { name: '乙.txt', exact: true })).toBeVisible();
  await expect(again.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  await expect(again.getByText('插一句')).toBeVisible();
  const beside = await application.nextWindow(() =>
    again.evaluate(() => window.desktopBridge.createChatWindow({})),
  );
  // The same chat in a second window gets neither the draft nor the queue, otherwise both windows
  // could send the same message.
  await chat(beside);
  await expect(textBox(beside)).toHaveValue('');
  await expect(sendNow(beside)).toBeHidden();
  expect(provider.questions).toHaveLength(asked);
  // One click per message, and in the order of writing: the one meant for the broken turn comes
  // before the queued one.
  await sendNow(again).click();
  await expect.poll(() => heardByModel().at(-1)).toBe('插一句');
  await sendNow(again).click();
  await expect.poll(() => heardByModel().at(-1)).toBe('第二句');
});

test('a first message that its chat has is not on the home as well after a crash', async () => {
  const { page } = application;
  await chooseProvider(page, provider);
  const agents = findProcesses(application, 'nimbrel.mjs');
  // Stopped agents answer nothing but stay alive, so the chat remains in the making until SIGCONT.
  for (const agent of agents) process.kill(agent, 'SIGSTOP');
  await write(page, '第一句');
  // As long as something is being composed the home stays, and the sent text with it.
  const keyboard = await page.context().newCDPSession(page);
  // The cursor goes behind the three characters of the text.
  const composed = { text: '第二句', selectionStart: 3, selectionEnd: 3 };
  await keyboard.send('Input.imeSetComposition', composed);
  for (const agent of agents) process.kill(agent, 'SIGCONT');
  await expect(page.getByRole('button', { name: '第一句', exact: true })).toBeVisible();
  // The sent text is still in the box, followed by the composed one. After the crash only the
  // second may return here, since the first is in its chat by then.
  await expect(textBox(page).filter({ visible: true })).toHaveValue('第一句第二句');
  // Within this time the browser may not have written down what the page stores.
  await page.waitForTimeout(5_000);
  await killEverything(application);
  await application.restart();
  await expect(textBox(application.page)).toHaveValue('第二句');
});

test('a chat that works goes on, however many others are opened and whatever takes its place', async () => {
  const { page } = application;
  await chooseProvider(page, provider);
  const firstAnswer = Promise.withResolvers<void>();
  provider.replies.push({ text: '正在答第一句', endsWith: firstAnswer.promise });
  const agents = findProcesses(application, 'nimbrel.mjs');
  // Freezes the agents so that there is time to write on the home before the chat opens.
  for (const agent of agents) process.kill(agent, 'SIGSTOP');
  await write(page, '第一句');
  // Still on the home, where the chat is being made and the sent text stands until then.
  await textBox(page).fill('第二');
  await attach(page, '甲.txt', '一');
  for (const agent of agents) process.kill(agent, 'SIGCONT');
  await expect(page.getByText('正在答第一句')).toBeVisible();
  await expect(textBox(page)).toBeFocused();
  // Inserted without a click: focus, cursor, text and file must have moved along from the home
  // into the chat for this to give 第二句.
  await page.keyboard.insertText('句');
  await expect(textBox(page)).toHaveValue('第二句');
  await expect(page.getByRole('button', { name: '甲.txt', exact: true })).toBeVisible();
  // The first answer is still open, so this message waits in the queue of the chat.
  await page.keyboard.press('Enter');
  // Each of the eleven chats finishes its answer before the next is opened. They give the
  // application reason to drop older chats, and the one that still works may not be among those.
  for (let index = 0; index < 11; index++) {
    await page.getByRole('button', { name: '新对话' }).click();
    await write(page, `任务 ${index}`);
    await expect(page.getByText('这里是 first-model。').filter({ visible: true })).toBeVisible();
  }
  await page.evaluate(() => (location.hash = '#/configure-providers'));
  await expect(page.getByRole('heading', { level: 1 })).toBeVisible();
  // Released while a settings page stands in place of the chat. The queued message has to go out
  // although nobody is looking at it.
  firstAnswer.resolve();
  await expect
    .poll(() => heardByModel())
    .toEqual(['第一句', '第二句', '{"name":"甲.txt","text":"一"}']);
  await page.evaluate(() => (location.hash = '#/'));
  await expect(page.getByTitle('正在生成')).toHaveCount(0);
});

test('a paused turn takes no further step; "stop" goes before what waits', async () => {
  const { page } = application;
  await chooseProvider(page, provider);
  const firstAnswer = Promise.withResolvers<void>();
  provider.replies.push({ text: '正在想', endsWith: firstAnswer.promise }, endless('继续了'));
  await write(page, '开始');
  await expect(page.getByText('正在想')).toBeVisible();
  // A plain click pauses: the answer under way may finish, but its turn asks nothing further until
  // it is continued.
  await page.getByRole('button', { name: '暂停任务' }).click();
  await expect(page.getByRole('button', { name: '继续任务' })).toBeVisible();
  await write(page, '插一句');
  await page.getByRole('button', { name: '立即发送排队消息' }).click();
  await expect(page.getByRole('paragraph').filter({ hasText: '插一句' })).toBeVisible();
  firstAnswer.resolve();
  await write(page, '以后再说');
  // Checked after one more message was written, which gives a step taken by mistake some time to
  // show.
  expect(provider.questions).toHaveLength(1);
  await page.getByRole('button', { name: '继续任务' }).click();
  await expect(page.getByText('继续了')).toBeVisible();

  // The running answer is endless, so a reply to this message proves that the turn was ended for
  // it.
  await write(page, 'Stop');
  await expect(page.getByText('这里是 first-model。')).toBeVisible();
  await expect(page.getByRole('img', { name: '队列已暂停' })).toBeVisible();
  // 以后再说 is absent because it still waits in the paused queue, although it was written before
  // Stop.
  expect(heardByModel()).toEqual(['开始', '插一句', 'Stop']);
});

test('a text that was offered does not come back over what the user made of it', async () => {
  // Starting the program a second time with a link opens a window whose box is filled from the
  // link.
  const page = await application.nextWindow(() =>
    application.startBeside('orvane://new-session?prompt=hello'),
  );
  await expect(textBox(page)).toHaveValue('hello');
  await textBox(page).fill('我自己写的');
  // New agents could make the page take up the offered text again, so the box is sent only after
  // they were replaced.
  await replaceAgents(application);
  await page.getByRole('button', { name: '发送', exact: true }).click();
  await expect(page.getByRole('paragraph').filter({ hasText: '我自己写的' })).toBeVisible();
});

test('keys of an input method belong to it', async () => {
  const { page } = application;
  const input = await page.context().newCDPSession(page);
  // Sets the text under composition through the browser's protocol, with the cursor at its end.
  // Ordinary typing would not open a composition.
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  await textBox(page).focus();
  await compose('ni hao');
  // Sent while the composition is open, so Enter may not send the half-written text, nor Escape
  // act on the page.
  for (const key of ['Enter', 'Escape']) {
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key });
  }
  // With Ctrl these walk among the words that an input method offers.
  for (const key of ['n', 'f']) {
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, modifiers: 2 });
  }
  await compose('你好');
  await input.send('Input.insertText', { text: '你好' });
  await expect(textBox(page)).toHaveValue('你好');
  await page.keyboard.press('Enter');
  // The chat that is being made may not break off what is composed meanwhile.
  await compose('xia yi bu');
  // Waits for the chat to appear and then composes on, so the change from home to chat falls in
  // the middle of a composition.
  await expect(page.locator('[data-session-id]')).toHaveCount(1);
  await compose('xia yi bu ne');
  await input.send('Input.insertText', { text: '下一步呢' });
  await expect(page).toHaveURL(/resumeSessionId/);
  await expect(page.getByRole('paragraph').filter({ hasText: /^你好$/ })).toBeVisible();
  await expect(textBox(page)).toHaveValue('下一步呢');
  // A second window would mean that Ctrl+N had reached the application instead of the input
  // method.
  expect(application.windows()).toHaveLength(1);
});

test('earlier inputs come back in place of each other, but not of what was quoted or written', async () => {
  const { page } = application;
  const earlier = () => page.keyboard.press('ControlOrMeta+ArrowUp');
  await chooseProvider(page, provider);
  provider.replies.push({ text: '周二交报告' });
  await write(page, '什么时候交？');
  await expect(page.getByText(/^已处理/)).toBeVisible();
  const answer = page.getByRole('article').getByText('周二交报告');
  // The double click selects a word of the answer, and the button for quoting works on that
  // selection.
  await answer.dblclick({ position: { x: 20, y: 10 } });
  await page.getByRole('button', { name: '添加到消息' }).click();
  await expect(textBox(page)).toBeFocused();
  await earlier();
  // A quote counts as the user's own content, so the box must still hold it, with the empty line
  // after it.
  await expect(textBox(page)).toHaveValue(/^> .+\n\n$/);
  // Typed behind the quote and sent with it, which is why the recalled text is matched only in
  // part below.
  await write(page, '为什么');
  await expect(textBox(page)).toHaveValue('');
  await earlier();
  await expect(textBox(page)).toHaveValue(/为什么/);
  // The box holds a recalled text that was not touched, so the next older one may take its place.
  await earlier();
  await expect(textBox(page)).toHaveValue('什么时候交？');
  // One typed character makes the recalled text the user's own. From here on it must stay.
  await page.keyboard.type('！');
  await earlier();
  await expect(textBox(page)).toHaveValue('什么时候交？！');
});
