import { expect, test } from 'vitest';
import { addIntakeAttachments, joinAttachmentTexts } from './attachmentItems.ts';

/** It is transparent, with noise on its left half, so that it cannot be made small easily. */
async function noisyPicture(width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  const noise = context.createImageData(width / 2, height);
  const random = new Uint32Array(noise.data.buffer);
  for (let at = 0; at < random.length; at += 1) random[at] = Math.random() * 2 ** 32;
  context.putImageData(noise, 0, 0);
  return new File([await canvas.convertToBlob()], 'noise.png', { type: 'image/png' });
}

async function decode(url: string) {
  const image = new Image();
  image.src = url;
  await image.decode();
  const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
  context.drawImage(image, 0, 0);
  return { width: image.width, corner: [...context.getImageData(image.width - 9, 9, 1, 1).data] };
}

test('a large transparent picture becomes a small one on white', async () => {
  const [item] = await addIntakeAttachments([], [await noisyPicture(2000, 1500)]);
  const { width, corner } = await decode(item!.url!);
  expect(item!.url!.length).toBeLessThan(546_132 + 30);
  expect(width).toBeLessThanOrEqual(1536);
  expect(corner).toEqual([255, 255, 255, 255]);
});

const picture = { file: new File([], 'a.png'), url: 'data:' };
const files = (count: number) => Array.from({ length: count }, () => new File([], 'a.txt'));

test.each([
  [[], files(11), '最多添加 10 个附件。'],
  [[picture, picture, picture], [new File([], 'd.png')], '单条消息最多附带 3 张参考图。'],
  [[], [new File(['a'.repeat(100_001)], 'a.md')], '文本文件过大，请截取所需片段。'],
  [[], [new File([new Uint8Array([0xc4, 0xe3])], 'a.txt')], '请使用非空 UTF-8 文本文件。'],
  [[], [new File(['x'], 'a.png')], '图片无法读取，请粘贴 PNG、JPEG 或 WebP 图片。'],
  [
    [],
    [new File(['x'], 'a.zip')],
    '暂不支持 a.zip，请使用图片、PDF、DOCX、PPTX、XLSX 或文本文件。',
  ],
])('refused (%#)', async (current, added, message) => {
  await expect(addIntakeAttachments(current, added)).rejects.toThrow(message);
});

test('the texts stand behind the message', async () => {
  const items = await addIntakeAttachments([picture], [new File([' 甲 \n'], 'a.txt')]);
  expect([joinAttachmentTexts(' 看 ', items), joinAttachmentTexts(' 看 ', [picture])]).toEqual([
    '看\n\n甲',
    ' 看 ',
  ]);
});
