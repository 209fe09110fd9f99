import { expect, type Page, test } from '@playwright/test';
import { CHINESE_FONT, smallPdf } from '../smallPdf.ts';
import { send, signIn, startApplication } from './application.ts';
import { shownChat, sidePanel, startWorkspaceChat } from './workspaceChat.ts';

const press = (page: Page, name: string) => page.getByRole('button', { name }).click();
const delivered = (page: Page) =>
  shownChat(page)
    .getByRole('region', { name: '本轮产物' })
    .getByRole('button', { name: /^打开 / });

test('a starter leads to a presentation that is approved, listed and opened', async () => {
  const application = await startApplication();
  try {
    const { page } = application;
    await signIn(application, page);
    await press(page, '制作PPT');
    const textBox = page.getByRole('textbox', { name: '消息', exact: true });
    await expect(textBox).toHaveValue(/主题是：$/);
    await send(page, `${await textBox.inputValue()}季度回顾。收入：七月 390，八月 420`);
    await expect(page.getByText('生成演示文稿需要确认')).toBeVisible();
    await press(page, '允许执行');
    await expect(delivered(page)).toHaveText([/季度回顾.pptx演示文稿/]);
    // Listed once: it has no lines that could be compared.
    await expect(page.getByText('已变更 1 个文件')).toHaveCount(0);
    await expect(sidePanel(page).getByRole('heading', { name: '季度回顾' })).toBeVisible();

    await send(page, '制作PPT：季度回顾');
    await expect(page.getByText('已有同名文件，将另存为：季度回顾 (2).pptx')).toBeVisible();
    await press(page, '允许执行');
    await expect(delivered(page).last()).toContainText('季度回顾 (2).pptx');
  } finally {
    await application.stop();
  }
});

test('made and changed files are delivered though the answer names none', async () => {
  const chat = await startWorkspaceChat();
  try {
    const { page } = chat.application;
    chat.write(
      '旧稿.pdf',
      smallPdf('BT /F1 12 Tf 50 700 Td <D6D0CEC4> Tj ET', { font: CHINESE_FONT }),
    );
    const sheet = { name: '收入', columns: [{ header: '金额' }], rows: [[320], ['=A2*2']] };
    const calls = [
      ['computercontroller__read_document', { path: '旧稿.pdf' }],
      ['orvane-office__create_document', { path: '周报.docx', markdown: '# 周报' }],
      ['orvane-office__create_workbook', { path: '收入.xlsx', sheets: [sheet] }],
      ['computercontroller__set_cells', { path: '收入.xlsx', cells: [{ cell: 'A2', value: 444 }] }],
    ] as const;
    chat.model.replies.push(...calls.map(([name, input]) => ({ call: { name, input } })), {
      text: '好了。',
    });
    await send(page, '整理一下');
    await press(page, '允许读取');
    for (const title of ['生成 Word 文档', '生成 Excel 表格']) {
      await expect(page.getByText(`${title}需要确认`)).toBeVisible();
      await press(page, '允许执行');
    }
    await press(page, '允许编辑');
    await expect(delivered(page)).toHaveText([/周报.docx/, /收入.xlsx/]);
    expect(JSON.stringify(chat.model.questions.at(-1))).toContain('中文');

    await page.reload();
    // The conversation comes in pieces.
    await expect(delivered(page)).toHaveText([/周报.docx/, /收入.xlsx/]);
    await delivered(page).last().click();
    await expect(sidePanel(page).getByRole('cell', { name: '888' })).toBeVisible();
  } finally {
    await chat.stop();
  }
});
