/*
 * Tests how the changes of a turn are collected and then listed. Messages made by `write` and
 * `edit` go through `collectTurnFileChanges`, and its files are given to the component. The last
 * test takes a recorded diff apart without drawing anything.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { step, user } from '../../../tests/messages.ts';
import { renderScreen } from '../../../tests/screen.tsx';
import { ChatFileContext } from '../../shell/files/chatFiles.ts';
import { TurnFileChanges } from './TurnFileChanges.tsx';
import { collectTurnFileChanges, splitUnifiedDiff } from '../../agent/activity/turnFileChanges.ts';

const write = (path: string) => step('write', { path });
/**
 * One line becomes two, so each edit counts as +2 −1.
 */
const edit = (path: string) => step('edit', { path, before: 'a', after: 'b\nc' });

test('a file counts once in its turn, however it is named', () => {
  // The first turn names one file in three ways, one of them absolute and in other letter case.
  // Its two edits add up to +4 −2, and the write, which has no counts, makes the total incomplete.
  // The failed write is left out, turn two changed nothing and is missing, and the newest turn
  // comes first.
  const messages = [
    user('One'),
    ...edit('src\\notes.md'),
    ...edit('./src/notes.md'),
    ...step('write', { path: 'd:\\Work\\SRC\\notes.md' }),
    ...step('write', { path: 'failed.md' }, { isError: true }),
    user('Two'),
    user('Three'),
    ...edit('E:\\other.md'),
  ];
  expect(collectTurnFileChanges(messages, 'D:\\work')).toMatchObject([
    { number: 3, files: [{ path: 'E:/other.md', incomplete: false }] },
    { number: 1, files: [{ path: 'src/notes.md', added: 4, removed: 2, incomplete: true }] },
  ]);
});

test('three files are shown, kind by kind, and the others when asked for', async () => {
  // The ending `__proto__` is also a property name that plain objects inherit; it must still land
  // among the other files.
  const names = ['a.md', 'b.xlsx', 'c.md', 'd.__proto__', 'e.xlsx'];
  const [turn] = collectTurnFileChanges(names.flatMap(edit), '/project');
  await renderScreen(<TurnFileChanges files={turn!.files} />);
  const rows = () =>
    page
      .getByRole('listitem')
      .elements()
      .map((row) => row.querySelector('[dir]')?.textContent);
  await expect.element(page.getByText('文本 2 · 表格 2 · 其他文件 1')).toBeVisible();
  // Five edits of +2 −1 each; the sum includes the two files that are still hidden.
  await expect.element(page.getByText('+10 −5')).toBeVisible();
  expect(rows()).toEqual(['a.md', 'c.md', 'b.xlsx']);
  await page.getByRole('button', { name: '再显示 2 个文件' }).click();
  await expect.poll(rows).toHaveLength(5);
});

test('a document without lines to compare is opened, code and files of unknown kinds are compared', async () => {
  const done: string[] = [];
  const files = {
    open: (path: string) => void done.push(`open ${path}`),
    browse: () => {},
    review: (_request: string, path = '') => void done.push(`review ${path}`),
  };
  const show = (...names: string[]) => (
    <ChatFileContext value={files}>
      <TurnFileChanges files={collectTurnFileChanges(names.flatMap(write), '/project')[0]!.files} />
    </ChatFileContext>
  );
  const { rerender } = await renderScreen(show('通知.docx'));
  await page.getByRole('button', { name: '打开文件' }).click();
  await rerender(show('通知.docx', 'a.py'));
  // The document comes first in the list, yet the button in the header now offers the comparison
  // of `a.py`. The row of the document still opens it.
  await page.getByRole('button', { name: '查看变更' }).click();
  await page.getByRole('button', { name: '通知.docx' }).click();
  await rerender(show('Dockerfile'));
  await page.getByRole('button', { name: 'Dockerfile' }).click();
  expect(done).toEqual(['open 通知.docx', 'review a.py', 'open 通知.docx', 'review Dockerfile']);
});

test('a recorded change is split into the old and the new text, without secrets', () => {
  // The hunk header turns into ⋯, the unchanged line goes to both sides, and the value of the
  // token is masked.
  expect(splitUnifiedDiff('@@\n-a\n+token=1\n c')).toEqual({
    before: '⋯\na\nc',
    after: '⋯\ntoken=•••\nc',
  });
});
