/*
 * Checks the crop by the colours of the finished JPEG, and the refusals by their messages. It
 * needs a real browser canvas and image decoder.
 */
import { expect, test } from 'vitest';
import { cropAvatar } from './cropAvatar.ts';

test('the middle of a picture is kept, on white where it is transparent', async () => {
  // The middle square of 4000 by 3000 runs from x = 500 to 3500. The red strip is cut off, the
  // next 1500 columns stay transparent, and the black ones fill the right half of the result.
  const source = new OffscreenCanvas(4_000, 3_000).getContext('2d')!;
  source.fillStyle = 'red';
  source.fillRect(0, 0, 500, 3_000);
  source.fillStyle = 'black';
  source.fillRect(2_000, 0, 1_500, 3_000);
  const avatar = new Image();
  avatar.src = await cropAvatar(await source.canvas.convertToBlob());
  await avatar.decode();
  const result = new OffscreenCanvas(256, 256).getContext('2d')!;
  result.drawImage(avatar, 0, 0);
  // Green tells white (1) from black (0), and leftover red would give 0 too. Rounding absorbs
  // small JPEG errors.
  const green = (x: number) => Math.round(result.getImageData(x, 128, 1, 1).data[1]! / 255);
  expect([avatar.width, avatar.height, [4, 120, 136, 252].map(green)]).toEqual([
    256,
    256,
    [1, 1, 0, 0],
  ]);
});

// 12,582,913 is one byte more than 12 × 1024 × 1024. The last case passes the type and size checks
// but holds no picture.
test.each([
  ['image/gif', 10, '请选择 12 MB 以内'],
  ['image/png', 12_582_913, '请选择 12 MB 以内'],
  ['image/png', 10, '无法读取头像。'],
])('%s of %i zeros is refused', async (type, size, text) => {
  await expect(cropAvatar(new Blob([new Uint8Array(size)], { type }))).rejects.toThrow(text);
});
