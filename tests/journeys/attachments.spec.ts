import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, type Page, test } from '@playwright/test';
import JSZip from 'jszip';
import { CHINESE_FONT, smallPdf } from '../smallPdf.ts';
import { type Application, signIn, startApplication } from './application.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

async function wordFile(text: string): Promise<Buffer> {
  const zip = new JSZip();
  const paragraphs = text.split('\n').map((line) => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`);
  zip.file('word/document.xml', `<w:d xmlns:w="urn:w">${paragraphs.join('')}</w:d>`);
  return zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}

/** Drops files of this computer, as the user does with the mouse. */
async function drop(page: Page, files: string[]): Promise<void> {
  const input = await page.context().newCDPSession(page);
  const box = await page.getByRole('textbox', { name: '消息' }).boundingBox();
  const place = { x: (box?.x ?? 0) + 50, y: (box?.y ?? 0) + 10 };
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', { type, ...place, data });
  }
}

/** The attached files as they stand in the messages that the agent has stored. */
function filesTheAgentGot(): unknown[] {
  const path = join(application.folder, 'config/Orvane/agent/data/sessions/sessions.db');
  const database = new DatabaseSync(path, { readOnly: true });
  const rows = database.prepare("SELECT parts FROM messages WHERE role = 'user'").all();
  database.close();
  const texts = rows.flatMap(({ parts }) => JSON.parse(String(parts)) as { text?: string }[]);
  const sections = texts.flatMap(({ text = '' }) =>
    Array.from(text.matchAll(/^(\{.*\})<\/orvane-file-v1>$/gm), ([, record]) => record ?? ''),
  );
  return sections.map((record) => JSON.parse(record) as unknown);
}

test('the agent gets exactly the text of attached files, and the chips show it', async () => {
  const { page, folder } = application;
  const content = 'BT /F1 12 Tf 72 700 Td <C0FBC8F3B1ED> Tj ET';
  writeFileSync(join(folder, '利润表.pdf'), smallPdf(content, { font: CHINESE_FONT }));
  writeFileSync(join(folder, '素材.zip'), 'PK');
  const text = '静安店 <b>36.4%</b>\n\n徐汇店'.replace('<b>', '&lt;b&gt;').replace('</b>', '');

  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: '添加', exact: true }).click();
  await page.getByRole('button', { name: '添加文件' }).click();
  await page.getByRole('button', { name: '本地文件' }).click();
  const buffer = await wordFile(text);
  await (await chooser).setFiles({ name: '周报.docx', mimeType: '', buffer });
  await drop(page, [join(folder, '利润表.pdf'), join(folder, '素材.zip')]);
  await expect(page.getByRole('button', { name: /^移除/ })).toHaveCount(3);

  await page.getByRole('textbox', { name: '消息' }).fill('比一比');
  await page.keyboard.press('Enter');
  await page.getByTitle('查看已发送的正文 · 周报.docx').click();
  const sent = '静安店 <b>36.4%\n\n徐汇店';
  await expect(page.getByRole('dialog').locator('pre')).toHaveText(sent, { useInnerText: true });
  expect(filesTheAgentGot()).toEqual([
    { name: '周报.docx', text: sent },
    { name: '利润表.pdf', text: '利润表' },
    { name: '素材.zip', path: join(folder, '素材.zip') },
  ]);
});
