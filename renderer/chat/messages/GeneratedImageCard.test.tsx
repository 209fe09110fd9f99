/*
 * Checks which tool results count as generated pictures, and how the card finds, saves and reveals
 * a picture. The card tests run in a browser and replace single bridge functions, so no real file
 * is touched.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { step } from '../../../tests/messages.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { GeneratedImageCard } from './GeneratedImageCard.tsx';
import { collectGeneratedImages } from './generatedImages.ts';

const image = { type: 'image', data: 'iVBORw0KGgo=', mimeType: 'image/png' } as const;

test('pictures that tools made or took are shown, those they only read are not', () => {
  const content = [{ type: 'text', text: '图片已保存： /a.png' } as const, image];
  // Four steps go in and two pictures come out: the failed generation and the `read` step are
  // dropped, although their content is the same as that of the first.
  const messages = [
    ...step('sorvel__generate_image', {}, { content }),
    ...step('sorvel__generate_image', {}, { content, isError: true }),
    ...step('screenshot', { path: 'shot.png' }, { content: [image] }),
    ...step('read', { path: 'b.png' }, { content }),
  ];
  // For arrays toMatchObject compares the length too, so an extra picture would fail the test.
  expect(collectGeneratedImages(messages)).toMatchObject([
    { filePath: '/a.png', screenshot: false },
    { filePath: 'shot.png', screenshot: true },
  ]);
});

test('a screenshot with a relative name is found in the folder of its chat', async () => {
  const reveal = vi.fn(async () => {});
  bridge.orvaneShowImageInFolder = reveal;
  await renderScreen(<GeneratedImageCard {...image} filePath="out/a.png" root="/project" />);
  await page.getByRole('button', { name: '在文件夹中打开图片' }).click();
  expect(reveal.mock.calls).toEqual([['/project/out/a.png']]);
  // The image keeps the name as the tool gave it beside the whole path.
  const { chatFile, savedPath } = document.querySelector('img')!.dataset;
  expect([chatFile, savedPath]).toEqual(['out/a.png', '/project/out/a.png']);
});

test('a picture can be found in its folder once it is saved', async () => {
  const shown: string[] = [];
  bridge.orvaneSaveImage = async () => ({ canceled: false, filePath: '/saved.png' });
  bridge.orvaneShowImageInFolder = async (path) => void shown.push(path);
  await renderScreen(<GeneratedImageCard {...image} />);
  const folder = page.getByRole('button', { name: '在文件夹中打开图片' });
  // Without `filePath` there is nothing to open until the save returns a path.
  expect(folder.query()).toBeNull();
  await page.getByRole('button', { name: '下载图片' }).click();
  await folder.click();
  expect(shown).toEqual(['/saved.png']);
});
