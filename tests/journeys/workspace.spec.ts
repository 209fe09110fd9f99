import {
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { officeFile } from '../officeFiles.ts';
import { CHINESE_FONT, smallPdf } from '../smallPdf.ts';
import { accountButton, send } from './application.ts';
import { shownChat, sidePanel, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;

test.beforeEach(async () => {
  chat = await startWorkspaceChat();
});
test.afterEach(() => chat.stop());

const panel = () => sidePanel(chat.application.page);
const press = (name: string) => panel().getByRole('button', { name, exact: true }).click();
const tabs = () => panel().locator('.ov-preview-tab');
const picture = readFileSync(join(import.meta.dirname, '../../src/images/icon.png'));

const chooseInMenu = (name: string) =>
  chat.application.page.getByRole('menuitem', { name, exact: true }).click();

test('a file that an answer names opens beside the chat and follows the disk', async () => {
  const path = chat.write('docs/说明.md', '# 第 38 周\n\n毛利率**下降**。');
  await chat.openFile('docs/说明.md');
  await expect(panel().getByRole('heading', { name: '第 38 周' })).toBeVisible();

  chat.write('docs/说明.md', '# 第 39 周');
  await press('重新读取');
  await expect(panel().getByRole('heading', { name: '第 39 周' })).toBeVisible();

  chat.write('docs/说明.md', '# 第 40 周');
  // As when the user comes back from another program.
  await chat.application.page.evaluate(() => dispatchEvent(new Event('focus')));
  await expect(panel().getByRole('heading', { name: '第 40 周' })).toBeVisible();

  rmSync(path);
  await press('重新读取');
  await expect(panel().getByRole('alert')).toHaveText('该文件已被移动或删除。');
  await press('关闭 说明.md');
  await expect(panel()).toBeHidden();
  await expect(chat.application.page.getByRole('button', { name: '文件与浏览器' })).toBeFocused();
});

test('a file that another program changes keeps its text until the user leaves it', async () => {
  const { page } = chat.application;
  const line = panel().locator('.view-line');
  const change = async (text: string) => {
    await line.click();
    chat.write('a.py', text);
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.waitForTimeout(500);
  };
  chat.write('a.py', 'port = 80');
  await chat.openFile('a.py');
  await change('port = 81');
  await expect(line).toHaveText('port = 80');
  await page.getByRole('textbox', { name: '消息', exact: true }).click();
  await expect(line).toHaveText('port = 81');

  await change('port = 82');
  await page.keyboard.press('End');
  await page.keyboard.type('80');
  await expect(line).toHaveText('port = 8180');
});

test('a command of the agent that changes the open file is seen at once', async () => {
  const { page } = chat.application;
  chat.write('a.py', 'port = 80');
  await chat.openFile('a.py');
  const command = 'printf "port = 81" > a.py';
  chat.model.replies.push(
    { call: { name: 'developer__shell', input: { command } } },
    { text: '好了。' },
  );
  await send(page, '换个端口');
  await page.getByRole('button', { name: '允许' }).first().click();
  await expect(panel().locator('.view-line')).toHaveText('port = 81');
});

test('in a small window the sidebar gives way to the panel, and comes back', async () => {
  const { page } = chat.application;
  await page.setViewportSize({ width: 960, height: 640 });
  await chat.openFile('说明.md');
  await expect(accountButton(page)).not.toBeInViewport();
  await press('收起右侧面板');
  await expect(accountButton(page)).toBeInViewport();

  await page.getByRole('button', { name: '文件与浏览器' }).click();
  await expect(accountButton(page)).not.toBeInViewport();
  await page.reload();
  await expect(accountButton(page)).toBeInViewport();
});

test('what a run delivers is listed and opens once; the menu copies and attaches it', async () => {
  const { page, folder } = chat.application;
  chat.write('说明.docx', 'Word');
  chat.write('对比.xlsx', 'Excel');
  chat.write('图表.png', picture);
  chat.model.replies.push(
    { call: { name: 'developer__write', input: { path: '口径.md', content: '# 口径' } } },
    { text: '见 [说明](说明.docx)、[对比](对比.xlsx)、[图表](图表.png) 和 [草稿](没有.pdf)。' },
  );
  await send(page, '写一份周报');
  await page.getByRole('button', { name: '允许编辑' }).click();
  await expect(tabs()).toHaveText(['口径.md', '对比.xlsx', '说明.docx']);
  await expect(tabs().last()).toHaveAttribute('aria-current');
  const strip = shownChat(page).getByRole('region', { name: '本轮产物' });
  const cards = strip.getByRole('button', { name: /^打开 / });
  await expect(cards).toHaveText([/说明.docxWord · 本地 · 4 B/, /对比.xlsx表格/]);
  await expect(strip.getByRole('button', { name: '查看所有产物 (4)' })).toBeVisible();
  await strip.getByTitle('在右侧查看图片').click();
  await expect(panel().getByRole('img', { name: '图表.png' })).toBeVisible();

  await cards.last().click({ button: 'right' });
  const copy = join(folder, '副本.xlsx');
  await chat.choosePath(() => chooseInMenu('下载副本…'), copy);
  await expect.poll(() => existsSync(copy) && readFileSync(copy, 'utf8')).toBe('Excel');
  await tabs().last().click({ button: 'right' });
  await chooseInMenu('添加到对话');
  await expect(shownChat(page).locator('.ov-dock').getByTitle('图表.png')).toBeVisible();

  await page.reload();
  await expect(cards.first()).toContainText('本地 · 4 B');
  await expect(panel()).toBeHidden();
});

test('an answer that names files leaves the panel to whoever works or has folded it', async () => {
  const { page } = chat.application;
  const answerWith = async (text: string) => {
    const turns = shownChat(page).getByRole('article');
    // Until the answer begins, the last turn is the one before.
    const turn = turns.nth(await turns.count());
    chat.model.replies.push({ text });
    await send(page, '文件在哪里？');
    await expect(turn.getByRole('region', { name: '本轮产物' })).toContainText('本地');
  };
  chat.write('slides.pptx', await officeFile('pptx'));
  chat.write('说明.md', '原文');
  chat.write('新的.md', '新的');
  await answerWith('见 [幻灯片](slides.pptx)。');
  await press('下一页');
  // What has not changed is not read again, even for somebody who writes a message.
  await answerWith('还是 [幻灯片](slides.pptx)。');
  await page.waitForTimeout(500);
  await expect(panel().getByText(/^2 \/ \d$/)).toBeVisible();

  await chat.openFile('说明.md');
  await press('编辑');
  const editor = panel().getByRole('textbox', { name: '编辑正文' });
  await editor.press('Control+End');
  const end = Promise.withResolvers<void>();
  chat.model.replies.push({
    text: '见 [新的](新的.md) 和 [说明](说明.md)。',
    endsWith: end.promise,
  });
  await send(page, '还有呢？');
  await editor.focus();
  const typing = page.keyboard.type('0123456789'.repeat(3), { delay: 60 });
  end.resolve();
  await typing;
  await expect(tabs()).toHaveText([/slides.pptx/, /说明.md/, /新的.md/]);
  await expect(editor).toHaveValue(`原文${'0123456789'.repeat(3)}`);
  await page.keyboard.press('Control+s');
  await expect(panel().getByText('已保存')).toBeVisible();

  await press('收起右侧面板');
  await answerWith('见 [新的](新的.md)。');
  await expect(panel()).toBeHidden();
  await page.getByRole('button', { name: '文件与浏览器' }).click();
  await expect(tabs().nth(1)).toHaveAttribute('aria-current');
});

test('a Chinese PDF that brings no font of its own can be read', async () => {
  chat.write(
    '利润表.pdf',
    smallPdf('BT /F1 150 Tf 72 400 Td <C0FBC8F3B1ED> Tj ET', { font: CHINESE_FONT }),
  );
  await chat.openFile('利润表.pdf');
  const inkShare = (canvas: HTMLCanvasElement) => {
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
    return data.filter((value, index) => index % 4 === 0 && value < 128).length / (data.length / 4);
  };
  const sheet = panel().getByRole('img', { name: 'PDF 第 1 页' });
  await expect
    .poll(async () => Math.abs((await sheet.evaluate(inkShare)) - 0.05))
    .toBeLessThan(0.04);
});

/** The head of a sound file with 48,000 bytes for each second. */
function waveHead(bytes: number): Buffer {
  const head = Buffer.from('RIFF____WAVEfmt ____________________data____');
  for (const [index, value] of [16, 0x1_0001, 48_000, 48_000, 0x8_0001].entries())
    head.writeUInt32LE(value, 16 + index * 4);
  head.writeUInt32LE(bytes + 36, 4);
  head.writeUInt32LE(bytes, 40);
  return head;
}

test('a long recording is streamed, can be wound forward, and pauses with its chat', async () => {
  const bytes = 48_000 * 7_200;
  truncateSync(chat.write('会议.wav', waveHead(bytes)), bytes + 44);
  await chat.openFile('会议.wav');
  await expect(panel().getByText('329.6 MB')).toBeVisible();
  const player = chat.application.page.locator('audio');
  await expect(player).toHaveJSProperty('duration', 7_200);
  await player.evaluate((audio: HTMLAudioElement) => {
    audio.currentTime = 7_000;
    return audio.play();
  });
  await expect
    .poll(() => player.evaluate((audio: HTMLAudioElement) => audio.currentTime))
    .toBeGreaterThan(7_000);
  await chat.openChat('别的任务');
  await expect(player).toHaveJSProperty('paused', true);
});

const tryReading = (page: Page, root: string, parts: string[], name: string) =>
  page.evaluate(
    (file) =>
      window.desktopBridge.composerRead(file.root, file.parts, file.name).then(
        () => 'read',
        (error: Error) => error.message,
      ),
    { root, parts, name },
  );

test('a folder is read once the user has chosen it, and never left by a link', async () => {
  const { application, project } = chat;
  const other = join(application.folder, 'other');
  mkdirSync(other);
  for (const name of ['a.md', 'b.md']) writeFileSync(join(other, name), '# 别处');
  await chat.openFile(join(other, 'a.md'));
  await expect(panel().getByRole('alert')).toContainText('该文件位于当前项目外');
  await chat.choosePath(() => press('选择项目目录'), other);
  await expect(panel().getByRole('heading', { name: '别处' })).toBeVisible();

  symlinkSync(join(other, 'a.md'), join(project, 'link.md'));
  linkSync(join(other, 'b.md'), join(project, 'hard.md'));
  const { page } = application;
  const second = await application.nextWindow(() =>
    page.evaluate(() => window.desktopBridge.createChatWindow()),
  );
  await expect(second.getByRole('textbox', { name: '消息', exact: true })).toBeVisible();
  expect([
    await tryReading(page, project, [], 'link.md'),
    await tryReading(page, project, [], 'hard.md'),
    await tryReading(page, project, ['..'], 'a.md'),
    await tryReading(page, application.folder, ['other'], 'a.md'),
    await tryReading(second, other, [], 'a.md'),
  ]).toEqual(['无法引用此文件', '无法引用此文件', '无效目录', '目录未授权', 'read']);
});
