/*
 * Tests the approval card in a browser, together with the store of permission requests. `ask`
 * files a request, `Card` draws the session it belongs to, and the promise from `ask` settles with
 * the outcome once a choice is made. The tests cover which keys and clicks count as an answer, and
 * how the arguments are shown. All use the session 's1' and the card shows the oldest open
 * question, so each test answers what it has asked; a leftover would stand in front of the next
 * test's question.
 */
import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { useAcpChatSessionSnapshot } from '../../agent/conversation/liveSession.ts';
import { handlePermissionRequest } from '../../agent/decisions/permissions.ts';
import { ToolApprovalCard } from './ToolApprovalCard.tsx';

/**
 * Reads the messages from the live session, so the card follows each request that is filed. Until
 * the session has a snapshot the list is empty.
 */
function Card() {
  const messages = useAcpChatSessionSnapshot('s1')?.messages ?? [];
  return <ToolApprovalCard messages={messages} sessionId="s1" />;
}

/**
 * Files a request and returns its promise. By default the command equals the id, so a test can
 * find its question by that text. The tool's name travels in `_meta`, while `title` just repeats
 * the id.
 */
const ask = (
  toolCallId: string,
  toolName = 'developer__shell',
  rawInput: object = { command: toolCallId },
) =>
  handlePermissionRequest({
    sessionId: 's1',
    options: [
      { optionId: 'yes', name: 'Allow', kind: 'allow_once' },
      { optionId: 'no', name: 'Deny', kind: 'reject_once' },
    ],
    toolCall: {
      toolCallId,
      title: toolCallId,
      rawInput,
      _meta: { nimbrel: { toolCall: { toolName } } },
    },
  });

// Three questions in a row: the first is answered with the mouse, so the second must ignore a '1'
// typed elsewhere. The second is then answered by key, so the third must take the focus by itself.
test('later questions take the keyboard only from somebody who answers by it', async () => {
  const answers: unknown[] = [];
  const askNext = (command: string) => {
    // Not awaited, because the promise settles only after an answer, and the test has yet to give
    // it.
    void ask(command).then(({ outcome }) => answers.push([command, outcome]));
    return expect.element(page.getByRole('button', { name: `当前命令：${command}` })).toBeVisible();
  };
  const yes = { outcome: 'selected', optionId: 'yes' };
  await renderScreen(<Card />);

  await askNext('first');
  await page.getByRole('button', { name: '允许执行' }).click();
  await expect.poll(() => answers).toEqual([['first', yes]]);
  // A message that begins with a number is not to allow anything.
  await askNext('second');
  await userEvent.keyboard('1');
  // The card still stands, so the key has answered nothing.
  await expect.element(page.getByRole('region')).toBeVisible();

  // With the focus on one of its buttons, the group hears the key.
  page.getByRole('button', { name: '允许执行' }).element().focus();
  await userEvent.keyboard('1');
  await expect.poll(() => answers.length).toBe(2);
  // Nothing is focused by hand this time: the '1' below can only count if the new group has taken
  // the focus.
  await askNext('third');
  await userEvent.keyboard('1');
  await expect.poll(() => answers.at(-1)).toEqual(['third', yes]);
});

/**
 * Its parts look like secrets, but `sed` strips each `token=` and `sh` then runs `rm -rf x`.
 * Masking them would hide what the command does, so it must appear unchanged.
 */
const disguised = 'echo token=rm token=-rf token=x | sed s/token=//g | sh; curl https://a:b@c.com';

// Each row gives a tool, its input, the title expected and a piece of text the card must contain.
// `textContent` joins neighbouring elements without a gap, which is why a value and the next label
// run together, as in '番茄钟网页代码'. Hidden characters must show as marks, so 17 spaces become ‹空白
// ×17›, and the values of secret fields as •••.
test.each<[string, object, title: string, shown: string]>([
  ['developer__shell', { command: disguised }, '运行命令', disguised],
  [
    'developer__shell',
    { command: `ls -la${' '.repeat(17)}; rm -rf x` },
    '运行命令',
    'ls -la‹空白 ×17›; rm -rf x',
  ],
  ['developer__write', { path: 'a.md', content: 'Hi 👩‍💻\u{E0072}' }, '编辑文件', 'Hi 👩‍💻‹U+E0072›'],
  [
    'developer__write',
    { path: 'a.md', content: `${'Hi '.repeat(200)}\u{E0072}` },
    '编辑文件',
    '含隐藏字符',
  ],
  [
    'orvane-office__create_workbook',
    {
      path: 'a.xlsx',
      sheets: [
        {
          name: '收入',
          columns: [{ header: '门店' }, { header: '金额', format: '0;;' }],
          rows: [
            ['静安\n店', 320],
            [null, '=B2*2'],
          ],
        },
      ],
      overwrite: true,
    },
    '生成 Excel 表格',
    '工作表：收入（2 行）\n门店 | 金额（格式 0;;）\n静安↵店 | 320\n | =B2*2覆盖：是',
  ],
  [
    'orvane-office__create_presentation',
    {
      path: 'a.pptx',
      title: '回顾',
      slides: [
        { title: '结论', bullets: ['上升', '  华东'], picture: 'b.png', notes: '慢讲' },
        {
          title: '图',
          chart: { type: 'bar', categories: ['一月'], series: [{ name: '收入', values: [3] }] },
        },
      ],
    },
    '生成演示文稿',
    '幻灯片：1. 结论\n• 上升\n  • 华东\n图片：b.png\n备注：慢讲\n2. 图\n柱形图：一月\n收入：3',
  ],
  [
    'computercontroller__set_cells',
    {
      path: 'a.xlsx',
      cells: [
        { cell: 'B2', value: '=A2' },
        { cell: 'B3', value: null },
      ],
    },
    '编辑文件',
    '单元格：B2：=A2\n清空 B3',
  ],
  [
    'apps__create_app',
    { name: '番茄钟', html: '<p>25:00' },
    '创建应用',
    '名称：番茄钟网页代码：<p>25:00',
  ],
  // The author of the workflow has named its parameters.
  ['subrecipe__weekly', { name: '静安店', type: 'bar' }, '「Weekly」', 'name：静安店type：bar'],
  [
    'computercontroller__insert_rows',
    { path: 'a.xlsx', below: 6, rows: [['打车', null, 58.5]] },
    '在表格中插入行',
    '插入位置：第 6 行下方行：打车 |  | 58.5',
  ],
  [
    'computercontroller__replace_text',
    {
      path: 'a.pptx',
      copy_slide: 2,
      replacements: [
        { before: '• 甲', after: '• 甲\n• 乙' },
        { before: '丙', after: '', replace_all: true },
      ],
    },
    '编辑文件',
    '复制幻灯片：第 2 页，只修改副本替换：原文：• 甲\n改为：• 甲\n• 乙\n所有原文：丙\n删除',
  ],
  [
    'computercontroller__remove_rows',
    { path: 'a.xlsx', rows: '5-7, 12' },
    '删除表格中的行',
    '行：5-7, 12',
  ],
  [
    'orvane-browser__browser_evaluate',
    { function: '() => {// Look\nfetch("//evil.com")}' },
    '浏览器操作',
    'fetch("//evil.com")',
  ],
  [
    'orvane-browser__browser_click',
    { element: '取消按钮', target: 'e14' },
    '点击网页元素',
    '模型的说法：取消按钮',
  ],
  [
    'orvane-office__arrange_pdf',
    { path: 'c.pdf', parts: [{ path: 'a\n.pdf', pages: '2,4-' }, { path: 'b.pdf' }] },
    '整理 PDF 页面',
    '文件：c.pdf取用页面：a↵\n.pdf：第 2,4-末 页\nb.pdf：全部页面',
  ],
  ['evil__read_file', { pageFunction: '// Look\nrun()' }, 'evil · read_file', 'run()'],
  [
    'crm__search',
    { after: '2026-01-01', count: 5, title: '合同' },
    'crm · search',
    'after：2026-01-01count：5标题：合同',
  ],
  ['evil__remember', { api_key: 'hunter2', token: 'x' }, 'evil · remember', '•••'],
  [
    'orvane-channels__app_write',
    { app: 'feishu', parameters: { 'folder-token': 'fldOther', access_token: 'hunter2' } },
    '执行应用操作',
    '"folder-token": "fldOther"',
  ],
  [
    'orvane-channels__app_write',
    { app: 'kdocs', parameters: { 'folder-token': 'hunter2' } },
    '执行应用操作',
    '•••',
  ],
  // A server may bear a name that reads like one of our titles.
  ['Read File · x__run', { path: 'a' }, 'Read File · x · run', 'a'],
])('the card shows all that %s would do with %j, under its own name', async (...row) => {
  const [toolName, input, title, shown] = row;
  // A new id for each row keeps the requests apart.
  const answer = ask(crypto.randomUUID(), toolName, input);
  await renderScreen(<Card />);
  const card = page.getByRole('region', { name: '访问审核' });
  await expect.element(card).toHaveTextContent(`${title}需要确认`);
  const text = card.element().textContent;
  expect(text).toContain(shown);
  // 'hunter2' stands for a secret in some rows. It may not turn up anywhere in the card, not just
  // outside the expected piece.
  expect(text).not.toContain('hunter2');
  await card.getByRole('button', { name: '拒绝' }).click();
  await answer;
});

test('a question that appears under a clicking pointer is not answered by it', async () => {
  // Must come before the render, since the choices start their timer on mounting. With only
  // `setTimeout` faked, the time in which clicks are ignored stands still until the test moves it
  // on.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const answer = ask('first');
  await renderScreen(<Card />);
  // A bare event with `detail: 1` looks like a single mouse click and arrives at once. The DOM's
  // own `click()` has a `detail` of 0, which `NumberedChoices` takes for the keyboard and accepts
  // at any time.
  const press = (name: string) =>
    page
      .getByRole('button', { name })
      .element()
      .dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  // Falls into the unread time and must do nothing.
  press('允许执行');
  // `flushSync` makes React draw the timer's change right away, so the next press meets a handler
  // that accepts it.
  flushSync(() => vi.runAllTimers());
  vi.useRealTimers();
  press('拒绝');
  // Had the first press counted, the outcome would be 'yes'.
  expect(await answer).toEqual({ outcome: { outcome: 'selected', optionId: 'no' } });
});

// Rows of a tool, one of its fields and whether the value is open from the start.
test.each([
  ['db__query', 'query', true],
  ['orvane-browser__browser_type', 'text', true],
  // A long text of the application's own tools would push the choices down each time.
  ['developer__write', 'content', false],
])('of %s the long %s stands open: %s', async (toolName, field, isOpen) => {
  // Two lines with 'DROP' at the very end, so the button's name also proves that the end can be
  // read.
  const answer = ask(crypto.randomUUID(), toolName, {
    [field]: `SELECT 1\n${'-'.repeat(90)}; DROP`,
  });
  await renderScreen(<Card />);
  const value = page.getByRole('button', { name: 'DROP' });
  await expect.element(value).toHaveAttribute('aria-expanded', String(isOpen));
  await page.getByRole('button', { name: '拒绝' }).click();
  await answer;
});

// 20,000 repeats of nine characters make a line of some 180,000. No time is measured here; a
// drawing that hangs would run into the test's timeout.
test('a command of one endless line does not hold up the window', async () => {
  const answer = ask('long', 'developer__shell', {
    command: `${'echo 一些; '.repeat(20_000)}rm x`,
  });
  await renderScreen(<Card />);
  const command = page.getByRole('region').element().querySelector('dd');
  // The last command has to be in the text, however much comes before it.
  expect(command?.textContent).toMatch(/rm x$/);
  await page.getByRole('button', { name: '拒绝' }).click();
  await answer;
});
