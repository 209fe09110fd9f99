import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { FileName } from './FileName.tsx';
import { FilePath } from './FilePath.tsx';
import { copyNamesWhole, readSelectedText } from './selectedText.ts';

test('a name keeps its blanks, also where it may be cut', async () => {
  await renderScreen(<FileName name="一月  报告 终稿.pdf" />);
  const pieces = page.getByText(/一月|终稿/).elements() as HTMLElement[];
  expect(pieces.map(({ innerText }) => innerText).join('')).toBe('一月  报告 终稿.pdf');
});

test('a path is copied and quoted as one text, and its pieces stay where they are', async () => {
  copyNamesWhole();
  const path = '报表/十二月  销售汇总.docx';
  await renderScreen(
    <>
      <FilePath path={path} />
      <textarea />
    </>,
  );
  const line = page.getByLabelText(path).element();
  getSelection()?.selectAllChildren(line);
  expect(readSelectedText()).toBe(path);
  await userEvent.copy();
  await expect.poll(() => getComputedStyle(line).display).toBe('flex');
  const field = page.getByRole('textbox');
  await field.click();
  await userEvent.paste();
  await expect.element(field).toHaveValue(path);
});

test('a path shows how a long name ends', async () => {
  await renderScreen(
    <div data-testid="line" className="w-40 overflow-hidden">
      <FilePath path="报表/第三十八周各门店毛利对比与店长说明终稿.pdf" />
    </div>,
  );
  const { right } = page.getByTestId('line').element().getBoundingClientRect();
  const end = page.getByText('终稿.pdf', { exact: true }).element().getBoundingClientRect();
  expect(end.right).toBeLessThanOrEqual(right);
});
