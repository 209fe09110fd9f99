/*
 * Checks in a browser what a tile allows in each state, and that the lists built on it hand the
 * right file or index to their owner.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { AttachmentItemsShelf } from './AttachmentItemsShelf.tsx';
import { AttachmentShelf } from './AttachmentShelf.tsx';
import { SentFileChips } from './SentFileChips.tsx';

/**
 * Inline, so that a tile has a picture without a request.
 */
const pixel = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

test('tiles by their state', async () => {
  const onOpen = vi.fn();
  const onRemove = vi.fn();
  const more = { onOpen, onRemove };
  await renderScreen(
    <AttachmentShelf
      items={[
        { key: '1', name: '报告.pdf', loading: true, ...more },
        { key: '2', name: '照片.png', url: pixel, error: '坏了', ...more },
        { key: '3', name: '说明.docx', onRemove },
        { key: '4', name: '货架.png', url: pixel, ...more },
      ]}
    />,
  );
  // The tile that is loading has no remove button yet, so its name finds one button only. The
  // third tile has such a button, whose label also contains the file name; hence `exact`.
  await expect.element(page.getByRole('button', { name: '报告.pdf' })).toBeDisabled();
  await expect.element(page.getByRole('alert')).toHaveTextContent('坏了');
  await expect.element(page.getByRole('button', { name: '说明.docx', exact: true })).toBeDisabled();
  // Four tiles less the one that is loading.
  expect(page.getByRole('button', { name: '移除' }).elements()).toHaveLength(3);

  await page.getByRole('button', { name: '放大图片 货架.png' }).click();
  await expect.element(page.getByRole('dialog', { name: '查看图片 货架.png' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await page.getByRole('button', { name: '移除 说明.docx' }).click();
  // Zooming a picture is the tile's own doing, so `onOpen` stays at 0 although that tile has one;
  // the single removal is that of the third tile.
  expect([onOpen.mock.calls.length, onRemove.mock.calls.length]).toEqual([0, 1]);
});

test('the shelf of a list that its composer keeps', async () => {
  const onRemove = vi.fn();
  const onPreview = vi.fn();
  const file = new File([], 'a.txt');
  await renderScreen(
    <AttachmentItemsShelf items={[{ file }]} onRemove={onRemove} onPreview={onPreview} />,
  );
  await page.getByRole('button', { name: 'a.txt', exact: true }).click();
  await page.getByRole('button', { name: '移除 a.txt' }).click();
  // The preview gets the very file, the removal gets its index.
  expect([onPreview.mock.calls, onRemove.mock.calls]).toEqual([[[file]], [[0]]]);
});

test('a sent file opens as it was sent; one sent by its path does not', async () => {
  const text = '<b>第一行</b>\n  第二行';
  await renderScreen(<SentFileChips files={[{ name: 'a.md', text }, { name: 'b.zip' }]} />);
  await expect.element(page.getByTitle('b.zip · 仅引用本机文件，需由工具读取')).toBeDisabled();
  await page.getByRole('button', { name: 'a.md' }).click();
  // Compared as text content, the tags and the two leading spaces must survive: the file is shown
  // as written, not rendered as markup.
  expect(page.getByRole('dialog').element().querySelector('pre')?.textContent).toBe(text);
});
