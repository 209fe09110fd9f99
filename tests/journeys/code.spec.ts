/*
 * Follows one source file through a single chat: the agent edits it, the panel checks, saves and
 * quotes it, and the disk changes underneath. The steps build on each other and cannot be
 * reordered, for each one starts from the text, cursor and unsaved edits that the one before left
 * in the editor.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from '@playwright/test';
import { send } from './application.ts';
import { shownChat, sidePanel, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;

test.beforeEach(async () => {
  chat = await startWorkspaceChat();
});
test.afterEach(() => chat.stop());

/**
 * Puts a byte order mark in front and ends each line, the last one too, with CRLF: 'a', 'b'
 * becomes mark, a, CRLF, b, CRLF.
 */
const asWindowsFile = (...lines: string[]) => `\uFEFF${lines.join('\r\n')}\r\n`;

test('a change is reviewed, and its file checked, mended, saved and quoted', async () => {
  test.slow();
  const { page } = chat.application;
  const panel = sidePanel(page);
  const button = (name: string | RegExp) => panel.getByRole('button', { name, exact: true });
  const line = (text: string) => panel.locator('.view-line:visible', { hasText: text });
  const note = panel.getByRole('status');
  const start = ['// 连接 😀', 'const password = "hunter2";'];
  const path = chat.write('src/连接.ts', asWindowsFile(...start, 'const port = 80;'));

  await test.step('the review shows what the agent changed', async () => {
    const input = { path: 'src/连接.ts', before: '= 80;', after: '= (443;' };
    chat.model.replies.push({ call: { name: 'developer__edit', input } }, { text: '改好了。' });
    await send(page, '改用 443');
    await page.getByRole('button', { name: '允许编辑' }).click();
    const changes = shownChat(page).getByRole('region', { name: '本轮文件变更' });
    await changes.getByRole('button', { name: '查看变更', exact: true }).click();
    await button('切换为左右对比').click();
    // A list of one demands exactly one line on the left: of the three lines only the changed one
    // is shown.
    await expect(panel.locator('.original .view-line')).toHaveText(['const port = 80;']);
    await expect(panel.locator('.modified .char-insert')).not.toHaveCount(0);
    await button('打开 src/连接.ts').click();
  });

  await test.step('the pack finds the error', async () => {
    await button(/^安装语法检查 · \d+ KB$/).click();
    await button('检查语法').click();
    await expect(note).toHaveText(/^发现 1 项 · 第 3 行 Unexpected token/);
    await panel.locator('.squiggly-error').hover({ force: true });
    await expect(page.getByRole('tooltip').filter({ hasText: '脚本与 Vue' })).toBeVisible();
  });

  await test.step('the mended file keeps its mark and its line ends', async () => {
    await line('port').click();
    await page.keyboard.press('End');
    // One step back from the end stands before the semicolon, so the typed bracket gives `(443);`.
    await page.keyboard.press('ArrowLeft');
    await page.keyboard.type(')');
    await page.keyboard.press('End');
    await page.keyboard.type('\n// ');
    await page.keyboard.insertText('已改');
    await expect(panel.locator('.squiggly-error')).toBeHidden();
    await expect(panel.getByText('•')).toBeVisible();
    await page.keyboard.press('Control+s');
    await expect(note).toHaveText('已保存');
    // Read as text, the file still has its mark, so this equality covers it. The line break was
    // typed as a bare line feed and must be saved as CRLF like the others.
    const mended = asWindowsFile(...start, 'const port = (443);', '// 已改');
    expect(readFileSync(path, 'utf8')).toBe(mended);
    await button('检查语法').click();
    await expect(note).toHaveText('未发现语法问题');
  });

  await test.step('a file that changed on the disk is not overwritten', async () => {
    chat.write('src/连接.ts', '// theirs');
    // The cursor still stands behind 已改, so the editor now holds 已改! while the disk holds other
    // text. Saving must leave both as they are.
    await page.keyboard.type('!');
    await button('保存').click();
    await expect(note).toHaveText('磁盘文件有改动，未覆盖。请复制编辑内容后重新读取。');
    expect(readFileSync(path, 'utf8')).toBe('// theirs');
    await expect(line('已改!')).toBeVisible();
  });

  await test.step('whole lines are quoted without the password', async () => {
    for (const key of ['Control+Home', 'ArrowDown', 'Shift+ArrowDown', 'Shift+ArrowDown']) {
      await page.keyboard.press(key);
    }
    await button('引用选区').click();
    const quoted = [
      'src/连接.ts L2–3',
      '```typescript',
      'const password = •••;',
      'const port = (443);',
      '',
      '```',
    ];
    await expect(shownChat(page).getByRole('textbox', { name: '消息', exact: true })).toHaveValue(
      `${quoted.map((text) => `> ${text}`).join('\n')}\n\n`,
    );
  });

  await test.step('the file on the disk is read again, once the edits are given up', async () => {
    // With unsaved edits the panel asks first. The second reading further down has none to lose
    // and goes through without a question.
    await button('重新读取').click();
    await page.getByRole('button', { name: '放弃修改' }).click();
    await expect(line('// theirs')).toBeVisible();
    await expect(panel.getByText('•')).toBeHidden();
    chat.write('src/连接.ts', '// theirs again');
    await button('重新读取').click();
    await expect(line('// theirs again')).toBeVisible();
  });
});
