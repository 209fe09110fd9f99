import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Locator, test } from '@playwright/test';
import {
  claudeFolder,
  claudeLine,
  codexFolder,
  codexLine,
  openTessaryDatabase,
  tessaryFolder,
  tessaryLine,
  writeLines,
} from '../foreignHistory.ts';
import {
  type Application,
  chooseInAccountMenu,
  press,
  send,
  signIn,
  startApplication,
} from './application.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

const dialog = () => application.page.getByRole('dialog', { name: '迁移会话记录' });
const button = (name: string | RegExp) => dialog().getByRole('button', { name });
const sources = (): Locator => dialog().getByRole('listitem');
const said = (text: string) =>
  application.page.getByRole('paragraph').filter({ hasText: text, visible: true });

test('conversations of other programs come over once and go on as chats', async () => {
  const { page, folder } = application;
  writeLines(join(codexFolder(folder), 'a.jsonl'), [
    codexLine('user', '<environment_context>/home</environment_context>'),
    codexLine('user', '为什么毛利率下降了？'),
    codexLine('assistant', '因为牛奶涨价。'),
  ]);
  writeLines(join(claudeFolder(folder), 'b.jsonl'), [claudeLine('user', '写一份合同')]);
  writeLines(join(tessaryFolder(folder), 'c.jsonl'), [
    tessaryLine('user', '这周谁值班？'),
    tessaryLine('assistant', '小林值班。'),
  ]);
  // The program runs: what it has written last lies beside its database.
  const running = openTessaryDatabase(folder, [{ id: 'c', title: '排班' }]);

  await chooseInAccountMenu(page, '迁移会话记录');
  await expect(sources()).toHaveText(Array.from({ length: 3 }, () => /1 条待迁移$/));
  await press(page, button('一键迁移（3）'));
  await expect(dialog()).toContainText('迁移结束 · 成功 3 条');
  await press(page, button('重新检测'));
  await expect(sources()).toHaveText(Array.from({ length: 3 }, () => /无新增 · 已导入 1 条$/));
  await expect(button('一键迁移（0）')).toBeDisabled();
  running.close();
  await page.keyboard.press('Escape');
  await expect(dialog()).toBeHidden();

  const sessions = page.getByRole('region', { name: '会话', exact: true });
  for (const [name, text] of [
    ['[Codex] 为什么毛利率下降了？', '因为牛奶涨价。'],
    ['[Tessary] 排班', '小林值班。'],
  ] as const) {
    await sessions.getByRole('button', { name, exact: true }).click();
    await expect(said(text)).toBeVisible();
  }
  await send(page, '那下周呢？');
  await expect(said('我是内置演示模型')).toBeVisible();
});

test('a thousand of them can be stopped, and a damaged source is named', async () => {
  const { page, folder } = application;
  for (let index = 0; index < 1_000; index += 1) {
    const path = join(codexFolder(folder), `${index}.jsonl`);
    writeLines(path, [codexLine('user', `问题 ${index}`)]);
  }
  writeLines(join(tessaryFolder(folder), 'c.jsonl'), [tessaryLine('user', '这周谁值班？')]);
  writeFileSync(join(folder, '.tessary', 'tessary.db'), 'damaged'.repeat(1_000));

  await chooseInAccountMenu(page, '迁移会话记录');
  await expect(sources()).toHaveText([/1000 条待迁移$/, /部分记录无法读取$/, /未检测到本地记录$/]);
  await button('一键迁移（1000）').click();
  await expect(dialog()).toContainText(/正在迁移 \d\d+ \/ 1000/);
  await page.keyboard.press('Escape');
  await press(page, button('停止迁移'));
  await expect(dialog()).toContainText('已停止');
  const [, imported] = /成功 (\d+) 条/.exec(await dialog().innerText()) ?? [];
  await press(page, button('重新检测'));
  const rest = 1_000 - Number(imported);
  await expect(sources().first()).toHaveText(`Codex${rest} 条待迁移 · 已导入 ${imported} 条`);
});
