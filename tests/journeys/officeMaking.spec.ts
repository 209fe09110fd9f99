/*
 * Has the application make presentations, documents, workbooks and PDFs, and checks what is
 * delivered in the chat and shown in the side panel. The first test uses the application's own
 * model; the others queue tool calls in a scripted one and grant each permission in the page. The
 * workbook checks read calculated cells from the side panel, so they cover the formulas as well as
 * the files.
 */
import { expect, type Page, test } from '@playwright/test';
import { CHINESE_FONT, smallPdf } from '../smallPdf.ts';
import { send, signIn, startApplication } from './application.ts';
import { shownChat, sidePanel, startWorkspaceChat } from './workspaceChat.ts';

const press = (page: Page, name: string) => page.getByRole('button', { name }).click();
/**
 * Finds the buttons that open the files listed as products of a turn, in the chat that is shown.
 */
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
    // The starter leaves a sentence that ends in 主题是：, and the test completes it, so the text
    // already in the box is sent along.
    await send(page, `${await textBox.inputValue()}季度回顾。收入：七月 390，八月 420`);
    await expect(page.getByText('生成演示文稿需要确认')).toBeVisible();
    await press(page, '允许执行');
    // A list with one pattern also demands that there is exactly one entry.
    await expect(delivered(page)).toHaveText([/季度回顾.pptx演示文稿/]);
    // Listed once: it has no lines that could be compared.
    await expect(page.getByText('已变更 1 个文件')).toHaveCount(0);
    await expect(sidePanel(page).getByRole('heading', { name: '季度回顾' })).toBeVisible();

    // The same title again: the existing file must be kept, and the new one gets a number in its
    // name.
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
    // The text is written as character codes that need the Chinese font to be read. The test later
    // looks for 中文 in what the model was told.
    chat.write(
      '旧稿.pdf',
      smallPdf('BT /F1 12 Tf 50 700 Td <D6D0CEC4> Tj ET', { font: CHINESE_FONT }),
    );
    // The headers take row 1, so 320 lands in A2 and the formula in A3. The last call sets A2 to
    // 444, and A3 must then show 888.
    const sheet = { name: '收入', columns: [{ header: '金额' }], rows: [[320], ['=A2*2']] };
    const calls = [
      ['computercontroller__read_document', { path: '旧稿.pdf' }],
      ['orvane-office__create_document', { path: '周报.docx', markdown: '# 周报' }],
      ['orvane-office__create_workbook', { path: '收入.xlsx', sheets: [sheet] }],
      [
        'orvane-office__arrange_pdf',
        { path: '首页.pdf', parts: [{ path: '旧稿.pdf', pages: '1' }] },
      ],
      ['computercontroller__set_cells', { path: '收入.xlsx', cells: [{ cell: 'A2', value: 444 }] }],
    ] as const;
    // Five calls and a closing text make six replies, one for each request of the turn.
    chat.model.replies.push(...calls.map(([name, input]) => ({ call: { name, input } })), {
      text: '好了。',
    });
    await send(page, '整理一下');
    await press(page, '允许读取');
    // The approvals come in the order of the calls: reading first, these three files next, and the
    // edit last.
    for (const title of ['生成 Word 文档', '生成 Excel 表格', '整理 PDF 页面']) {
      await expect(page.getByText(`${title}需要确认`)).toBeVisible();
      await press(page, '允许执行');
    }
    await press(page, '允许编辑');
    // The PDF that was only read is missing from the list, and the workbook appears once although
    // it was both made and changed.
    await expect(delivered(page)).toHaveText([/周报.docx/, /收入.xlsx/, /首页.pdf/]);
    expect(JSON.stringify(chat.model.questions.at(-1))).toContain('中文');

    await page.reload();
    // The conversation comes in pieces.
    await expect(delivered(page)).toHaveText([/周报.docx/, /收入.xlsx/, /首页.pdf/]);
    await delivered(page).nth(1).click();
    await expect(sidePanel(page).getByRole('cell', { name: '888' })).toBeVisible();
  } finally {
    await chat.stop();
  }
});

test('a timesheet, an invoice and a list that grows count right', async () => {
  const chat = await startWorkspaceChat();
  try {
    const { page } = chat.application;
    // Runs one turn with one tool call. The wish is part of the answer, so each turn waits for its
    // own.
    const ask = async (wish: string, name: string, input: object, allow: string) => {
      const answer = `${wish}：好了。`;
      chat.model.replies.push({ call: { name, input } }, { text: answer });
      await send(page, wish);
      await press(page, allow);
      await expect(page.getByText(answer)).toBeVisible();
    };
    const create = (wish: string, path: string, sheet: object) =>
      ask(wish, 'orvane-office__create_workbook', { path, sheets: [sheet] }, '允许执行');
    const cells = () => sidePanel(page).getByRole('cell');

    // Row 2 has 8:00 hours from 09:00 and is 正常. Row 3 starts at 9:10 and is 迟到. Row 4 has only
    // 7:50, less than 8/24 of a day, and is 缺勤.
    const work = (row: number) => [
      `=C${row}-B${row}`,
      `=IF(D${row}<8/24,"缺勤",IF(B${row}>TIME(9,0,0),"迟到","正常"))`,
    ];
    await create('做十二月的考勤表', '考勤.xlsx', {
      name: '十二月',
      columns: [
        { header: '日期', format: 'yyyy-mm-dd' },
        { header: '上班', format: 'hh:mm' },
        { header: '下班', format: 'hh:mm' },
        { header: '工时', format: 'h:mm' },
        { header: '状态' },
      ],
      rows: [
        ['2026-12-01', '09:00', '17:00', ...work(2)],
        ['2026-12-02', '9:10', '18:10', ...work(3)],
        ['2026-12-03', '8:50', '16:40', ...work(4)],
        ['合计', null, null, '=SUM(D2:D4)', null],
      ],
    });
    await expect(cells().filter({ hasText: /^(正常|迟到|缺勤)$/ })).toHaveText([
      '正常',
      '迟到',
      '缺勤',
    ]);
    // 8:00, 9:00 and 7:50 make 24:50. A clock format would start over after a day and show 0:50,
    // so the total has to be shown as a duration.
    await expect(cells().filter({ hasText: '24:50' })).toBeVisible();

    // The amounts are given as text with separators and a currency sign, and must still count as
    // numbers: 1,280.00 and 3,000 make 4,280.00.
    await create('开一张发票', '发票.xlsx', {
      name: '发票',
      columns: [
        { header: '项目' },
        { header: '金额', format: '#,##0.00' },
        { header: '备注', format: '@' },
      ],
      rows: [
        ['咨询', '1,280.00', ''],
        ['培训', '¥3,000', null],
        ['合计', '=SUM(B2:B3)', ''],
      ],
    });
    await expect(cells().filter({ hasText: '4,280.00' })).toBeVisible();

    // C2 adds up the sales from 1 December on, with a range that reaches far below the rows in
    // use. B4 holds the total, 1000 + 2000 = 3000.
    await create('列出销售', '销售.xlsx', {
      name: '明细',
      columns: [{ header: '日期' }, { header: '金额' }, { header: '十二月' }],
      rows: [
        ['2026-11-28', 1_000, '=SUMIFS(B2:B99,A2:A99,">="&DATE(2026,12,1))'],
        ['2026-12-03', 2_000, null],
        ['合计', '=SUM(B2:B3)', null],
      ],
    });
    await expect(cells().filter({ hasText: /^3000$/ })).toBeVisible();
    // The new sale overwrites the total in row 4, and the total moves to row 5 with a longer
    // range. December becomes 2000 + 1280 = 3280 and the total 4280; the label 合计 is no date, so
    // its row is not counted.
    const sale = [
      { cell: 'A4', value: '2026-12-28' },
      { cell: 'B4', value: 1_280 },
      { cell: 'A5', value: '合计' },
      { cell: 'B5', value: '=SUM(B2:B4)' },
    ];
    const change = { path: '销售.xlsx', cells: sale };
    await ask('加上今天的 1,280 元', 'computercontroller__set_cells', change, '允许编辑');
    await expect(cells().filter({ hasText: /^(3280|4280)$/ })).toHaveText(['3280', '4280']);

    const list = { path: '销售.xlsx', sheet: '明细' };
    // The row goes in between the last sale and the total. The total's range ended at row 4 and
    // has to grow to take in the 720: 4280 + 720 = 5000, and December 3280 + 720 = 4000.
    const next = { ...list, below: 4, rows: [['2026-12-29', 720]] };
    await ask('今天又卖了 720 元', 'computercontroller__insert_rows', next, '允许编辑');
    await expect(cells().filter({ hasText: /^(4000|5000)$/ })).toHaveText(['4000', '5000']);
    // Row 3 is the sale of 2000 on 3 December. Without it December is 1280 + 720 = 2000 and the
    // total 3000, so both formulas must follow the rows that move up.
    const returned = { ...list, rows: '3' };
    await ask('十二月三日那笔退了，删掉', 'computercontroller__remove_rows', returned, '允许编辑');
    await expect(cells().filter({ hasText: /^(2000|3000)$/ })).toHaveText(['2000', '3000']);
  } finally {
    await chat.stop();
  }
});
