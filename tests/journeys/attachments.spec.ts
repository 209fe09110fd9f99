import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from '@playwright/test';
import JSZip from 'jszip';
import { CHINESE_FONT, smallPdf } from '../smallPdf.ts';
import { type Application, signIn, startApplication } from './application.ts';
import { dropFiles } from './dropFiles.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

const LOGO = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><circle r="9"/></svg>';

async function wordFile(text: string): Promise<Buffer> {
  const zip = new JSZip();
  const paragraphs = text.split('\n').map((line) => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`);
  zip.file('word/document.xml', `<w:d xmlns:w="urn:w">${paragraphs.join('')}</w:d>`);
  return zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
}

async function slidesFile(text: string): Promise<number[]> {
  const zip = new JSZip();
  zip.file('ppt/presentation.xml', '<d xmlns:r="urn:r"><sldId id="256" r:id="a"/></d>');
  zip.file(
    'ppt/_rels/presentation.xml.rels',
    '<d><Relationship Id="a" Target="slides/a.xml"/></d>',
  );
  zip.file('ppt/slides/a.xml', `<sld><p><t>${text}</t></p></sld>`);
  return zip.generateAsync({ type: 'array' });
}

interface StoredPart {
  type: string;
  text?: string;
  _meta?: { path?: string };
}

/** What the agent has stored of the files: their records, and where each picture lies. */
function filesTheAgentGot(): unknown[] {
  const path = join(application.folder, 'config/Orvane/agent/data/sessions/sessions.db');
  const database = new DatabaseSync(path, { readOnly: true });
  const rows = database.prepare("SELECT parts FROM messages WHERE role = 'user'").all();
  database.close();
  const parts = rows.flatMap((row) => JSON.parse(String(row['parts'])) as StoredPart[]);
  return parts.flatMap(({ type, text = '', _meta }) => {
    if (type === 'image') return [_meta?.path];
    const records = text.matchAll(/^(\{.*\})<\/orvane-file-v1>$/gm);
    return Array.from(records, ([, record = '']): unknown => JSON.parse(record));
  });
}

test('the agent gets exactly what the attached files say, also after an edit and a restart', async () => {
  const { page, folder } = application;
  const content = 'BT /F1 12 Tf 72 700 Td <C0FBC8F3B1ED> Tj ET';
  writeFileSync(join(folder, '利润表.pdf'), smallPdf(content, { font: CHINESE_FONT }));
  writeFileSync(join(folder, '素材.zip'), 'PK');
  writeFileSync(join(folder, '标志.svg'), LOGO);

  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: '添加', exact: true }).click();
  await page.getByRole('button', { name: '添加文件' }).click();
  await page.getByRole('button', { name: '本地文件' }).click();
  const buffer = await wordFile('静安店 &lt;b>36.4%\n\n徐汇店');
  await (await chooser).setFiles({ name: '周报.docx', mimeType: '', buffer });
  await page.getByRole('textbox', { name: '消息' }).evaluate(
    (textBox, bytes) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([new Uint8Array(bytes)], '汇报.pptx'));
      textBox.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    },
    await slidesFile('下周安排'),
  );
  const dropped = ['利润表.pdf', '素材.zip', '标志.svg'].map((name) => join(folder, name));
  await dropFiles(page, dropped);
  const shelf = page.getByRole('region', { name: '本轮附件' });
  await expect(shelf.getByRole('button', { name: /^移除/ })).toHaveCount(5);
  await page.reload();
  await expect(shelf.getByRole('button', { name: /^移除/ })).toHaveCount(5);

  await page.getByRole('textbox', { name: '消息' }).fill('比一比');
  await page.keyboard.press('Enter');
  await page.getByTitle('查看已发送的正文 · 周报.docx').click();
  const text = '静安店 <b>36.4%\n\n徐汇店';
  await expect(page.getByRole('dialog').locator('pre')).toHaveText(text, { useInnerText: true });
  const sent = [
    { name: '周报.docx', text },
    { name: '汇报.pptx', text: '第 1 页\n下周安排' },
    { name: '利润表.pdf', text: '利润表', path: join(folder, '利润表.pdf') },
    { name: '素材.zip', path: join(folder, '素材.zip') },
    join(folder, '标志.svg'),
  ];
  // The window shows the message before the agent has it.
  await expect.poll(filesTheAgentGot).toEqual(sent);

  await page.keyboard.press('Escape');
  await page.getByText('比一比').last().hover();
  await page.getByRole('button', { name: /^编辑消息/ }).click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('再');
  await page.getByRole('button', { name: '原地编辑' }).click();
  await expect(page.getByText('再比一比')).toBeVisible();
  await expect.poll(filesTheAgentGot).toEqual(sent);

  await application.restart();
  await application.page.getByRole('button', { name: '比一比', exact: true }).click();
  await application.page.getByTitle('查看已发送的正文 · 利润表.pdf').click();
  await expect(application.page.getByRole('dialog').locator('pre')).toHaveText('利润表');
});
